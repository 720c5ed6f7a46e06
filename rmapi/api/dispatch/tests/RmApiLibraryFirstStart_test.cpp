// run: simhost
// First starts, each in a process of its own.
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

static bool isUp()
{
    uint32_t count;
    return RM_GetCimCount(&count) == RM_STATUS_OK;
}

static bool isSecure()
{
    uint32_t on = 2;
    return RM_GetSecureMgmtConfig(&on) == RM_STATUS_OK && on == 1;
}

static RM_STATUS startAsNobody()
{
    constexpr uid_t NOBODY = 65534;
    return setuid(NOBODY) == 0 ? RM_InitLib() : RM_STATUS_ERROR;
}

TEST(FirstStart, IsForRootUnlessManagementIsSecure)
{
    EXPECT_TRUE(runInOtherProcess([] { return startAsNobody() == 65; })) << "who cannot even read the settings";
    ASSERT_EQ(chmod(MAIN_SETTINGS_FILE, 0664), 0);
    EXPECT_TRUE(
        runInOtherProcess([] { return startAsNobody() == 65 && RM_InitLib() == 65 && !isUp() && !isSecure(); }));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), 0u);
    EXPECT_TRUE(runInOtherProcess([] { return startAsNobody() == 0 && isUp() && isSecure(); }));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"), 0u);
    EXPECT_EQ(RM_GetSecureMgmtConfig(nullptr), 4u);
}

// The mode of secure management is neither in the file nor can it be written.
TEST(FirstStart, GoesOnWithoutTheModeOfSecureManagement)
{
    std::string settings;
    ASSERT_TRUE(readWholeFile(MAIN_SETTINGS_FILE, settings));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LastFWDir", "/tmp"), 0u);
    ASSERT_EQ(runProgram({"/bin/sed", "-i", "/^SecureManagement/d", MAIN_SETTINGS_FILE}), 0);
    ASSERT_EQ(mount(MAIN_SETTINGS_FILE, MAIN_SETTINGS_FILE, nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(mount(nullptr, MAIN_SETTINGS_FILE, nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
    EXPECT_TRUE(runInOtherProcess([] { return RM_InitLib() == 200 && isUp() && !isSecure() && RM_InitLib() == 0; }));
    ASSERT_EQ(umount(MAIN_SETTINGS_FILE), 0);
    ASSERT_TRUE(replaceFile(MAIN_SETTINGS_FILE, settings));
}

TEST(FirstStart, OpensTheLogWithItsOptions)
{
    ASSERT_TRUE(replaceFile(SETTINGS_DIR "rm.conf", "LOG_MODE=0x1\n"));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", "/tmp/start.log"), 0u);
    EXPECT_TRUE(runInOtherProcess([] { return RM_InitLib() == 0 && tracing(TRACE_ENTRY); }));
    std::string log;
    ASSERT_TRUE(readWholeFile("/tmp/start.log", log));
    EXPECT_TRUE(log.starts_with("\n\nVTM VERSION:  " PRODUCT_VERSION " (dudivarid)")) << log;
}

TEST(FirstStart, GoesOnWithoutTheHbaApi)
{
    ASSERT_EQ(rename("/etc/hba.conf", "/etc/hba.conf.away"), 0);
    EXPECT_TRUE(runInOtherProcess([] { return RM_InitLib() == 1 && isUp() && RM_InitLib() == 0; }));

    ASSERT_TRUE(replaceFile("/etc/hba.conf", "vendor /not/installed/yet.so\n"));
    EXPECT_TRUE(runInOtherProcess([] {
        return RM_InitLib() == 1 && RM_ExitLib() == 0 && rename("/etc/hba.conf.away", "/etc/hba.conf") == 0 &&
               RM_InitLib() == 0 && GetNumberOfHbaAdapters() > 0;
    }));
}

TEST(FirstStart, SharesTheHbaApiWithOthersInTheProcess)
{
    EXPECT_TRUE(runInOtherProcess([] {
        HBA_HANDLE handle;
        HBA_ADAPTERATTRIBUTES attributes;
        return HBA_LoadLibrary() == HBA_STATUS_OK && GetNumberOfHbaAdapters() > 0 &&
               OpenLocalAdapter(0, &handle) == 0 && RM_InitLib() == 0 &&
               HBA_GetAdapterAttributes(handle, &attributes) == HBA_STATUS_OK;
    }));
}
