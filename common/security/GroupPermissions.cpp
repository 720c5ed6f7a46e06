#include "common/security/GroupPermissions.h"

#include <acl/libacl.h>
#include <fcntl.h>
#include <sys/acl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "common/FilesLinks.h"
#include "common/Log.h"
#include "common/SettingsLines.h"
#include "common/SettingsNote.h"
#include "common/locks/RootLock.h"
#include "common/security/SecureMgmt.h"

namespace fs = std::filesystem;
using Paths = std::vector<std::string>;
using Commands = std::vector<std::vector<std::string>>;  // the options of setfacl, for one run each
using Groups = std::vector<std::string>;                 // by their ids

static constexpr char COMMAND_LINE_TOOL[] = "zoziro";

// ---- The management groups

// Groups that are made anew have other ids, and the system gives the former ones to whoever comes next. So the note
// tells which ids have access.
static std::string notedIdOf(const char* group)
{
    char id[32] = "";
    getKeyValue(SETTINGS_NOTE_FILE, group, id, sizeof id);
    return id;
}

// Empty also while nobody tells whose id the noted one is.
static std::string presentIdOf(const char* group)
{
    const std::string id = findGroupId(group);
    return id == notedIdOf(group) ? id : "";
}

// Without those that have none.
static Groups managementGroups(std::string (*idOf)(const char* group))
{
    Groups groups;
    char name[GROUP_NAME_SIZE];
    for (uint32_t level = GROUP_LOCAL_USER; getNextGroupName(level, name) == 0; ++level)
        if (const std::string id = idOf(name); !id.empty())
            groups.push_back(id);
    return groups;
}

// ---- Access lists

static constexpr mode_t EXECUTABLE = S_IXUSR | S_IXGRP | S_IXOTH;
static constexpr int ALL_LEVELS = 100;  // a member can nest directories without end

static bool isProgram(const struct stat& status)
{
    return S_ISREG(status.st_mode) && status.st_mode & EXECUTABLE;
}

// What setfacl returns tells little: it fails for one missing group, and for one file of many. The list itself decides.
static bool isOpenTo(const Groups& groups, const std::string& path)
{
    if (acl_extended_file(path.c_str()) <= 0)
        return false;
    const std::unique_ptr<void, int (*)(void*)> list(acl_get_file(path.c_str(), ACL_TYPE_ACCESS), acl_free);
    const std::unique_ptr<void, int (*)(void*)> text(
        list ? acl_to_any_text(acl_t(list.get()), nullptr, '\n', TEXT_NUMERIC_IDS) : nullptr, acl_free);
    return text && std::ranges::any_of(groups, [&](const std::string& group) {
               return strstr(static_cast<const char*>(text.get()), ("\ngroup:" + group + ":").c_str());
           });
}

namespace {
// Changes access lists as far as their file systems have any. Members may exchange what lies behind a path at any
// time, so setfacl gets no path but files that are open here, and walks no directory itself.
class AccessChange {
public:
    AccessChange(Commands commands, bool sparesPrograms, Groups groups = {})
        : m_commands(std::move(commands)), m_sparesPrograms(sparesPrograms), m_groups(std::move(groups))
    {
    }
    ~AccessChange() { run(); }
    AccessChange(const AccessChange&) = delete;
    AccessChange& operator=(const AccessChange&) = delete;

    void add(Descriptor file, int levelsBelow)
    {
        struct stat status;
        if (!file || fstat(file.get(), &status) != 0 || S_ISLNK(status.st_mode) ||
            (m_sparesPrograms && isProgram(status)))
            return;
        if (levelsBelow > 0 && S_ISDIR(status.st_mode))
            for (const std::string& name : listDirectory(file))
                add(Descriptor(openat(file.get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC)), levelsBelow - 1);
        m_files.push_back(std::move(file));
        if (m_files.size() == FILES_AT_ONCE)
            run();
    }

    // Whether the groups have access to one of the files now. Those that are not root's do not count: their owners can
    // give access to them at any time.
    bool leavesAccess()
    {
        run();
        return m_leavesAccess;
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
            for (const Descriptor& file : m_files) {
                struct stat status;
                m_leavesAccess = m_leavesAccess || (fstat(file.get(), &status) == 0 && status.st_uid == 0 &&
                                                    isOpenTo(m_groups, process / "fd" / std::to_string(file.get())));
            }
        }
        m_files.clear();
    }

    const Commands m_commands;
    const bool m_sparesPrograms;
    const Groups m_groups;
    std::vector<Descriptor> m_files;
    bool m_leavesAccess = false;
};
}  // namespace

