// Access of the management groups to the installed files, through access-control lists.
#pragma once

#include "RmServices.h"
#include "common/Files.h"
#include "common/SettingsNote.h"

// Accounts may come from a directory service, which only getent asks as a whole. Some services list no groups, but find
// them by name.
inline bool hasManagementGroup()
{
    constexpr char COMMAND[] =
        "{ getent group; getent group vtmadmin vtmlocaladmin vtmuser vtmlocaluser; } | grep vtm >/dev/null";
    return runProgram({"/bin/sh", "-c", COMMAND}) == 0;
}

// AddGroupPrivileges and RemoveGroupPrivileges without asking for a group.
RM_API RM_STATUS AddGroupPrivileges_Linux(void);
RM_API RM_STATUS RemoveGroupPrivileges_Linux(void);
