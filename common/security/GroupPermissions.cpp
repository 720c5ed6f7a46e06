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
// Each entry contains the options for one run of setfacl, such as {"-m", "g:100:rw"}. The paths of the files are added
// later.
using Commands = std::vector<std::vector<std::string>>;
using Groups = std::vector<std::string>;  // group ids as decimal texts

static constexpr char COMMAND_LINE_TOOL[] = "zoziro";

// ---- The management groups

// Returns the id that a group had when it was given access, or an empty text. If a group is deleted and created again,
// it gets a new id, and the old id can belong to another group.
static std::string readGroupIdFromSettingsNote(const char* group)
{
    char id[32] = "";
    getKeyValue(SETTINGS_NOTE_FILE, group, id, sizeof id);
    return id;
}

// Returns the current id of a group. Returns an empty text if the group does not exist, or if its id has changed since
// the group was given access.
static std::string findGroupIdIfUnchanged(const char* group)
{
    const std::string id = findGroupId(group);
    return id == readGroupIdFromSettingsNote(group) ? id : "";
}

// Lists the ids of the management groups. Groups for which findId() returns an empty text are left out.
static Groups listManagementGroupIds(std::string (*findId)(const char* group))
{
    Groups groups;
    char name[GROUP_NAME_SIZE];
    for (uint32_t level = GROUP_LOCAL_USER; getNextGroupName(level, name) == 0; ++level)
        if (const std::string id = findId(name); !id.empty())
            groups.push_back(id);
    return groups;
}

// ---- Access lists

static constexpr mode_t EXECUTABLE = S_IXUSR | S_IXGRP | S_IXOTH;

// Values for the parameter levelsBelow of AccessChange::add(): how much of the content of a directory is changed
static constexpr int NO_CONTENT = 0;
static constexpr int DIRECT_CONTENT = 1;
static constexpr int ALL_LEVELS = 100;  // not unlimited, because group members can nest directories endlessly

static bool isExecutableFile(const struct stat& status)
{
    return S_ISREG(status.st_mode) && status.st_mode & EXECUTABLE;
}

// The exit status of setfacl does not say this, because setfacl also fails for other reasons.
bool hasAccessListEntryForAnyGroup(const Groups& groups, const std::string& path)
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
// Changes access lists with setfacl. Members of the management groups can replace a file at any time. So this class
// opens the files first, also those in directories, and passes only the paths of open files to setfacl
// (/proc/PID/fd/N).
class AccessChange {
public:
    AccessChange(Commands commands, bool skipsPrograms, Groups groups = {})
        : m_commands(std::move(commands)), m_skipsPrograms(skipsPrograms), m_groups(std::move(groups))
    {
    }
    ~AccessChange() { changeAccessLists(); }  // changes the files that are still waiting in m_files
    AccessChange(const AccessChange&) = delete;
    AccessChange& operator=(const AccessChange&) = delete;

    // Adds a file or a directory to the change. levelsBelow says how much of a directory's content is included: 0 for
    // nothing, 1 for its direct content.
    void add(Descriptor file, int levelsBelow)
    {
        struct stat status;
        if (!file || fstat(file.get(), &status) != 0)
            return recordFailure(errno);
        if (S_ISLNK(status.st_mode) || (m_skipsPrograms && isExecutableFile(status)))
            return;
        if (levelsBelow > 0 && S_ISDIR(status.st_mode)) {
            std::vector<std::string> names;
            if (!readDirectory(file, names))
                recordFailure(errno);
            for (const std::string& name : names)
                add(Descriptor(openat(file.get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC)), levelsBelow - 1);
        }
        m_files.push_back(std::move(file));
        if (m_files.size() == MAX_OPEN_FILES)
            changeAccessLists();
    }

    // Changes the access lists of the files that were added since the last call.
    void changeAccessLists()
    {
        std::error_code error;
        const fs::path process = fs::canonical("/proc/self", error);  // setfacl would find itself at "/proc/self"
        if (!m_files.empty() && !error) {
            for (std::vector<std::string> command : m_commands) {
                command.insert(command.begin(), "/usr/bin/setfacl");
                for (const Descriptor& file : m_files)
                    command.push_back(process / "fd" / std::to_string(file.get()));
                runProgram(command);
            }
            for (const Descriptor& file : m_files) {
                struct stat status;
                m_isAccessLeft = m_isAccessLeft ||
                                 (fstat(file.get(), &status) == 0 && status.st_uid == 0 &&
                                  hasAccessListEntryForAnyGroup(m_groups, process / "fd" / std::to_string(file.get())));
            }
        }
        m_files.clear();
    }

