#include "common/security/FirmwareFiles.h"

#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

#include "common/FilesLinks.h"
#include "common/SettingsNote.h"
#include "common/SystemLog.h"
#include "common/security/GroupPermissions.h"
#include "common/security/SecureMgmt.h"

// ---- The imported files that replaceByNewFile() has written. Files are only added to this list, and never removed, so
// the list needs no lock. A forked child also has the list of its parent.

struct ImportedFile {
    const std::string path;
    const ImportedFile* previous;
};
static std::atomic<const ImportedFile*> gLastImportedFile;

static bool isImportedFile(const std::string& path)
{
    const ImportedFile* file = gLastImportedFile;
    while (file && file->path != path)
        file = file->previous;
    return file;
}

static void rememberImportedFile(const std::string& path)
{
    if (isImportedFile(path))
        return;
    auto* file = new ImportedFile{path, gLastImportedFile};
    while (!gLastImportedFile.compare_exchange_weak(file->previous, file)) {
        // Another thread has added a file. file->previous is now this file.
    }
}

// ---- Writing and opening

bool writeImportedFile(const std::string& path, std::string_view content, bool isSecret)
{
    // If readers have lost their access since an earlier import, one of them can still own the file. So replace it,
    // too.
    const bool canBelongToReader = canManagementGroupsWriteSettings() || isImportedFile(path);
    if (!isSecret && !canBelongToReader)
        return replaceFileInSharedDirectory(path.c_str(), content);
    // Other administrators may send the file to their hosts, unless it is secret.
    const unsigned mode = isSecret ? 0600 : 0644;
    const bool isWritten = replaceByNewFile(path.c_str(), content, mode);
    if (isWritten)
        rememberImportedFile(path);
    // The caller may have the right to write the old file, but not the directory. Do not write a secret into the old
    // file, because other users may be able to read this file.
    return isWritten || (!isSecret && replaceFileInSharedDirectory(path.c_str(), content));
}

static bool hasAccessListEntryForReaders(const std::string& file)
{
    for (const uint32_t group : {GROUP_LOCAL_USER, GROUP_USER}) {
        char name[GROUP_NAME_SIZE];
        getNextGroupName(group, name);  // despite its name, copies the name of the group itself
        const std::string id = findGroupId(name);
        if (!id.empty() && hasAccessListEntryForAnyGroup({id}, file))
            return true;
    }
    return false;
}

// Returns how readers can change the file, or an empty text if they cannot. `file` is its path, or the path of its
// descriptor in /proc.
static std::string describeAccessOfReaders(const std::string& file)
{
    struct stat status;
    if (stat(file.c_str(), &status) != 0)
        return "";
    // Readers can write some files of root, such as logs, and could move them to the repository. The access lists of
    // these files name the groups of readers.
    if (status.st_mode & S_IWGRP && hasAccessListEntryForReaders(file))
        return "users who may not change adapters can write to it";
    const bool belongsToRootOrCaller = status.st_uid == 0 || status.st_uid == geteuid();
    const std::string reader = belongsToRootOrCaller ? "" : findReaderName(status.st_uid);
    return reader.empty() ? "" : "it now belongs to " + reader + ", who may not change adapters";
}

static bool logIfReadersCanChange(const std::string& path, const std::string& file)
{
    const std::string access = describeAccessOfReaders(file);
    if (!access.empty())
        CRM_SystemLog(LOG_ERR, "%s is not used, because it was replaced after its import: %s", path.c_str(),
                      access.c_str());
    return !access.empty();
}

Descriptor openFirmwareFile(const std::string& path, bool followsLinksOfOthers)
{
    Descriptor file = openRegularFile(path, followsLinksOfOthers);
    // Check the open file, and not its path, which can lead to another file now.
    if (file && isImportedFile(path) && logIfReadersCanChange(path, "/proc/self/fd/" + std::to_string(file.get()))) {
        file.reset();
        errno = EACCES;
    }
    return file;
}

bool hasReaderReplacedImportedFile(const std::string& path)
{
    return isImportedFile(path) && logIfReadersCanChange(path, path);
}
