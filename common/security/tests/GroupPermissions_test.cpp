// CTest runs this file on a simulated host: --clock-speed 20
//
// Time runs 20 times faster on this host, because a test waits for a lock until the time limit of 30 seconds.
#include "common/security/GroupPermissions.h"

#include <acl/libacl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <functional>

#include "common/Files.h"
#include "common/Settings.h"
#include "common/locks/RootLock.h"
#include "simulation/testing/ForeignLock.h"
#include "simulation/testing/TestAccounts.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// The directories of the installation that these tests use. Blanks and dollar signs in their names must do no harm.
static const std::string INSTALL = "/opt/dovove/adapter $HOME manager/";
static const std::string DATA = "/var/opt/dovove/my data/";

// Copies the installation to INSTALL and DATA. Other users have no access to most of the copied files, until a test
// calls AddGroupPrivileges().
class GroupPermissions : public testing::Test {
protected:
    GroupPermissions()
    {
        fs::copy("/opt/dovove/vorevuzad", INSTALL, fs::copy_options::recursive);
        fs::copy("/var/opt/dovove/vorevuzad", DATA, fs::copy_options::recursive);
        strcpy(gInstallDir, INSTALL.c_str());
        strcpy(gOptDir, DATA.c_str());
        initDirPaths();
        strcpy(REP_DIR_DEFAULT, (INSTALL + "repository").c_str());
        replaceKeyValue(MAIN_SETTINGS_FILE, "InstallDir", gInstallDir);
        replaceKeyValue(MAIN_SETTINGS_FILE, "OptDir", gOptDir);
        replaceKeyValue(MAIN_SETTINGS_FILE, "RepositoryDir", REP_DIR_DEFAULT);
        fs::remove_all(INSTALL + "misc");  // AddGroupPrivileges() must create this directory for the lock files
        for (const char* file : {"config/hosts", "config/old/deep", "jre/lib/rt", "jre/java"})
            writeFile(INSTALL + file);
        for (const char* dump : {"Dump/1/core", "Dump/text"})
            writeFile(DATA + dump);
        for (const char* log : {"rm.log", "cnaboardmgmt.log", "featuremgmt.log", "wwnmgmt.log"})
            writeFile(DATA + "logs/" + log);
        // Only root has access to these files, until AddGroupPrivileges() gives access to the groups.
        for (const char* program : {"bin/zoziro", "vorevuzad", "jre/java", "scripts/convert_conf_file.sh"})
            chmod((INSTALL + program).c_str(), 0700);
        for (const char* folder : {"jre/lib", "config", "repository"})
            chmod((INSTALL + folder).c_str(), 0700);
        chmod((DATA + "Dump").c_str(), 0700);
        chmod((DATA + "Dump/1").c_str(), 0700);
    }
    ~GroupPermissions() override
    {
        fs::remove_all(INSTALL);
        fs::remove_all(DATA);
    }

    static void writeFile(const std::string& path)
    {
        fs::create_directories(fs::path(path).parent_path());
        ASSERT_TRUE(replaceFile(path.c_str(), "text", 0600)) << path;
    }
};

static constexpr gid_t NO_GROUP = 0;

// Returns what a member of this group may do with a file, as some of the letters "rwx". NO_GROUP stands for a user who
// is in none of the management groups.
static std::string readPermissions(gid_t group, const std::string& path)
{
    constexpr gid_t NOGROUP_OF_SYSTEM = 65534;
    constexpr uid_t USER = 1234;
    constexpr int SETUP_FAILED = W_OK | X_OK;  // the result "wx", which no test expects
    const pid_t child = fork();
    if (child == 0) {
        if (setgroups(group == NO_GROUP ? 0 : 1, &group) || setgid(NOGROUP_OF_SYSTEM) || setuid(USER))
            _exit(SETUP_FAILED);
        int rights = 0;
        for (const int right : {R_OK, W_OK, X_OK})
            if (access(path.c_str(), right) == 0)
                rights |= right;
        _exit(rights);
    }
    int status = 0;
    waitpid(child, &status, 0);
    const int rights = WEXITSTATUS(status);
    return std::string(rights & R_OK ? "r" : "") + (rights & W_OK ? "w" : "") + (rights & X_OK ? "x" : "");
}

static gid_t getGroupId(const char* name)
{
    return getgrnam(name)->gr_gid;
}

// Returns what a member of the highest management group may do with a file.
static std::string readPermissionsOfAdmin(const std::string& path)
{
    return readPermissions(getGroupId("vtmadmin"), path);
}

static ino_t readInode(const std::string& path)
{
    struct stat status {};
    EXPECT_EQ(stat(path.c_str(), &status), 0) << path;
    return status.st_ino;
}

