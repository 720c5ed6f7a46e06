// run: simhost
// In these tests, a member of the lowest management group tries to make root write to other places. The note (see
// SettingsNote.h) prevents this.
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

const std::string INSTALL = "/opt/dovove/vorevuzad/";
const std::string PRIVATE = "/etc/private", VICTIM = PRIVATE + "/victim";  // no member may change these

pid_t startAsMember(const std::function<bool()>& action)
{
    const passwd* member = getpwnam("member");
    const pid_t child = fork();
    if (child == 0)
        _exit(initgroups("member", member->pw_gid) || setgid(member->pw_gid) || setuid(member->pw_uid) || !action());
    return child;
}

bool runAsMember(const std::function<bool()>& action)
{
    int status = -1;
    waitpid(startAsMember(action), &status, 0);
    return status == 0;
}

// Runs the steps of RM_InitLib() that set the paths and open the log.
void startLibrary()
{
    ASSERT_EQ(getInstallDirPath(gInstallDir), RM_STATUS_OK);
    ASSERT_EQ(getOptDirPath(gOptDir), RM_STATUS_OK);
    initDirPaths();
    ASSERT_EQ(getRepository(REP_DIR_DEFAULT), RM_STATUS_OK);
    OpenLogFile();
}

std::string readValue(const char* file, const char* key)
{
    char value[256];
    return getKeyValue(file, key, value, sizeof value) == RM_STATUS_OK ? value : "none";
}

constexpr std::pair<const char*, const char*> NOTED_SETTINGS[] = {
    {MAIN_SETTINGS_FILE, "InstallDir"},         {MAIN_SETTINGS_FILE, "OptDir"},
    {MAIN_SETTINGS_FILE, "RepositoryDir"},      {MAIN_SETTINGS_FILE, "LogFilePath"},
    {MAIN_SETTINGS_FILE, "ConfFilePath"},       {DISC_SETTINGS_FILE, "LOG_PATH"},
    {DISC_SETTINGS_FILE, "DISCO_LOG_PATH"},     {MAIN_SETTINGS_FILE, "SecureManagement"},
    {SETTINGS_DIR "./dovoveRMConfig", "OptDir"}};  // the second setting, with another path of the same file

std::vector<std::string> readNotedSettings()
{
    std::vector<std::string> all;
    for (const auto& [file, key] : NOTED_SETTINGS)
        all.push_back(readValue(file, key));
    return all;
}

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
        EXPECT_EQ(contentOf(VICTIM), "mine");
        EXPECT_EQ(listDirectory(PRIVATE.c_str()).size(), 1u) << "root must not create files there";
        fs::remove_all(PRIVATE);
    }

    static bool hasAccessList(const std::string& path) { return acl_extended_file(path.c_str()) == 1; }
};

TEST_F(SettingsNote, RootIgnoresChangesOfMembers)
{
    // A member changes all settings that are in the note. He cannot change the note itself, or who has access.
    const auto before = readNotedSettings();
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    ASSERT_TRUE(runAsMember([&] {
        for (const auto& [file, key] : NOTED_SETTINGS)
            replaceKeyValue(file, key, PRIVATE.c_str());
        replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", VICTIM.c_str());
        replaceKeyValue(DISC_SETTINGS_FILE, "DISC_INTERVAL", "7");
        std::ofstream(DISC_SETTINGS_FILE, std::ios::app)
            << "LOG_P:" << VICTIM << "\n";  // a line is also used for longer keys, here LOG_PATH
        return readValue(MAIN_SETTINGS_FILE, "OptDir") == PRIVATE && !std::ofstream(SETTINGS_NOTE_FILE) &&
               RemoveGroupPrivileges() == RM_STATUS_ERROR_WRITING_FILE &&
               AddGroupPrivileges() == RM_STATUS_ERROR_WRITING_FILE;
    }));
    // Root still reads the old settings, even after the library has been started again.
    EXPECT_EQ(readNotedSettings(), before);
    startLibrary();
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_FALSE(hasAccessList(PRIVATE));
    EXPECT_EQ(readNotedSettings(), before) << "an existing note must not be written again";

    // Removing access restores the settings. A member may still have the old file open, and this process may use paths
    // from an earlier start of the library. Neither may have an effect.
    const Descriptor keptOpen(open(MAIN_SETTINGS_FILE, O_WRONLY));
    snprintf(gInstallDir, sizeof gInstallDir, "/opt/as/an/earlier/start/found/it");
    initDirPaths();
    ASSERT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    ASSERT_TRUE(writeAll(keptOpen.get(), ":/etc/private\n"));
    EXPECT_FALSE(fs::exists(SETTINGS_NOTE_FILE));
    EXPECT_FALSE(hasAccessList(INSTALL));
    EXPECT_EQ(readNotedSettings(), before);
    EXPECT_EQ(readValue(DISC_SETTINGS_FILE, "DISC_INTERVAL"), "7");
}

