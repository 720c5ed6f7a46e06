#include "rmapi/firmware/Repository.h"

#include <cstring>

#include "common/Settings.h"
#include "rmapi/firmware/checks/ImageFile.h"

static const char* getFileName(const char* path)
{
    const char* slash = strrchr(path, '/');
    return slash ? slash + 1 : path;
}

RM_STATUS buildFirmwareFilePath(const char* file, std::string& path)
{
    if (!file)
        return RM_STATUS_ERROR_INVALID_ARG;
    // If the root file system is read-only, there is no repository, and the path is that of the file itself.
    const size_t length = IsReadOnlyFS() ? strlen(file) : strlen(clientRepository) + strlen(getFileName(file));
    if (length > LONGEST_IMAGE_PATH)
        return RM_STATUS_ERROR_PATH_LENGTH;
    char pathInRepository[LONGEST_IMAGE_PATH + 1];
    GenerateRepositoryNameUNIX(file, pathInRepository);
    path = pathInRepository;
    return RM_STATUS_OK;
}

// Stores only the name of the file. The name comes from the new path, because GenerateRepositoryNameUNIX() replaces
// blanks.
RM_STATUS convertPathToRepositoryFileName(const char* file, std::string& name)
{
    std::string path;
    const RM_STATUS status = buildFirmwareFilePath(file, path);
    name = getFileName(path.c_str());  // empty after a failure
    return status;
}

RM_STATUS convertNameToRepositoryPath(const char* name, std::string& path)
{
    if (!name)
        return RM_STATUS_ERROR_INVALID_ARG;
    // If the root file system is read-only, there is no repository. Then callers pass the path of the original file.
    const bool isPath = IsReadOnlyFS() && strchr(name, '/');
    // With the additional '/' at the start, the search also finds "../" at the start of the name.
    if (!isPath && (std::string("/") + name).find("/../") != std::string::npos)
        return RM_STATUS_ERROR_INVALID_ARG;
    path = isPath ? name : std::string(clientRepository) + name;
    return path.size() > LONGEST_IMAGE_PATH ? RM_STATUS_ERROR_PATH_LENGTH : RM_STATUS_OK;
}