static const struct {
    std::string path;
    const char *accessOfMembers, *accessOfOthers;
} INSTALLED_FILES[] = {
    {INSTALL, "rwx", "rx"},
    {INSTALL + "bin/zoziro", "rx", ""},
    {INSTALL + "jre/lib/rt", "r", ""},
    {INSTALL + "jre/java", "rx", ""},
    {INSTALL + "vorevuzad", "rx", ""},
    {INSTALL + "config", "rwx", ""},
    {INSTALL + "config/hosts", "rw", ""},
    {INSTALL + "config/old", "rwx", ""},
    {INSTALL + "config/old/deep", "", ""},
    {INSTALL + "scripts/convert_conf_file.sh", "rx", ""},
    {INSTALL + "scripts/start_vorevuzad.sh", "rx", "rx"},
    {INSTALL + "repository", "rwx", ""},
    {DATA + "logs/rm.log", "rw", ""},
    {DATA + "logs/cnaboardmgmt.log", "rw", ""},
    {DATA + "logs/featuremgmt.log", "rw", ""},
    {DATA + "logs/wwnmgmt.log", "rw", ""},
    {DATA + "Dump", "rwx", ""},
    {DATA + "Dump/1/core", "rw", ""},
    {DATA + "Dump/text", "rw", ""},
    {INSTALL + "misc", "rx", "rx"},
    {INSTALL + "misc/lockFile.sem", "rw", "r"},
    {INSTALL + "misc/hbahost_lock.sem", "rw", "r"},
    {SETTINGS_DIR "rm.conf", "rw", ""},
    {DISC_SETTINGS_FILE, "rw", ""},
    {MAIN_SETTINGS_FILE, "rw", ""},
    {OPTIONS_SETTINGS_FILE, "rw", ""},
    {PREF_SETTINGS_FILE, "rw", ""},
    {SECRET_SETTINGS_FILE, "r", ""},
};

TEST_F(GroupPermissions, MembersHaveAccessUntilItIsRemoved)
{
    // All management groups get the same access.
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    for (const auto& [path, accessOfMembers, accessOfOthers] : INSTALLED_FILES) {
        SCOPED_TRACE(path);
        for (const char* group : {"vtmlocaluser", "vtmuser", "vtmlocaladmin", "vtmadmin"})
            EXPECT_EQ(readPermissions(getGroupId(group), path), accessOfMembers) << group;
        EXPECT_EQ(readPermissions(NO_GROUP, path), accessOfOthers);
    }

    // Afterwards, members have no more access than other users. RemoveGroupPrivileges() does not change the directory
    // "misc" with the lock files, so these files keep their access lists.
    ASSERT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    for (const auto& [path, accessOfMembers, accessOfOthers] : INSTALLED_FILES) {
        SCOPED_TRACE(path);
        const bool isForLocks = path.starts_with(INSTALL + "misc");
        EXPECT_EQ(readPermissionsOfAdmin(path), isForLocks ? accessOfMembers : accessOfOthers);
        EXPECT_EQ(acl_extended_file(path.c_str()), isForLocks) << "whether the file has an access list";
    }
}

// Replaces setfacl by a script as long as this object exists. The script can call the real program as /tmp/real.
class OtherSetfacl {
public:
    explicit OtherSetfacl(const std::string& script)
    {
        EXPECT_TRUE(replaceFile("/tmp/setfacl", "#!/bin/sh\n" + script, 0755));
        runShell("cp /usr/bin/setfacl /tmp/real && mount --bind /tmp/setfacl /usr/bin/setfacl");
    }
    ~OtherSetfacl() { runShell("umount /usr/bin/setfacl"); }
    OtherSetfacl(const OtherSetfacl&) = delete;
    OtherSetfacl& operator=(const OtherSetfacl&) = delete;
};

// Returns a script for OtherSetfacl that removes the access lists of all files except for this one. The arguments of
// setfacl are options, and paths of descriptors such as /proc/1/fd/3. So the script recognizes the file by its inode.
static std::string createScriptThatSkips(const std::string& file)
{
    const std::string skipOptions = "case $argument in /proc/*) ;; *) continue;; esac\n";
    const std::string skipFile = "[ $(stat -Lc %i $argument) = " + std::to_string(readInode(file)) + " ] && continue\n";
    return "for argument; do\n" + skipOptions + skipFile + "/tmp/real -b $argument\ndone\n";
}