TEST_F(SettingsNote, ChangesOfRootTakeEffectAndRemain)
{
    // Root changes each setting, and then a member changes it too.
    const auto before = readNotedSettings();
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    std::vector<std::string> own;
    for (const auto& [file, key] : NOTED_SETTINGS) {
        own.push_back("/." + readValue(file, key));  // another path of the same place
        const auto write = readValue(file, key) == "none" ? setKeyValue : replaceKeyValue;
        EXPECT_EQ(write(file, key, own.back().c_str()), RM_STATUS_OK);
        EXPECT_EQ(readValue(file, key), own.back());
        EXPECT_TRUE(runAsMember([&] { return replaceKeyValue(file, key, PRIVATE.c_str()) == RM_STATUS_OK; }));
        EXPECT_EQ(readValue(file, key), own.back());
    }
    own[1] = own.back();  // the last entry of the list is the second setting again
    EXPECT_EQ(readNotedSettings(), own);
    ASSERT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readNotedSettings(), own);
    // Restore the settings for the next tests.
    for (size_t i = 0; i < before.size(); ++i)
        replaceKeyValue(NOTED_SETTINGS[i].first, NOTED_SETTINGS[i].second,
                        before[i] == "none" ? "" : before[i].c_str());
}

TEST_F(SettingsNote, OldNoteWithoutSecureModeLeavesThisModeToTheSettings)
{
    const auto readMode = [] {
        uint32_t isOn = 2;
        EXPECT_EQ(getSecurityMode_Lin(&isOn), RM_STATUS_OK);
        return isOn;
    };
    const auto setByMember = [](const char* mode) {
        EXPECT_TRUE(
            runAsMember([&] { return replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", mode) == RM_STATUS_OK; }));
    };
    // Remove the mode from the note, as in notes of older versions. Now root reads the mode from the settings file.
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    ASSERT_EQ(runProgram({"/bin/sed", "-i", "/^SecureManagement/d", SETTINGS_NOTE_FILE}), 0);
    for (const char* mode : {"enabled", "", "enabled"}) {
        setByMember(mode);
        EXPECT_EQ(readMode(), *mode ? 1u : 0u);
    }
    ASSERT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(readMode(), 1u);

    // When root sets the mode, it is added to the note. After that, members cannot change it.
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    ASSERT_EQ(runProgram({"/bin/sed", "-i", "/^SecureManagement/d", SETTINGS_NOTE_FILE}), 0);
    EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), RM_STATUS_OK);
    setByMember("disabled");
    EXPECT_EQ(readMode(), 1u);
    EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"), RM_STATUS_OK);
}

TEST_F(SettingsNote, ConcurrentChangesDoNotKeepOldAccessLists)
{
    // A thread changes settings files all the time, while the groups get access and lose it again.
    std::atomic<bool> hasFinished = false;
    std::thread others([&] {
        for (int i = 0; !hasFinished; ++i)
            for (const char* file : {OPTIONS_SETTINGS_FILE, MAIN_SETTINGS_FILE})
                replaceKeyValue(file, "Count", std::to_string(i).c_str());
    });
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
        EXPECT_TRUE(hasAccessList(OPTIONS_SETTINGS_FILE) && hasAccessList(MAIN_SETTINGS_FILE));
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
        EXPECT_FALSE(hasAccessList(OPTIONS_SETTINGS_FILE) || hasAccessList(MAIN_SETTINGS_FILE));
    }
    hasFinished = true;
    others.join();
}

