// run: simhost
// A member of the lowest management group tries to make root write where he wants.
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
const std::string PRIVATE = "/etc/private", VICTIM = PRIVATE + "/victim";

pid_t startAsMember(const std::function<bool()>& action)
{
    const passwd* member = getpwnam("member");
    const pid_t child = fork();
    if (child == 0)
        _exit(initgroups("member", member->pw_gid) || setgid(member->pw_gid) || setuid(member->pw_uid) || !action());
    return child;
}

bool asMember(const std::function<bool()>& action)
{
    int status = -1;
    waitpid(startAsMember(action), &status, 0);
    return status == 0;
}

// As much of the library's start as has to do with paths.
void start()
{
    ASSERT_EQ(getInstallDirPath(gInstallDir), 0u);
    ASSERT_EQ(getOptDirPath(gOptDir), 0u);
    initDirPaths();
    ASSERT_EQ(getRepository(REP_DIR_DEFAULT), 0u);
    OpenLogFile();
}

std::string valueOf(const char* file, const char* key)
{
    char value[256];
    return getKeyValue(file, key, value, sizeof value) == RM_STATUS_OK ? value : "none";
}

constexpr std::pair<const char*, const char*> NOTED[] = {
    {MAIN_SETTINGS_FILE, "InstallDir"},         {MAIN_SETTINGS_FILE, "OptDir"},
    {MAIN_SETTINGS_FILE, "RepositoryDir"},      {MAIN_SETTINGS_FILE, "LogFilePath"},
    {MAIN_SETTINGS_FILE, "ConfFilePath"},       {DISC_SETTINGS_FILE, "LOG_PATH"},
    {DISC_SETTINGS_FILE, "DISCO_LOG_PATH"},     {MAIN_SETTINGS_FILE, "SecureManagement"},
    {SETTINGS_DIR "./dovoveRMConfig", "OptDir"}};

std::vector<std::string> values()
{
    std::vector<std::string> all;
    for (const auto& [file, key] : NOTED)
        all.push_back(valueOf(file, key));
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
        start();
    }
    ~SettingsNote() override
    {
        EXPECT_EQ(RemoveGroupPrivileges(), 0u);
        EXPECT_EQ(contentOf(VICTIM), "mine");
        EXPECT_EQ(listDirectory(PRIVATE.c_str()).size(), 1u) << "root has made something there";
        fs::remove_all(PRIVATE);
    }

    static bool isGranted(const std::string& path) { return acl_extended_file(path.c_str()) == 1; }
};

TEST_F(SettingsNote, RootKeepsItsPathsWhateverAMemberSets)
{
    const auto before = values();
    ASSERT_EQ(AddGroupPrivileges(), 0u);
    ASSERT_TRUE(asMember([&] {
        for (const auto& [file, key] : NOTED)
            replaceKeyValue(file, key, PRIVATE.c_str());
        replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", VICTIM.c_str());
        replaceKeyValue(DISC_SETTINGS_FILE, "DISC_INTERVAL", "7");
        std::ofstream(DISC_SETTINGS_FILE, std::ios::app) << "LOG_P:" << VICTIM << "\n";  // answers for LOG_PATH too
        return valueOf(MAIN_SETTINGS_FILE, "OptDir") == PRIVATE && !std::ofstream(SETTINGS_NOTE_FILE) &&
               RemoveGroupPrivileges() == 179 && AddGroupPrivileges() == 179;
    }));
    EXPECT_EQ(values(), before);
    start();
    ASSERT_EQ(AddGroupPrivileges(), 0u);
    EXPECT_FALSE(isGranted(PRIVATE));
    EXPECT_EQ(values(), before) << "the note is not made anew";

    const Descriptor keptOpen(open(MAIN_SETTINGS_FILE, O_WRONLY));  // as a member may have it
    snprintf(gInstallDir, sizeof gInstallDir, "/opt/as/an/earlier/start/found/it");
    initDirPaths();
    ASSERT_EQ(RemoveGroupPrivileges(), 0u);
    ASSERT_TRUE(writeAll(keptOpen.get(), ":/etc/private\n"));
    EXPECT_FALSE(fs::exists(SETTINGS_NOTE_FILE));
    EXPECT_FALSE(isGranted(INSTALL));
    EXPECT_EQ(values(), before);
    EXPECT_EQ(valueOf(DISC_SETTINGS_FILE, "DISC_INTERVAL"), "7");
}

