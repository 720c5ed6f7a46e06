// run: simhost --speed 20
// run: threads
#include <gmock/gmock.h>

#include "platform/adapters/Adapter.h"
#include "platform/testing/Sweep.h"
#include "rmapi/diag/DiagService.h"
#include "rmapi/diag/tests/DiagTest.h"

namespace {

class Diagnostics : public DiagTest {
protected:
    static RM_BEACON_STATE beaconOf(const sim::Port& port, RM_STATUS expected = 0)
    {
        RM_BEACON_STATE state = 0;
        EXPECT_EQ(RM_DiagBeaconState(HERE, nameOf(port), &state), expected);
        return state;
    }

    sim::Port& older = port(0xF100);
    sim::Port& newer = port(0xE200);
    uint32_t handle = 0, version = 0;
};

}  // namespace

TEST_F(Diagnostics, AreThereWhenTheDriverHasThem)
{
    RM_WAKEUP_PARAMS wakeup;
    older->features &= ~KDL_FEATURE_DIAGNOSTICS;
    const int fault = sim::inject({.board = newer->board, .call = "KDL_GetDrvInfo", .times = 0, .result = 1});
    EXPECT_EQ(_IntDiagAvailable(nameOf(newer), &version), 148u);
    EXPECT_EQ(RM_DiagRunPOST(HERE, nameOf(newer), &handle), 251u);
    EXPECT_EQ(_IntDiagAvailable(nameOf(port(0xE300)), &version), 0u) << "one silent driver is nothing to the others";
    sim::withdraw(fault);
    EXPECT_EQ(_IntDiagAvailable(nameOf(newer), &version), 0u);
    EXPECT_EQ(version, 4u);
    EXPECT_EQ(_IntDiagAvailable(nameOf(older), &version), 63u);
    EXPECT_EQ(RM_DiagRunPOST(HERE, nameOf(older), &handle), 63u);
    EXPECT_EQ(RM_DiagBeacon(HERE, nameOf(older), RM_BEACON_ON), 63u);
    EXPECT_EQ(RM_DiagGetWakeupParams(HERE, nameOf(older), &wakeup), 251u);
}

TEST_F(Diagnostics, APortTakesOnlyWhatItIsCapableOf)
{
    const HBA_NAME silvar = nameOf(port(0xE100));
    RM_FLASHLOADLIST_PARAMS list;
    _RM_LOOPMAP map{.count = 7};
    EXPECT_EQ(RM_DiagRunPOST(HERE, nameOf(newer), &handle), 251u);
    EXPECT_EQ(RM_DiagLoopBackTest(HERE, silvar, 1, 1, 0, &handle), 251u);
    EXPECT_EQ(RM_DiagEchoTest(HERE, silvar, nameOf(newer), 1, 0, &handle), 251u);
    EXPECT_EQ(RM_DiagRunFTR(HERE, nameOf(older), nameOf(newer), &handle), 251u);
    EXPECT_EQ(RM_DiagBeaconV2(HERE, nameOf(older), RM_BEACON_ON, 5), 248u);
    EXPECT_EQ(RM_DiagGetLoadListParams(HERE, nameOf(newer), &list), 251u);
    EXPECT_EQ(RM_DiagGetLoopMap(HERE, nameOf(newer), &map), 251u);
    EXPECT_EQ(map.count, 7u);
    EXPECT_EQ(handle, 0u);
}

TEST_F(Diagnostics, AnInfiniteTestForgetsItsCycles)
{
    const HBA_NAME name = nameOf(newer), target = targetOf(newer, 0);
    RM_LOOPBACK_PARAMS params{.type = RM_DIAG_LB_INTERNAL, .NumCycles = 5, .handle = &handle, .Infinite = 1};
    const AdapterLock nothingRuns(newer->board);
    const auto cyclesAfter = [&](RM_STATUS status) { return status ? 0 : resultsOf(newer, handle).RequestedCycles; };
    EXPECT_EQ(cyclesAfter(RM_DiagLoopBackTestV2(HERE, name, 1, 5, 0, &handle, 0x100, nullptr)), ~0u);
    EXPECT_EQ(cyclesAfter(RM_DiagLoopBackTestV3(HERE, name, 1, 5, 0, &handle, 1, nullptr)), ~0u);
    EXPECT_EQ(cyclesAfter(RM_DiagLoopBackTestV4(HERE, name, &params)), ~0u);
    EXPECT_EQ(cyclesAfter(RM_DiagPciLoopBackTestV2(HERE, name, 5, 0, &handle, 1, nullptr)), ~0u);
    EXPECT_EQ(cyclesAfter(RM_DiagEchoTestV2(HERE, name, target, 5, 0, &handle, 1, nullptr)), ~0u);
    EXPECT_EQ(cyclesAfter(RM_DiagTrunkedLoopBackTest(HERE, name, 1, 1, 5, 0, &handle, 1, nullptr)), 5u);
    EXPECT_EQ(RM_DiagLoopBackTestV2(HERE, name, 1, 0, 0, &handle, 1, nullptr), 4u);
    EXPECT_EQ(RM_DiagEchoTest(HERE, name, {}, 5, 0, &handle), 4u);
    stopDiagnostics();
}