    // Returns whether one of the groups may still have access to a file, also because the file could not be opened.
    // Files of other users do not count, because their owners can give access to anybody.
    bool isAccessLeft() const { return m_isAccessLeft; }

private:
    // Records that a file or directory could not be opened or read. After a lack of descriptors or memory, the groups
    // may still have access, and the removal can be repeated. Other errors do not count: they can be permanent, and
    // members could cause some of them to prevent the removal.
    void recordFailure(int error)
    {
        m_isAccessLeft = m_isAccessLeft || error == EMFILE || error == ENFILE || error == ENOMEM;
    }

    // The files remain open until setfacl has run. The system limits how many files a process can have open.
    static constexpr size_t MAX_OPEN_FILES = 128;

    const Commands m_commands;
    const bool m_skipsPrograms;
    const Groups m_groups;
    std::vector<Descriptor> m_files;
    bool m_isAccessLeft = false;
};
}  // namespace

// Gives the management groups these permissions. levelsBelow is explained at AccessChange::add().
//
// Root runs scripts from directories that members can write, and a member can give any file the name of such a script.
// So no file may be both executable and writable for members:
// - If the permissions contain "w", programs are skipped.
// - The permissions may contain "X", but never "x", which would make every file executable.
static void grantGroupAccess(const std::string& permissions, const Paths& paths, int levelsBelow = 0, int openFlags = 0)
{
    Commands commands;
    // Only groups whose id was stored by updateGroupIdsInSettingsNote() get access. Without this id, nobody could
    // remove the access after the group is deleted.
    for (const std::string& group : listManagementGroupIds(findGroupIdIfUnchanged))
        commands.push_back({"-m", "g:" + group + ":" + permissions});  // options of setfacl
    const bool skipsPrograms = permissions.find('w') != std::string::npos;
    AccessChange change(std::move(commands), skipsPrograms);
    for (const std::string& path : paths)
        change.add(openUnlessLinkOfOtherUser(path, O_PATH | openFlags), levelsBelow);
}

namespace {
struct Removal {
    Commands commands;
    Groups groups;  // the groups that must have no access after the commands
};
}  // namespace

// Removes access to these files. Returns false if one of the groups may still have access.
static bool removeGroupAccess(const Removal& removal, const Paths& paths, int levelsBelow = 0)
{
    AccessChange change(removal.commands, /* skipsPrograms */ false, removal.groups);
    for (const std::string& path : paths)
        change.add(openUnlessLinkOfOtherUser(path, O_PATH), levelsBelow);
    change.changeAccessLists();
    return !change.isAccessLeft();
}

// ---- The installed files

namespace {
// The paths of the installed files. Members of the management groups may have changed them in the settings. So the
// paths are read from the settings note if it exists (see SettingsNote.h).
class Installation {
public:
    // `settingsNote` is the content of the note, or empty if there is no note.
    explicit Installation(std::string_view settingsNote)
        : m_install(findPath(settingsNote, "InstallDir", gInstallDir)),
          m_opt(findPath(settingsNote, "OptDir", gOptDir)),
          m_repository(findPath(settingsNote, "RepositoryDir", REP_DIR_DEFAULT))
    {
    }

    // Converts a path variable of Settings.h, such as DIREZE_BIN_DIR, to a path of this installation. m_install and
    // m_opt replace the directories that this process has read at its start.
    std::string path(const char* global) const
    {
        // If the install directory or the opt directory is not known, computePathFromBaseDirectories() would return a
        // path that begins at the root directory.
        const bool isKnown = !m_install.empty() && !m_opt.empty();
        return isKnown ? computePathFromBaseDirectories(global, m_install, m_opt) : "";
    }
    const std::string& repository() const { return m_repository; }

private:
    static std::string findPath(std::string_view settingsNote, const char* key, const char* defaultPath)
    {
        const std::string_view path = findValue(settingsNote, key).value_or("");
        return std::string(path.empty() ? defaultPath : path);
    }

    const std::string m_install, m_opt, m_repository;
};
}  // namespace

