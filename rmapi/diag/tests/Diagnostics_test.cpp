// run: simhost --speed 20
// run: threads
#include <gmock/gmock.h>

#include "rmapi/diag/DiagService.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/testing/Sweep.h"

namespace {

class Diagnostics : public DiagTest {
protected:
    static RM_BEACON_STATE readBeacon(const sim::Port& port, RM_STATUS expectedStatus = RM_STATUS_OK)
    {
        RM_BEACON_STATE state = 0;
        EXPECT_EQ(RM_DiagBeaconState(LOCAL_HOST, wwpnOf(port), &state), expectedStatus);
        return state;
    }

    static constexpr int CRITICAL_TEMPERATURE = 110;  // in degrees Celsius

    sim::Port& sli3Port = port(0xF100);
    sim::Port& sli4Port = port(0xE200);
    uint32_t handle = 0, version = 0;
};

}  // namespace

TEST_F(Diagnostics, AreAvailableIfDriverSupportsThem)
{
    RM_WAKEUP_PARAMS wakeup;
    sli3Port->features &= ~KDL_FEATURE_DIAGNOSTICS;

    // A driver that does not reply
    const int fault =
        sim::injectFault({.board = sli4Port->board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
    EXPECT_EQ(_IntDiagAvailable(wwpnOf(sli4Port), &version), RM_STATUS_ERROR_MAILBOX_FAILED);
    EXPECT_EQ(RM_DiagRunPOST(LOCAL_HOST, wwpnOf(sli4Port), &handle), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(_IntDiagAvailable(wwpnOf(port(0xE300)), &version), RM_STATUS_OK)
        << "the failure must not affect the other ports";
    sim::removeFault(fault);

    // A driver that supports diagnostics
    EXPECT_EQ(_IntDiagAvailable(wwpnOf(sli4Port), &version), RM_STATUS_OK);
    EXPECT_EQ(version, 4u);

    // A driver that does not support diagnostics
    EXPECT_EQ(_IntDiagAvailable(wwpnOf(sli3Port), &version), RM_STATUS_ERROR_NO_DIAGNOSTICS);
    EXPECT_EQ(RM_DiagRunPOST(LOCAL_HOST, wwpnOf(sli3Port), &handle), RM_STATUS_ERROR_NO_DIAGNOSTICS);
    EXPECT_EQ(RM_DiagBeacon(LOCAL_HOST, wwpnOf(sli3Port), RM_BEACON_ON), RM_STATUS_ERROR_NO_DIAGNOSTICS);
    EXPECT_EQ(RM_DiagGetWakeupParams(LOCAL_HOST, wwpnOf(sli3Port), &wakeup), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(Diagnostics, RefuseWhatPortDoesNotSupport)
{
    const HBA_NAME silvarPort = wwpnOf(port(0xE100));
    RM_FLASHLOADLIST_PARAMS loadList;
    _RM_LOOPMAP map{.count = 7};
    EXPECT_EQ(RM_DiagRunPOST(LOCAL_HOST, wwpnOf(sli4Port), &handle), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_DiagLoopBackTest(LOCAL_HOST, silvarPort, RM_DIAG_LB_INTERNAL, 1, CONTINUE_ON_ERROR, &handle),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_DiagEchoTest(LOCAL_HOST, silvarPort, wwpnOf(sli4Port), 1, CONTINUE_ON_ERROR, &handle),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_DiagRunFTR(LOCAL_HOST, wwpnOf(sli3Port), wwpnOf(sli4Port), &handle),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_DiagBeaconV2(LOCAL_HOST, wwpnOf(sli3Port), RM_BEACON_ON, 5), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_EQ(RM_DiagGetLoadListParams(LOCAL_HOST, wwpnOf(sli4Port), &loadList), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_DiagGetLoopMap(LOCAL_HOST, wwpnOf(sli4Port), &map), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(map.count, 7u) << "the map must stay unchanged";
    EXPECT_EQ(handle, 0u) << "the handle must stay unchanged";
}

TEST_F(Diagnostics, InfiniteTestIgnoresNumberOfCycles)
{
    constexpr uint32_t CYCLES = 5;
    constexpr int32_t INFINITE_WITHOUT_LOW_BYTE = 0x100;  // each value except 0 means infinite
    const HBA_NAME name = wwpnOf(sli4Port), target = getTargetWwpn(sli4Port, 0);
    RM_LOOPBACK_PARAMS params{
        .type = RM_DIAG_LB_INTERNAL, .NumCycles = CYCLES, .handle = &handle, .Infinite = INFINITE};
    const struct {
        const char* function;
        std::function<RM_STATUS()> start;
        uint32_t expectedCycles;
    } rows[] = {
        {.function = "RM_DiagLoopBackTestV2",
         .start =
             [&] {
                 return RM_DiagLoopBackTestV2(LOCAL_HOST, name, RM_DIAG_LB_INTERNAL, CYCLES, CONTINUE_ON_ERROR, &handle,
                                              INFINITE_WITHOUT_LOW_BYTE, DEFAULT_PATTERN);
             },
         .expectedCycles = RM_DIAG_UNTIL_CANCELED},
        {.function = "RM_DiagLoopBackTestV3",
         .start =
             [&] {
                 return RM_DiagLoopBackTestV3(LOCAL_HOST, name, RM_DIAG_LB_INTERNAL, CYCLES, CONTINUE_ON_ERROR, &handle,
                                              INFINITE, DEFAULT_PATTERN);
             },
         .expectedCycles = RM_DIAG_UNTIL_CANCELED},
        {.function = "RM_DiagLoopBackTestV4",
         .start = [&] { return RM_DiagLoopBackTestV4(LOCAL_HOST, name, &params); },
         .expectedCycles = RM_DIAG_UNTIL_CANCELED},
        {.function = "RM_DiagPciLoopBackTestV2",
         .start =
             [&] {
                 return RM_DiagPciLoopBackTestV2(LOCAL_HOST, name, CYCLES, CONTINUE_ON_ERROR, &handle, INFINITE,
                                                 DEFAULT_PATTERN);
             },
         .expectedCycles = RM_DIAG_UNTIL_CANCELED},
        {.function = "RM_DiagEchoTestV2",
         .start =
             [&] {
                 return RM_DiagEchoTestV2(LOCAL_HOST, name, target, CYCLES, CONTINUE_ON_ERROR, &handle, INFINITE,
                                          DEFAULT_PATTERN);
             },
         .expectedCycles = RM_DIAG_UNTIL_CANCELED},
        // This test cannot be infinite.
        {.function = "RM_DiagTrunkedLoopBackTest",
         .start =
             [&] {
                 return RM_DiagTrunkedLoopBackTest(LOCAL_HOST, name, RM_DIAG_LB_INTERNAL, 1, CYCLES, CONTINUE_ON_ERROR,
                                                   &handle, INFINITE, DEFAULT_PATTERN);
             },
         .expectedCycles = CYCLES},
    };
    const AdapterLock semaphore(sli4Port->board);  // so that no test runs
    for (const auto& row : rows) {
        SCOPED_TRACE(row.function);
        const RM_STATUS status = row.start();
        EXPECT_EQ(status == RM_STATUS_OK ? readResults(sli4Port, handle).RequestedCycles : 0, row.expectedCycles);
    }

    // Invalid arguments
    EXPECT_EQ(RM_DiagLoopBackTestV2(LOCAL_HOST, name, RM_DIAG_LB_INTERNAL, 0, CONTINUE_ON_ERROR, &handle, INFINITE,
                                    DEFAULT_PATTERN),
              RM_STATUS_ERROR_INVALID_ARG)
        << "no cycles";
    EXPECT_EQ(RM_DiagEchoTest(LOCAL_HOST, name, {}, 5, CONTINUE_ON_ERROR, &handle), RM_STATUS_ERROR_INVALID_ARG)
        << "no destination";
    stopDiagnostics();
}

TEST_F(Diagnostics, BeaconIsSetAndReadBack)
{
    constexpr RM_BEACON_STATE UNKNOWN_STATE = 0x100 | RM_BEACON_ON;  // switches the beacon off
    for (const sim::Port* port : {&sli3Port, &sli4Port}) {
        EXPECT_EQ(readBeacon(*port), RM_BEACON_OFF);
        EXPECT_EQ(RM_DiagBeacon(LOCAL_HOST, wwpnOf(*port), RM_BEACON_ON), RM_STATUS_OK);
        EXPECT_EQ(sim::sharedStateOf(*port).beacon, port->index() + 1);
        EXPECT_EQ(readBeacon(*port), RM_BEACON_ON);
        EXPECT_EQ(RM_DiagBeacon(LOCAL_HOST, wwpnOf(*port), UNKNOWN_STATE), RM_STATUS_OK);
        EXPECT_EQ(sim::sharedStateOf(*port).beacon, 0);

        const int readCommand = port == &sli3Port ? int(MBX_BEACON) : int(COMMON_GET_BEACON);
        sim::injectFault({.command = readCommand, .result = KDL_MAILBOX_FAILED});
        EXPECT_EQ(readBeacon(*port, RM_STATUS_ERROR), RM_BEACON_UNKNOWN);
    }

    // With a duration
    EXPECT_EQ(RM_DiagBeaconV2(LOCAL_HOST, wwpnOf(sli4Port), RM_BEACON_ON, 3600), RM_STATUS_OK);
    EXPECT_EQ(RM_DiagBeacon(LOCAL_HOST, wwpnOf(port(0xE200, 1)), RM_BEACON_ON), RM_STATUS_ERROR_BEACON_ONE_PORT)
        << "the beacon of the adapter's other port is on";
    EXPECT_EQ(RM_DiagBeaconV2(LOCAL_HOST, wwpnOf(sli4Port), RM_BEACON_ON, 1), RM_STATUS_OK);
    EXPECT_TRUE(waitUntil([&] { return readBeacon(sli4Port) == RM_BEACON_OFF; }));
}

TEST_F(Diagnostics, PciRegistersHaveLayoutOfAdapterGeneration)
{
    constexpr uint8_t UNWRITTEN = 0x5A;
    const struct {
        uint16_t deviceId;
        int32_t expressKind;
    } rows[] = {
        {.deviceId = 0xF900, .expressKind = 0}, {.deviceId = 0xF100, .expressKind = 5},
        {.deviceId = 0xE200, .expressKind = 6}, {.deviceId = 0xF400, .expressKind = 8},
        {.deviceId = 0xE100, .expressKind = 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "device id 0x" << std::hex << row.deviceId);
        const sim::Port& port = this->port(row.deviceId);
        RM_PCI_REGISTERS_V2 registers;
        memset(&registers, UNWRITTEN, sizeof registers);
        ASSERT_EQ(RM_DiagReadPCIRegistersV2(LOCAL_HOST, wwpnOf(port), &registers), RM_STATUS_OK);
        EXPECT_EQ(registers.words[0], uint32_t(row.deviceId) << 16 | port->vendorId);
        EXPECT_EQ(registers.expressKind, row.expressKind);
        EXPECT_NE(registers.words[78], UNWRITTEN * 0x01010101u) << "the last word must be written, too";
    }

    // If the driver cannot read the whole configuration space, its conventional part is read. If that fails, too, the
    // registers are read as for the first generation.
    RM_PCI_REGISTERS_V2 registers;
    sim::injectFault({.call = "KDL_ReadPciCfg", .result = KDL_FAILED});
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(LOCAL_HOST, wwpnOf(sli4Port), &registers), RM_STATUS_OK);
    EXPECT_EQ(registers.expressKind, 6);
    sim::injectFault({.call = "KDL_ReadPciCfg", .times = 2, .result = KDL_FAILED});
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(LOCAL_HOST, wwpnOf(sli4Port), &registers), RM_STATUS_OK);
    EXPECT_EQ(registers.expressKind, 0);

    // Sizes and offsets that are not allowed
    EXPECT_EQ(_IntDiagReadPCIRegisters(wwpnOf(sli4Port), 0, &registers, 260), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(_IntDiagReadPCIRegistersV2(wwpnOf(sli4Port), 0, &registers, 60), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(_IntDiagReadPCIRegistersV2(wwpnOf(sli4Port), 4, &registers, 64), RM_STATUS_ERROR_NOT_SUPPORTED);

    sim::setTemperature(sli4Port, CRITICAL_TEMPERATURE, true);
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(LOCAL_HOST, wwpnOf(sli4Port), &registers), RM_STATUS_ERROR_HBA_OVERHEAT);
}

TEST_F(Diagnostics, LoadListMarksProgramsThatAdapterStarts)
{
    RM_FLASHLOADLIST_PARAMS list{};
    RM_WAKEUP_PARAMS wakeup{};
    ASSERT_EQ(RM_DiagGetLoadListParams(LOCAL_HOST, wwpnOf(sli3Port), &list), RM_STATUS_OK);
    ASSERT_EQ(RM_DiagGetWakeupParams(LOCAL_HOST, wwpnOf(sli3Port), &wakeup), RM_STATUS_OK);
    EXPECT_EQ(wakeup.hasExpansionRom, 1u);
    int wakeupImages = 0;
    for (const RM_FLASHLOADLIST_ENTRY& entry : std::span(list.entries, list.count)) {
        EXPECT_STRNE(entry.type, "");
        if (entry.isWakeupImage) {
            ++wakeupImages;
            EXPECT_THAT(wakeup.words, testing::Contains(entry.programId[0])) << entry.type;
        }
    }
    EXPECT_GT(wakeupImages, 0);
    EXPECT_LT(wakeupImages, int(list.count));

    // Whichever driver call fails, the function either fails or returns the whole list.
    RM_FLASHLOADLIST_PARAMS listAfterFailure{};
    sim::testWithEachCallFailing({
        .prepare = [] {},
        .operation = [&] { return RM_DiagGetLoadListParams(LOCAL_HOST, wwpnOf(sli3Port), &listAfterFailure); },
        .check =
            [&](const sim::Outcome& outcome) {
                EXPECT_TRUE(outcome.status != RM_STATUS_OK || memcmp(&listAfterFailure, &list, sizeof list) == 0);
            },
    });
}

TEST_F(Diagnostics, LoopMapDistinguishesThisPortFromOthers)
{
    sli3Port->fcId = 0xE8;
    sli3Port.changeSetting("loop-map", "EF FF E8 01");  // FF means that there is no port
    _RM_LOOPMAP map;
    ASSERT_EQ(RM_DiagGetLoopMap(LOCAL_HOST, wwpnOf(sli3Port), &map), RM_STATUS_OK);
    ASSERT_EQ(map.count, 3u);
    const RM_LOOPMAP_ENTRY expected[] = {
        {.kind = RM_LOOPMAP_OTHER_PORT, .alpa = 0xEF, .reserved = 0},
        {.kind = RM_LOOPMAP_THIS_PORT, .alpa = 0xE8, .reserved = 0},
        {.kind = RM_LOOPMAP_OTHER_PORT, .alpa = 0x01, .reserved = 0},
    };
    EXPECT_EQ(memcmp(map.entries, expected, sizeof expected), 0);
}

TEST_F(Diagnostics, FindsNoEnclosure)
{
    HBA_NAME enclosure{};
    EXPECT_EQ(RM_GetAdapterFiSpySwitch(wwpnOf(sli4Port), &enclosure), RM_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(sli4Port->board, "HBA_GetDiscoveredPortAttributes"), 0u)
        << "a port in a fabric is not connected to an enclosure";
    sli4Port.changeSetting("fabric", "none");
    EXPECT_EQ(RM_GetAdapterFiSpySwitch(wwpnOf(sli4Port), &enclosure), RM_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(sli4Port->board, "HBA_GetDiscoveredPortAttributes"), 1u);
}

TEST_F(Diagnostics, RefusePortInTargetMode)
{
    sli3Port.changeSetting("driver-type", "22");  // a driver for target mode
    startLocalAdapters();
    RM_PCI_REGISTERS_V2 registers;
    EXPECT_EQ(RM_DiagRunPOST(LOCAL_HOST, wwpnOf(sli3Port), &handle), RM_STATUS_ERROR_TARGET_MODE);
    EXPECT_EQ(RM_DiagLoopBackTest(LOCAL_HOST, wwpnOf(sli3Port), RM_DIAG_LB_INTERNAL, 1, CONTINUE_ON_ERROR, &handle),
              RM_STATUS_ERROR_TARGET_MODE);
    EXPECT_EQ(RM_DiagBeacon(LOCAL_HOST, wwpnOf(sli3Port), RM_BEACON_ON), RM_STATUS_ERROR_TARGET_MODE);
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(LOCAL_HOST, wwpnOf(sli3Port), &registers), RM_STATUS_ERROR_TARGET_MODE);
}

TEST_F(Diagnostics, BladeHasBeaconOnlyInSomeModelsAndNoDPortTest)
{
    constexpr uint16_t BLADE_WITHOUT_BEACON = 0xF124, BLADE_WITH_BEACON = 0xE21C, G6_BLADE = 0xE374;
    sim::Port& g6Port = port(0xE300);
    g6Port->subsystemId = G6_BLADE;
    sli3Port->subsystemId = BLADE_WITHOUT_BEACON;
    sli4Port->subsystemId = BLADE_WITH_BEACON;
    startLocalAdapters();
    EXPECT_EQ(readBeacon(sli3Port), RM_BEACON_UNKNOWN);
    EXPECT_EQ(readBeacon(sli4Port), RM_BEACON_OFF);

    _RM_DIAG_RESULTS_DPORT results{};
    ASSERT_EQ(RM_DiagDPortTest(LOCAL_HOST, wwpnOf(g6Port), 0, &handle), RM_STATUS_OK);
    waitForResults(g6Port, handle);
    EXPECT_EQ(RM_DiagGetResultsDPort(LOCAL_HOST, wwpnOf(g6Port), handle, &results), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_TRUE(isInService(g6Port));
}

TEST_F(Diagnostics, CopperCableTestsFailOnFibreChannelPort)
{
    for (const auto startTest : {&CRizDiagnostics::DiagRunMDIOSelfTest, &CRizDiagnostics::DiagRunTDRTest}) {
        ASSERT_EQ((gMainDiagnostic().*startTest)(wwpnOf(sli4Port), &handle), RM_STATUS_OK);
        EXPECT_EQ(waitForResults(sli4Port, handle).DiagStatus, RM_DIAG_STATUS_ERROR);
    }
}
