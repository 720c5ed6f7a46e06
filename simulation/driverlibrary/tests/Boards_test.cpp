// run: simhost
#include <unistd.h>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Boards = AdapterTest;

TEST_F(Boards, ListsAdaptersInOrderOfBoardNumbers)
{
    static KdlAdapter adapters[KDL_MAX_BOARDS];
    const int count = InitDiagEnv(adapters);
    ASSERT_GT(count, 10);

    for (int i = 0; i < count; ++i) {
        const sim::Port& port = *store().findPortByBoard(i);
        EXPECT_EQ(adapters[i].pciId, static_cast<uint32_t>(port->deviceId) << 16 | port->vendorId);
        EXPECT_EQ(adapters[i].pciBus, port->pciBus);
        EXPECT_EQ(adapters[i].pciSlot, port->pciDevice | port->pciFunction << 5u);
        EXPECT_EQ(adapters[i].flags & (KDL_HOST_X86 | KDL_HOST_BIG_ENDIAN), KDL_HOST_X86);
    }
}

TEST_F(Boards, OnlyRootCanAccessBoards)
{
    EXPECT_TRUE(runInOtherProcess([] {
        constexpr uid_t NOBODY = 65534;
        static KdlAdapter adapters[KDL_MAX_BOARDS];
        KdlDrvInfo info{.version = KDL_DRV_INFO_NAMES};
        return setuid(NOBODY) == 0 && InitDiagEnv(adapters) == 0 && KDL_GetDrvInfo(0, &info) != KDL_OK;
    }));
}

TEST_F(Boards, FaultReducesNumberOfBoardsOnce)
{
    static KdlAdapter adapters[KDL_MAX_BOARDS];
    sim::injectFault({.call = "InitDiagEnv", .result = 0});
    EXPECT_EQ(InitDiagEnv(adapters), 0);
    EXPECT_GT(InitDiagEnv(adapters), 0);
}

TEST_F(Boards, DriverInfoHasNewestVersionThatDriverSupports)
{
    // By default, the driver supports the version with the features.
    const sim::Port& port = this->port(0xE200);
    KdlDrvInfo info{.version = KDL_DRV_INFO_FEATURES};
    ASSERT_EQ(KDL_GetDrvInfo(port->board, &info), KDL_OK);
    EXPECT_EQ(info.sliMode, 4u);
    EXPECT_EQ(info.features, port->features);
    EXPECT_EQ(memcmp(info.wwnn.wwn, port->wwnn, 8), 0);
    EXPECT_STREQ(info.driverName, "frfc");

    // An older driver rejects this version.
    port.changeSetting("driver-info-version", "2");
    EXPECT_NE(KDL_GetDrvInfo(port->board, &info), KDL_OK);
    info = {.version = KDL_DRV_INFO_NAMES};
    ASSERT_EQ(KDL_GetDrvInfo(port->board, &info), KDL_OK);
    EXPECT_EQ(info.version, KDL_DRV_INFO_NAMES);
    EXPECT_EQ(memcmp(info.wwpn.wwn, port->wwpn, 8), 0);
}