TEST_F(SettingsNote, GroupsGetNoAccessIfTheNoteCannotBeWritten)
{
    ASSERT_EQ(mount(SETTINGS_DIR, SETTINGS_DIR, nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(mount(nullptr, SETTINGS_DIR, nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr), 0);
    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_FALSE(hasAccessList(INSTALL));
    EXPECT_EQ(umount(SETTINGS_DIR), 0);
}

// A member makes the settings file too large: it is too large already, or it becomes too large when root replaces each
// of its lines that match the key.
TEST_F(SettingsNote, RemainsUntilTheSettingsAreRestored)
{
    const std::string settings = contentOf(MAIN_SETTINGS_FILE), other = "/tmp/" + std::string(100, 'x');
    for (const char* change : {"truncate -s 1G ", "yes : | head -c 1M > "}) {
        SCOPED_TRACE(change);
        ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
        ASSERT_TRUE(runAsMember([&] { return system((change + std::string(MAIN_SETTINGS_FILE)).c_str()) == 0; }));
        char repository[256];
        EXPECT_EQ(getRepository(repository), RM_STATUS_OK) << "root must still be able to start the library";
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_ERROR_WRITING_FILE);
        EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "InstallDir", other.c_str()), RM_STATUS_ERROR_OPENING_RESOURCE);
        EXPECT_EQ(readValue(MAIN_SETTINGS_FILE, "InstallDir"), INSTALL);
        std::ofstream(MAIN_SETTINGS_FILE) << settings;
    }
}

TEST_F(SettingsNote, LogsAndLocksAreNotOpenedThroughLinksOfMembers)
{
    // A member puts links in the place of the log directory and of a lock file.
    const std::string log = readValue(MAIN_SETTINGS_FILE, "LogFilePath");
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", "/tmp/link-of-root/victim"), RM_STATUS_OK);
    fs::create_symlink(INSTALL + "logs", "/tmp/link-of-root");
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    ASSERT_TRUE(runAsMember([] {
        fs::create_symlink(PRIVATE, INSTALL + "logs");
        fs::rename(INSTALL + "misc", INSTALL + "misc.old");
        fs::create_directory(INSTALL + "misc");
        fs::create_symlink(PRIVATE + "/nologin", INSTALL + "misc/lockFile.sem");
        return true;
    }));
    OpenLogFile();
    EXPECT_FALSE(LogFp);
    EXPECT_FALSE(FileLock(DISC_SETTINGS_LOCK));
    // The directory of the lock files is a link, to an existing or to a missing directory.
    for (const std::string& target : {PRIVATE, PRIVATE + "/missing"}) {
        ASSERT_TRUE(runAsMember([&] {
            fs::remove_all(INSTALL + "misc");
            return symlink(target.c_str(), (INSTALL + "misc").c_str()) == 0;
        }));
        int lock;
        EXPECT_EQ(RM_createSemaphore(0, HOST_LIST_LOCK, &lock), 0);
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
        EXPECT_FALSE(hasAccessList(PRIVATE));
    }
    fs::remove(INSTALL + "misc");
    fs::rename(INSTALL + "misc.old", INSTALL + "misc");
    EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", log.c_str()), RM_STATUS_OK);
}