static constexpr std::chrono::seconds MAX_WAIT(30);

// Callers must hold RootLock("settings") while they change the access lists of these files. If another process replaced
// a file at the same time, the new file would get the old access list.
static Paths listSettingsFiles()
{
    return {DISC_SETTINGS_FILE, MAIN_SETTINGS_FILE, OPTIONS_SETTINGS_FILE, PREF_SETTINGS_FILE};
}

// Creates the lock file if it is missing. RM_createSemaphore() creates executable lock files, which grantGroupAccess()
// would skip like programs. So this function removes the permission to execute the file.
//
// A file with content is no lock file, but a program to which a member may have given this name. It must remain
// executable, so that grantGroupAccess() skips it.
static void createNonExecutableLockFile(const std::string& path)
{
    const Descriptor file = openUnlessLinkOfOtherUser(path, O_RDONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK, 0644);
    struct stat status;
    if (file && fstat(file.get(), &status) == 0 && isExecutableFile(status) && status.st_size == 0)
        fchmod(file.get(), status.st_mode & ACCESSPERMS & ~EXECUTABLE);
}

static void grantGroupAccessToLockFiles(const Installation& installation)
{
    const Paths locks = {installation.path(FLOCK_SEMAPHORE_DIRECTORY) + LOCKFILE_SEM,
                         installation.path(FLOCK_SEMAPHORE_DIRECTORY) + HBAHOST_LOCK_SEM};
    fs::path directory;
    // Create the directory of the lock files, with all directories above it.
    for (const fs::path& name : fs::path(installation.path(DIREZE_MISC_DIR))) {
        directory /= name;
        createDirectoryUnlessLinkOfOtherUser(directory, 0755);
    }
    grantGroupAccess("rX", {installation.path(DIREZE_MISC_DIR)});
    for (const std::string& lock : locks)
        createNonExecutableLockFile(lock);
    // Do not follow links. Members can write the lock files after this call, and a member could have moved a link of
    // root to this path.
    grantGroupAccess("rw", locks, NO_CONTENT, O_NOFOLLOW);
}

// Returns whether the path begins with this directory. The directory must end with a slash. Otherwise "/opt/ab" would
// count as a path in "/opt/a".
static bool isInDirectory(const fs::path& path, const fs::path& directory)
{
    return path.lexically_normal().string().starts_with(directory.lexically_normal().string());
}

static void grantGroupAccessToFrontEnd(const Installation& installation)
{
    // The front end needs Java. Without Java, members do not need the files of the front end either.
    std::error_code error;
    if (!fs::is_directory(installation.path(DIREZE_JRE_DIR), error))
        return;
    grantGroupAccess("rX", {installation.path(DIREZE_JRE_DIR)}, ALL_LEVELS);
    grantGroupAccess("rX", {installation.path(START_VOREVUZAD_GUI)});
    grantGroupAccess("rwX", {installation.path(DIREZE_CONFIG_DIR)}, DIRECT_CONTENT, O_NOFOLLOW);
}

// Returns false if the members cannot use the library, because they have no access to the main settings file.
static bool grantGroupAccessToSettings()
{
    // Without this lock, another process could replace a settings file, and give the new file the old access list.
    const RootLock lock("settings", MAX_WAIT);
    if (lock.isBusy())
        return false;
    grantGroupAccess("rw", listSettingsFiles());
    grantGroupAccess("r", {SECRET_SETTINGS_FILE});
    return hasAccessListEntryForAnyGroup(listManagementGroupIds(findGroupId), MAIN_SETTINGS_FILE);
}

