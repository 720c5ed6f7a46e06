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
    const auto before = directoryEntries(".");
    const Java given = make("CIMHostCredentials", {40000, "user", "word", "root/other"});
    EXPECT_EQ(native("JniSaveDiscoveryCIMCredentials", {given}), 200);
    EXPECT_EQ(native("JniSetDiscoverySettings", {make("DiscoverySettings").set("CIMHostCredentials", given)}), 200);
    EXPECT_EQ(directoryEntries("."), before);

    replaceFile(CREDENTIALS, "username:planted\n");
    EXPECT_EQ(native("JniGetDiscoveryCIMCredentials").call("getUserName"), "rero");
}
