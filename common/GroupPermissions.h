// Access of the management groups to the installed files, through access-control lists.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS AddGroupPrivileges(void);     // 0, or 701 when the host has no management group
RM_API RM_STATUS RemoveGroupPrivileges(void);  // the same

// The same without asking for a group; always 0.
RM_API RM_STATUS AddGroupPrivileges_Linux(void);
RM_API RM_STATUS RemoveGroupPrivileges_Linux(void);