TEST_F(SettingsNote, MovingFilesGivesMembersNoAccessToProgramsOfRoot)
{
    const std::string program = INSTALL + "program", lock = INSTALL + "misc/lockFile.sem";
    const std::string config = INSTALL + "config", repository = INSTALL + "repository";
    const auto canMember = [](const std::string& path, int how) {
        return runAsMember([&] { return access(path.c_str(), how) == 0; });
    };
    // Create a program, a text file and two links of root. Members may write the text file and the lock file, but the
    // lock file must not be executable.
    fs::create_directory(INSTALL + "jre");
    fs::create_directory(config);
    std::ofstream(program) << "#!/bin/sh\n";
    fs::permissions(program, fs::perms(0755));
    std::ofstream(config + "/text") << "settings";
    fs::create_symlink(PRIVATE, INSTALL + "link");
    fs::create_symlink(VICTIM, INSTALL + "link2");
    fs::remove(lock);
    EXPECT_TRUE(FileLock(DISC_SETTINGS_LOCK));
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_TRUE(canMember(lock, W_OK));
    EXPECT_NE(access(lock.c_str(), X_OK), 0);

    // A member writes a script into the text file, and renames the files so that they have the names of others. When
    // access is given again, this must not help him.
    ASSERT_TRUE(runAsMember([&] {
        std::ofstream(config + "/text") << "#!/bin/sh\n";
        fs::rename(config + "/text", INSTALL + "vorevuzad");
        fs::rename(program, config + "/program");
        fs::rename(INSTALL + "link2", config + "/link");
        fs::rename(repository, repository + ".old");
        fs::rename(INSTALL + "link", repository);
        return true;
    }));
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    EXPECT_NE(access((INSTALL + "vorevuzad").c_str(), X_OK), 0) << "root must not run a script of a member";
    EXPECT_FALSE(canMember(config + "/program", W_OK));
    EXPECT_FALSE(hasAccessList(PRIVATE));
    EXPECT_FALSE(hasAccessList(VICTIM));
    fs::remove(config + "/link");
    fs::remove(repository);
    fs::rename(repository + ".old", repository);
}

TEST_F(SettingsNote, RootRefusesLinksInPlaceOfHostListAndRepository)
{
    // A member replaces the host list and the repository by links.
    const std::string list = INSTALL + "hbahosts.lst", repository = INSTALL + "repository";
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    ASSERT_TRUE(runAsMember([&] {
        fs::remove(list);
        fs::create_symlink(VICTIM, list);
        fs::rename(repository, repository + ".old");
        fs::create_symlink(PRIVATE, repository);
        return true;
    }));
    Lines lines;
    EXPECT_FALSE(readLines(list.c_str(), lines));
    char name[256];
    EXPECT_NE(get_udev_name("sda", name), RM_STATUS_OK);

    // He replaces the host list by a pipe.
    ASSERT_TRUE(runAsMember([&] { return fs::remove(list) && mkfifo(list.c_str(), 0666) == 0; }));
    EXPECT_FALSE(readLines(list.c_str(), lines)) << "root must not wait for a writer of the pipe";
    EXPECT_FALSE(replaceFile(list.c_str(), "10.0.0.1\n"));
    fs::remove(list);
    fs::remove(repository);
    fs::rename(repository + ".old", repository);
}

// A member exchanges directories and links all the time. So a directory can become a link after root has checked it.
TEST_F(SettingsNote, LinksAreNotFollowedIfTheyAppearDuringACall)
{
    const std::string exchanged[] = {INSTALL + "misc", INSTALL + "repository", INSTALL + "config"};
    ASSERT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    const pid_t member = startAsMember([&] {
        for (const std::string& path : exchanged)
            fs::create_symlink(PRIVATE, path + ".other");
        for (;;)
            for (const std::string& path : exchanged)
                renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, (path + ".other").c_str(), RENAME_EXCHANGE);
        return true;
    });
    // Repeat the calls until some of them have met a link.
    int refused = 0;
    for (int round = 0; round < 2000 || (refused < 200 && round < 1000000); ++round) {
        refused += !FileLock(CIM_HOSTS_LOCK);
        if (round < 300)
            replaceFile((INSTALL + "repository/victim").c_str(), "firmware");
        if (round < 5) {
            EXPECT_EQ(AddGroupPrivileges_Linux(), RM_STATUS_OK);
        }
    }
    kill(member, SIGKILL);
    waitpid(member, nullptr, 0);
    EXPECT_GT(refused, 0) << "no call has met a link";
    EXPECT_FALSE(hasAccessList(PRIVATE));
    EXPECT_FALSE(hasAccessList(VICTIM));
    // Put the directories back in their places.
    for (const std::string& path : exchanged) {
        if (fs::is_symlink(path))
            renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, (path + ".other").c_str(), RENAME_EXCHANGE);
    }
}

}  // namespace
