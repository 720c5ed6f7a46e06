// CTest runs this file on a simulated host.
#include <unistd.h>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Boards = AdapterTest;

TEST_F(Boards, ListsAdaptersInOrderOfBoardNumbers)
{
    // InitDiagEnv() fills in an entry for each board, and returns their number. The index of an entry is the board
    // number.
    static KdlAdapter adapters[KDL_MAX_BOARDS];
    const int count = InitDiagEnv(adapters);
    ASSERT_GT(count, 10) << "the scenario has more ports";

    for (int i = 0; i < count; ++i) {
        SCOPED_TRACE(testing::Message() << "board " << i);
        const sim::Port& port = *simulatedAdapters().findPortByBoard(i);
        EXPECT_EQ(adapters[i].pciId, static_cast<uint32_t>(port->deviceId) << 16 | port->vendorId);
        EXPECT_EQ(adapters[i].pciBus, port->pciBus);
        EXPECT_EQ(adapters[i].pciSlot, port->pciDevice | port->pciFunction << 5u);
        // The flags also describe the host, which is an x86 machine.
        EXPECT_EQ(adapters[i].flags & (KDL_HOST_X86 | KDL_HOST_BIG_ENDIAN), KDL_HOST_X86);
    }
}

TEST_F(Boards, OnlyRootCanAccessBoards)
{
    // For a user other than root, the list of adapters is empty, and calls to a board fail.
    EXPECT_TRUE(runInOtherProcess([] {
        constexpr uid_t NOBODY = 65534;
        constexpr int FIRST_BOARD = 0;
        static KdlAdapter adapters[KDL_MAX_BOARDS];
        KdlDrvInfo info{.version = KDL_DRV_INFO_NAMES};
        return setuid(NOBODY) == 0 && InitDiagEnv(adapters) == 0 && KDL_GetDrvInfo(FIRST_BOARD, &info) != KDL_OK;
    }));
}

TEST_F(Boards, FaultReducesNumberOfBoardsOnce)
{
    // InitDiagEnv() returns the number of boards. The fault affects only its first call.
    static KdlAdapter adapters[KDL_MAX_BOARDS];
    constexpr int NO_BOARDS = 0;
    sim::injectFault({.call = "InitDiagEnv", .result = NO_BOARDS});
    EXPECT_EQ(InitDiagEnv(adapters), NO_BOARDS);
    EXPECT_GT(InitDiagEnv(adapters), NO_BOARDS);
}

TEST_F(Boards, OldestDriverRejectsNewerVersionOfDriverInfo)
{
    // By default, the driver supports the version of KdlDrvInfo that contains the features.
    const sim::Port& port = this->port(DIREZOV_G5);
    KdlDrvInfo info{.version = KDL_DRV_INFO_FEATURES};
    ASSERT_EQ(KDL_GetDrvInfo(port->board, &info), KDL_OK);
    EXPECT_EQ(info.sliMode, 4u) << "this is an SLI-4 adapter";
    EXPECT_EQ(info.features, port->features);
    EXPECT_EQ(memcmp(info.wwnn.wwn, port->wwnn, 8), 0);
    EXPECT_STREQ(info.driverName, "frfc");

    // An older driver supports only version 2 (KDL_DRV_INFO_NAMES), which has no features.
    port.changeSetting("driver-info-version", "2");
    EXPECT_NE(KDL_GetDrvInfo(port->board, &info), KDL_OK);
    info = {.version = KDL_DRV_INFO_NAMES};
    ASSERT_EQ(KDL_GetDrvInfo(port->board, &info), KDL_OK);
    EXPECT_EQ(info.version, KDL_DRV_INFO_NAMES);
    EXPECT_EQ(memcmp(info.wwpn.wwn, port->wwpn, 8), 0);
}
