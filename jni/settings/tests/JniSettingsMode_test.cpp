// CTest runs this file on a simulated host: --net jni-mode=10.81.0.1
// In the simulated network "jni-mode", this host has the address 10.81.0.1. docs/testing.md explains the options above.
#include "jni/settings/tests/ManagementModeTest.h"

#include <grp.h>

#include <csignal>
#include <thread>

// The scripts and commands that the native starts when it changes the management mode. The first two constants restart
// the services.
constexpr char RESTART[] = "stop_vorevuzad.sh -w\nstart_vorevuzad.sh -w\n";
constexpr char RESTART_WITH_DISCOVERY[] = "stop_vorevuzad.sh -g\nstart_vorevuzad.sh\nstart_tvxdiscovery.sh\n";
constexpr char DISABLE_AGENT[] = "systemctl -q disable zadovaziro.service\n";
constexpr char ENABLE_AGENT[] = "systemctl -q enable zadovaziro.service\n";

constexpr char REMOVE_MANAGEMENT_GROUPS[] = "cp /etc/group /tmp/group && sed -i /vtm/d /etc/group";
constexpr char RESTORE_MANAGEMENT_GROUPS[] = "cp /tmp/group /etc/group";

TEST_F(ManagementMode, EachChangeStoresSettingsAndRestartsServices)
{
    // Each digit is the next mode. The sequence begins in mode 1, and contains all 36 changes from one of the six modes
    // to another mode or to the same mode.
    constexpr std::string_view SEQUENCE = "121314151622324252633435364454655661";
    int from = LOCAL;
    for (const char digit : SEQUENCE) {
        const int to = digit - '0';
        SCOPED_TRACE(testing::Message() << "mode " << from << " to " << to);
        EXPECT_EQ(setMode(createMode(to)), RM_STATUS_OK);
        EXPECT_EQ(readModeSettings(), getExpectedSettings(to));
        EXPECT_EQ(readMode()[MODE], to);
        EXPECT_EQ(groupsHaveAccess(), to == SECURED);

        // A change of the mode restarts the services. But a change to WITHOUT_DAEMONS does not stop them: it only
        // prevents the start of the agent at the next boot.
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
    // EXPECT_EXIT() runs sendSignalDuringStopScript() in a new process. The signal arrives while the native runs the
    // script that stops the services, which now needs two seconds.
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

    // The process must end normally, but only after it has started the services again.
    EXPECT_EXIT(sendSignalDuringStopScript(), testing::ExitedWithCode(0), "");
    runShell("sed -i '/^sleep/d' " + stopScript);
    EXPECT_EQ(takeStartedScripts(), RESTART);
}

TEST_F(ManagementMode, SettingsBesidesModeAreStoredAndRestartServices)
{
    // Change the settings that do not belong to the mode, one after the other. Each change must restart the services.
    const Java mode = createMode(MANAGED);
    ASSERT_EQ(setMode(mode), RM_STATUS_OK);
    const std::pair<const char*, Java> changes[] = {
        {"readOnly", true}, {"userModifiable", false}, {"excludedFromMgmt", true}, {"mgmtHostAddress", "10.81.0.8"}};
    for (const auto& [name, value] : changes) {
        takeStartedScripts();
        EXPECT_EQ(setMode(mode.set(name, value)), RM_STATUS_OK);
        EXPECT_EQ(takeStartedScripts(), RESTART) << name;
    }
    constexpr bool READ_ONLY = true, NOT_MODIFIABLE = false, EXCLUDED = true;
    EXPECT_EQ(readMode(), Java(JavaList{MANAGED, READ_ONLY, NOT_MODIFIABLE, AGENT_PORT, "10.81.0.8", EXCLUDED}));
    EXPECT_EQ(readValue(DISC_SETTINGS_FILE, "ClientOperationMode"), "locked") << "this means NOT_MODIFIABLE";

    // In the mode MANAGING, other hosts do not manage this host. So the native ignores the address of the management
    // host, and the flag that excludes this host from management.
    EXPECT_EQ(setMode(mode.set("mode", MANAGING).set("mgmtHostAddress", nullptr)), RM_STATUS_OK);
    EXPECT_EQ(readMode(), Java(JavaList{MANAGING, READ_ONLY, NOT_MODIFIABLE, AGENT_PORT, "", !EXCLUDED}));
}

TEST_F(ManagementMode, FailedChangeLeavesSettingsAndServicesUnchanged)
{
    const std::string before = readSettingsFiles();

    // The native refuses three addresses of a management host: an invalid address, the address of this host, and null.
    constexpr char INVALID_ADDRESS[] = "300.1.1.1.1", ADDRESS_OF_THIS_HOST[] = "10.81.0.1";
    EXPECT_EQ(setMode(createMode(MANAGED, INVALID_ADDRESS)), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(setMode(createMode(FULL, ADDRESS_OF_THIS_HOST)), RM_STATUS_ERROR_NO_ENTITY);
    EXPECT_EQ(setMode(createMode(FULL).set("mgmtHostAddress", nullptr)), BRIDGE_NO_OBJECT);

    // The disk is full.
    {
        const FullDisk full;
        EXPECT_EQ(setMode(createMode(FULL)), RM_STATUS_ERROR_WRITING_FILE);
    }

    // Secure management needs the management groups, but they do not exist.
    runShell(REMOVE_MANAGEMENT_GROUPS);
    EXPECT_EQ(setMode(createMode(SECURED).set("readOnly", true)), RM_STATUS_ERROR_NO_MANAGEMENT_GROUP);
    runShell(RESTORE_MANAGEMENT_GROUPS);

    EXPECT_EQ(readSettingsFiles(), before);
    EXPECT_EQ(takeStartedScripts(), "");

    // A Java method throws an exception.
    testChangeWithJavaExceptions("JniSetManagementMode", createMode(FULL), {MAIN_SETTINGS_FILE, DISC_SETTINGS_FILE});
}

// The front end must not show defaults in place of settings that it cannot read. If the user then pressed OK, this
// would disable secure management.
TEST_F(ManagementMode, UnreadableSettingsAreNeitherShownNorChanged)
{
    ASSERT_EQ(setMode(createMode(SECURED).set("userModifiable", false)), RM_STATUS_OK);
    const std::string before = readSettingsFiles();
    for (const char* file : {MAIN_SETTINGS_FILE, DISC_SETTINGS_FILE}) {
        SCOPED_TRACE(file);
        EXPECT_EQ(callNativeWithUnreadableFile("JniGetManagementMode", createObject("ManagementMode"), file),
                  RM_STATUS_ERROR_OPENING_RESOURCE);
        EXPECT_EQ(callNativeWithUnreadableFile("JniSetManagementMode", createMode(LOCAL), file),
                  RM_STATUS_ERROR_OPENING_RESOURCE);
        EXPECT_EQ(readSettingsFiles(), before);
    }

    // A front end that ignores the status may store what it has received: no mode, and the settings of the other file.
    const Java mode = createObject("ManagementMode");
    callNativeWithUnreadableFile("JniGetManagementMode", mode, MAIN_SETTINGS_FILE);
    EXPECT_EQ(setMode(createMode(0).set("userModifiable", mode.lastArguments("setManagementMode")[IS_MODIFIABLE])),
              RM_STATUS_OK);
    EXPECT_EQ(readSettingsFiles(), before);
}

// The native stores the mode SECURED, but fails to give the management groups access to the settings files. It must
// still restart the services, because the running agent would accept changes without a login. A second call would find
// no difference in the settings, and not restart them.
TEST_F(ManagementMode, ServicesRestartEvenIfManagementGroupsGetNoAccess)
{
    // Replace the program that gives the management groups access to the settings files by a program that fails. This
    // changes only the simulated host.
    runShell("mount --bind /bin/false /usr/bin/setfacl");
    EXPECT_EQ(setMode(createMode(SECURED)), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_EQ(takeStartedScripts(), RESTART);
    runShell("umount /usr/bin/setfacl");

    // A repeated call gives the management groups access.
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

TEST_F(ManagementMode, SettingsBesidesModeCanChangeWithoutManagementGroups)
{
    for (const Mode mode : {SECURED, LOCAL}) {
        SCOPED_TRACE(mode == SECURED ? "SECURED" : "LOCAL");
        ASSERT_EQ(setMode(createMode(mode)), RM_STATUS_OK);
        runShell(REMOVE_MANAGEMENT_GROUPS);
        EXPECT_EQ(setMode(createMode(mode).set("readOnly", true)), RM_STATUS_OK);
        EXPECT_EQ(readMode()[IS_READ_ONLY], true);
        runShell(RESTORE_MANAGEMENT_GROUPS);
        // JniSetManagementMode must not have changed the access lists of the files while the groups were missing.
        EXPECT_EQ(groupsHaveAccess(), mode == SECURED);
    }
}

TEST_F(ManagementMode, GroupMemberCanChangeSettingsButNotAccess)
{
    // Changes the mode as a user who belongs to a management group.
    const auto setModeAsMember = [](const Java& mode) {
        constexpr uid_t MEMBER = 1234;
        const gid_t group = getgrnam("vtmlocaluser")->gr_gid;
        EXPECT_TRUE(setgroups(1, &group) == 0 && seteuid(MEMBER) == 0);
        const Java status = setMode(mode);
        EXPECT_TRUE(seteuid(0) == 0 && setgroups(0, nullptr) == 0);
        return status;
    };

    // The mode SECURED adds the management groups to the access lists of the files, which only root can do. So the
    // native must fail, although each user can write the files.
    runShell("chmod 666 " MAIN_SETTINGS_FILE " " DISC_SETTINGS_FILE);
    const std::string settingsWithoutAccess = readSettingsFiles();
    EXPECT_EQ(setModeAsMember(createMode(SECURED)), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_EQ(readSettingsFiles(), settingsWithoutAccess);

    // In the mode MANAGED, the access lists do not contain the groups. So the member can change to this mode.
    EXPECT_EQ(setModeAsMember(createMode(MANAGED)), RM_STATUS_OK);
    EXPECT_EQ(readModeSettings(), getExpectedSettings(MANAGED));
    runShell("chmod 660 " MAIN_SETTINGS_FILE " " DISC_SETTINGS_FILE);

    // In the mode LOCAL, the access lists must not contain the management groups. Only root can remove these groups, so
    // the member cannot change to this mode.
    ASSERT_EQ(setMode(createMode(SECURED)), RM_STATUS_OK);
    const std::string settingsWithAccess = readSettingsFiles();
    EXPECT_EQ(setModeAsMember(createMode(LOCAL)), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_EQ(readSettingsFiles(), settingsWithAccess);

    // The member can change other settings of the mode SECURED.
    EXPECT_EQ(setModeAsMember(createMode(SECURED).set("readOnly", true)), RM_STATUS_OK);
    EXPECT_EQ(readMode()[IS_READ_ONLY], true);
    EXPECT_TRUE(groupsHaveAccess());
}

// If the settings belong to no mode, the natives that read and change the mode assume different modes. The purpose of
// this difference is not known. The test only makes sure that it remains.
//
// The services show which old mode the second native assumes: they do not restart if the new mode is the same.
TEST_F(ManagementMode, ReadAndChangeAssumeDifferentModesForInvalidSettings)
{
    // The host manages other hosts, as in the mode FULL. All other values are those of the mode LOCAL.
    constexpr char NO_ADDRESS[] = "";
    replaceKeyValue(DISC_SETTINGS_FILE, "ClientRemoteOperation", "enabled");
    EXPECT_EQ(readMode()[MODE], LOCAL);
    EXPECT_EQ(setMode(createMode(FULL, NO_ADDRESS)), RM_STATUS_OK);
    EXPECT_EQ(takeStartedScripts(), "") << "the change must assume the old mode FULL";

    // The mode is LOCAL, but the value that says whether the host has daemons is empty.
    ASSERT_EQ(setMode(createMode(LOCAL)), RM_STATUS_OK);
    replaceKeyValue(MAIN_SETTINGS_FILE, "DaemonsEnabled", "");
    takeStartedScripts();
    EXPECT_EQ(readMode()[MODE], WITHOUT_DAEMONS);
    EXPECT_EQ(setMode(createMode(LOCAL)), RM_STATUS_OK);
    EXPECT_EQ(takeStartedScripts(), "") << "the change must assume the old mode LOCAL";
}

TEST_F(ManagementMode, NewAgentPortAlsoRestartsDiscovery)
{
    // Returns the scripts that the native has started. The discovery daemon also starts a script, at any time after its
    // own start. The function removes this script from the text.
    const auto takeScriptsOfNative = [] {
        constexpr std::string_view SCRIPT_OF_DAEMON = "convert_conf_file.sh -hba.conf\n";
        std::string scripts = takeStartedScripts();
        size_t position = scripts.find(SCRIPT_OF_DAEMON);
        while (position != scripts.npos) {
            scripts.erase(position, SCRIPT_OF_DAEMON.size());
            position = scripts.find(SCRIPT_OF_DAEMON);
        }
        return scripts;
    };
    // Waits until a new daemon runs. Returns its process ID, or 0 if there is none after 30 seconds.
    const auto waitForNewDaemon = [](pid_t oldDaemon) {
        constexpr bool IS_DAEMON = true;
        const auto ignoreFailure = [](const char*) {};  // findProcess() reports each process that it cannot examine
        pid_t daemon = 0;
        for (int attempt = 0; attempt < 3000 && (!daemon || daemon == oldDaemon); ++attempt) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            daemon = findProcess("varezuderozuv", IS_DAEMON, ignoreFailure);
        }
        return daemon == oldDaemon ? 0 : daemon;
    };

    // An invalid TCP port is replaced by the default port. The agent already uses the default
    // port, so nothing restarts. No discovery daemon is running yet.
    constexpr int INVALID_PORT = 80;
    EXPECT_EQ(setMode(createMode(LOCAL).set("tcpPortNumber", INVALID_PORT)), RM_STATUS_OK);
    EXPECT_EQ(takeStartedScripts(), "");

    // A new TCP port restarts all services, and the discovery daemon. 0 is also valid as a TCP port.
    constexpr pid_t NO_DAEMON = 0;
    pid_t daemon = NO_DAEMON;
    for (const int port : {24000, 0}) {
        SCOPED_TRACE(testing::Message() << "port " << port);
        EXPECT_EQ(setMode(createMode(LOCAL).set("tcpPortNumber", port)), RM_STATUS_OK);
        EXPECT_EQ(takeScriptsOfNative(), RESTART_WITH_DISCOVERY);
        EXPECT_EQ(readMode()[PORT], port);
        daemon = waitForNewDaemon(daemon);
        EXPECT_NE(daemon, NO_DAEMON) << "a new daemon must run";
    }

    // A change to WITHOUT_DAEMONS only prevents the start of the agent at the next boot. So the services still run, and
    // must be stopped for the next test.
    EXPECT_EQ(setMode(createMode(WITHOUT_DAEMONS)), RM_STATUS_OK);
    EXPECT_EQ(takeScriptsOfNative(), DISABLE_AGENT);
    runTrustedScript({STOP_VOREVUZAD, "-g"});  // with "-g", the script also stops the discovery daemon
}

TEST_F(ManagementMode, ReportsPortThatCannotBeStored)
{
    // The TCP port of the agent cannot be stored if the folder with the locks is read-only. The other settings are
    // written without a lock.
    const std::string lockDirectory = FLOCK_SEMAPHORE_DIRECTORY;
    runShell("mkdir -p " + lockDirectory + " && mount -t tmpfs -o ro tmpfs " + lockDirectory);
    EXPECT_EQ(setMode(createMode(LOCAL).set("tcpPortNumber", 24000)), RM_STATUS_ERROR_WRITING_FILE);
    runShell("umount " + lockDirectory);
    // The native must fail before it starts the scripts that restart the management services.
    EXPECT_EQ(takeStartedScripts(), "");
}
