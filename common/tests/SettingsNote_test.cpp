// CTest runs this file on a simulated host.
// Members of the management groups change paths in the settings, and create links in the install directory. Root must
// not write to other files because of this. So it reads the paths from the settings note, which members cannot write
// (see SettingsNote.h).
#include "common/SettingsNote.h"

#include <acl/libacl.h>
#include <fcntl.h>
#include <grp.h>
#include <sys/mount.h>
#include <sys/wait.h>

#include <atomic>
#include <csignal>
#include <fstream>
#include <functional>
#include <thread>

#include "common/DiscSettings.h"
#include "common/FilesLinks.h"
#include "common/Lines.h"
#include "common/Log.h"
#include "common/UdevNames.h"
#include "common/locks/Semaphores.h"
#include "common/security/GroupPermissions.h"
#include "simulation/testing/TestAccounts.h"
#include "simulation/testing/TestFolder.h"

namespace fs = std::filesystem;

namespace {

// The install directory. Members of the management groups can write this directory, and some directories below it.
const std::string INSTALL = "/opt/dovove/vorevuzad/";
// Only root may change this directory and its only file. In the tests, a member of the management groups tries to make
// root change them.
const std::string PRIVATE = "/etc/private", VICTIM = PRIVATE + "/victim";

// Runs the action in a new process of the user "member", who belongs to a management group. The exit status of the
// process is 0 if the action returned true.
pid_t startAsMember(const std::function<bool()>& action)
{
    const passwd* member = getpwnam("member");
    const pid_t child = fork();
    if (child != 0)
        return child;
    const bool isMember =
        initgroups("member", member->pw_gid) == 0 && setgid(member->pw_gid) == 0 && setuid(member->pw_uid) == 0;
    _exit(isMember && action() ? 0 : 1);
}

// Runs the action in a process of a member of a management group, and returns its result.
bool runAsMember(const std::function<bool()>& action)
{
    int status = -1;
    waitpid(startAsMember(action), &status, 0);
    return status == 0;
}

// Changes a setting in a process of a member of a management group. Returns whether this has succeeded.
bool changeSettingAsMember(const char* file, const char* key, const std::string& value)
{
    return runAsMember([&] { return replaceKeyValue(file, key, value.c_str()) == RM_STATUS_OK; });
}

// Returns whether a member of a management group can write this file.
bool canMemberWrite(const std::string& path)
{
    return runAsMember([&] { return access(path.c_str(), W_OK) == 0; });
}

// Runs the steps of RM_InitLib() that set the paths and open the log.
void startLibrary()
{
    ASSERT_EQ(getInstallDirPath(gInstallDir), RM_STATUS_OK);
    ASSERT_EQ(getOptDirPath(gOptDir), RM_STATUS_OK);
    initDirPaths();
    ASSERT_EQ(getRepository(REP_DIR_DEFAULT), RM_STATUS_OK);  // replaces the default path by the path in the settings
    OpenLogFile();
}

const std::string MISSING = "none";

std::string readValue(const char* file, const char* key)
{
    char value[256];
    return getKeyValue(file, key, value, sizeof value) == RM_STATUS_OK ? value : MISSING;
}

// The settings that root reads from the settings note, so that changes by members have no effect on programs of root.
// The last row is again OptDir, but the path of its file is written differently ("./").
constexpr struct {
    const char *file, *key;
} PROTECTED_SETTINGS[] = {
    {MAIN_SETTINGS_FILE, "InstallDir"},          {MAIN_SETTINGS_FILE, "OptDir"},
    {MAIN_SETTINGS_FILE, "RepositoryDir"},       {MAIN_SETTINGS_FILE, "LogFilePath"},
    {MAIN_SETTINGS_FILE, "ConfFilePath"},        {DISC_SETTINGS_FILE, "LOG_PATH"},
    {DISC_SETTINGS_FILE, "DISCO_LOG_PATH"},      {MAIN_SETTINGS_FILE, "SecureManagement"},
    {SETTINGS_DIR "./dovoveRMConfig", "OptDir"},
};
constexpr size_t OPT_DIR_ROW = 1;

// Returns the values in the order of PROTECTED_SETTINGS.
std::vector<std::string> readProtectedSettings()
{
    std::vector<std::string> all;
    for (const auto& [file, key] : PROTECTED_SETTINGS)
        all.push_back(readValue(file, key));
    return all;
}

// Writes the values, which are in the order of PROTECTED_SETTINGS, to the settings.
void restoreProtectedSettings(const std::vector<std::string>& values)
{
    for (size_t i = 0; i < values.size(); ++i)
        replaceKeyValue(PROTECTED_SETTINGS[i].file, PROTECTED_SETTINGS[i].key,
                        values[i] == MISSING ? "" : values[i].c_str());
}

// The destructor checks that the directory PRIVATE is unchanged. Only root may write it, but in the tests, a member of
// a management group tries to make root change it.
class SettingsNote : public testing::Test {
protected:
    SettingsNote()
    {
        addAccount("member", "-G vtmlocaluser", "secret");
        fs::create_directory(PRIVATE);
        std::ofstream(VICTIM) << "mine";
        std::ofstream(DISC_SETTINGS_FILE) << "DISCO_LOG_PATH:/tmp/discovery.log\n";
        startLibrary();
    }
    ~SettingsNote() override
    {
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
        EXPECT_EQ(readFileContent(VICTIM), "mine");
        EXPECT_EQ(listDirectory(PRIVATE.c_str()).size(), 1u) << "only VICTIM may be in the directory";
        fs::remove_all(PRIVATE);
    }

