// run: simhost --net rm-diag=10.73.0.1
#include "rmapi/diag/Diagnostics.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/TestAgent.h"

namespace {

// The remote host has the same adapters as this host, with other port names.
class RemoteDiagnostics : public DiagTest {
protected:
    RemoteDiagnostics() { OOB_RizOBTcpSockInit(); }
    ~RemoteDiagnostics() override { OOB_RizOBTcpSockUninit(); }

    static HBA_NAME remoteWwpnOf(uint16_t deviceId)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(port(deviceId));
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }

    template <typename Record>
    void expectSameRecordForBothHosts(RM_STATUS (*read)(HBA_NAME, HBA_NAME, Record*), uint16_t deviceId,
                                      RM_STATUS status = RM_STATUS_OK)
    {
        Record local{}, remote{};
        EXPECT_EQ(read(LOCAL_HOST, wwpnOf(port(deviceId)), &local), status);
        EXPECT_EQ(read(host, remoteWwpnOf(deviceId), &remote), status);
        EXPECT_EQ(memcmp(&local, &remote, sizeof local), 0) << typeid(Record).name() << " of " << std::hex << deviceId;
    }

    sim::TestAgent agent{"rm-diag=10.73.0.2",
                         "adapterctl set " + std::to_string(port(0xF100)->board) + " loop-map 'EF E8 01'"};
    const HBA_NAME host = agent.host();
    uint32_t handle = 0;
    rm_diag_results results{};
};

}  // namespace

TEST_F(RemoteDiagnostics, RunLoopbackUntilItIsCanceled)
{
    constexpr uint32_t CYCLES = 5;  // has no effect, because the test is infinite
    constexpr uint8_t STOP_ON_ERROR = 1;
    constexpr int32_t INFINITE = 1;
    const HBA_NAME name = remoteWwpnOf(0xE300);
    ASSERT_EQ(RM_DiagLoopBackTestV3(host, name, RM_DIAG_LB_INTERNAL, CYCLES, STOP_ON_ERROR, &handle, INFINITE, "abc"),
              RM_STATUS_OK);
    ASSERT_TRUE(waitUntil([&] {
        const bool isRunning = RM_DiagGetResults(host, name, handle, &results) == RM_STATUS_ERROR_TEST_RUNNING;
        return !isRunning || results.ComplCycles > CYCLES;
    }));
    EXPECT_EQ(results.DiagState, RM_DIAG_STATE_RUNNING);
    EXPECT_EQ(results.RequestedCycles, RM_DIAG_UNTIL_CANCELED);
    EXPECT_EQ(RM_DiagBeacon(host, name, RM_BEACON_ON), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_EQ(RM_DiagCancelDiagnostic(host, name, handle), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil([&] {
        const RM_STATUS status = RM_DiagGetResults(host, name, handle, &results);
        return status != RM_STATUS_OK || results.DiagState != RM_DIAG_STATE_CANCELING;
    }));
    EXPECT_EQ(results.DiagState, RM_DIAG_STATE_CANCELED);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK);

    // After the loopback, the port reaches its targets again.
    _RM_DiagResultsFTR route{};
    HBA_NAME target = getTargetWwpn(port(0xE300), 0);
    ASSERT_EQ(RM_DiagRunFTR(host, name, target, &handle), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil(
        [&] { return RM_DiagGetResultsFTR(host, name, handle, &results, &route) != RM_STATUS_ERROR_TEST_RUNNING; }));
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK);
    EXPECT_EQ(route.HopCount, 1u);
}

TEST_F(RemoteDiagnostics, ReadSameRecordsAsLocalHost)
{
    port(0xF100).changeSetting("loop-map", "EF E8 01");
    for (const uint16_t deviceId : {0xF900, 0xF100, 0xE100, 0xE200, 0xF400}) {
        expectSameRecordForBothHosts(RM_DiagReadPCIRegisters, deviceId);
        expectSameRecordForBothHosts(RM_DiagReadPCIRegistersV2, deviceId);
    }
    expectSameRecordForBothHosts(RM_DiagGetLoadListParams, 0xF100);
    expectSameRecordForBothHosts(RM_DiagGetLoadListParams, 0xE200, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    expectSameRecordForBothHosts(RM_DiagGetWakeupParams, 0xF100);
    expectSameRecordForBothHosts(RM_DiagGetLoopMap, 0xF100);

    // The beacons of both ports are on.
    constexpr uint16_t SECONDS = 600;
    EXPECT_EQ(RM_DiagBeaconV2(LOCAL_HOST, wwpnOf(port(0xE200)), RM_BEACON_ON, SECONDS), RM_STATUS_OK);
    EXPECT_EQ(RM_DiagBeaconV2(host, remoteWwpnOf(0xE200), RM_BEACON_ON, SECONDS), RM_STATUS_OK);
    expectSameRecordForBothHosts(RM_DiagBeaconState, 0xE200);
}

TEST_F(RemoteDiagnostics, ReportTrunkLinkOfLoopback)
{
    const HBA_NAME name = remoteWwpnOf(0xF400);
    constexpr uint8_t LANE = 2, STOP_ON_ERROR = 1;
    constexpr uint32_t CYCLES = 7;
    constexpr int32_t FINITE = 0;
    ASSERT_EQ(RM_DiagTrunkedLoopBackTest(host, name, RM_DIAG_LB_INTERNAL, LANE, CYCLES, STOP_ON_ERROR, &handle, FINITE,
                                         "abc"),
              RM_STATUS_OK);
    ASSERT_TRUE(
        waitUntil([&] { return RM_DiagGetResults(host, name, handle, &results) != RM_STATUS_ERROR_TEST_RUNNING; }));
    EXPECT_EQ(results.RequestedCycles, CYCLES);
    EXPECT_EQ(results.TrunkLink, 1u);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR_TIMEOUT) << "the port has no trunk";
}

TEST_F(RemoteDiagnostics, RestoreLinkAfterDPortTest)
{
    const HBA_NAME name = remoteWwpnOf(0xE300);
    _RM_DIAG_RESULTS_DPORT record{};
    ASSERT_EQ(RM_DiagDPortTest(host, name, 0, &handle), RM_STATUS_OK);
    ASSERT_TRUE(
        waitUntil([&] { return RM_DiagGetResultsDPort(host, name, handle, &record) != RM_STATUS_ERROR_TEST_RUNNING; }));
    EXPECT_EQ(RM_DiagGetResultsDPort(host, name, handle, &record), RM_STATUS_OK);
    EXPECT_EQ(record.NumPhases, 4);
    EXPECT_EQ(record.LinkDistance, 20u);
    EXPECT_EQ(record.phases[3].RemDetErrs, 3u);

    // The port reaches its targets again.
    ASSERT_EQ(RM_DiagRunFTR(host, name, getTargetWwpn(port(0xE300), 0), &handle), RM_STATUS_OK);
    ASSERT_TRUE(
        waitUntil([&] { return RM_DiagGetResults(host, name, handle, &results) != RM_STATUS_ERROR_TEST_RUNNING; }));
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK);
}
