// CTest runs this file on a simulated host.
// Tests settings while the library is not loaded. The natives then cannot find the folder of the management software.
#include "jni/settings/tests/SettingsTest.h"

namespace {

class Unloaded : public SettingsTest {
protected:
    void SetUp() override {}
    void TearDown() override {}
};

}  // namespace

TEST_F(Unloaded, CredentialsAreNotStoredInWorkingDirectory)
{
    constexpr char CREDENTIALS_FILE[] = "didadod.so";  // normally in the folder of the management software
    ASSERT_EQ(chdir("/tmp"), 0);

    // The natives do not know the folder for this file, because the library is not loaded. So they must fail, and not
    // write the credentials to the working directory.
    const auto filesBefore = listDirectory(".");
    const Java credentials = createObject("CIMHostCredentials", {40000, "user", "word", "root/other"});
    const Java settings = createObject("DiscoverySettings").set("CIMHostCredentials", credentials);
    EXPECT_EQ(callNative("JniSaveDiscoveryCIMCredentials", {credentials}), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(callNative("JniSetDiscoverySettings", {settings}), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(listDirectory("."), filesBefore);

    // Natives do not read a file with credentials that another user has written to the working directory.
    constexpr char DEFAULT_USER[] = "rero";
    replaceFile(CREDENTIALS_FILE, "username:planted\n");
    EXPECT_EQ(callNative("JniGetDiscoveryCIMCredentials").call("getUserName"), DEFAULT_USER);
}