    static bool hasAccessList(const std::string& path) { return acl_extended_file(path.c_str()) == 1; }
};

TEST_F(SettingsNote, RootIgnoresChangesOfMembers)
{
    // While members of the management groups can write the settings files, root reads these settings from the settings
    // note. Members can write neither this note nor the directory PRIVATE with its file VICTIM.
    const auto before = readProtectedSettings();
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);

    // A member changes all settings that are in the note, and DISC_INTERVAL, which is not. Most of them get the path of
    // a directory, but the log needs the path of a file.
    for (const auto& [file, key] : PROTECTED_SETTINGS)
        EXPECT_TRUE(changeSettingAsMember(file, key, PRIVATE)) << key;
    EXPECT_TRUE(changeSettingAsMember(MAIN_SETTINGS_FILE, "LogFilePath", VICTIM));
    EXPECT_TRUE(changeSettingAsMember(DISC_SETTINGS_FILE, "DISC_INTERVAL", "7"));
    EXPECT_TRUE(runAsMember([] { return readValue(MAIN_SETTINGS_FILE, "OptDir") == PRIVATE; }))
        << "for the member himself, the new value must be in effect";

    // The member also adds a line "LOG_P". Such a line also sets longer keys that begin with its key, such as LOG_PATH.
    // This must have no effect on root either.
    EXPECT_TRUE(runAsMember(
        [] { return bool(std::ofstream(DISC_SETTINGS_FILE, std::ios::app) << "LOG_P:" << VICTIM << "\n"); }));

    // The member can change neither the note itself nor the access of the groups.
    EXPECT_TRUE(runAsMember([] { return !std::ofstream(SETTINGS_NOTE_FILE); }));
    EXPECT_TRUE(runAsMember([] { return RemoveGroupPrivileges() == RM_STATUS_ERROR_WRITING_FILE; }));
    EXPECT_TRUE(runAsMember([] { return AddGroupPrivileges() == RM_STATUS_ERROR_WRITING_FILE; }));

    // Root still reads the old settings, even after the library has been started again.
    EXPECT_EQ(readProtectedSettings(), before);
    startLibrary();
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_FALSE(hasAccessList(PRIVATE)) << "the groups must not get access to the directory that the member has set";
    EXPECT_EQ(readProtectedSettings(), before) << "an existing note must not be written again";

