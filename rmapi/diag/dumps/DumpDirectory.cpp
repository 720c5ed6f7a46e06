// Builds the names of dump files, and creates new files. DumpRetention.cpp removes old files.
#include "rmapi/diag/dumps/DumpDirectory.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <ctime>

#include "common/FilesLinks.h"
#include "common/HexText.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "rmapi/cna/mal/MalController.h"

constexpr uint32_t PATH_SIZE = 256;
constexpr uint32_t ID_SIZE = 64;  // the largest size of a buffer for a serial number or a host name

// ---- Ids

static std::string readHostName()
{
    utsname system;
    return uname(&system) == 0 ? system.nodename : "DEFAULTHostName";
}

std::string prependHostName(const std::string& id)
{
    return readHostName() + "_" + id;
}

std::string formatPortDumpId(const HBA_NAME& port)
{
    return hexText(port.wwn, sizeof port.wwn);
}

std::string formatSerialNumberAsDumpId(std::string_view serial)
{
    constexpr char ALLOWED_CHARACTERS[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-+";
    const bool isValid = !serial.empty() && serial.find_first_not_of(ALLOWED_CHARACTERS) == serial.npos;
    return std::string(isValid ? serial : "NO_SERIAL_NUM");
}

DumpId readAdapterDumpId(const HBA_NAME& port)
{
    if (const HbaPort* found = getInventory().GetHbaPortObject(port)) {
        const ReadResult<PortVpd> vpd = found->GetOrReadVpd();
        return {.text = formatSerialNumberAsDumpId(vpd ? vpd->serialNumber : ""), .isKnown = bool(vpd)};
    }
    // The inventory contains no object for this port. So the management service must read the serial number.
    char serial[ID_SIZE] = "";
    const bool isRead = RizGetVpdSerialNumber(port, serial, sizeof serial) == RM_STATUS_OK;
    return {formatSerialNumberAsDumpId(serial), isRead};
}

DumpId readControllerDumpId(const HBA_NAME& function)
{
    char serial[ID_SIZE] = "";
    const bool isRead = Dump_GetCNASerialNumber(function, serial, sizeof serial) == RM_STATUS_OK;
    return {formatSerialNumberAsDumpId(serial), isRead};
}

// Copies the name of this host. The function itself does not need the limit ID_SIZE, but other programs may rely on the
// failure for a larger buffer.
RM_STATUS Dump_GetHostName(char* name, uint32_t length)
{
    if (!name || length > ID_SIZE)
        return RM_STATUS_ERROR_INVALID_ARG;
    snprintf(name, length, "%s", readHostName().c_str());
    return RM_STATUS_OK;
}

// Copies the serial number of a converged adapter (BC stands for its controller, the "Bandcore"). The limit ID_SIZE has
// the same reason as in Dump_GetHostName().
RM_STATUS Dump_GetBCSerialNumber(int32_t controller, char* serial, uint32_t length)
{
    if (!serial || length > ID_SIZE)
        return RM_STATUS_ERROR_INVALID_ARG;
    MAL_ControllerProperties properties{};
    if (MAL_GetBCProperties(controller, &properties) != RM_STATUS_OK)
        return RM_STATUS_ERROR;
    snprintf(serial, length, "%s", properties.SerialNumber);
    return RM_STATUS_OK;
}

RM_STATUS Dump_GetCNASerialNumber(HBA_NAME function, char* serial, uint32_t length)
{
    uint32_t controller = 0, unused = 0;
    const RM_STATUS failed = RizGetCNAPortDiscoConfigTags(function, &controller, &unused);
    return failed ? failed : Dump_GetBCSerialNumber(int32_t(controller), serial, length);
}

bool supportsFirmwareDumps(uint32_t family)
{
    return isDirezovBoard(family) || isZevudeBoard(family);
}

// ---- New files

// Fails if the path contains a symbolic link that belongs neither to root nor to the caller. Such a link could lead to
// files that its owner must not change.
Descriptor openDumpDirectory()
{
    return openUnlessLinkOfOtherUser(DUMP_PATH_DEFAULT, O_PATH | O_DIRECTORY);
}

// Creates the directory if it does not exist yet. Also fails if the path contains a symbolic link of another user (see
// openDumpDirectory).
bool createDumpDirectory(mode_t mode)
{
    createDirectoryUnlessLinkOfOtherUser(DUMP_PATH_DEFAULT, mode);
    return bool(openDumpDirectory());
}

static std::string formatDumpTime(time_t time)
{
    tm local;
    char text[32] = "";
    if (localtime_r(&time, &local))
        strftime(text, sizeof text, "%y%m%d-%H%M%S", &local);
    trace(TRACE_DUMP, "\nsTimeStamp=%s", text);
    return text;
}

// Finds a name with the present time that no file has, and stores its path in basePath. createFiles() returns 0 or an
// errno. EEXIST means that another process has just used the name, so the search continues with the next second.
template <typename CreateFiles>
static RM_STATUS findUnusedNameAndCreateFiles(const std::string& nameStart, std::span<const char* const> extensions,
                                              std::string& basePath, CreateFiles createFiles)
{
    constexpr time_t MAX_SECONDS_AHEAD = 3600;
    if (!createDumpDirectory())
        return RM_STATUS_ERROR_CREATE_DUMP;
    const auto isTaken = [&](const char* extension) {
        struct stat state;
        return lstat((basePath + extension).c_str(), &state) == 0;
    };
    const time_t now = time(nullptr);
    int error = EEXIST;
    for (time_t secondsAhead = 0; error == EEXIST && secondsAhead < MAX_SECONDS_AHEAD; ++secondsAhead) {
        basePath = std::string(DUMP_PATH_DEFAULT) + "/" + nameStart + formatDumpTime(now + secondsAhead);
        error = std::ranges::any_of(extensions, isTaken) ? EEXIST : createFiles();
    }
    return error ? RM_STATUS_ERROR_CREATE_DUMP : RM_STATUS_OK;
}

RM_STATUS findUnusedDumpPath(const std::string& nameStart, std::span<const char* const> extensions,
                             std::string& basePath)
{
    const auto createNoFiles = [] { return 0; };
    return findUnusedNameAndCreateFiles(nameStart, extensions, basePath, createNoFiles);
}

// Creates a file for writing. If the file already exists or cannot be created, sets errno and returns null. Also fails
// if the path contains a symbolic link of another user (see openDumpDirectory).
static FILE* createFile(const std::string& path)
{
    Descriptor file = openUnlessLinkOfOtherUser(path, O_WRONLY | O_CREAT | O_EXCL, 0666);
    FILE* stream = file ? fdopen(file.get(), "w") : nullptr;
    if (stream)
        file.release();  // the stream closes the descriptor
    return stream;
}

// Creates a file for each extension. If a file cannot be created, removes the other files, and returns the errno.
static int createFileOfEachExtension(const std::string& basePath, std::span<const char* const> extensions,
                                     std::vector<FILE*>& files)
{
    for (const char* extension : extensions) {
        trace(TRACE_DUMP, "\ns%zu=%s%s", files.size() + 1, basePath.c_str(), extension);
        if (FILE* file = createFile(basePath + extension)) {
            files.push_back(file);
            continue;
        }
        const int error = errno;
        for (; !files.empty(); files.pop_back()) {
            fclose(files.back());
            removeDumpFile(basePath + extensions[files.size() - 1]);
        }
        return error;
    }
    return 0;
}

RM_STATUS createDumpFiles(const std::string& nameStart, std::span<const char* const> extensions, std::string& basePath,
                          std::vector<FILE*>& files)
{
    files.clear();
    return findUnusedNameAndCreateFiles(nameStart, extensions, basePath,
                                        [&] { return createFileOfEachExtension(basePath, extensions, files); });
}

static const char* getFileName(const std::string& path)
{
    return path.c_str() + (path.rfind('/') + 1);
}

void removeDumpFile(const std::string& path)
{
    unlinkat(openDumpDirectory().get(), getFileName(path), 0);
}

bool renameDumpFile(const std::string& path, const std::string& newPath)
{
    const Descriptor directory = openDumpDirectory();
    return renameat(directory.get(), getFileName(path), directory.get(), getFileName(newPath)) == 0;
}

bool isPlainFileName(const char* name)
{
    const std::string_view text = name ? std::string_view(name, strnlen(name, PATH_SIZE)) : "";
    return !text.empty() && text.size() < PATH_SIZE && text != "." && text != ".." && text.find('/') == text.npos;
}

RM_STATUS Dump_CreateDumpFile(const char* path, FILE** file)
{
    if (!path || !file)
        return RM_STATUS_ERROR_CREATE_DUMP;
    *file = createFile(path);
    return *file ? RM_STATUS_OK : RM_STATUS_ERROR_CREATE_DUMP;
}

RM_STATUS Dump_GenerateCnaFilenameBase(const char* serial, char* basePath)
{
    static constexpr char LONGEST_EXTENSION[] = ".core.part";
    static constexpr const char* EXTENSIONS[] = {".fat", ".efd", ".txt", ".core", LONGEST_EXTENSION};
    std::string freeBase;
    if (const RM_STATUS failed =
            findUnusedDumpPath(prependHostName(formatSerialNumberAsDumpId(serial)) + "_", EXTENSIONS, freeBase))
        return failed;
    // The management service would truncate a path that is longer than its buffer.
    if (freeBase.size() + sizeof LONGEST_EXTENSION > PATH_SIZE)
        return RM_STATUS_ERROR_CREATE_DUMP;
    strcpy(basePath, freeBase.c_str());
    return RM_STATUS_OK;
}
