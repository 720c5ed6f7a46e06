#include "rmapi/diag/dumps/DumpSettings.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <mutex>

#include "common/Bytes.h"
#include "common/FilesLinks.h"
#include "common/Settings.h"
#include "rmapi/diag/dumps/DumpDirectory.h"

// ---- Settings

RM_STATUS CRM_GetDumpRetentionCount(int32_t* count)
{
    if (!count)
        return RM_STATUS_ERROR_INVALID_ARG;
    char text[256] = "";
    RM_STATUS status = getKeyValue(PREF_SETTINGS_FILE, RETENTION_KEY, text, sizeof text);
    // If the preferences or the setting are missing, write the default value to the file.
    if (status == RM_STATUS_ERROR_READING_RESOURCE || (access(PREF_SETTINGS_FILE, F_OK) != 0 && errno == ENOENT))
        status = CRM_SetDumpRetentionCount(DEFAULT_RETENTION_COUNT);
    if (status != RM_STATUS_OK)
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    // If the default was just written, `text` is empty, and `stored` keeps the default.
    uint32_t stored = DEFAULT_RETENTION_COUNT;
    parseDumpRetentionCount(text, stored);
    *count = int32_t(stored);
    return RM_STATUS_OK;
}

RM_STATUS CRM_SetDumpRetentionCount(uint32_t count)
{
    return replaceKeyValue(PREF_SETTINGS_FILE, RETENTION_KEY, std::to_string(count).c_str());
}

RM_STATUS CRM_GetDumpDirectoryA(char* directory, int32_t size)
{
    // RmDiag.h requires a buffer that is larger than the path by this number of bytes. The terminating zero needs one
    // of these bytes, and the others stay unused.
    constexpr int32_t REQUIRED_EXTRA_SIZE = 6;
    if (!directory)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (size < int32_t(strlen(DUMP_PATH_DEFAULT)) + REQUIRED_EXTRA_SIZE)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    strcpy(directory, DUMP_PATH_DEFAULT);
    return RM_STATUS_OK;
}

// Not supported: only CRM_GetDumpDirectoryA() returns the path.
RM_STATUS CRM_GetDumpDirectoryW(wchar_t*, int32_t)
{
    return RM_STATUS_ERROR;
}

// Not supported: the path of the dump directory cannot be changed.
RM_STATUS CRM_SetDumpDirectory(const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// ---- Files

RM_STATUS CRM_DeleteDumpFiles(HBA_NAME port)
{
    return Dump_DeleteDumpFiles(port);
}

// Returns whether CRM_GetDumpFileNames() must list a name. All names are listed, also those of links, except:
// - directories
// - locked files, which are still being written
// - names that have been removed meanwhile
static bool mustListFile(const Descriptor& directory, const char* name)
{
    struct stat state;
    if (fstatat(directory.get(), name, &state, AT_SYMLINK_NOFOLLOW) != 0)
        return errno != ENOENT;
    if (!S_ISREG(state.st_mode))
        return !S_ISDIR(state.st_mode);
    const Descriptor file(openat(directory.get(), name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    return file ? !isWriteLocked(file.get()) : errno != ENOENT;
}

RM_STATUS CRM_GetDumpFileNames(HBA_NAME, RM_DUMP_FILE_LIST* list, uint32_t capacity, uint32_t skipCount,
                               uint32_t* storedCount)
{
    if (!list || !storedCount)
        return RM_STATUS_ERROR_INVALID_ARG;
    list->count = list->reserved = *storedCount = 0;
    // This call fails if the path contains a symbolic link of another user.
    const Descriptor directory = openUnlessLinkOfOtherUser(DUMP_PATH_DEFAULT, O_RDONLY | O_DIRECTORY);
    if (!directory)
        return RM_STATUS_ERROR_FILE_NOT_FOUND;
    for (const std::string& name : listDirectory(directory)) {
        if (!mustListFile(directory, name.c_str()))
            continue;
        const uint32_t index = list->count++;
        if (index >= skipCount && *storedCount < capacity)
            copyText(list->names[(*storedCount)++], name);
    }
    return RM_STATUS_OK;
}

namespace {

// Returns whether an open file has only this name. Otherwise, a user who is not root may have created the name as a
// hard link, to read a file without permission. The name must still exist, because this user could remove it after the
// file was opened.
bool isOnlyHardLinkOfFile(const Descriptor& directory, const char* name, const struct stat& opened)
{
    struct stat named;
    return fstatat(directory.get(), name, &named, AT_SYMLINK_NOFOLLOW) == 0 && named.st_nlink == 1 &&
           named.st_dev == opened.st_dev && named.st_ino == opened.st_ino && opened.st_nlink == 1;
}

// The dump file that the management agent of this host is sending to another host. The agent expects sizes as
// big-endian numbers, because it sends them over the network.
class ServedFile {
public:
    RM_STATUS open(const char* name, uint32_t& size)
    {
        // A file with a second name is refused, because this name may be a hard link to a private file of another user.
        const Descriptor directory = openDumpDirectory();
        Descriptor file(openat(directory.get(), name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        struct stat state;
        if (!file || fstat(file.get(), &state) != 0 || !S_ISREG(state.st_mode) ||
            !isOnlyHardLinkOfFile(directory, name, state))
            return RM_STATUS_ERROR_FILE_NOT_FOUND;
        if (state.st_size > UINT32_MAX)
            return RM_STATUS_ERROR;
        size = byteSwap(uint32_t(state.st_size));  // big-endian, because the caller sends this number over the network
        m_file = std::move(file);
        m_name = name;
        return RM_STATUS_OK;
    }

    RM_STATUS read(const char* name, void* buffer, uint32_t& length)
    {
        if (!m_file || m_name != name)
            return RM_STATUS_ERROR;
        const ssize_t count = TEMP_FAILURE_RETRY(::read(m_file.get(), buffer, length));
        if (count < 0) {
            m_file.reset();
            return RM_STATUS_ERROR;
        }
        length = byteSwap(uint32_t(count));
        return RM_STATUS_OK;
    }

private:
    Descriptor m_file;
    std::string m_name;
};

}  // namespace

RM_STATUS CRM_GetDumpFile(const char* name, int32_t offset, void* buffer, uint32_t* length, uint32_t* fileSize)
{
    static std::mutex mutex;
    // The object is never destroyed, because other threads may still use the file after main() has returned.
    static ServedFile& servedFile = *new ServedFile;
    if (!isPlainFileName(name) || !buffer || !length || (offset == 0 && !fileSize))
        return RM_STATUS_ERROR_INVALID_ARG;
    const std::lock_guard lock(mutex);
    // Offset 0 opens the file. Any other offset means "the next piece". A caller cannot jump to another position.
    const RM_STATUS failed = offset == 0 ? servedFile.open(name, *fileSize) : RM_STATUS_OK;
    return failed ? failed : servedFile.read(name, buffer, *length);
}