// Members can move root's files about in the directories that they may write, and root runs scripts that are its own.
// So no program becomes writable, and nothing else becomes a program: permissions have X, never x.
static void grant(const std::string& permissions, const Paths& paths, int levelsBelow = 0, int openFlags = 0)
{
    Commands commands;
    for (const std::string& group : managementGroups(presentIdOf))
        commands.push_back({"-m", "g:" + group + ":" + permissions});
    AccessChange change(std::move(commands), permissions.find('w') != std::string::npos);
    for (const std::string& path : paths)
        change.add(openWithoutForeignLinks(path, O_PATH | openFlags), levelsBelow);
}

namespace {
struct Removal {
    Commands commands;
    Groups groups;  // who must not have access any more
};
}  // namespace

// False when they still have.
static bool strip(const Removal& removal, const Paths& paths, int levelsBelow = 0)
{
    AccessChange change(removal.commands, false, removal.groups);
    for (const std::string& path : paths)
        change.add(openWithoutForeignLinks(path, O_PATH), levelsBelow);
    return !change.leavesAccess();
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

static constexpr std::chrono::seconds LONGEST_CHANGE(30);

// Who changes one puts a new file with the access list that he found in its place. So their lists are changed while
// nobody else of root's processes changes a file.
static Paths settingsFiles()
{
    return {DISC_SETTINGS_FILE, MAIN_SETTINGS_FILE, OPTIONS_SETTINGS_FILE, PREF_SETTINGS_FILE};
}

// One that was made by taking the lock has the mode of a program.
static void prepareLockFile(const std::string& path)
{
    const Descriptor file = openWithoutForeignLinks(path, O_RDONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK, 0644);
    struct stat status;
    if (file && fstat(file.get(), &status) == 0 && isProgram(status) && status.st_size == 0)
        fchmod(file.get(), status.st_mode & ACCESSPERMS & ~EXECUTABLE);
}

static void grantLocks(const Installation& at)
{
    const Paths locks = {at(FLOCK_SEMAPHORE_DIRECTORY) + LOCKFILE_SEM,
                         at(FLOCK_SEMAPHORE_DIRECTORY) + HBAHOST_LOCK_SEM};
    fs::path directory;
    for (const fs::path& name : fs::path(at(DIREZE_MISC_DIR)))
        createDirectoryWithoutForeignLinks(directory /= name, 0755);
    grant("rX", {at(DIREZE_MISC_DIR)});
    for (const std::string& lock : locks)
        prepareLockFile(lock);
    grant("rw", locks, 0, O_NOFOLLOW);
}

static bool liesIn(const fs::path& path, const fs::path& directory)
{
    return path.lexically_normal().string().starts_with(directory.lexically_normal().string());
}

// In the install directory a member can give any name to a link of root's: none leads a right to write elsewhere.
static bool grantAll(const Installation& at)
{
    grant("rwX", {at(DIREZE_INSTALL_DIR)});
    grant("rX", {at(DIREZE_BIN_DIR) + COMMAND_LINE_TOOL});
    std::error_code error;
    if (fs::is_directory(at(DIREZE_JRE_DIR), error)) {
        grant("rX", {at(DIREZE_JRE_DIR)}, ALL_LEVELS);
        grant("rX", {at(START_VOREVUZAD_GUI)});
        grant("rwX", {at(DIREZE_CONFIG_DIR)}, 1, O_NOFOLLOW);
    }
    grant("rX", {at(DIREZE_SCRIPTS_DIR) + CONVERT_CONF_FILE_SH});
    grant("rwX", {at.repository()}, 0, liesIn(at.repository(), at(DIREZE_INSTALL_DIR)) ? O_NOFOLLOW : 0);
    grant("rw", {at(CNABOARDMGMT_FILE_DEFAULT)});
    grant("rwX", {at(DUMP_PATH_DEFAULT)}, ALL_LEVELS);
    grant("rw",
          {at(FEATUREMGMT_FILE_DEFAULT), at(LOG_FILE_PATH_DEFAULT), at(WWNMGMT_FILE_DEFAULT), SETTINGS_DIR "rm.conf"});
    grantLocks(at);
    const RootLock lock("settings", LONGEST_CHANGE);
    if (lock.isBusy())
        return false;
    grant("rw", settingsFiles());
    grant("r", {SECRET_SETTINGS_FILE});
    return isOpenTo(managementGroups(findGroupId), MAIN_SETTINGS_FILE);  // without it they cannot start the library
}

static bool stripAll(const Installation& at, const Removal& removal)
{
    bool isClosed =
        strip(removal, {at(DIREZE_INSTALL_DIR), at(DIREZE_BIN_DIR) + COMMAND_LINE_TOOL,
                        at(DIREZE_SCRIPTS_DIR) + CONVERT_CONF_FILE_SH, at.repository(), at(START_VOREVUZAD_GUI)});
    isClosed &= strip(removal, {at(DIREZE_JRE_DIR)}, ALL_LEVELS);
    isClosed &= strip(removal, {at(DIREZE_CONFIG_DIR)}, 1);
    isClosed &= strip(removal, {at(VAR_OPT_PATH)}, ALL_LEVELS);
    const RootLock lock("settings", LONGEST_CHANGE);
    if (lock.isBusy())
        return false;
    isClosed &= strip(removal, settingsFiles());
    isClosed &= strip(removal, {SETTINGS_DIR}, ALL_LEVELS);
    return isClosed;
}

// ---- The note, which is there from before the first grant until after the last removal

static bool canReadNote()
{
    std::string note;
    return readWholeFile(SETTINGS_NOTE_FILE, note);
}

// Takes access away from the former ids of groups that were made anew. While a directory service is silent, its groups
// keep theirs.
static bool noteGroups(const Installation& at)
{
    std::string note;
    if (!readWholeFile(SETTINGS_NOTE_FILE, note))
        return false;
    std::map<std::string, std::string> ids;
    std::vector<KeyValue> changes;
    Removal former;
    char group[GROUP_NAME_SIZE];
    for (uint32_t level = GROUP_LOCAL_USER; getNextGroupName(level, group) == 0; ++level) {
        const std::string noted(findValue(note, group).value_or("")), id = findGroupId(group);
        const auto& [name, present] = *ids.emplace(group, id.empty() ? noted : id).first;
        if (present != noted)
            changes.push_back({name, present});
        if (!noted.empty())
            former.groups.push_back(noted);
    }
    std::erase_if(former.groups, [&](const std::string& id) {
        return std::ranges::any_of(ids, [&](const auto& present) { return present.second == id; });
    });
    for (const std::string& id : former.groups)
        former.commands.push_back({"-n", "-x", "g:" + id});
    if (!former.groups.empty() && !(strip(former, {at(DIREZE_MISC_DIR)}, 1) && stripAll(at, former)))
        return false;
    return changes.empty() || replaceKeyValues(SETTINGS_NOTE_FILE, ':', changes) == RM_STATUS_OK;
}

RM_STATUS AddGroupPrivileges_Linux(void)
{
    if (geteuid() != 0)
        return RM_STATUS_ERROR_WRITING_FILE;
    const RootLock lock("groups", LONGEST_CHANGE);
    const bool isNoted = canReadNote();
    if (lock.isBusy() || (!isNoted && (errno != ENOENT || !writeSettingsNote())))
        return RM_STATUS_ERROR_WRITING_FILE;
    const Installation at(true);
    return noteGroups(at) && grantAll(at) ? RM_STATUS_OK : RM_STATUS_ERROR_WRITING_FILE;
}

RM_STATUS RemoveGroupPrivileges_Linux(void)
{
    if (geteuid() != 0)
        return RM_STATUS_ERROR_WRITING_FILE;
    const RootLock lock("groups", LONGEST_CHANGE);
    const bool isNoted = canReadNote();
    if (lock.isBusy() || (!isNoted && errno != ENOENT))
        return RM_STATUS_ERROR_WRITING_FILE;
    Removal all{{{"-b"}}, managementGroups(findGroupId)};
    std::ranges::copy(managementGroups(notedIdOf), std::back_inserter(all.groups));
    if (!stripAll(Installation(isNoted), all))
        return RM_STATUS_ERROR_WRITING_FILE;
    if (!isNoted)
        return RM_STATUS_OK;
    const bool isStillOpen = acl_extended_file(MAIN_SETTINGS_FILE) > 0 || acl_extended_file(DISC_SETTINGS_FILE) > 0;
    return !isStillOpen && restoreSettingsAndRemoveNote() ? RM_STATUS_OK : RM_STATUS_ERROR_WRITING_FILE;
}

static bool checkManagementGroup()
{
    const bool found = hasManagementGroup();
    if (!found)
        trace(TRACE_SECURITY, "\nSetFilePrivileges: check for VTM group configuration failed.\n");
    return found;
}

RM_STATUS AddGroupPrivileges(void)
{
    if (!checkManagementGroup())
        return RM_STATUS_ERROR_NO_MANAGEMENT_GROUP;
    return AddGroupPrivileges_Linux();
}

RM_STATUS RemoveGroupPrivileges(void)
{
    if (!checkManagementGroup())
        return RM_STATUS_ERROR_NO_MANAGEMENT_GROUP;
    return RemoveGroupPrivileges_Linux();
}
