#include "common/GroupPermissions.h"

#include <acl/libacl.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <string>
#include <vector>

#include "common/FilesLinks.h"
#include "common/Log.h"
#include "common/SecureMgmt.h"
#include "common/SettingsNote.h"

namespace fs = std::filesystem;
using Paths = std::vector<std::string>;
using Commands = std::vector<std::vector<std::string>>;  // the options of setfacl, for one run each

static constexpr char COMMAND_LINE_TOOL[] = "zoziro";

// ---- Access lists

namespace {
// Changes access lists as far as their file systems have any. Members may exchange what lies behind a path at any
// time, so setfacl gets no path but files that are open here, and walks no directory itself.
class AccessChange {
public:
    explicit AccessChange(Commands commands) : m_commands(std::move(commands)) {}
    ~AccessChange() { run(); }
    AccessChange(const AccessChange&) = delete;
    AccessChange& operator=(const AccessChange&) = delete;

    void add(Descriptor file, int levelsBelow)
    {
        struct stat status;
        if (!file || fstat(file.get(), &status) != 0 || S_ISLNK(status.st_mode))
            return;
        if (levelsBelow > 0 && S_ISDIR(status.st_mode))
            for (const std::string& name : directoryEntries(file))
                add(Descriptor(openat(file.get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC)), levelsBelow - 1);
        m_files.push_back(std::move(file));
        if (m_files.size() == FILES_AT_ONCE)
            run();
    }

private:
    static constexpr size_t FILES_AT_ONCE = 128;

    void run()
    {
        std::error_code error;
        const fs::path process = fs::canonical("/proc/self", error);
        if (!m_files.empty() && !error) {
            for (std::vector<std::string> command : m_commands) {
                command.insert(command.begin(), "/usr/bin/setfacl");
                for (const Descriptor& file : m_files)
                    command.push_back(process / "fd" / std::to_string(file.get()));
                runProgram(command);
            }
        }
        m_files.clear();
    }

    const Commands m_commands;
    std::vector<Descriptor> m_files;
};
}  // namespace

static void changeAccess(Commands commands, const Paths& paths, bool recursive)
{
    constexpr int MAX_LEVELS = 100;  // a member can nest directories without end
    AccessChange change(std::move(commands));
    for (const std::string& path : paths)
        change.add(openWithoutForeignLinks(path, O_PATH), recursive ? MAX_LEVELS : 0);
}

static void grant(const char* permissions, const Paths& paths, bool recursive = false)
{
    Commands commands;
    char group[GROUP_NAME_SIZE];
    for (uint32_t level = GROUP_LOCAL_USER; getNextGroupName(level, group) == 0; ++level)
        commands.push_back({"-m", std::string("g:") + group + ":" + permissions});
    changeAccess(std::move(commands), paths, recursive);
}

static void strip(const Paths& paths, bool recursive = false)
{
    changeAccess({{"-b"}}, paths, recursive);
}

// ---- The installed files

namespace {
// Where they lie: as the note has it, else as the start of the library found it.
class Installation {
public:
    explicit Installation(bool isNoted)
        : m_install(noted(isNoted, "InstallDir", gInstallDir)),
          m_opt(noted(isNoted, "OptDir", gOptDir)),
          m_repository(noted(isNoted, "RepositoryDir", REP_DIR_DEFAULT))
    {
    }

    // What a path global stands for here.
    std::string operator()(const char* global) const
    {
        const bool isKnown = !m_install.empty() && !m_opt.empty();  // else paths would begin at the root directory
        return isKnown ? derivePath(global, m_install, m_opt) : "";
    }
    const std::string& repository() const { return m_repository; }

private:
    static std::string noted(bool isNoted, const char* key, const char* otherwise)
    {
        char value[256] = "";
        if (isNoted)
            getKeyValue(SETTINGS_NOTE_FILE, key, value, sizeof value);
        return *value ? value : otherwise;
    }

    const std::string m_install, m_opt, m_repository;
};
}  // namespace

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

