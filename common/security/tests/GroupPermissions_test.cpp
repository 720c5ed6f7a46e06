// run: simhost --speed 20
#include "common/security/GroupPermissions.h"

#include <acl/libacl.h>
#include <grp.h>
#include <gtest/gtest.h>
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

static const std::string INSTALL = "/opt/dovove/adapter $HOME manager/";
static const std::string DATA = "/var/opt/dovove/my data/";

// An installation in directories whose names contain blanks. Only root has access to most of its files.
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
        fs::remove_all(INSTALL + "misc");
        for (const char* file :
             {"config/hosts", "config/old/deep", "jre/lib/rt", "jre/java", "Dump/1/core", "Dump/text"})
            writeFile((file[0] == 'D' ? DATA : INSTALL) + file);
        for (const char* log : {"rm.log", "cnaboardmgmt.log", "featuremgmt.log", "wwnmgmt.log"})
            writeFile(DATA + "logs/" + log);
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

// Returns what a member of this group may do with a file, as some of the letters "rwx". Group 0 means a user who is in
// no group.
static std::string readAccess(gid_t group, const std::string& path)
{
    const pid_t child = fork();
    if (child == 0) {
        if (setgroups(group ? 1 : 0, &group) || setgid(65534) || setuid(1234))
            _exit(99);
        const auto may = [&](int mode) { return access(path.c_str(), mode) == 0; };
        _exit(may(R_OK) * 4 + may(W_OK) * 2 + may(X_OK));
    }
    int status = 0;
    waitpid(child, &status, 0);
    const int rights = WEXITSTATUS(status);
    return std::string(rights & 4 ? "r" : "") + (rights & 2 ? "w" : "") + (rights & 1 ? "x" : "");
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
} EXPECTED[] = {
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
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    for (const auto& row : EXPECTED) {
        for (const char* group : {"vtmlocaluser", "vtmuser", "vtmlocaladmin", "vtmadmin"})
            EXPECT_EQ(readAccess(getgrnam(group)->gr_gid, row.path), row.accessOfMembers) << group << " " << row.path;
        EXPECT_EQ(readAccess(0, row.path), row.accessOfOthers) << row.path;
    }

    ASSERT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    for (const auto& row : EXPECTED) {
        // The lock files keep their access.
        const bool keepsAccess = row.path.find("/misc") != std::string::npos;
        EXPECT_EQ(readAccess(getgrnam("vtmadmin")->gr_gid, row.path),
                  keepsAccess ? row.accessOfMembers : row.accessOfOthers)
            << row.path;
        EXPECT_EQ(acl_extended_file(row.path.c_str()), keepsAccess) << row.path;
    }
}

// Replaces setfacl by a script as long as this object exists.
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

TEST_F(GroupPermissions, ReportsFailureIfAccessDidNotChange)
{
    // setfacl always fails.
    {
        const OtherSetfacl broken("exit 1");
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK) << "no group has access, so there is nothing to remove";
    }
    // setfacl does not change one of the directories.
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    {
        const std::string path = INSTALL + "repository";
        const OtherSetfacl incomplete("for file; do case $file in /proc/*) [ $(stat -Lc %i $file) = " +
                                      std::to_string(readInode(path)) + " ] || /tmp/real -b $file;; esac; done");
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
        EXPECT_EQ(readAccess(getgrnam("vtmadmin")->gr_gid, path), "rwx");
        EXPECT_TRUE(canGroupsWriteSettings());
    }
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_FALSE(canGroupsWriteSettings());
}

// One of the groups does not exist, and one file system does not support access lists.
TEST_F(GroupPermissions, MembersGetAccessEvenIfSomeChangesFail)
{
    runShell("cp /etc/group /tmp/group && sed -i /^vtmlocaluser/d /etc/group");
    runShell("mount -t ramfs ramfs '" + DATA + "'");
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readAccess(getgrnam("vtmadmin")->gr_gid, MAIN_SETTINGS_FILE), "rw");
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    runShell("umount '" + DATA + "' && cp /tmp/group /etc/group");
}

