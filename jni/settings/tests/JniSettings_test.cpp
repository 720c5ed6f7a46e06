// CTest runs this file on a simulated host.
#include <sys/stat.h>

#include <thread>

#include "jni/settings/tests/SettingsTest.h"

namespace {

constexpr char ALIASES_FILE[] = "/etc/dovoveHBAalias", CONTEXT_FILE[] = "/etc/direzeContext";
constexpr char CREDENTIALS_FILE[] = "/opt/dovove/vorevuzad/didadod.so";
constexpr int TRACES_ON = 1, TRACES_OFF = 0;  // arguments of JniSetJniDebugMode()

class FrontEndSettings : public SettingsTest {
protected:
    FrontEndSettings()
    {
        for (const char* path : {ALIASES_FILE, CONTEXT_FILE, CREDENTIALS_FILE, OPTIONS_SETTINGS_FILE})
            unlink(path);
    }

    // ---- Options

    static Java createOptions()
    {
        return createObject("RMOptions")
            .set("groupByHostNameOption", false)
            .set("groupByFabricAddressOption", true)
            .set("localHBAsOnlyOption", false)
            .set("advancedModeOption", true)
            .set("toolTipsOption", true)
            .set("screenPosX", -20)
            .set("screenPosY", 30)
            .set("frameWidth", 800)
            .set("frameHeight", 600)
            .set("mainSplitterPosition", 0.5);
    }
    // Returns the stored options, in the order of createOptions(): five switches, the position and the size of the
    // window, and the position of its splitter.
    static Java readOptions()
    {
        const Java options = createObject("RMOptions");
        EXPECT_EQ(callNative("JniGetRMOptions", {options}), RM_STATUS_OK);
        return options.lastArguments("SetRMOptions");
    }

    // ---- Aliases

    static Java createPort(const std::string& alias, const char* name = "10:00:00:00:00:00:00:01")
    {
        return createObject("PortInfo").set("wwpnString", name).set("hbaAlias", alias);
    }

    // ---- Credentials: port, user, password and namespace

    static Java createCredentials(const std::string& user, const std::string& password)
    {
        return createObject("CIMHostCredentials", {40000, user, password, "root/other"});
    }
    static Java getValues(const Java& credentials)
    {
        JavaList values;
        for (const char* getter : {"getPort", "getUserName", "getPassWord", "getNameSpace"})
            values.push_back(credentials.call(getter));
        return values;
    }
    static Java readCredentials() { return getValues(callNative("JniGetDiscoveryCIMCredentials")); }

    // ---- Discovery

    // Indexes of the values that readDiscoverySettings() returns
    enum { STARTS_AT_BOOT, INTERVAL, TCP_INTERVAL, EXPIRATION_TIME, CREDENTIALS };

    static constexpr bool AT_BOOT = true, NOT_AT_BOOT = false;
    static Java createDiscoverySettings(bool startsAtBoot, const Java& credentials = nullptr)
    {
        return createObject("DiscoverySettings")
            .set("serverStartedAtBoot", startsAtBoot)
            .set("refreshRate", 60)
            .set("refreshRateOOB", 120)
            .set("hbaExpirationTime", 3)
            .set("CIMHostCredentials", credentials);
    }
    static Java readDiscoverySettings()
    {
        const Java settings = createObject("DiscoverySettings");
        EXPECT_EQ(callNative("JniGetDiscoverySettings", {settings}), RM_STATUS_OK);
        return settings.lastArguments("SetDiscoverySettings");
    }
};

}  // namespace

