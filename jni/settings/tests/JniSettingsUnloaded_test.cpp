// run: simhost
// Before the load nobody has told where the management software is installed.
#include "jni/settings/tests/SettingsTest.h"

namespace {

class Unloaded : public SettingsTest {
protected:
    void SetUp() override {}
    void TearDown() override {}
};

}  // namespace

TEST_F(Unloaded, TheWorkingDirectoryIsNotTheInstallDirectory)
{
    constexpr char CREDENTIALS[] = "didadod.so";
    ASSERT_EQ(chdir("/tmp"), 0);
    const auto before = listDirectory(".");
    const Java given = createObject("CIMHostCredentials", {40000, "user", "word", "root/other"});
    EXPECT_EQ(callNative("JniSaveDiscoveryCIMCredentials", {given}), 200);
    EXPECT_EQ(callNative("JniSetDiscoverySettings", {createObject("DiscoverySettings").set("CIMHostCredentials", given)}), 200);
    EXPECT_EQ(listDirectory("."), before);

    replaceFile(CREDENTIALS, "username:planted\n");
    EXPECT_EQ(callNative("JniGetDiscoveryCIMCredentials").call("getUserName"), "rero");
}
