// run: simhost
// First starts, each in a process of its own.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>

#include "RmApi.h"
#include "common/Settings.h"
#include "platform/testing/Processes.h"

static bool isUp()
{
    uint32_t count;
    return RM_GetCimCount(&count) == RM_STATUS_OK;
}

static RM_STATUS startAsNobody()
{
    constexpr uid_t NOBODY = 65534;
    return setuid(NOBODY) == 0 ? RM_InitLib() : RM_STATUS(RM_STATUS_ERROR);
}

TEST(FirstStart, IsForRootUnlessManagementIsSecure)
{
    ASSERT_EQ(chmod(MAIN_SETTINGS_FILE, 0664), 0);
    EXPECT_TRUE(inOtherProcess([] { return startAsNobody() == 65 && RM_InitLib() == 65 && !isUp(); }));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), 0u);
    EXPECT_TRUE(inOtherProcess([] { return startAsNobody() == 0 && isUp(); }));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"), 0u);
}

TEST(FirstStart, GoesOnWithoutTheHbaApi)
{
    ASSERT_EQ(rename("/etc/hba.conf", "/etc/hba.conf.away"), 0);
    EXPECT_TRUE(inOtherProcess([] { return RM_InitLib() == 1 && isUp() && RM_InitLib() == 0; }));
    ASSERT_EQ(rename("/etc/hba.conf.away", "/etc/hba.conf"), 0);
}
