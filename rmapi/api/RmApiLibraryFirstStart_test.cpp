// run: simhost
// First starts, each in a process of its own.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>

#include "RmApi.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "platform/testing/Processes.h"
#include "rmapi/adapters/BoardMap.h"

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
    return setuid(NOBODY) == 0 ? RM_InitLib() : RM_STATUS(RM_STATUS_ERROR);
}

TEST(FirstStart, IsForRootUnlessManagementIsSecure)
{
    ASSERT_EQ(chmod(MAIN_SETTINGS_FILE, 0664), 0);
    EXPECT_TRUE(inOtherProcess([] { return startAsNobody() == 65 && RM_InitLib() == 65 && !isUp() && !isSecure(); }));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), 0u);
    EXPECT_TRUE(inOtherProcess([] { return startAsNobody() == 0 && isUp() && isSecure(); }));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"), 0u);
    EXPECT_EQ(RM_GetSecureMgmtConfig(nullptr), 4u);
}

TEST(FirstStart, GoesOnWithoutTheHbaApi)
{
    ASSERT_EQ(rename("/etc/hba.conf", "/etc/hba.conf.away"), 0);
    EXPECT_TRUE(inOtherProcess([] { return RM_InitLib() == 1 && isUp() && RM_InitLib() == 0; }));

    ASSERT_TRUE(replaceFile("/etc/hba.conf", "vendor /not/installed/yet.so\n"));
    EXPECT_TRUE(inOtherProcess([] {
        return RM_InitLib() == 1 && RM_ExitLib() == 0 && rename("/etc/hba.conf.away", "/etc/hba.conf") == 0 &&
               RM_InitLib() == 0 && GetNumberOfHbaAdapters() > 0;
    }));
}

TEST(FirstStart, SharesTheHbaApiWithOthersInTheProcess)
{
    EXPECT_TRUE(inOtherProcess([] {
        HBA_HANDLE handle;
        HBA_ADAPTERATTRIBUTES attributes;
        return HBA_LoadLibrary() == HBA_STATUS_OK && GetNumberOfHbaAdapters() > 0 &&
               OpenLocalAdapter(0, &handle) == 0 && RM_InitLib() == 0 &&
               HBA_GetAdapterAttributes(handle, &attributes) == HBA_STATUS_OK;
    }));
}
