// CTest runs this file on a simulated host: --clock-speed 20
// ./test.sh tsan also runs this file, to find data races.
#include <gmock/gmock.h>

#include "rmapi/diag/DiagService.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/testing/Sweep.h"

namespace {

class Diagnostics : public DiagTest {
protected:
    // Returns the state of the beacon, and checks the status of the function that reads it.
    static RM_BEACON_STATE readBeacon(const sim::Port& port, RM_STATUS expectedStatus = RM_STATUS_OK)
    {
        RM_BEACON_STATE state = 0;
        EXPECT_EQ(RM_DiagBeaconState(LOCAL_HOST, wwpnOf(port), &state), expectedStatus);
        return state;
    }

    static constexpr int CRITICAL_TEMPERATURE = 110;  // in degrees Celsius

    sim::Port& sli3Port = port(PELLIX);
    sim::Port& sli4Port = port(DIREZOV_G5);
    uint32_t handle = 0, version = 0;
};

}  // namespace

TEST_F(Diagnostics, AreAvailableIfDriverSupportsThem)
{
    // The driver of the SLI-3 port does not support diagnostics. The last part of this test uses this port.
    sli3Port->features &= ~KDL_FEATURE_DIAGNOSTICS;

    // The driver does not reply to a request about one port. Only the functions that need this reply must fail, and
    // only for this port. The self test (POST) does not need it, because no SLI-4 adapter supports this test.
    const int fault = sim::injectFault(
        {.board = sli4Port->board, .call = "KDL_GetDrvInfo", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    EXPECT_EQ(_IntDiagAvailable(wwpnOf(sli4Port), &version), RM_STATUS_ERROR_MAILBOX_FAILED);
    EXPECT_EQ(RM_DiagRunPOST(LOCAL_HOST, wwpnOf(sli4Port), &handle), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(_IntDiagAvailable(wwpnOf(port(DIREZOV_G6)), &version), RM_STATUS_OK);

    // When the driver replies again, the port supports diagnostics.
    sim::removeFault(fault);
    EXPECT_EQ(_IntDiagAvailable(wwpnOf(sli4Port), &version), RM_STATUS_OK);
    EXPECT_EQ(version, 4u);

    // All functions fail for the port without diagnostics, but not with the same status.
    RM_WAKEUP_PARAMS wakeup;
    EXPECT_EQ(_IntDiagAvailable(wwpnOf(sli3Port), &version), RM_STATUS_ERROR_NO_DIAGNOSTICS);
    EXPECT_EQ(RM_DiagRunPOST(LOCAL_HOST, wwpnOf(sli3Port), &handle), RM_STATUS_ERROR_NO_DIAGNOSTICS);
    EXPECT_EQ(RM_DiagBeacon(LOCAL_HOST, wwpnOf(sli3Port), RM_BEACON_ON), RM_STATUS_ERROR_NO_DIAGNOSTICS);
    EXPECT_EQ(RM_DiagGetWakeupParams(LOCAL_HOST, wwpnOf(sli3Port), &wakeup), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(Diagnostics, RefuseWhatPortDoesNotSupport)
{
    // Each call starts a test that the port does not support.
    const HBA_NAME silvarPort = wwpnOf(port(SILVAR));
    EXPECT_EQ(RM_DiagRunPOST(LOCAL_HOST, wwpnOf(sli4Port), &handle), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_DiagLoopBackTest(LOCAL_HOST, silvarPort, RM_DIAG_LB_INTERNAL, ONE_CYCLE, CONTINUE_ON_ERROR, &handle),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_DiagEchoTest(LOCAL_HOST, silvarPort, wwpnOf(sli4Port), ONE_CYCLE, CONTINUE_ON_ERROR, &handle),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_DiagRunFTR(LOCAL_HOST, wwpnOf(sli3Port), wwpnOf(sli4Port), &handle),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // An SLI-3 adapter cannot switch its beacon off by itself after some seconds.
    constexpr uint16_t SECONDS = 5;
    EXPECT_EQ(RM_DiagBeaconV2(LOCAL_HOST, wwpnOf(sli3Port), RM_BEACON_ON, SECONDS), RM_STATUS_ERROR_HW_NOT_SUPPORTED);

    // An SLI-4 adapter has neither a load list nor a loop map.
    RM_FLASHLOADLIST_PARAMS loadList;
    _RM_LOOPMAP map{.count = 7};
    EXPECT_EQ(RM_DiagGetLoadListParams(LOCAL_HOST, wwpnOf(sli4Port), &loadList), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_DiagGetLoopMap(LOCAL_HOST, wwpnOf(sli4Port), &map), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(map.count, 7u) << "the map must stay unchanged";
    EXPECT_EQ(handle, 0u) << "the handle must stay unchanged";
}

TEST_F(Diagnostics, InfiniteTestIgnoresNumberOfCycles)
{
    constexpr uint32_t CYCLES = 5;
    // Every 32-bit number except 0 means infinite. A library that reads only the lowest byte of this number would start
    // a finite test.
    constexpr int32_t INFINITE_WITHOUT_LOW_BYTE = 0x100;
    constexpr uint8_t FIRST_LANE = 1;  // the number of the first link of a trunk
    const HBA_NAME name = wwpnOf(sli4Port), target = getTargetWwpn(sli4Port, 0);
    RM_LOOPBACK_PARAMS params{
        .type = RM_DIAG_LB_INTERNAL, .NumCycles = CYCLES, .handle = &handle, .Infinite = INFINITE};

    // Each row starts an infinite test, but also passes a number of cycles, which must be ignored.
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
        // The loopback of one link is an exception: it is never infinite, and runs the requested cycles.
        {.function = "RM_DiagTrunkedLoopBackTest",
         .start =
             [&] {
                 return RM_DiagTrunkedLoopBackTest(LOCAL_HOST, name, RM_DIAG_LB_INTERNAL, FIRST_LANE, CYCLES,
                                                   CONTINUE_ON_ERROR, &handle, INFINITE, DEFAULT_PATTERN);
             },
         .expectedCycles = CYCLES},
    };
    const AdapterLock semaphore(sli4Port->board);  // keeps the tests waiting, so that they do not run
    for (const auto& row : rows) {
        SCOPED_TRACE(row.function);
        EXPECT_EQ(row.start(), RM_STATUS_OK);
        EXPECT_EQ(readResults(sli4Port, handle).RequestedCycles, row.expectedCycles);
    }

    // The number of cycles must be valid, although an infinite test ignores it. An ECHO test needs a destination.
    constexpr uint32_t NO_CYCLES = 0;
    constexpr HBA_NAME NO_DESTINATION{};
    EXPECT_EQ(RM_DiagLoopBackTestV2(LOCAL_HOST, name, RM_DIAG_LB_INTERNAL, NO_CYCLES, CONTINUE_ON_ERROR, &handle,
                                    INFINITE, DEFAULT_PATTERN),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_DiagEchoTest(LOCAL_HOST, name, NO_DESTINATION, CYCLES, CONTINUE_ON_ERROR, &handle),
              RM_STATUS_ERROR_INVALID_ARG);
    // Cancels the tests, which are still waiting for the semaphore.
    stopDiagnostics();
}

TEST_F(Diagnostics, BeaconIsSetAndReadBack)
{
    constexpr RM_BEACON_STATE INVALID_STATE = 0x100 | RM_BEACON_ON;  // only its lowest byte looks like a valid state
    for (const sim::Port* port : {&sli3Port, &sli4Port}) {
        SCOPED_TRACE(port == &sli3Port ? "SLI-3" : "SLI-4");

        // The beacon is off at first, and can be switched on.
        EXPECT_EQ(readBeacon(*port), RM_BEACON_OFF);
        EXPECT_EQ(RM_DiagBeacon(LOCAL_HOST, wwpnOf(*port), RM_BEACON_ON), RM_STATUS_OK);
        const int numberOfPort = port->index() + 1;  // the simulated adapter stores which port has the beacon, or 0
        EXPECT_EQ(sim::getSharedAdapterState(*port).beacon, numberOfPort);
        EXPECT_EQ(readBeacon(*port), RM_BEACON_ON);

        // An invalid state switches the beacon off.
        EXPECT_EQ(RM_DiagBeacon(LOCAL_HOST, wwpnOf(*port), INVALID_STATE), RM_STATUS_OK);
        EXPECT_EQ(sim::getSharedAdapterState(*port).beacon, 0);

        // If the state cannot be read, the function returns RM_STATUS_ERROR, and the state is RM_BEACON_UNKNOWN.
        const int readCommand = port == &sli3Port ? int(MBX_BEACON) : int(COMMON_GET_BEACON);
        sim::injectFault({.command = readCommand, .result = KDL_MAILBOX_FAILED});
        EXPECT_EQ(readBeacon(*port, RM_STATUS_ERROR), RM_BEACON_UNKNOWN);
    }

    // The beacon of one port is switched on for an hour. During this time, the second port of the adapter cannot use
    // its beacon.
    constexpr uint16_t ONE_HOUR = 3600, ONE_SECOND = 1;
    const sim::Port& otherPort = port(DIREZOV_G5, 1);
    EXPECT_EQ(RM_DiagBeaconV2(LOCAL_HOST, wwpnOf(sli4Port), RM_BEACON_ON, ONE_HOUR), RM_STATUS_OK);
    EXPECT_EQ(RM_DiagBeacon(LOCAL_HOST, wwpnOf(otherPort), RM_BEACON_ON), RM_STATUS_ERROR_BEACON_ONE_PORT);

    // A second call for the first port replaces the hour by one second. So the beacon is soon off.
    EXPECT_EQ(RM_DiagBeaconV2(LOCAL_HOST, wwpnOf(sli4Port), RM_BEACON_ON, ONE_SECOND), RM_STATUS_OK);
    EXPECT_TRUE(waitUntil([&] { return readBeacon(sli4Port) == RM_BEACON_OFF; }));
}

TEST_F(Diagnostics, PciRegistersHaveLayoutOfAdapterGeneration)
{
    // `expressKind` says which PCI Express registers the record contains. 0 means that the adapter has none. The
    // library must fill the whole record nevertheless.
    constexpr uint8_t UNWRITTEN = 0x5A;
    const struct {
        uint16_t deviceId;
        int32_t expectedKind;
    } rows[] = {
        {.deviceId = DRAXIL, .expectedKind = 0},     {.deviceId = PELLIX, .expectedKind = 5},
        {.deviceId = DIREZOV_G5, .expectedKind = 6}, {.deviceId = ZEVUDE, .expectedKind = 8},
        {.deviceId = SILVAR, .expectedKind = 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "device id 0x" << std::hex << row.deviceId);
        const sim::Port& port = this->port(row.deviceId);
        RM_PCI_REGISTERS_V2 registers;
        memset(&registers, UNWRITTEN, sizeof registers);
        ASSERT_EQ(RM_DiagReadPCIRegistersV2(LOCAL_HOST, wwpnOf(port), &registers), RM_STATUS_OK);
        EXPECT_EQ(registers.words[0], uint32_t(row.deviceId) << 16 | port->vendorId);
        EXPECT_EQ(registers.expressKind, row.expectedKind);
        constexpr uint32_t UNWRITTEN_WORD = UNWRITTEN * 0x01010101u;
        EXPECT_NE(registers.words[std::size(registers.words) - 1], UNWRITTEN_WORD)
            << "the last word must be written, too";
    }

    // The library first reads the whole configuration space, which fails. Then it reads only the conventional
    // registers, which succeeds. The record still has the newer version, which contains expressKind.
    constexpr int32_t KIND_OF_SLI4_PORT = 6;
    RM_PCI_REGISTERS_V2 registers;
    sim::injectFault({.call = "KDL_ReadPciCfg", .result = KDL_FAILED});
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(LOCAL_HOST, wwpnOf(sli4Port), &registers), RM_STATUS_OK);
    EXPECT_EQ(registers.expressKind, KIND_OF_SLI4_PORT);

    // Both reads fail. So the library reads the older version of the record (RM_PCI_REGISTERS), which does not contain
    // expressKind. Then expressKind is 0.
    sim::injectFault({.call = "KDL_ReadPciCfg", .times = 2, .result = KDL_FAILED});
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(LOCAL_HOST, wwpnOf(sli4Port), &registers), RM_STATUS_OK);
    EXPECT_EQ(registers.expressKind, 0);

    // For an SLI-4 adapter, the older function reads at most 256 bytes.
    constexpr uint32_t START = 0, WORD = 4, MAX_SIZE = 256;
    EXPECT_EQ(_IntDiagReadPCIRegisters(wwpnOf(sli4Port), START, &registers, MAX_SIZE + WORD),
              RM_STATUS_ERROR_INVALID_ARG);
    // The newer function reads at least 64 bytes.
    constexpr uint32_t MIN_SIZE = 64;
    EXPECT_EQ(_IntDiagReadPCIRegistersV2(wwpnOf(sli4Port), START, &registers, MIN_SIZE - WORD),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(_IntDiagReadPCIRegistersV2(wwpnOf(sli4Port), WORD, &registers, MIN_SIZE), RM_STATUS_ERROR_NOT_SUPPORTED)
        << "the registers can be read only from offset 0";

    // The registers of an overheated adapter cannot be read.
    sim::setTemperature(sli4Port, CRITICAL_TEMPERATURE, true);
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(LOCAL_HOST, wwpnOf(sli4Port), &registers), RM_STATUS_ERROR_HBA_OVERHEAT);
}

TEST_F(Diagnostics, LoadListMarksProgramsThatAdapterStarts)
{
    // The load list contains all programs in flash. The wake-up record contains the ids of the programs that the
    // adapter starts.
    RM_FLASHLOADLIST_PARAMS list{};
    RM_WAKEUP_PARAMS wakeup{};
    ASSERT_EQ(RM_DiagGetLoadListParams(LOCAL_HOST, wwpnOf(sli3Port), &list), RM_STATUS_OK);
    ASSERT_EQ(RM_DiagGetWakeupParams(LOCAL_HOST, wwpnOf(sli3Port), &wakeup), RM_STATUS_OK);
    EXPECT_EQ(wakeup.hasExpansionRom, 1u);

    // Some programs in the list are marked, but not all. The wake-up record must contain the id of each marked program.
    int markedPrograms = 0;
    for (const RM_FLASHLOADLIST_ENTRY& program : std::span(list.entries, list.count)) {
        EXPECT_STRNE(program.type, "");
        if (program.isWakeupImage) {
            ++markedPrograms;
            EXPECT_THAT(wakeup.words, testing::Contains(program.programId[0])) << program.type;
        }
    }
    EXPECT_GT(markedPrograms, 0);
    EXPECT_LT(markedPrograms, int(list.count));

    // Whichever driver call fails, the function either fails or returns the whole list.
    RM_FLASHLOADLIST_PARAMS listAfterFailure{};
    sim::testWithEachCallFailing({
        .prepare = [] {},
        .operation = [&] { return RM_DiagGetLoadListParams(LOCAL_HOST, wwpnOf(sli3Port), &listAfterFailure); },
        .check =
            [&](const sim::Outcome& outcome) {
                EXPECT_TRUE(outcome.status != RM_STATUS_OK || memcmp(&listAfterFailure, &list, sizeof list) == 0)
                    << "the function has returned another list";
            },
    });
}

TEST_F(Diagnostics, LoopMapDistinguishesThisPortFromOthers)
{
    // The driver lists the addresses of all ports in the loop. The address of this port is E8. FF means that there is
    // no port.
    sli3Port->fcId = 0xE8;
    sli3Port.changeSetting("loop-map", "EF FF E8 01");

    const RM_LOOPMAP_ENTRY expected[] = {
        {.kind = RM_LOOPMAP_OTHER_PORT, .alpa = 0xEF, .reserved = 0},
        {.kind = RM_LOOPMAP_THIS_PORT, .alpa = 0xE8, .reserved = 0},
        {.kind = RM_LOOPMAP_OTHER_PORT, .alpa = 0x01, .reserved = 0},
    };
    _RM_LOOPMAP map;
    ASSERT_EQ(RM_DiagGetLoopMap(LOCAL_HOST, wwpnOf(sli3Port), &map), RM_STATUS_OK);
    ASSERT_EQ(map.count, std::size(expected));
    for (size_t i = 0; i < std::size(expected); ++i)
        EXPECT_EQ(memcmp(&map.entries[i], &expected[i], sizeof expected[i]), 0)
            << "entry " << i << " has the kind " << int(map.entries[i].kind) << " and the address "
            << int(map.entries[i].alpa);
}

TEST_F(Diagnostics, FindsNoEnclosure)
{
    // RM_GetAdapterFiSpySwitch() searches for the enclosure of an adapter. A port in a fabric has no enclosure, so the
    // function does not even read the first remote port.
    HBA_NAME enclosure{};
    EXPECT_EQ(RM_GetAdapterFiSpySwitch(wwpnOf(sli4Port), &enclosure), RM_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(sli4Port->board, "HBA_GetDiscoveredPortAttributes"), 0u);

    // Without a fabric, the function reads the first remote port. But it always fails, because this library does not
    // recognise enclosures.
    sli4Port.changeSetting("fabric", "none");
    EXPECT_EQ(RM_GetAdapterFiSpySwitch(wwpnOf(sli4Port), &enclosure), RM_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(sli4Port->board, "HBA_GetDiscoveredPortAttributes"), 1u);
}

TEST_F(Diagnostics, RefusePortInTargetMode)
{
    sli3Port.changeSetting("driver-type", "22");  // a driver for target mode
    initializeLocalAdapters();                    // reads the type of the driver again

    RM_PCI_REGISTERS_V2 registers;
    EXPECT_EQ(RM_DiagRunPOST(LOCAL_HOST, wwpnOf(sli3Port), &handle), RM_STATUS_ERROR_TARGET_MODE);
    EXPECT_EQ(
        RM_DiagLoopBackTest(LOCAL_HOST, wwpnOf(sli3Port), RM_DIAG_LB_INTERNAL, ONE_CYCLE, CONTINUE_ON_ERROR, &handle),
        RM_STATUS_ERROR_TARGET_MODE);
    EXPECT_EQ(RM_DiagBeacon(LOCAL_HOST, wwpnOf(sli3Port), RM_BEACON_ON), RM_STATUS_ERROR_TARGET_MODE);
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(LOCAL_HOST, wwpnOf(sli3Port), &registers), RM_STATUS_ERROR_TARGET_MODE);
}

TEST_F(Diagnostics, BladesCannotRunDPortTestAndSomeHaveNoBeacon)
{
    // The subsystem id shows whether an adapter is a blade adapter or a plug-in card.
    constexpr uint16_t BLADE_WITHOUT_BEACON = 0xF124, BLADE_WITH_BEACON = 0xE21C, G6_BLADE = 0xE374;
    sim::Port& g6Port = port(DIREZOV_G6);
    g6Port->subsystemId = G6_BLADE;
    sli3Port->subsystemId = BLADE_WITHOUT_BEACON;
    sli4Port->subsystemId = BLADE_WITH_BEACON;
    initializeLocalAdapters();  // reads the subsystem ids again

    EXPECT_EQ(readBeacon(sli3Port), RM_BEACON_UNKNOWN);
    EXPECT_EQ(readBeacon(sli4Port), RM_BEACON_OFF);

    // A D_Port test of a blade adapter can be started. But its results say that the adapter does not support the test.
    _RM_DIAG_RESULTS_DPORT results{};
    ASSERT_EQ(RM_DiagDPortTest(LOCAL_HOST, wwpnOf(g6Port), UNUSED, &handle), RM_STATUS_OK);
    waitForResults(g6Port, handle);
    EXPECT_EQ(RM_DiagGetResultsDPort(LOCAL_HOST, wwpnOf(g6Port), handle, &results), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_TRUE(isInService(g6Port));
}

TEST_F(Diagnostics, CopperCableTestsFailOnFibreChannelPort)
{
    // Only converged adapters support these tests. On a Fibre Channel port, the tests start, but then fail.
    const struct {
        const char* name;
        RM_STATUS (CRizDiagnostics::*start)(HBA_NAME port, uint32_t* handle);
    } tests[] = {
        {.name = "self test of the PHY", .start = &CRizDiagnostics::DiagRunMDIOSelfTest},
        {.name = "test of the cable", .start = &CRizDiagnostics::DiagRunTDRTest},
    };
    for (const auto& test : tests) {
        SCOPED_TRACE(test.name);
        ASSERT_EQ((gMainDiagnostic().*test.start)(wwpnOf(sli4Port), &handle), RM_STATUS_OK);
        EXPECT_EQ(waitForResults(sli4Port, handle).DiagStatus, RM_DIAG_STATUS_ERROR);
    }
}