    // This process now gets a wrong path of the install directory. So RemoveGroupPrivileges() must find the installed
    // files with the path in the note. It restores the settings, and removes the note.
    const Descriptor openedByMember(open(MAIN_SETTINGS_FILE, O_WRONLY));  // for the last step of this test
    snprintf(gInstallDir, sizeof gInstallDir, "/opt/as/an/earlier/start/found/it");
    initDirPaths();
    ASSERT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_FALSE(fs::exists(SETTINGS_NOTE_FILE));
    EXPECT_FALSE(hasAccessList(INSTALL));

    // A member may have opened the settings file earlier. What he writes now must have no effect. The line has no key,
    // so it would set all settings.
    ASSERT_TRUE(writeAll(openedByMember.get(), ":/etc/private\n"));
    EXPECT_EQ(readProtectedSettings(), before);
    EXPECT_EQ(readValue(DISC_SETTINGS_FILE, "DISC_INTERVAL"), "7") << "a setting that is not in the note must remain";
}

TEST_F(SettingsNote, SettingsChangedByRootTakeEffectAndRemain)
{
    // While members of the management groups can write the settings files, root reads some settings from its own copy,
    // the settings note.
    const auto before = readProtectedSettings();
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);

    // Root changes each setting. Then a member of the management groups changes the setting to the path PRIVATE. Root
    // must still read its own value.
    std::vector<std::string> valuesOfRoot;
    for (const auto& [file, key] : PROTECTED_SETTINGS) {
        SCOPED_TRACE(key);
        const std::string old = readValue(file, key);
        const std::string changed = "/." + old;  // a path still leads to the same place
        // setKeyValue() can only set a missing setting. Both functions must also change root's copy of the setting.
        const auto write = old == MISSING ? setKeyValue : replaceKeyValue;
        EXPECT_EQ(write(file, key, changed.c_str()), RM_STATUS_OK);
        EXPECT_EQ(readValue(file, key), changed);
        EXPECT_TRUE(changeSettingAsMember(file, key, PRIVATE));
        EXPECT_EQ(readValue(file, key), changed);
        valuesOfRoot.push_back(changed);
    }
    // OptDir is also the setting of the last row, so the loop has changed it twice.
    valuesOfRoot[OPT_DIR_ROW] = valuesOfRoot.back();
    EXPECT_EQ(readProtectedSettings(), valuesOfRoot);

    // RemoveGroupPrivileges() ends the access of the management groups. The settings must keep the values that root has
    // set.
    ASSERT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readProtectedSettings(), valuesOfRoot);

    restoreProtectedSettings(before);  // for the next tests
}

constexpr uint32_t OFF = 0, ON = 1;

uint32_t readSecureMode()
{
    constexpr uint32_t NOT_READ = 99;
    uint32_t mode = NOT_READ;
    EXPECT_EQ(getSecurityMode_Lin(&mode), RM_STATUS_OK);
    return mode;
}

// Removes the setting SecureManagement from the settings note, so that it looks like a note of an older version.
void removeSecureModeFromNote()
{
    ASSERT_EQ(runProgram({"/bin/sed", "-i", "/^SecureManagement/d", SETTINGS_NOTE_FILE}), 0);
}

TEST_F(SettingsNote, SecureModeIsReadFromTheSettingsFileIfAnOldNoteLacksIt)
{
    // A note of an older version does not contain the mode of secure management. Root then reads the mode from the
    // settings file, which members of the management groups can write after AddGroupPrivileges().
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    removeSecureModeFromNote();
    for (const std::string value : {"enabled", "", "enabled"}) {
        SCOPED_TRACE("SecureManagement:" + value);
        EXPECT_TRUE(changeSettingAsMember(MAIN_SETTINGS_FILE, "SecureManagement", value));
        EXPECT_EQ(readSecureMode(), value == "enabled" ? ON : OFF);
    }

    // The mode must keep the last value that the member has set.
    ASSERT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readSecureMode(), ON) << "RemoveGroupPrivileges() must restore only the settings that are in the note";

    // When root changes the mode of secure management, the mode is added to the note. After that, a member cannot
    // change the mode that root reads.
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    removeSecureModeFromNote();
    EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), RM_STATUS_OK);
    EXPECT_TRUE(changeSettingAsMember(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"));
    EXPECT_EQ(readSecureMode(), ON);

    // Restore the setting for the next tests.
    EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"), RM_STATUS_OK);
}

TEST_F(SettingsNote, ConcurrentChangesDoNotKeepOldAccessLists)
{
    // A changed settings file is a new file with the access list of the old one. It must not get an access list that
    // RemoveGroupPrivileges() has just removed.

    // A thread changes both settings files all the time.
    std::atomic<bool> hasFinished = false;
    std::thread writer([&] {
        for (int i = 0; !hasFinished; ++i)
            for (const char* file : {OPTIONS_SETTINGS_FILE, MAIN_SETTINGS_FILE})
                replaceKeyValue(file, "Count", std::to_string(i).c_str());
    });

    // While the thread is running, the groups get access and lose it again.
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
        EXPECT_TRUE(hasAccessList(OPTIONS_SETTINGS_FILE));
        EXPECT_TRUE(hasAccessList(MAIN_SETTINGS_FILE));
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
        EXPECT_FALSE(hasAccessList(OPTIONS_SETTINGS_FILE));
        EXPECT_FALSE(hasAccessList(MAIN_SETTINGS_FILE));
    }
    hasFinished = true;
    writer.join();
}

