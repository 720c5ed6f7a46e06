// run: simhost --net jni-mode=10.81.0.1
#include "jni/settings/tests/ManagementModeTest.h"

#include <grp.h>

#include <csignal>
#include <thread>

// The scripts and commands that a change starts
constexpr char RESTART[] = "stop_vorevuzad.sh -w\nstart_vorevuzad.sh -w\n";
constexpr char RESTART_WITH_DISCOVERY[] = "stop_vorevuzad.sh -g\nstart_vorevuzad.sh\nstart_tvxdiscovery.sh\n";
constexpr char DISABLE_AGENT[] = "systemctl -q disable zadovaziro.service\n";
constexpr char ENABLE_AGENT[] = "systemctl -q enable zadovaziro.service\n";

constexpr char REMOVE_MANAGEMENT_GROUPS[] = "cp /etc/group /tmp/group && sed -i /vtm/d /etc/group";
constexpr char RESTORE_MANAGEMENT_GROUPS[] = "cp /tmp/group /etc/group";

TEST_F(ManagementMode, EachChangeStoresSettingsAndRestartsServices)
{
    // The digits are modes. Beginning with mode 1, they contain each of the 36 changes from one mode to another, or to
    // the same one.
    constexpr std::string_view SEQUENCE = "121314151622324252633435364454655661";
    int from = LOCAL;
    for (const char digit : SEQUENCE) {
        const int to = digit - '0';
        SCOPED_TRACE(testing::Message() << "mode " << from << " to " << to);
        EXPECT_EQ(setMode(createMode(to)), RM_STATUS_OK);
        EXPECT_EQ(readModeSettings(), getExpectedSettings(to));
        EXPECT_EQ(readMode()[MODE], to);
        EXPECT_EQ(groupsHaveAccess(), to == SECURED);

        std::string expectedScripts = from == to ? "" : RESTART;
        if (to == WITHOUT_DAEMONS)
            expectedScripts = DISABLE_AGENT;
        else if (from == WITHOUT_DAEMONS)
            expectedScripts += ENABLE_AGENT;
        EXPECT_EQ(takeStartedScripts(), expectedScripts);
        from = to;
    }
}

TEST_F(ManagementMode, ServicesRestartEvenIfSignalArrivesDuringChange)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process with a Java VM cannot be forked
    const std::string stopScript = STOP_VOREVUZAD;
    const auto sendSignalDuringStopScript = [&] {
        runShell("echo 'sleep 2' >>" + stopScript);
        std::thread([] { setMode(createMode(MANAGED)); }).detach();
        while (readContent(sim::STARTED_SCRIPTS_FILE).empty())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        raise(SIGTERM);
        for (;;)
            pause();
    };
    EXPECT_EXIT(sendSignalDuringStopScript(), testing::ExitedWithCode(0), "");
    runShell("sed -i '/^sleep/d' " + stopScript);
    EXPECT_EQ(takeStartedScripts(), RESTART);
}

TEST_F(ManagementMode, OtherSettingsAreStoredAndRestartServices)
{
    const Java mode = createMode(MANAGED);
    ASSERT_EQ(setMode(mode), RM_STATUS_OK);
    const std::pair<const char*, Java> changes[] = {
        {"readOnly", true}, {"userModifiable", false}, {"excludedFromMgmt", true}, {"mgmtHostAddress", "10.81.0.8"}};
    for (const auto& [name, value] : changes) {
        takeStartedScripts();
        EXPECT_EQ(setMode(mode.set(name, value)), RM_STATUS_OK);
        EXPECT_EQ(takeStartedScripts(), RESTART) << name;
    }
    EXPECT_EQ(readMode(), Java(JavaList{MANAGED, true, false, AGENT_PORT, "10.81.0.8", true}));
    EXPECT_EQ(readValue(DISC_SETTINGS_FILE, "ClientOperationMode"), "locked");

    // Other modes have no address of a management host, so the native does not read it.
    EXPECT_EQ(setMode(mode.set("mode", MANAGING).set("mgmtHostAddress", nullptr)), RM_STATUS_OK);
    EXPECT_EQ(readMode(), Java(JavaList{MANAGING, true, false, AGENT_PORT, "", false}));
}

