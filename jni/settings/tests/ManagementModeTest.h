// The fixture of tests of the management mode. Their host is at 10.81.0.1.
#pragma once

#include <sys/xattr.h>

#include "jni/settings/tests/SettingsTest.h"
#include "simulation/testing/TestAccounts.h"

// What each mode writes, from 1 on.
constexpr const char* MODE_SETTINGS[] = {
    "disabled,disabled,disabled,false,,enabled",        "disabled,enabled,disabled,false,10.81.0.7,enabled",
    "enabled,enabled,disabled,false,10.81.0.7,enabled", "enabled,disabled,disabled,true,,enabled",
    "enabled,disabled,enabled,false,,enabled",          "disabled,disabled,disabled,false,,disabled",
};

class ManagementMode : public SettingsTest {
protected:
    void SetUp() override
    {
        SettingsTest::SetUp();
        replaceKeyValue(DISC_SETTINGS_FILE, "TcpSocketPortNumber", "23333");
        ASSERT_EQ(set(createMode(1)), 0);
        takeStartedScripts();
    }

    static Java createMode(int mode, const char* address = "10.81.0.7")
    {
        return createObject("ManagementMode")
            .set("mode", mode)
            .set("readOnly", false)
            .set("userModifiable", true)
            .set("tcpPortNumber", 23333)
            .set("mgmtHostAddress", address)
            .set("excludedFromMgmt", false);
    }
    static Java set(const Java& mode) { return callNative("JniSetManagementMode", {mode}); }
    static Java readMode()
    {
        const Java mode = createObject("ManagementMode");
        EXPECT_EQ(callNative("JniGetManagementMode", {mode}), 0);
        return mode.lastArguments("setManagementMode");
    }

    static std::string readModeSettings()
    {
        std::string all = valueOf(DISC_SETTINGS_FILE, "ClientRemoteOperation");
        for (const char* key :
             {"ServerRemoteOperation", "SecureManagement", "ManagementHost", "MngmtHostIpAddress", "DaemonsEnabled"})
            all += "," + valueOf(MAIN_SETTINGS_FILE, key);
        return all;
    }
    static std::string readSettingsFiles() { return contentOf(MAIN_SETTINGS_FILE) + contentOf(DISC_SETTINGS_FILE); }
    static bool groupsHaveAccess() { return getxattr(MAIN_SETTINGS_FILE, "system.posix_acl_access", nullptr, 0) > 0; }
};