// Mounts a directory on itself, so that it becomes read-only while its file system stays writable.
void makeReadOnly(const char* directory)
{
    ASSERT_EQ(mount(directory, directory, nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(mount(nullptr, directory, nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr), 0);
}

TEST_F(SettingsNote, GroupsGetNoAccessIfTheNoteCannotBeWritten)
{
    // The settings note is a file in SETTINGS_DIR. If it cannot be written, the groups must not get access.
    makeReadOnly(SETTINGS_DIR);
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_FALSE(hasAccessList(INSTALL));
    EXPECT_EQ(umount(SETTINGS_DIR), 0);
}

TEST_F(SettingsNote, RemainsUntilTheSettingsAreRestored)
{
    // Members of the management groups can write the settings file. So root has a copy of some settings, the settings
    // note, and restores these settings when the members lose their access. In each row, a member changes the settings
    // file so that root cannot restore them.
    const std::string settings = readFileContent(MAIN_SETTINGS_FILE);
    const struct {
        const char* title;
        std::string command;  // run by a member
    } rows[] = {
        {"the settings file is larger than the limit of 16 MB", "truncate -s 1G " MAIN_SETTINGS_FILE},
        // The file has half a million lines ":". When root changes a setting, the file grows to more than 16 MB: an
        // empty key matches each setting, so root replaces all these lines by longer ones.
        {"the settings file exceeds the limit when root changes it", "yes : | head -c 1M > " MAIN_SETTINGS_FILE},
    };
    for (const auto& [title, command] : rows) {
        SCOPED_TRACE(title);
        ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
        ASSERT_TRUE(runAsMember([&] { return system(command.c_str()) == 0; }));

        char repository[256];
        EXPECT_EQ(getRepository(repository), RM_STATUS_OK) << "root must still be able to start the library";

        // Root can neither restore the settings nor change one. The note must remain, and root must still read the old
        // value from the note.
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
        const std::string newPath = "/tmp/" + std::string(100, 'x');
        EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "InstallDir", newPath.c_str()), RM_STATUS_ERROR_OPENING_RESOURCE);
        EXPECT_EQ(readValue(MAIN_SETTINGS_FILE, "InstallDir"), INSTALL);
        std::ofstream(MAIN_SETTINGS_FILE) << settings;
    }
}

