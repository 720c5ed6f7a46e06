// run: simhost --net jni-mode=10.81.0.1
#include "jni/settings/tests/ManagementModeTest.h"

#include <grp.h>

#include <csignal>
#include <thread>

constexpr char RESTART[] = "stop_vorevuzad.sh -w\nstart_vorevuzad.sh -w\n";
constexpr char RESTART_ALL[] = "stop_vorevuzad.sh -g\nstart_vorevuzad.sh\nstart_tvxdiscovery.sh\n";

TEST_F(ManagementMode, EachChangeWritesItsKeysAndTouchesItsServices)
{
    // From mode 1, it makes each of the 36 changes once.
    int from = 1;
    for (const char digit : std::string_view("121314151622324252633435364454655661")) {
        const int to = digit - '0';
        SCOPED_TRACE(testing::Message() << from << " to " << to);
        EXPECT_EQ(set(createMode(to)), 0);
        EXPECT_EQ(readModeSettings(), MODE_SETTINGS[to - 1]);
        EXPECT_EQ(readMode()[0], to);
        EXPECT_EQ(groupsHaveAccess(), to == 5);
        const std::string restart = from == to ? "" : RESTART;
        EXPECT_EQ(takeStartedScripts(), to == 6     ? "systemctl -q disable zadovaziro.service\n"
                                 : from == 6 ? restart + "systemctl -q enable zadovaziro.service\n"
                                             : restart);
        from = to;
    }
}

TEST_F(ManagementMode, ASignalLetsItStartTheServicesAgain)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a child with a VM is made by starting the program anew
    const std::string stop = STOP_VOREVUZAD;
    const auto interrupt = [&] {
        runShell("echo 'sleep 2' >>" + stop);
        std::thread([] { set(createMode(2)); }).detach();
        while (contentOf(sim::STARTED_SCRIPTS_FILE).empty())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        raise(SIGTERM);
        for (;;)
            pause();
    };
    EXPECT_EXIT(interrupt(), testing::ExitedWithCode(0), "");
    runShell("sed -i '/^sleep/d' " + stop);
    EXPECT_EQ(takeStartedScripts(), RESTART);
}

TEST_F(ManagementMode, TheOtherValuesAreKeptAndRestartTheServices)
{
    const Java mode = createMode(2);
    ASSERT_EQ(set(mode), 0);
    const std::pair<const char*, Java> changes[] = {
        {"readOnly", true}, {"userModifiable", false}, {"excludedFromMgmt", true}, {"mgmtHostAddress", "10.81.0.8"}};
    for (const auto& [name, value] : changes) {
        takeStartedScripts();
        EXPECT_EQ(set(mode.set(name, value)), 0);
        EXPECT_EQ(takeStartedScripts(), RESTART) << name;
    }
    EXPECT_EQ(readMode(), Java(JavaList{2, true, false, 23333, "10.81.0.8", true}));
    EXPECT_EQ(valueOf(DISC_SETTINGS_FILE, "ClientOperationMode"), "locked");

    EXPECT_EQ(set(mode.set("mode", 4).set("mgmtHostAddress", nullptr)), 0) << "it is not asked for";
    EXPECT_EQ(readMode(), Java(JavaList{4, true, false, 23333, "", false}));
}

TEST_F(ManagementMode, WhatIsRefusedChangesNothing)
{
    const std::string before = readSettingsFiles();
    EXPECT_EQ(set(createMode(2, "300.1.1.1.1")), 4);
    EXPECT_EQ(set(createMode(3, "10.81.0.1")), 108);
    EXPECT_EQ(set(createMode(3).set("mgmtHostAddress", nullptr)), 1003);
    {
        const FullDisk full;
        EXPECT_EQ(set(createMode(3)), 179);
    }
    runShell("cp /etc/group /tmp/group && sed -i /vtm/d /etc/group");
    EXPECT_EQ(set(createMode(5).set("readOnly", true)), 701);
    runShell("cp /tmp/group /etc/group");
    EXPECT_EQ(readSettingsFiles(), before);
    EXPECT_EQ(takeStartedScripts(), "");

    expectNoChangeWhenJavaThrows("JniSetManagementMode", createMode(3), {MAIN_SETTINGS_FILE, DISC_SETTINGS_FILE});
}

// Else an agent would go on taking changes without a login, and repeating the change would find nothing to restart for.
TEST_F(ManagementMode, ItsKeysAreInForceAlsoWhenTheGroupsGetNoAccess)
{
    runShell("mount --bind /bin/false /usr/bin/setfacl");  // on this host alone
    EXPECT_EQ(set(createMode(5)), 179);
    EXPECT_EQ(takeStartedScripts(), RESTART);
    runShell("umount /usr/bin/setfacl");
    EXPECT_EQ(set(createMode(5)), 0);
    EXPECT_TRUE(groupsHaveAccess());
}

TEST_F(ManagementMode, ANumberThatIsNoModeLeavesTheModeAndItsAccess)
{
    ASSERT_EQ(set(createMode(5)), 0);
    takeStartedScripts();
    EXPECT_EQ(set(createMode(7)), 0);
    EXPECT_EQ(readMode()[0], 5);
    EXPECT_TRUE(groupsHaveAccess());
    EXPECT_EQ(takeStartedScripts(), "");
}