TEST_F(SettingsNote, RootsOwnChangesAreInForceAndStay)
{
    const auto before = values();
    ASSERT_EQ(AddGroupPrivileges(), 0u);
    std::vector<std::string> own;
    for (const auto& [file, key] : NOTED) {
        own.push_back("/." + valueOf(file, key));  // the same place
        const auto write = valueOf(file, key) == "none" ? setKeyValue : replaceKeyValue;
        EXPECT_EQ(write(file, key, own.back().c_str()), 0u);
        EXPECT_EQ(valueOf(file, key), own.back());
        EXPECT_TRUE(asMember([&] { return replaceKeyValue(file, key, PRIVATE.c_str()) == 0; }));
        EXPECT_EQ(valueOf(file, key), own.back());
    }
    own[1] = own.back();  // the same setting
    EXPECT_EQ(values(), own);
    ASSERT_EQ(RemoveGroupPrivileges(), 0u);
    EXPECT_EQ(values(), own);
    for (size_t i = 0; i < before.size(); ++i)
        replaceKeyValue(NOTED[i].first, NOTED[i].second, before[i] == "none" ? "" : before[i].c_str());
}

TEST_F(SettingsNote, OneWithoutTheModeLeavesItToTheSettingsUntilRootSetsIt)
{
    const auto readMode = [] {
        uint32_t isOn = 2;
        EXPECT_EQ(getSecurityMode_Lin(&isOn), 0u);
        return isOn;
    };
    const auto setByMember = [](const char* mode) {
        EXPECT_TRUE(asMember([&] { return replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", mode) == 0; }));
    };
    ASSERT_EQ(AddGroupPrivileges(), 0u);
    ASSERT_EQ(runProgram({"/bin/sed", "-i", "/^SecureManagement/d", SETTINGS_NOTE_FILE}), 0);
    for (const char* mode : {"enabled", "", "enabled"}) {
        setByMember(mode);
        EXPECT_EQ(readMode(), *mode ? 1u : 0u);
    }
    ASSERT_EQ(RemoveGroupPrivileges(), 0u);
    EXPECT_EQ(readMode(), 1u);

    ASSERT_EQ(AddGroupPrivileges(), 0u);
    ASSERT_EQ(runProgram({"/bin/sed", "-i", "/^SecureManagement/d", SETTINGS_NOTE_FILE}), 0);
    EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), 0u);
    setByMember("disabled");
    EXPECT_EQ(readMode(), 1u);
    EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"), 0u);
}

TEST_F(SettingsNote, ChangesThatAreUnderWayKeepNoAccessListAsItWas)
{
    std::atomic<bool> isOver = false;
    std::thread others([&] {
        for (int i = 0; !isOver; ++i)
            for (const char* file : {OPTIONS_SETTINGS_FILE, MAIN_SETTINGS_FILE})
                replaceKeyValue(file, "Count", std::to_string(i).c_str());
    });
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(AddGroupPrivileges(), 0u);
        EXPECT_TRUE(isGranted(OPTIONS_SETTINGS_FILE) && isGranted(MAIN_SETTINGS_FILE));
        EXPECT_EQ(RemoveGroupPrivileges(), 0u);
        EXPECT_FALSE(isGranted(OPTIONS_SETTINGS_FILE) || isGranted(MAIN_SETTINGS_FILE));
    }
    isOver = true;
    others.join();
}

