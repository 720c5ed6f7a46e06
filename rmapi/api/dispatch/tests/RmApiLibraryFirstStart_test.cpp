// run: simhost
// Tests of the first RM_InitLib() of a process. So each of them starts the library in its own process.
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>

#include "RmCim.h"
#include "RmLibrary.h"
#include "common/Files.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "simulation/testing/Processes.h"

static bool isStarted()
{
    uint32_t count;
    return RM_GetCimCount(&count) == RM_STATUS_OK;
}

static bool isManagementSecure()
{
    constexpr uint32_t UNTOUCHED = 2;
    uint32_t isEnabled = UNTOUCHED;
    return RM_GetSecureMgmtConfig(&isEnabled) == RM_STATUS_OK && isEnabled == 1;
}

static RM_STATUS startAsNobody()
{
    constexpr uid_t NOBODY = 65534;
    return setuid(NOBODY) == 0 ? RM_InitLib() : RM_STATUS_ERROR;
}

TEST(FirstStart, NeedsRootUnlessManagementIsSecure)
{
    EXPECT_TRUE(runInOtherProcess([] { return startAsNobody() == RM_STATUS_ERROR_NOT_PRIVILEGED; }))
        << "this user may not read the settings";

    // Now all users may read the settings.
    ASSERT_EQ(chmod(MAIN_SETTINGS_FILE, 0664), 0);
    EXPECT_TRUE(runInOtherProcess([] {
        return startAsNobody() == RM_STATUS_ERROR_NOT_PRIVILEGED && RM_InitLib() == RM_STATUS_ERROR_NOT_PRIVILEGED &&
               !isStarted() && !isManagementSecure();
    }));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), RM_STATUS_OK);
    EXPECT_TRUE(
        runInOtherProcess([] { return startAsNobody() == RM_STATUS_OK && isStarted() && isManagementSecure(); }));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"), RM_STATUS_OK);
    EXPECT_EQ(RM_GetSecureMgmtConfig(nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

// The settings do not say whether secure management is enabled, and the file is read-only.
TEST(FirstStart, SucceedsExceptForMissingSecureManagementSetting)
{
    std::string settings;
    ASSERT_TRUE(readWholeFile(MAIN_SETTINGS_FILE, settings));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LastFWDir", "/tmp"), RM_STATUS_OK);
    ASSERT_EQ(runProgram({"/bin/sed", "-i", "/^SecureManagement/d", MAIN_SETTINGS_FILE}), 0);
    ASSERT_EQ(mount(MAIN_SETTINGS_FILE, MAIN_SETTINGS_FILE, nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(mount(nullptr, MAIN_SETTINGS_FILE, nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
    EXPECT_TRUE(runInOtherProcess([] {
        return RM_InitLib() == RM_STATUS_ERROR_OPENING_RESOURCE && isStarted() && !isManagementSecure() &&
               RM_InitLib() == RM_STATUS_OK;
    }));
    ASSERT_EQ(umount(MAIN_SETTINGS_FILE), 0);
    ASSERT_TRUE(replaceFile(MAIN_SETTINGS_FILE, settings));
}

TEST(FirstStart, OpensLogWithConfiguredOptions)
{
    ASSERT_TRUE(replaceFile(SETTINGS_DIR "rm.conf", "LOG_MODE=0x1\n"));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", "/tmp/start.log"), RM_STATUS_OK);
    EXPECT_TRUE(runInOtherProcess([] { return RM_InitLib() == RM_STATUS_OK && isTracing(TRACE_ENTRY); }));
    std::string log;
    ASSERT_TRUE(readWholeFile("/tmp/start.log", log));
    EXPECT_TRUE(log.starts_with("\n\nVTM VERSION:  " PRODUCT_VERSION " (dudivarid)")) << log;
}

TEST(FirstStart, SucceedsExceptForMissingHbaApi)
{
    ASSERT_EQ(rename("/etc/hba.conf", "/etc/hba.conf.away"), 0);
    EXPECT_TRUE(runInOtherProcess(
        [] { return RM_InitLib() == RM_STATUS_ERROR && isStarted() && RM_InitLib() == RM_STATUS_OK; }));

    // The HBA API is installed between two starts of the same process.
    ASSERT_TRUE(replaceFile("/etc/hba.conf", "vendor /not/installed/yet.so\n"));
    EXPECT_TRUE(runInOtherProcess([] {
        return RM_InitLib() == RM_STATUS_ERROR && RM_ExitLib() == RM_STATUS_OK &&
               rename("/etc/hba.conf.away", "/etc/hba.conf") == 0 && RM_InitLib() == RM_STATUS_OK &&
               GetNumberOfHbaAdapters() > 0;
    }));
}

TEST(FirstStart, KeepsHbaApiHandlesOfCallerValid)
{
    EXPECT_TRUE(runInOtherProcess([] {
        HBA_HANDLE handle;
        HBA_ADAPTERATTRIBUTES attributes;
        return HBA_LoadLibrary() == HBA_STATUS_OK && GetNumberOfHbaAdapters() > 0 &&
               OpenLocalAdapter(0, &handle) == 0 && RM_InitLib() == RM_STATUS_OK &&
               HBA_GetAdapterAttributes(handle, &attributes) == HBA_STATUS_OK;
    }));
}
