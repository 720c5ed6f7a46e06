// Fixture for tests of the management mode. The simulated host of these tests has the address 10.81.0.1.
#pragma once

#include <sys/xattr.h>

#include "jni/settings/tests/SettingsTest.h"
#include "simulation/testing/TestAccounts.h"

enum Mode {
    LOCAL = 1,       // this host manages only its own adapters
    MANAGED,         // other hosts can manage this host
    FULL,            // this host manages other hosts, and they can manage this host
    MANAGING,        // this host manages other hosts, but they cannot manage this host
    SECURED,         // secure management
    WITHOUT_DAEMONS  // like LOCAL, but the management services do not run
};

// Returns the settings that the host must have stored in this mode, in the form of readModeSettings().
inline std::string getExpectedSettings(int mode)
{
    struct Settings {
        std::string managesOthers = "disabled", isManaged = "disabled", isSecure = "disabled";
        std::string isManagementHost = "false", address = "", hasDaemons = "enabled";
    };
    const auto format = [](const Settings& settings) {
        return "ClientRemoteOperation:" + settings.managesOthers + " ServerRemoteOperation:" + settings.isManaged +
               " SecureManagement:" + settings.isSecure + " ManagementHost:" + settings.isManagementHost +
               " MngmtHostIpAddress:" + settings.address + " DaemonsEnabled:" + settings.hasDaemons;
    };
    switch (mode) {
        case LOCAL:
            return format({});
        case MANAGED:
            return format({.isManaged = "enabled", .address = "10.81.0.7"});
        case FULL:
            return format({.managesOthers = "enabled", .isManaged = "enabled", .address = "10.81.0.7"});
        case MANAGING:
            return format({.managesOthers = "enabled", .isManagementHost = "true"});
        case SECURED:
            return format({.managesOthers = "enabled", .isSecure = "enabled"});
        default:  // WITHOUT_DAEMONS
            return format({.hasDaemons = "disabled"});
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

    static Java createMode(int mode, const char* managementHost = "10.81.0.7")
    {
        return createObject("ManagementMode")
            .set("mode", mode)
            .set("readOnly", false)
            .set("userModifiable", true)
            .set("tcpPortNumber", AGENT_PORT)
            .set("mgmtHostAddress", managementHost)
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

    // Returns the stored settings that form a mode, such as "ClientRemoteOperation:enabled ServerRemoteOperation:...".
    static std::string readModeSettings()
    {
        std::string settings = "ClientRemoteOperation:" + readValue(DISC_SETTINGS_FILE, "ClientRemoteOperation");
        for (const std::string key :
             {"ServerRemoteOperation", "SecureManagement", "ManagementHost", "MngmtHostIpAddress", "DaemonsEnabled"})
            settings += " " + key + ":" + readValue(MAIN_SETTINGS_FILE, key.c_str());
        return settings;
    }
    static std::string readSettingsFiles() { return readContent(MAIN_SETTINGS_FILE) + readContent(DISC_SETTINGS_FILE); }
    // Returns whether the members of the management groups can write the settings.
    static bool groupsHaveAccess() { return getxattr(MAIN_SETTINGS_FILE, "system.posix_acl_access", nullptr, 0) > 0; }
};