TEST_F(SettingsNote, NothingIsGrantedWithoutIt)
{
    ASSERT_EQ(mount(SETTINGS_DIR, SETTINGS_DIR, nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(mount(nullptr, SETTINGS_DIR, nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr), 0);
    EXPECT_EQ(AddGroupPrivileges(), 179u);
    EXPECT_FALSE(isGranted(INSTALL));
    EXPECT_EQ(umount(SETTINGS_DIR), 0);
}

// What a member makes of them is more than anybody reads, at once or when root completes each line that answers.
TEST_F(SettingsNote, StaysUntilTheSettingsAreAsNoted)
{
    const std::string settings = contentOf(MAIN_SETTINGS_FILE), other = "/tmp/" + std::string(100, 'x');
    for (const char* change : {"truncate -s 1G ", "yes : | head -c 1M > "}) {
        SCOPED_TRACE(change);
        ASSERT_EQ(AddGroupPrivileges(), 0u);
        ASSERT_TRUE(asMember([&] { return system((change + std::string(MAIN_SETTINGS_FILE)).c_str()) == 0; }));
        char repository[256];
        EXPECT_EQ(getRepository(repository), 0u) << "or root's library would not start";
        EXPECT_EQ(RemoveGroupPrivileges(), 179u);
        EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "InstallDir", other.c_str()), 200u);
        EXPECT_EQ(valueOf(MAIN_SETTINGS_FILE, "InstallDir"), INSTALL);
        std::ofstream(MAIN_SETTINGS_FILE) << settings;
    }
}

TEST_F(SettingsNote, LogsAndLocksAreNotOpenedThroughLinksOfAMember)
{
    const std::string log = valueOf(MAIN_SETTINGS_FILE, "LogFilePath");
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", "/tmp/link-of-root/victim"), 0u);
    fs::create_symlink(INSTALL + "logs", "/tmp/link-of-root");
    ASSERT_EQ(AddGroupPrivileges(), 0u);
    ASSERT_TRUE(asMember([] {
        fs::create_symlink(PRIVATE, INSTALL + "logs");
        fs::rename(INSTALL + "misc", INSTALL + "misc.old");
        fs::create_directory(INSTALL + "misc");
        fs::create_symlink(PRIVATE + "/nologin", INSTALL + "misc/lockFile.sem");
        return true;
    }));
    OpenLogFile();
    EXPECT_FALSE(LogFp);
    EXPECT_FALSE(FileLock(DISC_SETTINGS_LOCK));
    for (const std::string& target : {PRIVATE, PRIVATE + "/missing"}) {
        ASSERT_TRUE(asMember([&] {
            fs::remove_all(INSTALL + "misc");
            return symlink(target.c_str(), (INSTALL + "misc").c_str()) == 0;
        }));
        int lock;
        EXPECT_EQ(RM_createSemaphore(0, HOST_LIST_LOCK, &lock), 0);
        EXPECT_EQ(AddGroupPrivileges(), 0u);
        EXPECT_FALSE(isGranted(PRIVATE));
    }
    fs::remove(INSTALL + "misc");
    fs::rename(INSTALL + "misc.old", INSTALL + "misc");
    EXPECT_EQ(RemoveGroupPrivileges(), 0u);
    EXPECT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", log.c_str()), 0u);
}