// Gives the management groups access to all installed files that their members need. Returns false if the members
// cannot use the library.
//
// A member must not get access to other files of root. He can rename files in the install directory, and so move a link
// of root to a path that gets the permission "w". So links are not followed there (O_NOFOLLOW).
static bool grantGroupAccessToInstalledFiles(const Installation& installation)
{
    // Members can change the files that list the remote hosts. These files are directly in the install directory.
    grantGroupAccess("rwX", {installation.path(DIREZE_INSTALL_DIR)});
    grantGroupAccess("rX", {installation.path(DIREZE_BIN_DIR) + COMMAND_LINE_TOOL});
    grantGroupAccessToFrontEnd(installation);
    grantGroupAccess("rX", {installation.path(DIREZE_SCRIPTS_DIR) + CONVERT_CONF_FILE_SH});
    const std::string& repository = installation.repository();
    const bool canMembersRenameRepository = isInDirectory(repository, installation.path(DIREZE_INSTALL_DIR));
    grantGroupAccess("rwX", {repository}, NO_CONTENT, canMembersRenameRepository ? O_NOFOLLOW : 0);
    grantGroupAccess("rw", {installation.path(CNABOARDMGMT_FILE_DEFAULT)});
    grantGroupAccess("rwX", {installation.path(DUMP_PATH_DEFAULT)}, ALL_LEVELS);
    grantGroupAccess("rw", {installation.path(FEATUREMGMT_FILE_DEFAULT), installation.path(LOG_FILE_PATH_DEFAULT),
                            installation.path(WWNMGMT_FILE_DEFAULT), SETTINGS_DIR "rm.conf"});
    grantGroupAccessToLockFiles(installation);
    return grantGroupAccessToSettings();
}

static bool removeGroupAccessToInstalledFiles(const Installation& installation, const Removal& removal)
{
    bool isRemoved = removeGroupAccess(
        removal, {installation.path(DIREZE_INSTALL_DIR), installation.path(DIREZE_BIN_DIR) + COMMAND_LINE_TOOL,
                  installation.path(DIREZE_SCRIPTS_DIR) + CONVERT_CONF_FILE_SH, installation.repository(),
                  installation.path(START_VOREVUZAD_GUI)});
    isRemoved &= removeGroupAccess(removal, {installation.path(DIREZE_JRE_DIR)}, ALL_LEVELS);
    isRemoved &= removeGroupAccess(removal, {installation.path(DIREZE_CONFIG_DIR)}, DIRECT_CONTENT);
    isRemoved &= removeGroupAccess(removal, {installation.path(VAR_OPT_PATH)}, ALL_LEVELS);
    // Without this lock, another process could replace a settings file, and give the new file the old access list.
    const RootLock lock("settings", MAX_WAIT);
    if (lock.isBusy())
        return false;
    isRemoved &= removeGroupAccess(removal, listSettingsFiles());
    isRemoved &= removeGroupAccess(removal, {SETTINGS_DIR}, ALL_LEVELS);
    return isRemoved;
}

// ---- The settings note (see SettingsNote.h). It exists before the first group gets access, and until all groups have
// lost their access.

// Removes the access of these group ids to the installed files. All other groups keep their access.
static bool removeAccessOfGroupIds(const Groups& ids, const Installation& installation)
{
    Removal removal{.commands = {}, .groups = ids};
    // The options of setfacl: -x removes the entry of a group, and -n keeps the permission mask of the file.
    for (const std::string& id : ids)
        removal.commands.push_back({"-n", "-x", "g:" + id});
    // removeGroupAccessToInstalledFiles() does not change the directory "misc" with the lock files. So this directory
    // needs a call of its own.
    return removeGroupAccess(removal, {installation.path(DIREZE_MISC_DIR)}, DIRECT_CONTENT) &&
           removeGroupAccessToInstalledFiles(installation, removal);
}

// Writes the current ids of the management groups to the settings note (see SettingsNote.h). The old id of a group
// first loses its access. A group that is not found keeps its access, because a directory service may just not reply.
static bool updateGroupIdsInSettingsNote(const Installation& installation)
{
    std::string note;
    if (!readWholeFile(SETTINGS_NOTE_FILE, note))
        return false;
    struct ManagementGroupIds {
        std::string groupName, oldId, newId;
    };
    std::vector<ManagementGroupIds> groups;
    char name[GROUP_NAME_SIZE];
    for (uint32_t level = GROUP_LOCAL_USER; getNextGroupName(level, name) == 0; ++level) {
        const std::string oldId(findValue(note, name).value_or("")), currentId = findGroupId(name);
        groups.push_back({name, oldId, currentId.empty() ? oldId : currentId});
    }

    // An old id keeps its access if it now belongs to another management group.
    Groups unusedIds;
    for (const ManagementGroupIds& group : groups)
        if (!group.oldId.empty() && std::ranges::count(groups, group.oldId, &ManagementGroupIds::newId) == 0)
            unusedIds.push_back(group.oldId);
    if (!unusedIds.empty() && !removeAccessOfGroupIds(unusedIds, installation))
        return false;

    std::vector<KeyValue> changedLines;
    for (const ManagementGroupIds& group : groups)
        if (group.newId != group.oldId)
            changedLines.push_back({group.groupName, group.newId});
    return changedLines.empty() || replaceKeyValues(SETTINGS_NOTE_FILE, ':', changedLines) == RM_STATUS_OK;
}

