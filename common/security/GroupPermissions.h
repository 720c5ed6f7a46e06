// Gives the management groups access to the installed files, with access-control lists.
#pragma once

#include <sys/mman.h>

#include <string>
#include <vector>

#include "RmServices.h"
#include "common/Files.h"
#include "common/SettingsNote.h"

// Returns whether one of the management groups exists on this host. getent also finds groups of directory services. It
// is called twice, because some services do not list their groups, but find them by name. The exit status is lost if
// the program ignores SIGCHLD, so the output is checked as well.
inline bool hasManagementGroup()
{
    constexpr char COMMAND[] = "{ getent group; getent group vtmadmin vtmlocaladmin vtmuser vtmlocaluser; } | grep vtm";
    const Descriptor output(memfd_create("groups", MFD_CLOEXEC));
    std::string found;
    return output && runProgram({"/bin/sh", "-c", COMMAND}, output.get()) == 0 && readWholeFile(output.get(), found) &&
           !found.empty();
}

// Returns whether the access list of a file names one of these groups. The ids of the groups are decimal texts.
bool hasAccessListEntryForAnyGroup(const std::vector<std::string>& groupIds, const std::string& path);

// Like AddGroupPrivileges() and RemoveGroupPrivileges(), but without checking that a management group exists.
RM_API RM_STATUS AddGroupPrivileges_Linux(void);
RM_API RM_STATUS RemoveGroupPrivileges_Linux(void);