TEST_F(FrontEndSettings, MissingOrEmptyFileOfOptionsIsFilledWithDefaults)
{
    constexpr int UNKNOWN = -1;  // the front end has not stored the position and the size of its window yet
    constexpr mode_t ACCESS_RIGHTS = 0777;
    // readOptions() returns five switches, the position and the size of the window, and the position of its splitter.
    // By default, only the first switch is on: ports are grouped by host.
    const Java defaults = JavaList{true, false, false, false, false, UNKNOWN, UNKNOWN, UNKNOWN, UNKNOWN, 0.0};

    // The first read creates the file. Only root and a group can access the file.
    EXPECT_EQ(readOptions(), defaults);
    struct stat file;
    ASSERT_EQ(stat(OPTIONS_SETTINGS_FILE, &file), 0);
    EXPECT_EQ(file.st_mode & ACCESS_RIGHTS, 0660u);

    // The installation creates an empty file. The first read fills this file, and keeps its owner
    // and its access rights.
    constexpr uid_t USER = 7;
    constexpr gid_t GROUP = 8;
    unlink(OPTIONS_SETTINGS_FILE);
    ASSERT_EQ(system("sh ../../install/places.sh /usr/local lib"), 0);
    ASSERT_EQ(readContent(OPTIONS_SETTINGS_FILE), "");
    ASSERT_EQ(chown(OPTIONS_SETTINGS_FILE, USER, GROUP), 0);
    ASSERT_EQ(chmod(OPTIONS_SETTINGS_FILE, 0640), 0);
    EXPECT_EQ(readOptions(), defaults);
    ASSERT_EQ(stat(OPTIONS_SETTINGS_FILE, &file), 0);
    EXPECT_EQ(file.st_uid, USER);
    EXPECT_EQ(file.st_gid, GROUP);
    EXPECT_EQ(file.st_mode & ACCESS_RIGHTS, 0640u);

    // A file that already contains options is not filled with defaults. A switch that is missing in such a file is off,
    // and so is a switch with a value in upper case.
    replaceFile(OPTIONS_SETTINGS_FILE, "Other:1\nToolTips:TRUE\n");
    EXPECT_EQ(readOptions(),
              Java(JavaList{false, false, false, false, false, UNKNOWN, UNKNOWN, UNKNOWN, UNKNOWN, 0.0}));

    // JniSetRMOptions() must replace the whole file, so "Other" disappears. testChangeWithJavaExceptions() first checks
    // that the file remains unchanged if Java throws an exception. At last, it calls the native without an exception.
    testChangeWithJavaExceptions("JniSetRMOptions", createOptions(), {OPTIONS_SETTINGS_FILE});
    EXPECT_EQ(readContent(OPTIONS_SETTINGS_FILE),
              "GroupByHost:false\nGroupByFabric:true\nLocalHBAsOnly:false\nAdvancedMode:true\nToolTips:true\n"
              "ScreenPosX:-20\nScreenPosY:30\nFrameWidth:800\nFrameHeight:600\nMainSplitterPosition:0.50\n");
    EXPECT_EQ(readOptions(), Java(JavaList{false, true, false, true, true, -20, 30, 800, 600, 0.5}));
}