TEST_F(GroupPermissions, ReportsFailureIfAccessDidNotChange)
{
    // setfacl always fails. So no group gets access, and there is nothing to remove.
    {
        const OtherSetfacl broken("exit 1");
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    }

    // The groups have access. Then setfacl removes the access from all files except for the repository, so
    // RemoveGroupPrivileges() must fail. Root must still protect its settings from the members.
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    {
        const std::string repository = INSTALL + "repository";
        const OtherSetfacl incomplete(createScriptThatSkips(repository));
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
        EXPECT_EQ(readPermissionsOfAdmin(repository), "rwx");
        EXPECT_TRUE(canManagementGroupsWriteSettings())
            << "the settings note must remain until all files have lost their access lists (see SettingsNote.h)";
    }

    // setfacl works again.
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_FALSE(canManagementGroupsWriteSettings());
}

TEST_F(GroupPermissions, ReportsFailureIfFilesCannotBeOpened)
{
    constexpr int DUMP_COUNT = 40, FREE_DESCRIPTORS = 20;
    for (int dump = 0; dump < DUMP_COUNT; ++dump)
        writeFile(DATA + "Dump/new" + std::to_string(dump));
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);

    // The process nearly reaches its limit of open files, so it cannot open all dumps.
    rlimit normal;
    getrlimit(RLIMIT_NOFILE, &normal);
    const int firstFree = Descriptor(open("/dev/null", O_RDONLY)).get();
    const rlimit low = {rlim_t(firstFree + FREE_DESCRIPTORS), normal.rlim_max};
    setrlimit(RLIMIT_NOFILE, &low);
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
    setrlimit(RLIMIT_NOFILE, &normal);
    EXPECT_TRUE(canManagementGroupsWriteSettings()) << "the settings note must remain for the next attempt";

    // The next attempt can open all files.
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    for (const char* dump : {"Dump/new0", "Dump/new39"})
        EXPECT_EQ(readPermissionsOfAdmin(DATA + dump), "") << dump;
}

TEST_F(GroupPermissions, MembersGetAccessEvenIfSomeChangesFail)
{
    // One of the groups does not exist, and the file system of DATA does not support access lists. The other groups
    // must get access to the other files nevertheless.
    runShell("cp /etc/group /tmp/group && sed -i /^vtmlocaluser/d /etc/group");
    runShell("mount -t ramfs ramfs '" + DATA + "'");
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readPermissionsOfAdmin(MAIN_SETTINGS_FILE), "rw");
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    runShell("umount '" + DATA + "' && cp /tmp/group /etc/group");
}

TEST_F(GroupPermissions, OldIdsOfGroupsLoseTheirAccess)
{
    // If a group is deleted and created again, its old id can belong to another group. So AddGroupPrivileges() stores
    // the ids, and later removes the access of old ids.

    // The groups have access. The user 1234, as whom readPermissions() runs, also gets access to the log for himself.
    // He must keep this access until the end of the test.
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    const gid_t oldId = getGroupId("vtmadmin"), idOfUsers = getGroupId("vtmuser");
    const std::string log = DATA + "logs/rm.log";
    runShell("setfacl -m u:1234:r '" + log + "'");

    // Two groups are deleted, and the old id of vtmadmin loses its access to one file. AddGroupPrivileges() must not
    // change any access, because groups may be missing only for a short time.
    runShell("cp /etc/group /tmp/group && sed -i '/^vtmadmin/d; /^vtmuser/d' /etc/group");
    runShell("setfacl -x g:" + std::to_string(oldId) + " " PREF_SETTINGS_FILE);
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readPermissions(oldId, PREF_SETTINGS_FILE), "");
    EXPECT_EQ(readPermissions(oldId, SECRET_SETTINGS_FILE), "r");

    // Both groups are created again, but vtmadmin gets another id (a 7 before the old id). If setfacl fails, the old id
    // still has access, which must be reported.
    runShell("sed 's/^vtmadmin:x:/&7/' /tmp/group >/etc/group");
    {
        const OtherSetfacl broken("exit 1");
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
    }

    // Now setfacl works. The old id of vtmadmin has no more access than other users (NO_GROUP). The new id of vtmadmin
    // and the id of vtmuser have access.
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    for (const std::string& path : {std::string(SECRET_SETTINGS_FILE), log, INSTALL + "misc/lockFile.sem"})
        EXPECT_EQ(readPermissions(oldId, path), readPermissions(NO_GROUP, path)) << path;
    EXPECT_EQ(readPermissionsOfAdmin(SECRET_SETTINGS_FILE), "r");
    EXPECT_EQ(readPermissions(idOfUsers, SECRET_SETTINGS_FILE), "r");
    EXPECT_EQ(readPermissions(NO_GROUP, log), "r") << "the access that the administrator has given must remain";

    // Restore the groups for the next tests.
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    runShell("cp /tmp/group /etc/group");
}

