// run: simhost --net rm-diag=10.73.0.1
#include "rmapi/diag/Diagnostics.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/TestAgent.h"

namespace {

// Both hosts have the same adapters, under names of their own.
class RemoteDiagnostics : public DiagTest {
protected:
    RemoteDiagnostics() { OOB_RizOBTcpSockInit(); }
    ~RemoteDiagnostics() override { OOB_RizOBTcpSockUninit(); }

    static HBA_NAME there(uint16_t kind)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(port(kind));
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }

    template <typename Record>
    void expectSameThere(RM_STATUS (*read)(HBA_NAME, HBA_NAME, Record*), uint16_t kind, RM_STATUS status = 0)
    {
        Record local{}, remote{};
        EXPECT_EQ(read(LOCAL_HOST, wwpnOf(port(kind)), &local), status);
        EXPECT_EQ(read(host, there(kind), &remote), status);
        EXPECT_EQ(memcmp(&local, &remote, sizeof local), 0) << typeid(Record).name() << " of " << std::hex << kind;
    }

    sim::TestAgent agent{"rm-diag=10.73.0.2",
                         "adapterctl set " + std::to_string(port(0xF100)->board) + " loop-map 'EF E8 01'"};
    const HBA_NAME host = agent.host();
    uint32_t handle = 0;
    rm_diag_results results{};
};

}  // namespace

TEST_F(RemoteDiagnostics, ALoopbackIsStartedWatchedAndCancelled)
{
    const HBA_NAME name = there(0xE300);
    ASSERT_EQ(RM_DiagLoopBackTestV3(host, name, RM_DIAG_LB_INTERNAL, 5, 1, &handle, 1, "abc"), 0u);
    ASSERT_TRUE(
        waitUntil([&] { return RM_DiagGetResults(host, name, handle, &results) != 60 || results.ComplCycles > 5; }));
    EXPECT_EQ(results.DiagState, 2u);
    EXPECT_EQ(results.RequestedCycles, RM_DIAG_UNTIL_CANCELED);
    EXPECT_EQ(RM_DiagBeacon(host, name, RM_BEACON_ON), 60u);
    EXPECT_EQ(RM_DiagCancelDiagnostic(host, name, handle), 0u);
    ASSERT_TRUE(
        waitUntil([&] { return RM_DiagGetResults(host, name, handle, &results) != 0 || results.DiagState != 4; }));
    EXPECT_EQ(results.DiagState, 5u);
    EXPECT_EQ(results.DiagStatus, 0u);

    // Its targets are back.
    _RM_DiagResultsFTR route{};
    HBA_NAME target = getTargetWwpn(port(0xE300), 0);
    ASSERT_EQ(RM_DiagRunFTR(host, name, target, &handle), 0u);
    ASSERT_TRUE(waitUntil([&] { return RM_DiagGetResultsFTR(host, name, handle, &results, &route) != 60; }));
    EXPECT_EQ(results.DiagStatus, 0u);
    EXPECT_EQ(route.HopCount, 1u);
}

TEST_F(RemoteDiagnostics, EachReadEqualsTheLocalOne)
{
    port(0xF100).changeSetting("loop-map", "EF E8 01");
    for (const uint16_t kind : {0xF900, 0xF100, 0xE100, 0xE200, 0xF400}) {
        expectSameThere(RM_DiagReadPCIRegisters, kind);
        expectSameThere(RM_DiagReadPCIRegistersV2, kind);
    }
    expectSameThere(RM_DiagGetLoadListParams, 0xF100);
    expectSameThere(RM_DiagGetLoadListParams, 0xE200, 251);
    expectSameThere(RM_DiagGetWakeupParams, 0xF100);
    expectSameThere(RM_DiagGetLoopMap, 0xF100);
    EXPECT_EQ(RM_DiagBeaconV2(LOCAL_HOST, wwpnOf(port(0xE200)), RM_BEACON_ON, 600), 0u);
    EXPECT_EQ(RM_DiagBeaconV2(host, there(0xE200), RM_BEACON_ON, 600), 0u);
    expectSameThere(RM_DiagBeaconState, 0xE200);
}

TEST_F(RemoteDiagnostics, ALoopbackOnALaneTellsItsLink)
{
    const HBA_NAME name = there(0xF400);
    ASSERT_EQ(RM_DiagTrunkedLoopBackTest(host, name, RM_DIAG_LB_INTERNAL, 2, 7, 1, &handle, 0, "abc"), 0u);
    ASSERT_TRUE(waitUntil([&] { return RM_DiagGetResults(host, name, handle, &results) != 60; }));
    EXPECT_EQ(results.RequestedCycles, 7u);
    EXPECT_EQ(results.TrunkLink, 1u);
    EXPECT_EQ(results.DiagStatus, 4u) << "the port has no trunk";
}

TEST_F(RemoteDiagnostics, ADPortTestRunsToItsRecordAndGivesTheLinkBack)
{
    const HBA_NAME name = there(0xE300);
    _RM_DIAG_RESULTS_DPORT record{};
    ASSERT_EQ(RM_DiagDPortTest(host, name, 0, &handle), 0u);
    ASSERT_TRUE(waitUntil([&] { return RM_DiagGetResultsDPort(host, name, handle, &record) != 60; }));
    EXPECT_EQ(RM_DiagGetResultsDPort(host, name, handle, &record), 0u);
    EXPECT_EQ(record.NumPhases, 4);
    EXPECT_EQ(record.LinkDistance, 20u);
    EXPECT_EQ(record.phases[3].RemDetErrs, 3u);

    ASSERT_EQ(RM_DiagRunFTR(host, name, getTargetWwpn(port(0xE300), 0), &handle), 0u);
    ASSERT_TRUE(waitUntil([&] { return RM_DiagGetResults(host, name, handle, &results) != 60; }));
    EXPECT_EQ(results.DiagStatus, 0u);
}