static void grantLocks(const Installation& at)
{
    const Paths locks = {at(FLOCK_SEMAPHORE_DIRECTORY) + LOCKFILE_SEM,
                         at(FLOCK_SEMAPHORE_DIRECTORY) + HBAHOST_LOCK_SEM};
    fs::path directory;
    for (const fs::path& name : fs::path(at(DIREZE_MISC_DIR)))
        makeDirectoryWithoutForeignLinks(directory /= name, 0755);
    grant("rx", {at(DIREZE_MISC_DIR)});
    for (const std::string& lock : locks)
        openWithoutForeignLinks(lock, O_WRONLY | O_CREAT | O_EXCL, 0644);
    grant("rw", locks);
}

static void grantAll(const Installation& at)
{
    grant("rwx", {at(DIREZE_INSTALL_DIR)});
    grant("rx", {at(DIREZE_BIN_DIR) + COMMAND_LINE_TOOL});
    std::error_code error;
    if (fs::is_directory(at(DIREZE_JRE_DIR), error)) {
        grant("rx", {at(DIREZE_JRE_DIR)}, true);
        grant("rx", {at(START_VOREVUZAD_GUI)});
        grant("rwx", {at(DIREZE_CONFIG_DIR)});
        grant("rwX", entriesOf(at(DIREZE_CONFIG_DIR)));
    }
    grant("rx", {at(DIREZE_SCRIPTS_DIR) + CONVERT_CONF_FILE_SH});
    grant("rwx", {at.repository()});
    grant("rw", {at(CNABOARDMGMT_FILE_DEFAULT)});
    grant("rwX", {at(DUMP_PATH_DEFAULT)}, true);
    grant("rw",
          {at(FEATUREMGMT_FILE_DEFAULT), at(LOG_FILE_PATH_DEFAULT), at(WWNMGMT_FILE_DEFAULT), SETTINGS_DIR "rm.conf"});
    grantLocks(at);
    grant("rw", settingsFiles());
    grant("r", {SECRET_SETTINGS_FILE});
}

static void stripAll(const Installation& at)
{
    strip({at(DIREZE_INSTALL_DIR), at(DIREZE_BIN_DIR) + COMMAND_LINE_TOOL,
           at(DIREZE_SCRIPTS_DIR) + CONVERT_CONF_FILE_SH, at.repository(), at(START_VOREVUZAD_GUI)});
    strip({at(DIREZE_JRE_DIR)}, true);
    strip({at(DIREZE_CONFIG_DIR)});
    strip(entriesOf(at(DIREZE_CONFIG_DIR)));
    strip({at(VAR_OPT_PATH)}, true);
    strip(settingsFiles());
    strip({SETTINGS_DIR}, true);
}

// ---- The note, which is there from before the first grant until after the last removal

static bool canReadNote()
{
    std::string note;
    return readWholeFile(SETTINGS_NOTE_FILE, note);
}

RM_STATUS AddGroupPrivileges_Linux(void)
{
    if (geteuid() != 0) {
        grantAll(Installation(false));
        return RM_STATUS_OK;
    }
    for (;;) {  // a note that was just written is locked anew
        const FileChangeLock lock(SETTINGS_NOTE_FILE);
        if (canReadNote()) {
            grantAll(Installation(true));
            return RM_STATUS_OK;
        }
        if (errno != ENOENT || !writeSettingsNote())
            return RM_STATUS_ERROR_WRITING_FILE;
    }
}

RM_STATUS RemoveGroupPrivileges_Linux(void)
{
    const FileChangeLock lock(SETTINGS_NOTE_FILE);
    const bool isNoted = geteuid() == 0 && canReadNote();
    stripAll(Installation(isNoted));
    if (!isNoted)
        return RM_STATUS_OK;
    const bool isStillOpen = acl_extended_file(MAIN_SETTINGS_FILE) > 0 || acl_extended_file(DISC_SETTINGS_FILE) > 0;
    return !isStillOpen && restoreNotedSettings() ? RM_STATUS_OK : RM_STATUS_ERROR_WRITING_FILE;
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