// The context is a text that the front end stores and reads. Only the first line of its file counts.
TEST_F(FrontEndSettings, ContextAndShownAdaptersCanBeRead)
{
    EXPECT_EQ(callNative("JniGetDirezeContext"), "") << "there is no file yet";

    // Only the first line is read, with its line end.
    EXPECT_EQ(callNative("JniSaveDirezeContext", {"first\nsecond"}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetDirezeContext"), "first\n");

    // Only the first 255 characters are stored.
    const std::string longestContext(255, 'x');
    EXPECT_EQ(callNative("JniSaveDirezeContext", {longestContext + "xxx"}), RM_STATUS_OK);
    EXPECT_EQ(readContent(CONTEXT_FILE), longestContext);
    EXPECT_EQ(callNative("JniGetDirezeContext"), longestContext);

    // Another native reads the setting that says which adapters the front end has to show.
    EXPECT_EQ(callNative("JniGetAdapterSet"), "");
    replaceKeyValue(MAIN_SETTINGS_FILE, "AdapterSet", "FC");
    EXPECT_EQ(callNative("JniGetAdapterSet"), "FC");
}

TEST_F(FrontEndSettings, EachPortHasItsOwnAlias)
{
    constexpr char OTHER_PORT[] = "10:00:00:00:00:00:00:02";
    const Java port = createPort("");

    // There is no file with aliases yet.
    EXPECT_EQ(callNative("JniReadHbaAlias", {port}), RM_STATUS_ERROR_FILE_NOT_FOUND);

    // The file contains only the alias of another port. Despite its name, RM_STATUS_ERROR_NULL_BUFFER means that the
    // port has no alias.
    EXPECT_EQ(callNative("JniWriteHbaAlias", {createPort("db-host", OTHER_PORT)}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniReadHbaAlias", {port}), RM_STATUS_ERROR_NULL_BUFFER);

    // Store the alias "old": testChangeWithJavaExceptions() calls the native several times, and the last call succeeds.
    testChangeWithJavaExceptions("JniWriteHbaAlias", createPort("old"), {ALIASES_FILE});

    // Replace the alias by an alias that is too long. The new alias is shortened.
    const std::string longestAlias(47, '=');
    EXPECT_EQ(callNative("JniWriteHbaAlias", {createPort(longestAlias + "===")}), RM_STATUS_OK);

    // An alias with a line end is refused, because it could change the line of another port. The native returns the
    // same status as for a file that cannot be written.
    EXPECT_EQ(callNative("JniWriteHbaAlias", {createPort("a\n10:00:00:00:00:00:00:02=taken")}),
              RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(readContent(ALIASES_FILE),
              "10:00:00:00:00:00:00:02=db-host\n10:00:00:00:00:00:00:01=" + longestAlias + "\n");
    EXPECT_EQ(callNative("JniReadHbaAlias", {port}), RM_STATUS_OK);
    EXPECT_EQ(port.lastArguments("setHbaAlias")[0], longestAlias);
}

TEST_F(FrontEndSettings, CredentialsAreStoredWithMaskedPassword)
{
    constexpr int DEFAULT_PORT = 5989;
    const Java defaults = JavaList{DEFAULT_PORT, "rero", "rero", "root/dovove"};
    EXPECT_EQ(readCredentials(), defaults);

    // Store credentials while the natives print traces. The user name is shortened to 63 characters.
    // createCredentials() adds the TCP port 40000 and the namespace "root/other". testChangeWithJavaExceptions() calls
    // the native several times. Only the last call has no exception, and stores the credentials.
    const std::string user(63, 'u'), password = "s3cret" + std::string(57, '!');
    callNative("JniSetJniDebugMode", {TRACES_ON});
    testing::internal::CaptureStdout();
    testChangeWithJavaExceptions("JniSaveDiscoveryCIMCredentials", createCredentials(user + "uuu", password),
                                 {CREDENTIALS_FILE});
    EXPECT_EQ(readCredentials(), Java(JavaList{40000, user, password, "root/other"}));
    const std::string traces = testing::internal::GetCapturedStdout();
    callNative("JniSetJniDebugMode", {TRACES_OFF});

    // The traces show that a password was stored. But neither the traces nor the file contain it as plain text.
    EXPECT_THAT(traces, testing::HasSubstr(" JNI: key: password\n"));
    EXPECT_THAT(traces + readContent(CREDENTIALS_FILE), testing::Not(testing::HasSubstr("s3cret")));

    // Invalid credentials are not stored. A line end would begin a new line in the file.
    const std::string contentBefore = readContent(CREDENTIALS_FILE);
    const Java withLineEnd = createObject("CIMHostCredentials", {1, "user", "word", "root\nother"});
    EXPECT_EQ(callNative("JniSaveDiscoveryCIMCredentials", {nullptr}), BRIDGE_NO_OBJECT);
    EXPECT_EQ(callNative("JniSaveDiscoveryCIMCredentials", {withLineEnd}), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(readContent(CREDENTIALS_FILE), contentBefore);
    EXPECT_EQ(getValues(callNative("JniGetDefaultCIMCredentials")), defaults);

    // Values that are not stored have defaults. An administrator can change the default user and password.
    const std::string secretSettings = readContent(SECRET_SETTINGS_FILE);
    replaceFile(SECRET_SETTINGS_FILE, secretSettings + "DefaultCimUser:admin\nDefaultCimPassword:other\n");
    replaceFile(CREDENTIALS_FILE, "username:mine\n");
    EXPECT_EQ(readCredentials(), Java(JavaList{DEFAULT_PORT, "mine", "other", "root/dovove"}));
    EXPECT_EQ(callNative("JniGetDefaultCIMCredentials").call("getUserName"), "admin");
    replaceFile(SECRET_SETTINGS_FILE, secretSettings);
}

TEST_F(FrontEndSettings, OtherUsersCannotReadStoredCredentials)
{
    // Another user has prepared the file, so that he can read what is written to it.
    constexpr uid_t OTHER_USER = 1234, ROOT = 0;
    replaceFile(CREDENTIALS_FILE, "username:prepared\n", 0666);
    ASSERT_EQ(chown(CREDENTIALS_FILE, OTHER_USER, OTHER_USER), 0);

    EXPECT_EQ(callNative("JniSaveDiscoveryCIMCredentials", {createCredentials("a", "b")}), RM_STATUS_OK);
    struct stat file;
    ASSERT_EQ(stat(CREDENTIALS_FILE, &file), 0);
    EXPECT_EQ(file.st_uid, ROOT);
    EXPECT_EQ(file.st_gid, ROOT);
    EXPECT_EQ(file.st_mode & ACCESSPERMS, 0640u);
}

TEST_F(FrontEndSettings, IgnoresLinkOrPipeInPlaceOfCredentials)
{
    constexpr uid_t NOBODY = 65534;
    const Java defaults = readCredentials();

    // The file is a link of another user, which leads to a file that only root can read. The link must not be followed.
    replaceFile("/tmp/private", "username:root-only\n", 0600);
    ASSERT_EQ(symlink("/tmp/private", CREDENTIALS_FILE), 0);
    ASSERT_EQ(lchown(CREDENTIALS_FILE, NOBODY, NOBODY), 0);
    EXPECT_EQ(readCredentials(), defaults);
    EXPECT_EQ(callNative("JniSaveDiscoveryCIMCredentials", {createCredentials("a", "b")}),
              RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(readContent("/tmp/private"), "username:root-only\n");

    // The file is a pipe. The native must not open the pipe, because it would then wait forever for a writer.
    unlink(CREDENTIALS_FILE);
    ASSERT_EQ(mkfifo(CREDENTIALS_FILE, 0660), 0);
    EXPECT_EQ(readCredentials(), defaults);
}

TEST_F(FrontEndSettings, FilesKeepTheirContentIfDiskIsFull)
{
    const Java discoveryAtBoot = createDiscoverySettings(AT_BOOT);
    const Java discoveryNotAtBoot = createDiscoverySettings(NOT_AT_BOOT);
    const struct {
        const char* native;
        const char* file;
        Java oldValue, newValue;
    } rows[] = {
        {"JniSetRMOptions", OPTIONS_SETTINGS_FILE, createOptions(), createOptions().set("frameWidth", 1)},
        {"JniSaveDirezeContext", CONTEXT_FILE, "first", "second"},
        {"JniWriteHbaAlias", ALIASES_FILE, createPort("first"), createPort("second")},
        {"JniSaveDiscoveryCIMCredentials", CREDENTIALS_FILE, createCredentials("a", "b"), createCredentials("c", "d")},
        {"JniSetDiscoverySettings", DISC_SETTINGS_FILE, discoveryAtBoot, discoveryNotAtBoot},
    };

    // A slow daemon stores the intervals of discovery only after the call. Wait for this, so that the daemon does not
    // change the file while the test compares its content.
    ASSERT_EQ(callNative("JniSetDiscoverySettings", {discoveryAtBoot}), RM_STATUS_OK);
    while (readValue(DISC_SETTINGS_FILE, "DISC_INTERVAL") != "60" ||
           readValue(DISC_SETTINGS_FILE, "OOB_DISC_INTERVAL") != "120")
        std::this_thread::sleep_for(std::chrono::milliseconds(10));

    for (const auto& row : rows) {
        SCOPED_TRACE(row.native);
        ASSERT_EQ(callNative(row.native, {row.oldValue}), RM_STATUS_OK);
        const std::string contentBefore = readContent(row.file);
        Java result;
        {
            const FullDisk full;
            result = callNative(row.native, {row.newValue});
        }
        EXPECT_EQ(result, RM_STATUS_ERROR_OPENING_RESOURCE);
        EXPECT_EQ(readContent(row.file), contentBefore);
    }
}

TEST_F(FrontEndSettings, StoresWhetherDiscoveryStartsAtBoot)
{
    // Let discovery start at boot. testChangeWithJavaExceptions() calls the native several times. If Java throws an
    // exception, nothing must change. The last call has no exception, and succeeds.
    testChangeWithJavaExceptions("JniSetDiscoverySettings",
                                 createDiscoverySettings(AT_BOOT, createCredentials("user", "word")),
                                 {DISC_SETTINGS_FILE, CREDENTIALS_FILE});
    EXPECT_THAT(takeStartedScripts(), testing::HasSubstr("systemctl -q enable varezuderozuv.service\n"));
    EXPECT_EQ(readValue(DISC_SETTINGS_FILE, "AUTOSTART"), "true");

    // Discovery does not start at boot. Settings without credentials leave the stored credentials unchanged.
    EXPECT_EQ(callNative("JniSetDiscoverySettings", {createDiscoverySettings(NOT_AT_BOOT)}), RM_STATUS_OK);
    EXPECT_THAT(takeStartedScripts(), testing::HasSubstr("systemctl -q disable varezuderozuv.service\n"));
    EXPECT_EQ(readDiscoverySettings()[STARTS_AT_BOOT], false);
    EXPECT_EQ(getValues(readDiscoverySettings()[CREDENTIALS]), Java(JavaList{40000, "user", "word", "root/other"}));

    replaceKeyValue(DISC_SETTINGS_FILE, "AUTOSTART", "TRUE");
    EXPECT_EQ(readDiscoverySettings()[STARTS_AT_BOOT], true) << "the value can be in upper case";

    // If the setting cannot be read, the front end must not show "false", and store it when the user presses OK.
    EXPECT_EQ(
        callNativeWithUnreadableFile("JniGetDiscoverySettings", createObject("DiscoverySettings"), DISC_SETTINGS_FILE),
        RM_STATUS_ERROR_OPENING_RESOURCE);
}

TEST_F(FrontEndSettings, UnchangedCredentialsAreNotStoredWithOtherSettings)
{
    // The front end saves all settings of discovery at once, also the credentials that the user has not changed.
    const auto saveUnchanged = [] {
        const Java unchanged = callNative("JniGetDiscoveryCIMCredentials");
        return callNative("JniSetDiscoverySettings", {createDiscoverySettings(AT_BOOT, unchanged)});
    };
    EXPECT_EQ(saveUnchanged(), RM_STATUS_OK);
    EXPECT_EQ(readContent(CREDENTIALS_FILE), "(no file)") << "the defaults must not be stored";

    replaceFile(CREDENTIALS_FILE, "username:stored\n");
    EXPECT_EQ(saveUnchanged(), RM_STATUS_OK);
    EXPECT_EQ(readContent(CREDENTIALS_FILE), "username:stored\n") << "the file must not be written again";
}

TEST_F(FrontEndSettings, StoresIntervalsOfDiscovery)
{
    // createDiscoverySettings() sets two intervals, 60 and 120, and the expiration time 3.
    ASSERT_EQ(callNative("JniSetDiscoverySettings", {createDiscoverySettings(AT_BOOT)}), RM_STATUS_OK);
    const Java settings = readDiscoverySettings();
    EXPECT_EQ(settings[INTERVAL], 60);
    EXPECT_EQ(settings[TCP_INTERVAL], 120);
    EXPECT_EQ(settings[EXPIRATION_TIME], 10) << "3 must be replaced by the smallest time that is allowed";
    EXPECT_EQ(readValue(DISC_SETTINGS_FILE, "EXP_TIME"), "10");
}