TEST_F(ManagementMode, FailedChangeLeavesSettingsAndServicesUnchanged)
{
    constexpr char INVALID_ADDRESS[] = "300.1.1.1.1", ADDRESS_OF_THIS_HOST[] = "10.81.0.1";
    const std::string before = readSettingsFiles();
    EXPECT_EQ(setMode(createMode(MANAGED, INVALID_ADDRESS)), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(setMode(createMode(FULL, ADDRESS_OF_THIS_HOST)), RM_STATUS_ERROR_NO_ENTITY);
    EXPECT_EQ(setMode(createMode(FULL).set("mgmtHostAddress", nullptr)), BRIDGE_NO_OBJECT);
    {
        const FullDisk full;
        EXPECT_EQ(setMode(createMode(FULL)), RM_STATUS_ERROR_WRITING_FILE);
    }
    runShell(REMOVE_MANAGEMENT_GROUPS);
    EXPECT_EQ(setMode(createMode(SECURED).set("readOnly", true)), RM_STATUS_ERROR_NO_MANAGEMENT_GROUP);
    runShell(RESTORE_MANAGEMENT_GROUPS);
    EXPECT_EQ(readSettingsFiles(), before);
    EXPECT_EQ(takeStartedScripts(), "");

    expectNoChangeWhenJavaThrows("JniSetManagementMode", createMode(FULL), {MAIN_SETTINGS_FILE, DISC_SETTINGS_FILE});
}

// Otherwise the running agent would still accept changes without a login. A repeated call would not help, because it
// would find no difference between the old and the new settings.
TEST_F(ManagementMode, ServicesRestartEvenIfGroupsGetNoAccess)
{
    runShell("mount --bind /bin/false /usr/bin/setfacl");  // changes only the simulated host
    EXPECT_EQ(setMode(createMode(SECURED)), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_EQ(takeStartedScripts(), RESTART);
    runShell("umount /usr/bin/setfacl");
    EXPECT_EQ(setMode(createMode(SECURED)), RM_STATUS_OK);
    EXPECT_TRUE(groupsHaveAccess());
}

TEST_F(ManagementMode, UnknownModeNumberLeavesModeUnchanged)
{
    constexpr int UNKNOWN_MODE = 7;
    ASSERT_EQ(setMode(createMode(SECURED)), RM_STATUS_OK);
    takeStartedScripts();
    EXPECT_EQ(setMode(createMode(UNKNOWN_MODE)), RM_STATUS_OK);
    EXPECT_EQ(readMode()[MODE], SECURED);
    EXPECT_TRUE(groupsHaveAccess());
    EXPECT_EQ(takeStartedScripts(), "");
}

TEST_F(ManagementMode, OtherSettingsCanChangeWithoutManagementGroups)
{
    for (const Mode mode : {SECURED, LOCAL}) {
        ASSERT_EQ(setMode(createMode(mode)), RM_STATUS_OK);
        runShell(REMOVE_MANAGEMENT_GROUPS);
        EXPECT_EQ(setMode(createMode(mode).set("readOnly", true)), RM_STATUS_OK);
        EXPECT_EQ(readMode()[IS_READ_ONLY], true);
        runShell(RESTORE_MANAGEMENT_GROUPS);
        EXPECT_EQ(groupsHaveAccess(), mode == SECURED);
    }
}

TEST_F(ManagementMode, GroupMemberCanChangeSettingsButNotAccess)
{
    const auto setModeAsMember = [](const Java& mode) {
        constexpr uid_t MEMBER = 1234;
        const gid_t group = getgrnam("vtmlocaluser")->gr_gid;
        EXPECT_TRUE(setgroups(1, &group) == 0 && seteuid(MEMBER) == 0);
        const Java status = setMode(mode);
        EXPECT_TRUE(seteuid(0) == 0 && setgroups(0, nullptr) == 0);
        return status;
    };

    // The management groups have no access now. In the mode SECURED they need access, which only root can grant.
    runShell("chmod 666 " MAIN_SETTINGS_FILE " " DISC_SETTINGS_FILE);
    const std::string settingsWithoutAccess = readSettingsFiles();
    EXPECT_EQ(setModeAsMember(createMode(SECURED)), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_EQ(readSettingsFiles(), settingsWithoutAccess);
    EXPECT_EQ(setModeAsMember(createMode(MANAGED)), RM_STATUS_OK);
    EXPECT_EQ(readModeSettings(), getExpectedSettings(MANAGED));
    runShell("chmod 660 " MAIN_SETTINGS_FILE " " DISC_SETTINGS_FILE);

    // The management groups have access now. In the mode LOCAL they must not have access, which only root can remove.
    ASSERT_EQ(setMode(createMode(SECURED)), RM_STATUS_OK);
    const std::string settingsWithAccess = readSettingsFiles();
    EXPECT_EQ(setModeAsMember(createMode(LOCAL)), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_EQ(readSettingsFiles(), settingsWithAccess);
    EXPECT_EQ(setModeAsMember(createMode(SECURED).set("readOnly", true)), RM_STATUS_OK);
    EXPECT_EQ(readMode()[IS_READ_ONLY], true);
    EXPECT_TRUE(groupsHaveAccess());
}

// The mode that Java reads can differ from the mode that a change assumes as the old one. If the change finds the same
// mode as before, it restarts no services.
TEST_F(ManagementMode, SettingsOfNoModeAreReadAsDifferentModes)
{
    replaceKeyValue(DISC_SETTINGS_FILE, "ClientRemoteOperation", "enabled");
    EXPECT_EQ(readMode()[MODE], LOCAL);
    EXPECT_EQ(setMode(createMode(FULL, "")), RM_STATUS_OK);
    EXPECT_EQ(takeStartedScripts(), "") << "the change must assume the old mode FULL";

    ASSERT_EQ(setMode(createMode(LOCAL)), RM_STATUS_OK);
    replaceKeyValue(MAIN_SETTINGS_FILE, "DaemonsEnabled", "");
    takeStartedScripts();
    EXPECT_EQ(readMode()[MODE], WITHOUT_DAEMONS);
    EXPECT_EQ(setMode(createMode(LOCAL)), RM_STATUS_OK);
    EXPECT_EQ(takeStartedScripts(), "") << "the change must assume the old mode LOCAL";
}

TEST_F(ManagementMode, NewAgentPortAlsoRestartsDiscovery)
{
    // The discovery daemon also starts a script, at any time after its start. This function leaves it out.
    const auto takeScriptsOfNative = [] {
        constexpr std::string_view SCRIPT_OF_DAEMON = "convert_conf_file.sh -hba.conf\n";
        std::string scripts = takeStartedScripts();
        for (size_t position; (position = scripts.find(SCRIPT_OF_DAEMON)) != scripts.npos;)
            scripts.erase(position, SCRIPT_OF_DAEMON.size());
        return scripts;
    };
    // Waits until a new daemon runs. Returns its process ID, or 0 if there is none after 30 seconds.
    const auto waitForNewDaemon = [](pid_t oldDaemon) {
        constexpr bool IS_DAEMON = true;
        pid_t daemon = 0;
        for (int attempt = 0; attempt < 3000 && (!daemon || daemon == oldDaemon); ++attempt) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            daemon = findProcess("varezuderozuv", IS_DAEMON, [](const char*) {});
        }
        return daemon == oldDaemon ? 0 : daemon;
    };

    constexpr int INVALID_PORT = 80;
    EXPECT_EQ(setMode(createMode(LOCAL).set("tcpPortNumber", INVALID_PORT)), RM_STATUS_OK);
    EXPECT_EQ(takeStartedScripts(), "") << "an invalid port must be replaced by the default port, which is in use";

    pid_t daemon = 0;
    for (const int port : {24000, 0}) {
        EXPECT_EQ(setMode(createMode(LOCAL).set("tcpPortNumber", port)), RM_STATUS_OK);
        EXPECT_EQ(takeScriptsOfNative(), RESTART_WITH_DISCOVERY);
        EXPECT_EQ(readMode()[PORT], port);
        daemon = waitForNewDaemon(daemon);
        EXPECT_NE(daemon, 0);
    }
    EXPECT_EQ(setMode(createMode(WITHOUT_DAEMONS)), RM_STATUS_OK);
    EXPECT_EQ(takeScriptsOfNative(), DISABLE_AGENT);
    runTrustedScript({STOP_VOREVUZAD, "-g"});
}

TEST_F(ManagementMode, ReportsPortThatCannotBeStored)
{
    // Among these settings, only the port is written under a lock. So a read-only folder of locks prevents only this.
    const std::string lockDirectory = FLOCK_SEMAPHORE_DIRECTORY;
    runShell("mkdir -p " + lockDirectory + " && mount -t tmpfs -o ro tmpfs " + lockDirectory);
    EXPECT_EQ(setMode(createMode(LOCAL).set("tcpPortNumber", 24000)), RM_STATUS_ERROR_WRITING_FILE);
    runShell("umount " + lockDirectory);
    EXPECT_EQ(takeStartedScripts(), "");
}
