// run: simhost
#include <sys/stat.h>

#include <thread>

#include "jni/settings/tests/SettingsTest.h"

namespace {

constexpr char ALIASES[] = "/etc/dovoveHBAalias", CONTEXT[] = "/etc/direzeContext";
constexpr char CREDENTIALS[] = "/opt/dovove/vorevuzad/didadod.so";

class FrontEndSettings : public SettingsTest {
protected:
    FrontEndSettings()
    {
        for (const char* path : {ALIASES, CONTEXT, CREDENTIALS, OPTIONS_SETTINGS_FILE})
            unlink(path);
    }

    static Java options()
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
    static Java storedOptions()
    {
        const Java holder = createObject("RMOptions");
        EXPECT_EQ(callNative("JniGetRMOptions", {holder}), 0);
        return holder.lastArguments("SetRMOptions");
    }

    static Java portWith(const std::string& alias, const char* name = "10:00:00:00:00:00:00:01")
    {
        return createObject("PortInfo").set("wwpnString", name).set("hbaAlias", alias);
    }

    static Java credentials(const std::string& user, const std::string& password)
    {
        return createObject("CIMHostCredentials", {40000, user, password, "root/other"});
    }
    static Java valuesOf(const Java& credentials)
    {
        JavaList values;
        for (const char* getter : {"getPort", "getUserName", "getPassWord", "getNameSpace"})
            values.push_back(credentials.call(getter));
        return values;
    }
    static Java storedCredentials() { return valuesOf(callNative("JniGetDiscoveryCIMCredentials")); }

    static Java discovery(bool atBoot, const Java& credentials)
    {
        return createObject("DiscoverySettings")
            .set("serverStartedAtBoot", atBoot)
            .set("refreshRate", 60)
            .set("refreshRateOOB", 120)
            .set("hbaExpirationTime", 3)
            .set("CIMHostCredentials", credentials);
    }
};

}  // namespace

TEST_F(FrontEndSettings, OptionsBeginWithTheirDefaultsAndAreRewrittenWhole)
{
    EXPECT_EQ(storedOptions(), Java(JavaList{true, false, false, false, false, -1, -1, -1, -1, 0.0}));
    struct stat file;
    ASSERT_EQ(stat(OPTIONS_SETTINGS_FILE, &file), 0);
    EXPECT_EQ(file.st_mode & 0777, 0660u);

    unlink(OPTIONS_SETTINGS_FILE);
    ASSERT_EQ(system("sh ../../install/places.sh /usr/local lib"), 0);
    ASSERT_EQ(contentOf(OPTIONS_SETTINGS_FILE), "");
    ASSERT_EQ(chown(OPTIONS_SETTINGS_FILE, 7, 8) | chmod(OPTIONS_SETTINGS_FILE, 0640), 0);
    EXPECT_EQ(storedOptions(), Java(JavaList{true, false, false, false, false, -1, -1, -1, -1, 0.0}));
    ASSERT_EQ(stat(OPTIONS_SETTINGS_FILE, &file), 0);
    EXPECT_THAT((std::array{file.st_uid, file.st_gid, file.st_mode & 0777}), testing::ElementsAre(7, 8, 0640));

    replaceFile(OPTIONS_SETTINGS_FILE, "Other:1\nToolTips:TRUE\n");
    EXPECT_EQ(storedOptions(), Java(JavaList{false, false, false, false, false, -1, -1, -1, -1, 0.0}));
    expectNoChangeWhenJavaThrows("JniSetRMOptions", options(), {OPTIONS_SETTINGS_FILE});
    EXPECT_EQ(contentOf(OPTIONS_SETTINGS_FILE),
              "GroupByHost:false\nGroupByFabric:true\nLocalHBAsOnly:false\nAdvancedMode:true\nToolTips:true\n"
              "ScreenPosX:-20\nScreenPosY:30\nFrameWidth:800\nFrameHeight:600\nMainSplitterPosition:0.50\n");
    EXPECT_EQ(storedOptions(), Java(JavaList{false, true, false, true, true, -20, 30, 800, 600, 0.5}));
}