RM_STATUS AddGroupPrivileges_Linux(void)
{
    if (geteuid() != 0)
        return RM_STATUS_ERROR_WRITING_FILE;
    const RootLock lock("groups", MAX_WAIT);
    if (lock.isBusy())
        return RM_STATUS_ERROR_WRITING_FILE;
    // Members of the management groups will be able to change the settings files. So first copy some settings to the
    // settings note, from which root then reads them (see SettingsNote.h).
    std::string note;
    const bool isNoteReady = readWholeFile(SETTINGS_NOTE_FILE, note) ||
                             (errno == ENOENT && copySettingsToNote() && readWholeFile(SETTINGS_NOTE_FILE, note));
    if (!isNoteReady)
        return RM_STATUS_ERROR_WRITING_FILE;
    const Installation installation(note);
    return updateGroupIdsInSettingsNote(installation) && grantGroupAccessToInstalledFiles(installation)
               ? RM_STATUS_OK
               : RM_STATUS_ERROR_WRITING_FILE;
}

RM_STATUS RemoveGroupPrivileges_Linux(void)
{
    if (geteuid() != 0)
        return RM_STATUS_ERROR_WRITING_FILE;
    const RootLock lock("groups", MAX_WAIT);
    if (lock.isBusy())
        return RM_STATUS_ERROR_WRITING_FILE;
    // The settings note is a file with root's copies of some settings (see SettingsNote.h). It exists as long as the
    // management groups have access to the settings files.
    std::string note;
    const bool hasSettingsNote = readWholeFile(SETTINGS_NOTE_FILE, note);
    const bool isUnreadable = !hasSettingsNote && errno != ENOENT;  // the note exists, but cannot be read
    if (isUnreadable)
        return RM_STATUS_ERROR_WRITING_FILE;
    Removal removal;
    removal.commands.push_back({"-b"});  // this option of setfacl removes all entries of an access list
    removal.groups = listManagementGroupIds(findGroupId);
    // A group may have got another id since it was given access. Its old id must lose the access, too.
    std::ranges::copy(listManagementGroupIds(readGroupIdFromSettingsNote), std::back_inserter(removal.groups));
    const Installation installation(note);
    if (!removeGroupAccessToInstalledFiles(installation, removal))
        return RM_STATUS_ERROR_WRITING_FILE;
    if (!hasSettingsNote)
        return RM_STATUS_OK;
    // Remove the settings note only if the files that it protects have no access lists any more.
    // removeGroupAccessToInstalledFiles() has checked only the groups, but an access list can also name a user.
    const bool hasAccessList = acl_extended_file(MAIN_SETTINGS_FILE) > 0 || acl_extended_file(DISC_SETTINGS_FILE) > 0;
    return !hasAccessList && restoreSettingsAndRemoveNote() ? RM_STATUS_OK : RM_STATUS_ERROR_WRITING_FILE;
}

// Returns whether this host has at least one of the management groups, and logs if it has none.
static bool checkThatAManagementGroupExists()
{
    const bool found = hasManagementGroup();
    if (!found)
        trace(TRACE_SECURITY, "\nSetFilePrivileges: check for VTM group configuration failed.\n");
    return found;
}

// Gives the management groups access to the installed files.
RM_STATUS AddGroupPrivileges(void)
{
    if (!checkThatAManagementGroupExists())
        return RM_STATUS_ERROR_NO_MANAGEMENT_GROUP;
    return AddGroupPrivileges_Linux();
}

// Removes the access that AddGroupPrivileges() has given to the management groups.
RM_STATUS RemoveGroupPrivileges(void)
{
    // The settings note exists until all access has been removed (see SettingsNote.h). The groups may have been deleted
    // earlier. Their ids then still have access, and the system can give these ids to new groups.
    if (!canManagementGroupsWriteSettings() && !checkThatAManagementGroupExists())
        return RM_STATUS_ERROR_NO_MANAGEMENT_GROUP;
    return RemoveGroupPrivileges_Linux();
}
