#include "common/security/FirmwareFiles.h"

#include <acl/libacl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "common/FilesLinks.h"
#include "common/Settings.h"
#include "common/SettingsNote.h"
#include "common/security/SecureMgmt.h"

// Returns whether only users who may change adapters, or the caller himself, can have written the file.
static bool isFromAdministratorOrCaller(const Descriptor& file)
{
    struct stat status;
    if (fstat(file.get(), &status) != 0)
        return false;
    // Members can write some files of root, such as logs, and could move them to the repository. These files have an
    // access list.
    const bool isWritableForMembers = status.st_mode & S_IWGRP && acl_extended_fd(file.get()) > 0;
    return !isWritableForMembers &&
           (status.st_uid == 0 || status.st_uid == geteuid() || isAdministrator(status.st_uid));
}

Descriptor openFirmwareFile(const std::string& path, bool followsLinksOfOthers)
{
    const bool isInRepository = *clientRepository && path.starts_with(clientRepository);
    Descriptor file = openRegularFile(path, followsLinksOfOthers && !isInRepository);
    // Without the management groups, only root can write to the repository.
    if (file && isInRepository && canManagementGroupsWriteSettings() && !isFromAdministratorOrCaller(file)) {
        file.reset();
        errno = EACCES;
    }
    return file;
}