TEST_F(FrontEndSettings, TheContextIsOneLine)
{
    EXPECT_EQ(callNative("JniGetDirezeContext"), "");
    EXPECT_EQ(callNative("JniSaveDirezeContext", {"first\nsecond"}), 0);
    EXPECT_EQ(callNative("JniGetDirezeContext"), "first\n");
    EXPECT_EQ(callNative("JniSaveDirezeContext", {std::string(300, 'x')}), 0);
    EXPECT_EQ(contentOf(CONTEXT), std::string(255, 'x'));
    EXPECT_EQ(callNative("JniGetDirezeContext"), std::string(255, 'x'));

    EXPECT_EQ(callNative("JniGetAdapterSet"), "");
    replaceKeyValue(MAIN_SETTINGS_FILE, "AdapterSet", "FC");
    EXPECT_EQ(callNative("JniGetAdapterSet"), "FC");
}

TEST_F(FrontEndSettings, EachPortHasItsAlias)
{
    const Java read = portWith("");
    EXPECT_EQ(callNative("JniReadHbaAlias", {read}), 178);
    EXPECT_EQ(callNative("JniWriteHbaAlias", {portWith("db-host", "10:00:00:00:00:00:00:02")}), 0);
    EXPECT_EQ(callNative("JniReadHbaAlias", {read}), 186);
    expectNoChangeWhenJavaThrows("JniWriteHbaAlias", portWith("old"), {ALIASES});
    EXPECT_EQ(callNative("JniWriteHbaAlias", {portWith(std::string(60, '='))}), 0);
    EXPECT_EQ(callNative("JniWriteHbaAlias", {portWith("a\n10:00:00:00:00:00:00:02=taken")}), 200);
    EXPECT_EQ(contentOf(ALIASES),
              "10:00:00:00:00:00:00:02=db-host\n10:00:00:00:00:00:00:01=" + std::string(47, '=') + "\n");
    EXPECT_EQ(callNative("JniReadHbaAlias", {read}), 0);
    EXPECT_EQ(read.lastArguments("setHbaAlias")[0], std::string(47, '='));
}

TEST_F(FrontEndSettings, CredentialsAreStoredMaskedAndComeBackWhole)
{
    const Java defaults = JavaList{5989, "rero", "rero", "root/dovove"};
    EXPECT_EQ(storedCredentials(), defaults);

    const std::string user(70, 'u'), password = "s3cret" + std::string(57, '!');
    callNative("JniSetJniDebugMode", {1});
    testing::internal::CaptureStdout();
    expectNoChangeWhenJavaThrows("JniSaveDiscoveryCIMCredentials", credentials(user, password), {CREDENTIALS});
    EXPECT_EQ(storedCredentials(), Java(JavaList{40000, user.substr(0, 63), password, "root/other"}));
    const std::string traces = testing::internal::GetCapturedStdout();
    callNative("JniSetJniDebugMode", {0});
    EXPECT_THAT(traces, testing::HasSubstr(" JNI: key: password\n"));
    EXPECT_THAT(traces + contentOf(CREDENTIALS), testing::Not(testing::HasSubstr("s3cret")));

    const std::string before = contentOf(CREDENTIALS);
    EXPECT_EQ(callNative("JniSaveDiscoveryCIMCredentials", {nullptr}), 1003);
    EXPECT_EQ(callNative("JniSaveDiscoveryCIMCredentials", {createObject("CIMHostCredentials", {1, "a", "b", "c\nd"})}), 200);
    EXPECT_EQ(contentOf(CREDENTIALS), before);
    EXPECT_EQ(valuesOf(callNative("JniGetDefaultCIMCredentials")), defaults);

    const std::string keys = contentOf(SECRET_SETTINGS_FILE);
    replaceFile(SECRET_SETTINGS_FILE, keys + "DefaultCimUser:admin\nDefaultCimPassword:other\n");
    replaceFile(CREDENTIALS, "username:mine\n");
    EXPECT_EQ(storedCredentials(), Java(JavaList{5989, "mine", "other", "root/dovove"}));
    EXPECT_EQ(callNative("JniGetDefaultCIMCredentials").call("getUserName"), "admin");
    replaceFile(SECRET_SETTINGS_FILE, keys);
}