TEST_F(SettingsNote, LogsAndLocksAreNotOpenedThroughLinksOfMembers)
{
    // The log file is in the directory "logs" of the install directory, to which a link of root leads.
    const std::string formerLog = readValue(MAIN_SETTINGS_FILE, "LogFilePath");
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", "/tmp/link-of-root/victim"), RM_STATUS_OK);
    fs::create_symlink(INSTALL + "logs", "/tmp/link-of-root");
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);

    // A member of the management groups creates "logs" as a link to PRIVATE. He also replaces the lock file of
    // DISC_SETTINGS_LOCK, misc/lockFile.sem, by a link. Root must not open files through these links.
    ASSERT_TRUE(runAsMember([] {
        fs::create_symlink(PRIVATE, INSTALL + "logs");
        fs::rename(INSTALL + "misc", INSTALL + "misc.old");
        fs::create_directory(INSTALL + "misc");
        fs::create_symlink(PRIVATE + "/nologin", INSTALL + "misc/lockFile.sem");
        return true;
    }));
    OpenLogFile();
    EXPECT_FALSE(LogFp) << "the log must not be open";
    EXPECT_FALSE(FileLock(DISC_SETTINGS_LOCK));

    // A member replaces the whole directory of the lock files by a link. Root must not create a lock file behind this
    // link, and the groups must not get access to PRIVATE.
    constexpr int FAILURE = 0;  // result of RM_createSemaphore()
    for (const std::string& target : {PRIVATE, PRIVATE + "/missing"}) {
        SCOPED_TRACE("the directory of the lock files is a link to " + target);
        ASSERT_TRUE(runAsMember([&] {
            fs::remove_all(INSTALL + "misc");
            return symlink(target.c_str(), (INSTALL + "misc").c_str()) == 0;
        }));
        int lock;
        EXPECT_EQ(RM_createSemaphore(0, HOST_LIST_LOCK, &lock), FAILURE);
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
        EXPECT_FALSE(hasAccessList(PRIVATE));
    }

    // Restore the directory and the settings for the next tests.
    fs::remove(INSTALL + "misc");
    fs::rename(INSTALL + "misc.old", INSTALL + "misc");
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", formerLog.c_str()), RM_STATUS_OK);
}

TEST_F(SettingsNote, MovingFilesGivesMembersNoAccessToProgramsOfRoot)
{
    const std::string program = INSTALL + "program", startScript = INSTALL + "vorevuzad";
    const std::string config = INSTALL + "config", repository = INSTALL + "repository";
    const std::string linkToDirectory = INSTALL + "link", linkToFile = INSTALL + "link2";

    // Root has a program, a text file and two links in the install directory. Members of the management groups may
    // write the text file, but not the directory PRIVATE and its file VICTIM, to which the links lead.
    fs::create_directory(INSTALL + "jre");  // contains Java; without it, members get no access to "config"
    fs::create_directory(config);
    std::ofstream(program) << "#!/bin/sh\n";
    fs::permissions(program, fs::perms(0755));
    std::ofstream(config + "/text") << "settings";
    fs::create_symlink(PRIVATE, linkToDirectory);
    fs::create_symlink(VICTIM, linkToFile);

    // A new lock file is executable. Members may write it, so it must not remain executable.
    const std::string lock = INSTALL + "misc/lockFile.sem";
    fs::remove(lock);
    EXPECT_TRUE(FileLock(DISC_SETTINGS_LOCK)) << "this creates the file";
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_TRUE(canMemberWrite(lock));
    EXPECT_NE(access(lock.c_str(), X_OK), 0);

    // A member moves files and links to places where they could be dangerous.
    ASSERT_TRUE(runAsMember([&] {
        // Root runs the script startScript.
        std::ofstream(config + "/text") << "#!/bin/sh\n";
        fs::rename(config + "/text", startScript);
        // Members get access to everything in "config", and to the repository.
        fs::rename(program, config + "/program");
        fs::rename(linkToFile, config + "/link");
        fs::rename(repository, repository + ".old");
        fs::rename(linkToDirectory, repository);
        return true;
    }));

    // The groups get access again. Root must not run the member's script, and the member must not get access to root's
    // program and the files behind the links.
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_NE(access(startScript.c_str(), X_OK), 0) << "root must not run a script of a member";
    EXPECT_FALSE(canMemberWrite(config + "/program"));
    EXPECT_FALSE(hasAccessList(PRIVATE));
    EXPECT_FALSE(hasAccessList(VICTIM));

    // Restore the repository for the next tests.
    fs::remove(config + "/link");
    fs::remove(repository);
    fs::rename(repository + ".old", repository);
}

