// The public functions for firmware that work only on this host. The repository is the directory for firmware files.
#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <climits>

#include "RmFirmware.h"
#include "common/FilesLinks.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "common/security/FirmwareFiles.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/fcoechip/ChipFirmware.h"
#include "rmapi/firmware/Download.h"
#include "rmapi/firmware/Repository.h"
#include "rmapi/firmware/Verification.h"

// ---- Verification

RM_STATUS VerifyFirmwareA(HBA_NAME port, const char* path)
{
    // verifyFirmwareFile() reads the properties of the port with the first two functions. If GetSra() cannot read what
    // the file contains, verifyFirmwareFile() writes sraFailureTrace to the log.
    return verifyFirmwareFile(
        port, path,
        {.readFeature = [&](uint32_t feature, uint32_t* value) { return LRM_GetHBAFeature(port, feature, value); },
         .readAttributes = [&](RM_AttributeBlock* block,
                               uint32_t* size) { return LRM_GetHBAAttributes(port, block, size); },
         .sraFailureTrace = "[VerifyFirmwareA] GetSra != RM_STATUS_OK: "});
}

RM_STATUS RM_VerifyZozoviFirmwareFileA(const char* path)
{
    uint32_t type = 0, length = 0;
    return MapZozoviFwDownloadStatus(VerifyZozoviFirmwareFile(path, &type, &length));
}

// `path` is a string of bytes, although the name of the function ends in W.
RM_STATUS RM_VerifyZozoviFirmwareFileW(const char* path)
{
    return RM_VerifyZozoviFirmwareFileA(path);
}

// ---- Import

// The messages call the source file "fSrc", and its copy in the repository "fDst".
static constexpr char READING_SOURCE[] = "reading fSrc", WRITING_COPY[] = "opening fDst";

// Prints which step of an import has failed, and returns the status.
static RM_STATUS printImportError(const char* step, RM_STATUS status)
{
    rm_printf("RM_ImportHBAFileUNIX: error %s", step);
    return status;
}

// Returns false only if the path still leads to this file without a link of another user. Behind such a link, the file
// can be a secret that the caller can read, and this user cannot.
static bool canBeSecret(const char* path, const struct stat& file)
{
    // The user may have removed his link since the file was opened. So compare the files, too.
    const Descriptor found = openUnlessLinkOfOtherUser(path, O_PATH);
    struct stat status;
    const bool isSameFile =
        found && fstat(found.get(), &status) == 0 && status.st_dev == file.st_dev && status.st_ino == file.st_ino;
    return !isSameFile;
}

// `isSecret` receives true if only the caller may read the copy of the file.
static RM_STATUS readFirmwareFile(const char* path, std::string& content, bool& isSecret)
{
    // Without O_NONBLOCK, open() could wait endlessly if the path belongs to a named pipe.
    const Descriptor file(open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    struct stat fileStatus;
    if (!file)
        return RM_STATUS_ERROR;
    if (fstat(file.get(), &fileStatus) != 0)
        return printImportError("calling fstat", RM_STATUS_ERROR);
    isSecret = canBeSecret(path, fileStatus);
    try {
        if (!S_ISREG(fileStatus.st_mode) || !readWholeFile(file.get(), content, INT_MAX))
            return printImportError(READING_SOURCE, RM_STATUS_ERROR_READING_RESOURCE);
    } catch (const std::bad_alloc&) {
        return printImportError("failed to allocate buffer", RM_STATUS_ERROR_BUFFER_ALLOC);
    }
    return RM_STATUS_OK;
}

// Creates the directory of the repository if it does not exist. Returns false if this fails, or if the path leads
// through a foreign link (see FilesLinks.h).
static bool createFirmwareRepository()
{
    constexpr mode_t MODE = 0770;
    std::string path = clientRepository;
    path.erase(path.find_last_not_of('/') + 1);
    if (!createDirectoryUnlessLinkOfOtherUser(path, MODE))
        return errno == EEXIST;
    // The umask may have removed the write permission of the group, which members of the management groups need.
    const Descriptor directory = openUnlessLinkOfOtherUser(path, O_RDONLY | O_DIRECTORY);
    return directory && fchmod(directory.get(), MODE) == 0;
}

// Copies a firmware file into the repository. Normally, only files in the repository can be downloaded.
RM_STATUS RM_ImportHBAFileUNIX(const char* path)
{
    std::string copyPath, content;
    if (const RM_STATUS failed = buildFirmwareFilePath(path, copyPath))
        return failed;
    const bool isAlreadyInRepository = copyPath == path;
    if (isAlreadyInRepository)
        return RM_STATUS_OK;
    bool isSecret = false;
    if (const RM_STATUS failed = readFirmwareFile(path, content, isSecret))
        return failed;
    if (!createFirmwareRepository())
        return printImportError("creating client repo", RM_STATUS_ERROR_OPENING_RESOURCE);
    if (!writeImportedFile(copyPath, content, isSecret))
        return printImportError(WRITING_COPY, RM_STATUS_ERROR_OPENING_RESOURCE);
    return RM_STATUS_OK;
}

RM_STATUS RM_ImportHBAFileA(const char* path)
{
    return RM_ImportHBAFileUNIX(path);
}

// Does nothing, because only RM_ImportHBAFileA() is supported. But callers get RM_STATUS_OK, as RmFirmware.h says.
RM_STATUS RM_ImportHBAFileW(const char*)
{
    return RM_STATUS_OK;
}

// ---- Download

RM_STATUS RM_LocalDownloadFirmware(HBA_NAME port, const char* path)
{
    if (!path)
        return RM_STATUS_ERROR_INVALID_ARG;
    // The name in this text is wrong, but the texts in the log must not change.
    trace(TRACE_ADAPTER, "[RM_LocalDownloadFirmwareW] Filename: '%s'\n", path);
    if (RizGetBoardNumber(&port) < 0)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    return RMDL_DownloadFirmware(&port, path);
}

// `path` is a string of bytes, although the name of the function ends in W. So no conversion is necessary.
RM_STATUS RM_LocalDownloadFirmwareW(HBA_NAME port, const char* path)
{
    trace(TRACE_ADAPTER, "Filename not converted to single-byte: '%s'\n", path ? path : "");
    return RM_LocalDownloadFirmware(port, path);
}
