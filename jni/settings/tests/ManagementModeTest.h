// Fixture for tests of the management mode. The simulated host of these tests has the address 10.81.0.1.
#pragma once

#include <sys/xattr.h>

#include "jni/settings/tests/SettingsTest.h"
#include "simulation/testing/TestAccounts.h"

enum Mode { LOCAL = 1, MANAGED, FULL, MANAGING, SECURED, WITHOUT_DAEMONS };

// Returns the values that each mode stores. readModeSettings() says which settings these are, and in which order.
inline std::string getExpectedSettings(int mode)
{
    switch (mode) {
        case LOCAL:
            return "disabled,disabled,disabled,false,,enabled";
        case MANAGED:
            return "disabled,enabled,disabled,false,10.81.0.7,enabled";
        case FULL:
            return "enabled,enabled,disabled,false,10.81.0.7,enabled";
        case MANAGING:
            return "enabled,disabled,disabled,true,,enabled";
        case SECURED:
            return "enabled,disabled,enabled,false,,enabled";
        default:
            return "disabled,disabled,disabled,false,,disabled";
    }
}

// Indexes of the values that readMode() returns
enum ModeValue { MODE, IS_READ_ONLY, IS_MODIFIABLE, PORT, ADDRESS, IS_EXCLUDED };

class ManagementMode : public SettingsTest {
protected:
    static constexpr int AGENT_PORT = 23333;

    void SetUp() override
    {
        SettingsTest::SetUp();
        replaceKeyValue(DISC_SETTINGS_FILE, "TcpSocketPortNumber", std::to_string(AGENT_PORT).c_str());
        ASSERT_EQ(setMode(createMode(LOCAL)), RM_STATUS_OK);
        takeStartedScripts();
    }

    static Java createMode(int mode, const char* address = "10.81.0.7")
    {
        return createObject("ManagementMode")
            .set("mode", mode)
            .set("readOnly", false)
            .set("userModifiable", true)
            .set("tcpPortNumber", AGENT_PORT)
            .set("mgmtHostAddress", address)
            .set("excludedFromMgmt", false);
    }
    static Java setMode(const Java& mode) { return callNative("JniSetManagementMode", {mode}); }

    // Returns the values that Java receives, in the order of ModeValue.
    static Java readMode()
    {
        const Java mode = createObject("ManagementMode");
        EXPECT_EQ(callNative("JniGetManagementMode", {mode}), RM_STATUS_OK);
        return mode.lastArguments("setManagementMode");
    }

    static std::string readModeSettings()
    {
        std::string settings = readValue(DISC_SETTINGS_FILE, "ClientRemoteOperation");
        for (const char* key :
             {"ServerRemoteOperation", "SecureManagement", "ManagementHost", "MngmtHostIpAddress", "DaemonsEnabled"})
            settings += "," + readValue(MAIN_SETTINGS_FILE, key);
        return settings;
    }
    static std::string readSettingsFiles() { return readContent(MAIN_SETTINGS_FILE) + readContent(DISC_SETTINGS_FILE); }
    static bool groupsHaveAccess() { return getxattr(MAIN_SETTINGS_FILE, "system.posix_acl_access", nullptr, 0) > 0; }
};
