// Access of the management groups to the installed files, through access-control lists.
#pragma once

#include "RmTypes.h"
#include "common/Files.h"

// Accounts may come from a directory service, which only getent asks as a whole.
inline bool hasManagementGroup()
{
    return runProgram({"/bin/sh", "-c", "getent group | grep vtm >/dev/null"}) == 0;
}

// 0, or 701 when the host has no management group. Root first notes the paths that it relies on (SettingsNote.h); when
// it cannot, nothing is granted: 179.
RM_API RM_STATUS AddGroupPrivileges(void);
// 0 or 701. Root then puts the noted paths back into the settings; when it cannot, the note stays: 179.
RM_API RM_STATUS RemoveGroupPrivileges(void);

// The same without asking for a group.
RM_API RM_STATUS AddGroupPrivileges_Linux(void);
RM_API RM_STATUS RemoveGroupPrivileges_Linux(void);