// If a group is deleted and created again, the system can give its old id to another group.
TEST_F(GroupPermissions, OldIdsOfGroupsLoseTheirAccess)
{
    // Delete two groups. A user has got access to one of the files from an administrator.
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    const gid_t oldId = getgrnam("vtmadmin")->gr_gid, unchangedId = getgrnam("vtmuser")->gr_gid;
    const std::string log = DATA + "logs/rm.log";
    runShell("setfacl -m u:1234:r '" + log + "'");
    runShell("cp /etc/group /tmp/group && sed -i '/^vtmadmin/d; /^vtmuser/d' /etc/group");
    runShell("setfacl -x g:" + std::to_string(oldId) + " " PREF_SETTINGS_FILE);
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readAccess(oldId, PREF_SETTINGS_FILE), "") << "a missing group must not get access again";
    EXPECT_EQ(readAccess(oldId, SECRET_SETTINGS_FILE), "r") << "a missing group must keep its access";

    // Create both groups again, one of them with another id.
    runShell("sed 's/^vtmadmin:x:/&7/' /tmp/group >/etc/group");
    {
        const OtherSetfacl broken("exit 1");
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE) << "the old id still has access";
    }
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    for (const std::string& path : {std::string(SECRET_SETTINGS_FILE), log, INSTALL + "misc/lockFile.sem"})
        EXPECT_EQ(readAccess(oldId, path), readAccess(0, path)) << path;
    EXPECT_EQ(readAccess(getgrnam("vtmadmin")->gr_gid, SECRET_SETTINGS_FILE), "r");
    EXPECT_EQ(readAccess(unchangedId, SECRET_SETTINGS_FILE), "r");
    EXPECT_EQ(readAccess(0, log), "r") << "the access that an administrator has given must remain";
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    runShell("cp /tmp/group /etc/group");
}

TEST_F(GroupPermissions, LocksOfOtherUsersDoNotDelayRoot)
{
    const ForeignLock lock({SETTINGS_DIR, "/etc/dovove"});
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
}

// If a file is replaced at the same time, the new file gets the old access list.
TEST_F(GroupPermissions, SettingsKeepTheirAccessWhileRootChangesThem)
{
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    {
        const RootLock change("settings", 0s);
        ASSERT_TRUE(change);
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
        EXPECT_EQ(readAccess(getgrnam("vtmadmin")->gr_gid, MAIN_SETTINGS_FILE), "rw");
    }
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readAccess(getgrnam("vtmadmin")->gr_gid, MAIN_SETTINGS_FILE), "");
}

TEST_F(GroupPermissions, MembersGetNoAccessToTheFrontEndWithoutJava)
{
    fs::remove_all(INSTALL + "jre");
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    const gid_t group = getgrnam("vtmadmin")->gr_gid;
    for (const char* path : {"vorevuzad", "config", "config/hosts"})
        EXPECT_EQ(readAccess(group, INSTALL + path), "") << path;
    EXPECT_EQ(readAccess(group, INSTALL + "bin/zoziro"), "rx");
}

// Members can create links in the install directory. They must not get access to the files behind these links.
TEST_F(GroupPermissions, LinksOfMembersAreNotFollowed)
{
    writeFile("/tmp/secrets/key");
    fs::remove_all(INSTALL + "jre");
    for (const char* link : {"jre", "misc", "config/hosts"}) {
        fs::remove(INSTALL + link);
        fs::create_symlink(link[0] == 'c' ? "/tmp/secrets/key" : "/tmp/secrets", INSTALL + link);
        ASSERT_EQ(lchown((INSTALL + link).c_str(), 1234, 1234), 0);
    }
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readAccess(getgrnam("vtmadmin")->gr_gid, "/tmp/secrets/key"), "");
    EXPECT_FALSE(fs::exists("/tmp/secrets/lockFile.sem"));
}

TEST_F(GroupPermissions, WorksInProgramsThatIgnoreSigchld)
{
    signal(SIGCHLD, SIG_IGN);
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    signal(SIGCHLD, SIG_DFL);
}

TEST_F(GroupPermissions, DoesNothingIfThereIsNoManagementGroup)
{
    ASSERT_TRUE(replaceFile("/etc/group", "root:x:0:\n"));
    for (const auto handler : {SIG_DFL, SIG_IGN}) {
        signal(SIGCHLD, handler);
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_ERROR_NO_MANAGEMENT_GROUP);
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_ERROR_NO_MANAGEMENT_GROUP);
    }
    signal(SIGCHLD, SIG_DFL);
    // This directory service finds groups by their names, but does not list them.
    runShell("printf '#!/bin/sh\\n[ -z \"$2\" ] || echo vtmuser:*:70001:\\n' >/opt/simhost/bin/getent");
    runShell("chmod +x /opt/simhost/bin/getent");
    EXPECT_TRUE(hasManagementGroup());
    runShell("rm /opt/simhost/bin/getent");
    EXPECT_FALSE(fs::exists(INSTALL + "misc"));
}