TEST_F(GroupPermissions, AccessCanBeRemovedAfterAllGroupsWereDeleted)
{
    // The ids of the deleted groups still have access, and the system can give these ids to new groups.
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    const gid_t oldId = getGroupId("vtmuser");
    runShell("cp /etc/group /tmp/group && sed -i /^vtm/d /etc/group");
    EXPECT_EQ(readPermissions(oldId, SECRET_SETTINGS_FILE), "r");

    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readPermissions(oldId, SECRET_SETTINGS_FILE), "");
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_ERROR_NO_MANAGEMENT_GROUP) << "there is no access left";

    // Restore the groups for the next tests.
    runShell("cp /tmp/group /etc/group");
}

TEST_F(GroupPermissions, LocksOfOtherUsersDoNotDelayRoot)
{
    // Another user has locked the directories of the settings. Root must change the access nevertheless.
    const ForeignLock lock({SETTINGS_DIR, "/etc/dovove"});
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
}

TEST_F(GroupPermissions, SettingsKeepTheirAccessWhileRootChangesThem)
{
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);

    // Another process of root is replacing a settings file, and holds this lock. The new file gets the old access list,
    // so the access cannot be changed meanwhile.
    {
        const RootLock lockOfOtherProcess("settings", 0s);
        ASSERT_TRUE(lockOfOtherProcess);
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
        EXPECT_EQ(readPermissionsOfAdmin(MAIN_SETTINGS_FILE), "rw");
    }

    // The other process has released the lock.
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readPermissionsOfAdmin(MAIN_SETTINGS_FILE), "");
}

TEST_F(GroupPermissions, MembersGetNoAccessToTheFrontEndWithoutJava)
{
    // The front end needs Java, which is installed in the directory "jre".
    fs::remove_all(INSTALL + "jre");
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    for (const char* fileOfFrontEnd : {"vorevuzad", "config", "config/hosts"})
        EXPECT_EQ(readPermissionsOfAdmin(INSTALL + fileOfFrontEnd), "") << fileOfFrontEnd;
    EXPECT_EQ(readPermissionsOfAdmin(INSTALL + "bin/zoziro"), "rx") << "this program works without Java";
}

TEST_F(GroupPermissions, LinksOfMembersAreNotFollowed)
{
    // Members of the management groups can create links in the install directory. They must not get access to the files
    // behind these links.

    // A member replaces two directories and a file by links.
    constexpr uid_t MEMBER = 1234;
    const struct {
        const char *path, *target;
    } links[] = {
        {"jre", "/tmp/secrets"},
        {"misc", "/tmp/secrets"},
        {"config/hosts", "/tmp/secrets/key"},
    };
    writeFile("/tmp/secrets/key");
    for (const auto& [path, target] : links) {
        fs::remove_all(INSTALL + path);
        fs::create_symlink(target, INSTALL + path);
        ASSERT_EQ(lchown((INSTALL + path).c_str(), MEMBER, MEMBER), 0);
    }
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readPermissionsOfAdmin("/tmp/secrets/key"), "");
    EXPECT_FALSE(fs::exists("/tmp/secrets/lockFile.sem")) << "the lock files of \"misc\" must not be created there";
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK) << "a member must not be able to prevent the removal";
}

TEST_F(GroupPermissions, WorksInProgramsThatIgnoreSigchld)
{
    // If a program ignores SIGCHLD, it loses the exit status of setfacl and of all other programs that it starts.

    signal(SIGCHLD, SIG_IGN);
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    signal(SIGCHLD, SIG_DFL);
}

TEST_F(GroupPermissions, DetectsWhetherAManagementGroupExists)
{
    // Without a management group, the calls must fail and change nothing, even if the program ignores SIGCHLD. The exit
    // status of the search for groups is then lost.
    ASSERT_TRUE(replaceFile("/etc/group", "root:x:0:\n"));
    for (const auto handler : {SIG_DFL, SIG_IGN}) {
        SCOPED_TRACE(handler == SIG_IGN ? "SIGCHLD is ignored" : "SIGCHLD is not ignored");
        signal(SIGCHLD, handler);
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_ERROR_NO_MANAGEMENT_GROUP);
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_ERROR_NO_MANAGEMENT_GROUP);
    }
    signal(SIGCHLD, SIG_DFL);
    EXPECT_FALSE(fs::exists(INSTALL + "misc")) << "this directory would be created for the groups";

    // Some directory services find groups by their names, but do not list them. getent now does the same: without a
    // name, it prints nothing.
    runShell("printf '#!/bin/sh\\n[ -z \"$2\" ] || echo vtmuser:*:70001:\\n' >/opt/simhost/bin/getent");
    runShell("chmod +x /opt/simhost/bin/getent");
    EXPECT_TRUE(hasManagementGroup());
    runShell("rm /opt/simhost/bin/getent");
}
