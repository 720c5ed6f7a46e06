// CTest runs this file on a simulated host.
// Tests of the first RM_InitLib() of a process. So each test starts the library in a child process.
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
#include "simulation/testing/ChildProcess.h"

// Returns whether the library is started. The table of CIM hosts exists only while the library is started, and
// RM_GetCimCount() fails without this table.
static bool isLibraryStarted()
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

static RM_STATUS startLibraryAsNobody()
{
    constexpr uid_t NOBODY = 65534;
    EXPECT_EQ(setuid(NOBODY), 0);
    return RM_InitLib();
}

TEST(FirstStart, NeedsRootUnlessManagementIsSecure)
{
    // Only root may read the settings.
    EXPECT_TRUE(
        ChildProcess([] { EXPECT_EQ(startLibraryAsNobody(), RM_STATUS_ERROR_NOT_PRIVILEGED); }).waitForSuccess());

    // All users may read the settings, and secure management is disabled.
    ASSERT_EQ(chmod(MAIN_SETTINGS_FILE, 0664), 0);
    ChildProcess userWithoutRights([] {
        EXPECT_EQ(startLibraryAsNobody(), RM_STATUS_ERROR_NOT_PRIVILEGED);
        EXPECT_EQ(RM_InitLib(), RM_STATUS_ERROR_NOT_PRIVILEGED);
        EXPECT_FALSE(isLibraryStarted());
        EXPECT_FALSE(isManagementSecure());
    });
    EXPECT_TRUE(userWithoutRights.waitForSuccess());

    // Secure management is enabled. Now users other than root may start the library.
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), RM_STATUS_OK);
    ChildProcess userOfSecureManagement([] {
        EXPECT_EQ(startLibraryAsNobody(), RM_STATUS_OK);
        EXPECT_TRUE(isLibraryStarted());
        EXPECT_TRUE(isManagementSecure());
    });
    EXPECT_TRUE(userOfSecureManagement.waitForSuccess());

    // Restore the setting. The function that reads this setting must refuse a null pointer.
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"), RM_STATUS_OK);
    EXPECT_EQ(RM_GetSecureMgmtConfig(nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST(FirstStart, StartsLibraryButReportsMissingSecureManagementSetting)
{
    // The settings do not say whether secure management is enabled, and the library cannot add the setting, because the
    // file is read-only. LastFWDir is set, so that no other setting is missing.
    std::string settings;
    ASSERT_TRUE(readWholeFile(MAIN_SETTINGS_FILE, settings));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LastFWDir", "/tmp"), RM_STATUS_OK);
    ASSERT_EQ(runProgram({"/bin/sed", "-i", "/^SecureManagement/d", MAIN_SETTINGS_FILE}), 0);
    ASSERT_EQ(mount(MAIN_SETTINGS_FILE, MAIN_SETTINGS_FILE, nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(mount(nullptr, MAIN_SETTINGS_FILE, nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);

    // The library runs without secure management. Only the first call reports the missing setting.
    ChildProcess starter([] {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_ERROR_OPENING_RESOURCE);
        EXPECT_TRUE(isLibraryStarted());
        EXPECT_FALSE(isManagementSecure());
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
    });
    EXPECT_TRUE(starter.waitForSuccess());
    ASSERT_EQ(umount(MAIN_SETTINGS_FILE), 0);
    ASSERT_TRUE(replaceFile(MAIN_SETTINGS_FILE, settings));
}

TEST(FirstStart, OpensLogWithConfiguredOptions)
{
    constexpr char LOG_FUNCTION_CALLS[] = "LOG_MODE=0x1\n";  // the flag TRACE_ENTRY
    ASSERT_TRUE(replaceFile(SETTINGS_DIR "rm.conf", LOG_FUNCTION_CALLS));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", "/tmp/start.log"), RM_STATUS_OK);
    ChildProcess starter([] {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        EXPECT_TRUE(isTracing(TRACE_ENTRY));
    });
    EXPECT_TRUE(starter.waitForSuccess());

    // The log begins with the version of the product, and the name of the library in parentheses.
    std::string log;
    ASSERT_TRUE(readWholeFile("/tmp/start.log", log));
    EXPECT_TRUE(log.starts_with("\n\nVTM VERSION:  " PRODUCT_VERSION " (dudivarid)")) << log;
}

TEST(FirstStart, StartsLibraryButReportsMissingHbaApi)
{
    // The HBA API is not installed. The library runs, but its first start reports an error.
    ASSERT_EQ(rename("/etc/hba.conf", "/etc/hba.conf.away"), 0);
    ChildProcess starter([] {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_ERROR);
        EXPECT_TRUE(isLibraryStarted());
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
    });
    EXPECT_TRUE(starter.waitForSuccess());

    // A process starts the library twice. Between the two starts, the HBA API is installed. The second start finds it.
    ASSERT_TRUE(replaceFile("/etc/hba.conf", "vendor /not/installed/yet.so\n"));
    ChildProcess installer([] {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_ERROR);
        EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
        EXPECT_EQ(rename("/etc/hba.conf.away", "/etc/hba.conf"), 0);
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        EXPECT_GT(GetNumberOfHbaAdapters(), 0);
    });
    EXPECT_TRUE(installer.waitForSuccess());
}

TEST(FirstStart, KeepsHbaApiHandlesOfCallerValid)
{
    // A program uses the HBA API itself, and starts the library later.
    ChildProcess program([] {
        HBA_HANDLE handle;
        HBA_ADAPTERATTRIBUTES attributes;
        EXPECT_EQ(HBA_LoadLibrary(), HBA_STATUS_OK);
        EXPECT_GT(GetNumberOfHbaAdapters(), 0);
        EXPECT_EQ(OpenLocalAdapter(0, &handle), 0);
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        EXPECT_EQ(HBA_GetAdapterAttributes(handle, &attributes), HBA_STATUS_OK);
    });
    EXPECT_TRUE(program.waitForSuccess());
}