TEST_F(SettingsNote, WhatAMemberMovesGivesHimNoProgramOfRoot)
{
    const std::string program = INSTALL + "program", lock = INSTALL + "misc/lockFile.sem";
    const std::string config = INSTALL + "config", repository = INSTALL + "repository";
    const auto may = [](const std::string& path, int how) {
        return asMember([&] { return access(path.c_str(), how) == 0; });
    };
    fs::create_directory(INSTALL + "jre");
    fs::create_directory(config);
    std::ofstream(program) << "#!/bin/sh\n";
    fs::permissions(program, fs::perms(0755));
    std::ofstream(config + "/text") << "settings";
    fs::create_symlink(PRIVATE, INSTALL + "link");
    fs::create_symlink(VICTIM, INSTALL + "link2");
    fs::remove(lock);
    EXPECT_TRUE(FileLock(DISC_SETTINGS_LOCK));
    ASSERT_EQ(AddGroupPrivileges(), 0u);
    EXPECT_TRUE(may(lock, W_OK));
    EXPECT_NE(access(lock.c_str(), X_OK), 0);

    ASSERT_TRUE(asMember([&] {
        std::ofstream(config + "/text") << "#!/bin/sh\n";
        fs::rename(config + "/text", INSTALL + "vorevuzad");
        fs::rename(program, config + "/program");
        fs::rename(INSTALL + "link2", config + "/link");
        fs::rename(repository, repository + ".old");
        fs::rename(INSTALL + "link", repository);
        return true;
    }));
    ASSERT_EQ(AddGroupPrivileges(), 0u);
    EXPECT_NE(access((INSTALL + "vorevuzad").c_str(), X_OK), 0) << "root would run what the member wrote";
    EXPECT_FALSE(may(config + "/program", W_OK));
    EXPECT_FALSE(isGranted(PRIVATE));
    EXPECT_FALSE(isGranted(VICTIM));
    fs::remove(config + "/link");
    fs::remove(repository);
    fs::rename(repository + ".old", repository);
}

TEST_F(SettingsNote, HostListAndResultsOfScriptsAreNotReachedThroughLinks)
{
    const std::string list = INSTALL + "hbahosts.lst", repository = INSTALL + "repository";
    ASSERT_EQ(AddGroupPrivileges(), 0u);
    ASSERT_TRUE(asMember([&] {
        fs::remove(list);
        fs::create_symlink(VICTIM, list);
        fs::rename(repository, repository + ".old");
        fs::create_symlink(PRIVATE, repository);
        return true;
    }));
    Lines lines;
    EXPECT_FALSE(readLines(list.c_str(), lines));
    char name[256];
    EXPECT_NE(get_udev_name("sda", name), 0u);

    ASSERT_TRUE(asMember([&] { return fs::remove(list) && mkfifo(list.c_str(), 0666) == 0; }));
    EXPECT_FALSE(readLines(list.c_str(), lines)) << "and root does not wait for a writer";
    EXPECT_FALSE(replaceFile(list.c_str(), "10.0.0.1\n"));
    fs::remove(list);
    fs::remove(repository);
    fs::rename(repository + ".old", repository);
}

// Whatever root has checked may be a link a moment later.
TEST_F(SettingsNote, LinksThatComeAndGoAreNotFollowed)
{
    const std::string exchanged[] = {INSTALL + "misc", INSTALL + "repository", INSTALL + "config"};
    ASSERT_EQ(AddGroupPrivileges(), 0u);
    const pid_t member = startAsMember([&] {
        for (const std::string& path : exchanged)
            fs::create_symlink(PRIVATE, path + ".other");
        for (;;)
            for (const std::string& path : exchanged)
                renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, (path + ".other").c_str(), RENAME_EXCHANGE);
        return true;
    });
    int refused = 0;
    for (int round = 0; round < 2000 || (refused < 200 && round < 1000000); ++round) {
        refused += !FileLock(CIM_HOSTS_LOCK);
        if (round < 300)
            replaceFile((INSTALL + "repository/victim").c_str(), "firmware");
        if (round < 5) {
            EXPECT_EQ(AddGroupPrivileges_Linux(), 0u);
        }
    }
    kill(member, SIGKILL);
    waitpid(member, nullptr, 0);
    EXPECT_GT(refused, 0) << "there was no attack";
    EXPECT_FALSE(isGranted(PRIVATE));
    EXPECT_FALSE(isGranted(VICTIM));
    for (const std::string& path : exchanged) {
        if (fs::is_symlink(path))
            renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, (path + ".other").c_str(), RENAME_EXCHANGE);
    }
}

}  // namespace