TEST_F(ManagementMode, TheAccessIsLeftAloneWhereTheModeStaysAndTheGroupsAreGone)
{
    for (const int mode : {5, 1}) {
        ASSERT_EQ(set(createMode(mode)), 0);
        runShell("cp /etc/group /tmp/group && sed -i /vtm/d /etc/group");
        EXPECT_EQ(set(createMode(mode).set("readOnly", true)), 0);
        EXPECT_EQ(readMode()[1], true);
        runShell("cp /tmp/group /etc/group");
        EXPECT_EQ(groupsHaveAccess(), mode == 5);
    }
}

TEST_F(ManagementMode, AMemberSavesAllButTheAccess)
{
    const auto asMember = [](const Java& mode) {
        const gid_t group = getgrnam("vtmlocaluser")->gr_gid;
        EXPECT_TRUE(setgroups(1, &group) == 0 && seteuid(1234) == 0);
        const Java status = set(mode);
        EXPECT_TRUE(seteuid(0) == 0 && setgroups(0, nullptr) == 0);
        return status;
    };
    runShell("chmod 666 " MAIN_SETTINGS_FILE " " DISC_SETTINGS_FILE);
    const std::string closed = readSettingsFiles();
    EXPECT_EQ(asMember(createMode(5)), 179);
    EXPECT_EQ(readSettingsFiles(), closed);
    EXPECT_EQ(asMember(createMode(2)), 0);
    EXPECT_EQ(readModeSettings(), MODE_SETTINGS[1]);
    runShell("chmod 660 " MAIN_SETTINGS_FILE " " DISC_SETTINGS_FILE);

    ASSERT_EQ(set(createMode(5)), 0);
    const std::string open = readSettingsFiles();
    EXPECT_EQ(asMember(createMode(1)), 179);
    EXPECT_EQ(readSettingsFiles(), open);
    EXPECT_EQ(asMember(createMode(5).set("readOnly", true)), 0);
    EXPECT_EQ(readMode()[1], true);
    EXPECT_TRUE(groupsHaveAccess());
}

TEST_F(ManagementMode, KeysThatFitNoModeAreReadByTwoRules)
{
    replaceKeyValue(DISC_SETTINGS_FILE, "ClientRemoteOperation", "enabled");
    EXPECT_EQ(readMode()[0], 1);
    EXPECT_EQ(set(createMode(3, "")), 0);
    EXPECT_EQ(takeStartedScripts(), "") << "it counted as 3";

    ASSERT_EQ(set(createMode(1)), 0);
    replaceKeyValue(MAIN_SETTINGS_FILE, "DaemonsEnabled", "");
    takeStartedScripts();
    EXPECT_EQ(readMode()[0], 6);
    EXPECT_EQ(set(createMode(1)), 0);
    EXPECT_EQ(takeStartedScripts(), "") << "it counted as 1";
}

TEST_F(ManagementMode, ANewPortRestartsDiscoveryToo)
{
    const auto takeStartedHere = [] {
        constexpr std::string_view BY_THE_DAEMON = "convert_conf_file.sh -hba.conf\n";  // as soon as it comes to that
        std::string started = takeStartedScripts();
        for (size_t at; (at = started.find(BY_THE_DAEMON)) != started.npos;)
            started.erase(at, BY_THE_DAEMON.size());
        return started;
    };
    const auto daemonOtherThan = [](pid_t old) {
        pid_t found = 0;
        for (int look = 0; look < 3000 && (!found || found == old); ++look) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            found = findProcess("varezuderozuv", true, [](const char*) {});
        }
        return found == old ? 0 : found;
    };
    EXPECT_EQ(set(createMode(1).set("tcpPortNumber", 80)), 0);
    EXPECT_EQ(takeStartedScripts(), "") << "it counts as the usual one";

    pid_t daemon = 0;
    for (const int port : {24000, 0}) {
        EXPECT_EQ(set(createMode(1).set("tcpPortNumber", port)), 0);
        EXPECT_EQ(takeStartedHere(), RESTART_ALL);
        EXPECT_EQ(readMode()[3], port);
        EXPECT_NE(daemon = daemonOtherThan(daemon), 0);
    }
    EXPECT_EQ(set(createMode(6)), 0);
    EXPECT_EQ(takeStartedHere(), "systemctl -q disable zadovaziro.service\n");
    runTrustedScript({STOP_VOREVUZAD, "-g"});
}

TEST_F(ManagementMode, APortThatCannotBeStoredIsTold)
{
    // Only the port is written under the lock of the discovery settings.
    const std::string locks = FLOCK_SEMAPHORE_DIRECTORY;
    runShell("mkdir -p " + locks + " && mount -t tmpfs -o ro tmpfs " + locks);
    EXPECT_EQ(set(createMode(1).set("tcpPortNumber", 24000)), 179);
    runShell("umount " + locks);
    EXPECT_EQ(takeStartedScripts(), "");
}