TEST_F(FrontEndSettings, WhatAnotherUserPutsInThePlaceOfTheCredentialsIsNotRead)
{
    const Java defaults = storedCredentials();
    replaceFile("/tmp/private", "username:root-only\n", 0600);
    ASSERT_EQ(symlink("/tmp/private", CREDENTIALS), 0);
    ASSERT_EQ(lchown(CREDENTIALS, 65534, 65534), 0);
    EXPECT_EQ(storedCredentials(), defaults);
    EXPECT_EQ(callNative("JniSaveDiscoveryCIMCredentials", {credentials("a", "b")}), 200);
    EXPECT_EQ(contentOf("/tmp/private"), "username:root-only\n");

    unlink(CREDENTIALS);
    ASSERT_EQ(mkfifo(CREDENTIALS, 0660), 0);
    EXPECT_EQ(storedCredentials(), defaults);
}

TEST_F(FrontEndSettings, AFullDiskLosesNothing)
{
    const struct {
        const char* native;
        const char* file;
        Java first, second;
    } rows[] = {
        {"JniSetRMOptions", OPTIONS_SETTINGS_FILE, options(), options().set("frameWidth", 1)},
        {"JniSaveDirezeContext", CONTEXT, "first", "second"},
        {"JniWriteHbaAlias", ALIASES, portWith("first"), portWith("second")},
        {"JniSaveDiscoveryCIMCredentials", CREDENTIALS, credentials("a", "b"), credentials("c", "d")},
        {"JniSetDiscoverySettings", DISC_SETTINGS_FILE, discovery(true, nullptr), discovery(false, nullptr)},
    };
    ASSERT_EQ(callNative("JniSetDiscoverySettings", {discovery(true, nullptr)}), 0);
    while (valueOf(DISC_SETTINGS_FILE, "DISC_INTERVAL") != "60" ||
           valueOf(DISC_SETTINGS_FILE, "OOB_DISC_INTERVAL") != "120")  // the daemon stores them
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    for (const auto& row : rows) {
        ASSERT_EQ(callNative(row.native, {row.first}), 0);
        const std::string before = contentOf(row.file);
        const Java result = (FullDisk(), callNative(row.native, {row.second}));
        EXPECT_EQ(result, 200) << row.native;
        EXPECT_EQ(contentOf(row.file), before) << row.native;
    }
}

TEST_F(FrontEndSettings, DiscoveryStartsAtBootOrNot)
{
    const auto stored = [] {
        const Java holder = createObject("DiscoverySettings");
        EXPECT_EQ(callNative("JniGetDiscoverySettings", {holder}), 0);
        return holder.lastArguments("SetDiscoverySettings");
    };
    expectNoChangeWhenJavaThrows("JniSetDiscoverySettings", discovery(true, credentials("user", "word")),
                                 {DISC_SETTINGS_FILE, CREDENTIALS});
    EXPECT_THAT(takeStartedScripts(), testing::HasSubstr("systemctl -q enable varezuderozuv.service\n"));
    EXPECT_EQ(valueOf(DISC_SETTINGS_FILE, "AUTOSTART"), "true");

    EXPECT_EQ(callNative("JniSetDiscoverySettings", {discovery(false, nullptr)}), 0);
    EXPECT_THAT(takeStartedScripts(), testing::HasSubstr("systemctl -q disable varezuderozuv.service\n"));
    EXPECT_EQ(stored()[0], false);
    EXPECT_EQ(valuesOf(stored()[4]), Java(JavaList{40000, "user", "word", "root/other"}));
    replaceKeyValue(DISC_SETTINGS_FILE, "AUTOSTART", "TRUE");
    EXPECT_EQ(stored()[0], true);
}

TEST_F(FrontEndSettings, TheTimesOfDiscoveryGoThroughTheCachedList)
{
    ASSERT_EQ(callNative("JniSetDiscoverySettings", {discovery(true, nullptr)}), 0);
    const Java holder = createObject("DiscoverySettings");
    ASSERT_EQ(callNative("JniGetDiscoverySettings", {holder}), 0);
    const Java stored = holder.lastArguments("SetDiscoverySettings");
    EXPECT_EQ(Java(JavaList{stored[1], stored[2], stored[3]}), Java(JavaList{60, 120, 10}));
    EXPECT_EQ(valueOf(DISC_SETTINGS_FILE, "EXP_TIME"), "10");
}
