#include "common/GroupPermissions.h"

#include <fcntl.h>

#include <filesystem>
#include <string>
#include <vector>

#include "common/Files.h"
#include "common/Log.h"
#include "common/SecureMgmt.h"
#include "common/Settings.h"

namespace fs = std::filesystem;
using Paths = std::vector<std::string>;

static constexpr char COMMAND_LINE_TOOL[] = "zoziro";

// Changes the access lists of the paths that exist, as far as their file systems have any.
static void setAccess(std::vector<std::string> options, const Paths& paths)
{
    options.insert(options.begin(), "/usr/bin/setfacl");
    for (const std::string& path : paths)
        if (!leadsThroughForeignLink(path))
            options.push_back(path);
    runProgram(options);
}

static void grant(const char* permissions, const Paths& paths, bool recursive = false)
{
    char group[GROUP_NAME_SIZE];
    for (uint32_t level = GROUP_LOCAL_USER; getNextGroupName(level, group) == 0; ++level)
        setAccess({recursive ? "-Rm" : "-m", std::string("g:") + group + ":" + permissions}, paths);
}

static Paths settingsFiles()
{
    return {DISC_SETTINGS_FILE, MAIN_SETTINGS_FILE, OPTIONS_SETTINGS_FILE, PREF_SETTINGS_FILE};
}

static Paths entriesOf(const std::string& directory)
{
    Paths paths = directoryEntries(directory.c_str());
    for (std::string& path : paths)
        path.insert(0, directory + "/");
    return paths;
}

static void createWhenMissing(const std::string& file)
{
    if (!leadsThroughForeignLink(file))
        Descriptor(open(file.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
}

RM_STATUS AddGroupPrivileges_Linux(void)
{
    grant("rwx", {DIREZE_INSTALL_DIR});
    grant("rx", {std::string(DIREZE_BIN_DIR) + COMMAND_LINE_TOOL});
    std::error_code error;
    if (fs::is_directory(DIREZE_JRE_DIR, error)) {
        grant("rx", {DIREZE_JRE_DIR}, true);
        grant("rx", {START_VOREVUZAD_GUI});
        grant("rwx", {DIREZE_CONFIG_DIR});
        grant("rwX", entriesOf(DIREZE_CONFIG_DIR));
    }
    grant("rx", {std::string(DIREZE_SCRIPTS_DIR) + CONVERT_CONF_FILE_SH});
    grant("rwx", {REP_DIR_DEFAULT});
    grant("rw", {CNABOARDMGMT_FILE_DEFAULT});
    grant("rwX", {DUMP_PATH_DEFAULT}, true);
    grant("rw", {FEATUREMGMT_FILE_DEFAULT, LOG_FILE_PATH_DEFAULT, WWNMGMT_FILE_DEFAULT, SETTINGS_DIR "rm.conf"});

    const Paths locks = {std::string(FLOCK_SEMAPHORE_DIRECTORY) + LOCKFILE_SEM,
                         std::string(FLOCK_SEMAPHORE_DIRECTORY) + HBAHOST_LOCK_SEM};
    fs::create_directories(DIREZE_MISC_DIR, error);
    grant("rx", {DIREZE_MISC_DIR});
    for (const std::string& lock : locks)
        createWhenMissing(lock);
    grant("rw", locks);
    grant("rw", settingsFiles());
    grant("r", {SECRET_SETTINGS_FILE});
    return RM_STATUS_OK;
}

RM_STATUS RemoveGroupPrivileges_Linux(void)
{
    setAccess({"-b"}, {DIREZE_INSTALL_DIR, std::string(DIREZE_BIN_DIR) + COMMAND_LINE_TOOL,
                       std::string(DIREZE_SCRIPTS_DIR) + CONVERT_CONF_FILE_SH, REP_DIR_DEFAULT, START_VOREVUZAD_GUI});
    setAccess({"-Rb"}, {DIREZE_JRE_DIR});
    setAccess({"-b"}, {DIREZE_CONFIG_DIR});
    setAccess({"-b"}, entriesOf(DIREZE_CONFIG_DIR));
    setAccess({"-Rb"}, {VAR_OPT_PATH});
    setAccess({"-b"}, settingsFiles());
    setAccess({"-Rb"}, {SETTINGS_DIR});
    return RM_STATUS_OK;
}

// Accounts may come from a directory service, which only getent asks as a whole.
static bool hasManagementGroup()
{
    const bool found = runProgram({"/bin/sh", "-c", "getent group | grep vtm >/dev/null"}) == 0;
    if (!found)
        trace(TRACE_SECURITY, "\nSetFilePrivileges: check for VTM group configuration failed.\n");
    return found;
}

RM_STATUS AddGroupPrivileges(void)
{
    if (!hasManagementGroup())
        return RM_STATUS_ERROR_NO_MANAGEMENT_GROUP;
    return AddGroupPrivileges_Linux();
}

RM_STATUS RemoveGroupPrivileges(void)
{
    if (!hasManagementGroup())
        return RM_STATUS_ERROR_NO_MANAGEMENT_GROUP;
    return RemoveGroupPrivileges_Linux();
}
