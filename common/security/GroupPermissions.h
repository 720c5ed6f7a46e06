// Access of the management groups to the installed files, through access-control lists.
#pragma once

#include <sys/mman.h>

#include "RmServices.h"
#include "common/Files.h"
#include "common/SettingsNote.h"

// Accounts may come from a directory service, which only getent asks as a whole. Some services list no groups, but find
// them by name. The output tells, as the status may be lost.
inline bool hasManagementGroup()
{
    constexpr char COMMAND[] = "{ getent group; getent group vtmadmin vtmlocaladmin vtmuser vtmlocaluser; } | grep vtm";
    const Descriptor output(memfd_create("groups", MFD_CLOEXEC));
    std::string found;
    return output && runProgram({"/bin/sh", "-c", COMMAND}, output.get()) == 0 && readWholeFile(output.get(), found) &&
           !found.empty();
}

// AddGroupPrivileges and RemoveGroupPrivileges without asking for a group.
RM_API RM_STATUS AddGroupPrivileges_Linux(void);
RM_API RM_STATUS RemoveGroupPrivileges_Linux(void);
