// Gives the management groups access to the installed files, with access-control lists.
#pragma once

#include <sys/mman.h>

#include "RmServices.h"
#include "common/Files.h"
#include "common/SettingsNote.h"

// Returns whether one of the management groups exists on this host. The groups may come from a directory service, so
// the function calls getent instead of reading /etc/group. Some directory services do not list their groups, but find
// them by name. Therefore getent is called twice. The output is checked as well, because runProgram() does not receive
// the exit status if the calling program ignores SIGCHLD.
inline bool hasManagementGroup()
{
    constexpr char COMMAND[] = "{ getent group; getent group vtmadmin vtmlocaladmin vtmuser vtmlocaluser; } | grep vtm";
    const Descriptor output(memfd_create("groups", MFD_CLOEXEC));
    std::string found;
    return output && runProgram({"/bin/sh", "-c", COMMAND}, output.get()) == 0 && readWholeFile(output.get(), found) &&
           !found.empty();
}

// Like AddGroupPrivileges() and RemoveGroupPrivileges(), but without checking that a management group exists.
RM_API RM_STATUS AddGroupPrivileges_Linux(void);
RM_API RM_STATUS RemoveGroupPrivileges_Linux(void);