TEST_F(SettingsNote, RootRefusesLinksInPlaceOfHostListAndRepository)
{
    const std::string hostList = INSTALL + "hbahosts.lst", repository = INSTALL + "repository";
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);

    // A member of the management groups replaces the host list and the repository by links. After the test, the fixture
    // also checks that the directory PRIVATE is unchanged.
    ASSERT_TRUE(runAsMember([&] {
        fs::remove(hostList);
        fs::create_symlink(VICTIM, hostList);
        fs::rename(repository, repository + ".old");
        fs::create_symlink(PRIVATE, repository);
        return true;
    }));
    Lines lines;
    EXPECT_FALSE(readLines(hostList.c_str(), lines));
    char name[256];
    EXPECT_NE(get_udev_name("sda", name), RM_STATUS_OK)
        << "this function stores the output of a script in the repository, and must not do this behind the link";

    // The member of the management groups replaces the host list by a pipe. Root must refuse the pipe too, instead of
    // waiting for a process that writes to it.
    ASSERT_TRUE(runAsMember([&] { return fs::remove(hostList) && mkfifo(hostList.c_str(), 0666) == 0; }));
    EXPECT_FALSE(readLines(hostList.c_str(), lines));
    EXPECT_FALSE(replaceFile(hostList.c_str(), "10.0.0.1\n"));

    // Restore the repository for the next tests.
    fs::remove(hostList);
    fs::remove(repository);
    fs::rename(repository + ".old", repository);
}

// Each directory of the next test has a link beside it, whose name ends with ".other". This function exchanges the
// names of the directory and the link.
void exchangeWithLink(const std::string& directory)
{
    renameat2(AT_FDCWD, directory.c_str(), AT_FDCWD, (directory + ".other").c_str(), RENAME_EXCHANGE);
}

TEST_F(SettingsNote, LinksAreNotFollowedIfTheyAppearDuringACall)
{
    // A member replaces three directories by links to PRIVATE and back, all the time. So a path can become a link after
    // root has checked it.
    const std::string directories[] = {INSTALL + "misc", INSTALL + "repository", INSTALL + "config"};
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    const pid_t member = startAsMember([&] {
        for (const std::string& directory : directories)
            fs::create_symlink(PRIVATE, directory + ".other");
        for (;;)
            std::ranges::for_each(directories, exchangeWithLink);
        return true;
    });

    // Locks are refused while the directory "misc" is a link. So their number shows how often root has found a link.
    constexpr int MIN_ROUNDS = 2000, MAX_ROUNDS = 1'000'000, SUFFICIENT_REFUSALS = 200;
    int refusedLocks = 0;
    const auto isRoundNeeded = [&](int round) {
        return round < MIN_ROUNDS || (refusedLocks < SUFFICIENT_REFUSALS && round < MAX_ROUNDS);
    };

    // Root uses each of the three directories meanwhile. Writing files and changing the access are slow, so root does
    // this only in the first rounds.
    constexpr int ROUNDS_WITH_NEW_FILE = 300, ROUNDS_WITH_ACCESS_CHANGE = 5;
    for (int round = 0; isRoundNeeded(round); ++round) {
        if (!FileLock(CIM_HOSTS_LOCK))
            ++refusedLocks;
        if (round < ROUNDS_WITH_NEW_FILE)  // through the link, this would replace VICTIM
            replaceFile((INSTALL + "repository/victim").c_str(), "firmware");
        if (round < ROUNDS_WITH_ACCESS_CHANGE) {
            // Like AddGroupPrivileges(), but does not first check whether a management group exists.
            EXPECT_EQ(AddGroupPrivileges_Linux(), RM_STATUS_OK);
        }
    }
    kill(member, SIGKILL);
    waitpid(member, nullptr, 0);
    EXPECT_GT(refusedLocks, 0) << "root has never found a link, so this test has checked nothing";
    // After the test, the fixture also checks that the private directory is unchanged.
    EXPECT_FALSE(hasAccessList(PRIVATE));
    EXPECT_FALSE(hasAccessList(VICTIM));

    // Give each directory its old name again.
    for (const std::string& directory : directories) {
        if (fs::is_symlink(directory))
            exchangeWithLink(directory);
    }
}

}  // namespace