TEST_F(Diagnostics, TheBeaconIsSetAndReadBack)
{
    for (const sim::Port* port : {&older, &newer}) {
        EXPECT_EQ(beaconOf(*port), RM_BEACON_OFF);
        EXPECT_EQ(RM_DiagBeacon(HERE, nameOf(*port), RM_BEACON_ON), 0u);
        EXPECT_EQ(sim::sharedStateOf(*port).beacon, port->index() + 1);
        EXPECT_EQ(beaconOf(*port), RM_BEACON_ON);
        EXPECT_EQ(RM_DiagBeacon(HERE, nameOf(*port), 0x103), 0u);
        EXPECT_EQ(sim::sharedStateOf(*port).beacon, 0);

        sim::inject({.command = port == &older ? 0x2A : 1 << 8 | 0x46, .result = 2});
        EXPECT_EQ(beaconOf(*port, 1), RM_BEACON_UNKNOWN);
    }
    EXPECT_EQ(RM_DiagBeaconV2(HERE, nameOf(newer), RM_BEACON_ON, 3600), 0u);
    EXPECT_EQ(RM_DiagBeacon(HERE, nameOf(port(0xE200, 1)), RM_BEACON_ON), 147u);
    EXPECT_EQ(RM_DiagBeaconV2(HERE, nameOf(newer), RM_BEACON_ON, 1), 0u);
    EXPECT_TRUE(eventually([&] { return beaconOf(newer) == RM_BEACON_OFF; }));
}

TEST_F(Diagnostics, RegistersComeInTheFormOfTheirAdapter)
{
    const struct {
        uint16_t device;
        int32_t kind;
    } rows[] = {{0xF900, 0}, {0xF100, 5}, {0xE200, 6}, {0xF400, 8}, {0xE100, 0}};
    for (const auto& row : rows) {
        const sim::Port& port = this->port(row.device);
        RM_PCI_REGISTERS_V2 registers;
        memset(&registers, 0x5A, sizeof registers);
        ASSERT_EQ(RM_DiagReadPCIRegistersV2(HERE, nameOf(port), &registers), 0u);
        EXPECT_EQ(registers.words[0], uint32_t(row.device) << 16 | port->vendorId);
        EXPECT_EQ(registers.expressKind, row.kind) << std::hex << row.device;
        EXPECT_NE(registers.words[78], 0x5A5A5A5Au);
    }

    RM_PCI_REGISTERS_V2 registers;
    sim::inject({.call = "KDL_ReadPciCfg", .result = 1});
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(HERE, nameOf(newer), &registers), 0u);
    EXPECT_EQ(registers.expressKind, 6) << "the conventional part was read";
    sim::inject({.call = "KDL_ReadPciCfg", .times = 2, .result = 1});
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(HERE, nameOf(newer), &registers), 0u);
    EXPECT_EQ(registers.expressKind, 0) << "as in the first generation";
    EXPECT_EQ(_IntDiagReadPCIRegisters(nameOf(newer), 0, &registers, 260), 4u);
    EXPECT_EQ(_IntDiagReadPCIRegistersV2(nameOf(newer), 0, &registers, 60), 4u);
    EXPECT_EQ(_IntDiagReadPCIRegistersV2(nameOf(newer), 4, &registers, 64), 2u);
    sim::setTemperature(newer, 110, true);
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(HERE, nameOf(newer), &registers), 231u);
}

TEST_F(Diagnostics, TheLoadListMarksWhatTheAdapterStartsWith)
{
    RM_FLASHLOADLIST_PARAMS list{};
    RM_WAKEUP_PARAMS wakeup{};
    ASSERT_EQ(RM_DiagGetLoadListParams(HERE, nameOf(older), &list), 0u);
    ASSERT_EQ(RM_DiagGetWakeupParams(HERE, nameOf(older), &wakeup), 0u);
    EXPECT_EQ(wakeup.hasExpansionRom, 1u);
    int marked = 0;
    for (const RM_FLASHLOADLIST_ENTRY& entry : std::span(list.entries, list.count)) {
        EXPECT_STRNE(entry.type, "");
        if (entry.isWakeupImage) {
            ++marked;
            EXPECT_THAT(wakeup.words, testing::Contains(entry.programId[0])) << entry.type;
        }
    }
    EXPECT_GT(marked, 0);
    EXPECT_LT(marked, int(list.count));

    RM_FLASHLOADLIST_PARAMS again{};
    sim::sweep({.prepare = [] {},
                .operation = [&] { return RM_DiagGetLoadListParams(HERE, nameOf(older), &again); },
                .check =
                    [&](const sim::Outcome& outcome) {
                        EXPECT_TRUE(outcome.status || memcmp(&again, &list, sizeof list) == 0);
                    }});
}

TEST_F(Diagnostics, TheLoopMapTellsThisPortFromTheOthers)
{
    older->fcId = 0xE8;
    older.changeSetting("loop-map", "EF FF E8 01");
    _RM_LOOPMAP map;
    ASSERT_EQ(RM_DiagGetLoopMap(HERE, nameOf(older), &map), 0u);
    ASSERT_EQ(map.count, 3u);
    const RM_LOOPMAP_ENTRY expected[] = {{1, 0xEF}, {2, 0xE8}, {1, 0x01}};
    EXPECT_EQ(memcmp(map.entries, expected, sizeof expected), 0);
}

TEST_F(Diagnostics, NoEnclosureIsFound)
{
    HBA_NAME found{};
    EXPECT_EQ(RM_GetAdapterFiSpySwitch(nameOf(newer), &found), 1u);
    EXPECT_EQ(sim::callCount(newer->board, "HBA_GetDiscoveredPortAttributes"), 0u) << "it is in a fabric";
    newer.changeSetting("fabric", "none");
    EXPECT_EQ(RM_GetAdapterFiSpySwitch(nameOf(newer), &found), 1u);
    EXPECT_EQ(sim::callCount(newer->board, "HBA_GetDiscoveredPortAttributes"), 1u);
}

TEST_F(Diagnostics, ATargetPortIsLeftAlone)
{
    older.changeSetting("driver-type", "22");
    startLocalAdapters();
    RM_PCI_REGISTERS_V2 registers;
    EXPECT_EQ(RM_DiagRunPOST(HERE, nameOf(older), &handle), 9u);
    EXPECT_EQ(RM_DiagLoopBackTest(HERE, nameOf(older), 1, 1, 0, &handle), 9u);
    EXPECT_EQ(RM_DiagBeacon(HERE, nameOf(older), RM_BEACON_ON), 9u);
    EXPECT_EQ(RM_DiagReadPCIRegistersV2(HERE, nameOf(older), &registers), 9u);
}

TEST_F(Diagnostics, MostBladesHaveNoLightAndNoneTakesADPortTest)
{
    sim::Port& blade = port(0xE300);
    blade->subsystemId = 0xE374;
    older->subsystemId = 0xF124;
    newer->subsystemId = 0xE21C;
    startLocalAdapters();
    EXPECT_EQ(beaconOf(older), RM_BEACON_UNKNOWN);
    EXPECT_EQ(beaconOf(newer), RM_BEACON_OFF);

    _RM_DIAG_RESULTS_DPORT record{};
    ASSERT_EQ(RM_DiagDPortTest(HERE, nameOf(blade), 0, &handle), 0u);
    waitFor(blade, handle);
    EXPECT_EQ(RM_DiagGetResultsDPort(HERE, nameOf(blade), handle, &record), 248u);
    EXPECT_TRUE(isInService(blade));
}

TEST_F(Diagnostics, AFibreChannelPortPassesNoTestOfACopperCable)
{
    for (const auto start : {&CRizDiagnostics::DiagRunMDIOSelfTest, &CRizDiagnostics::DiagRunTDRTest}) {
        ASSERT_EQ((gMainDiagnostic().*start)(nameOf(newer), &handle), 0u);
        EXPECT_EQ(waitFor(newer, handle).DiagStatus, 1u);
    }
}
