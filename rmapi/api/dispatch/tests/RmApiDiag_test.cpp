// CTest runs this file on a simulated host: --net rm-diag=10.73.0.1
#include "rmapi/diag/Diagnostics.h"

#include "common/HexText.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/ConvergedNames.h"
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

    // Reads a record from a port of this host, and from the same port of the remote host. Both calls must return
    // `status`, and both records must be equal.
    template <typename Record>
    void expectSameRecordForBothHosts(RM_STATUS (*read)(HBA_NAME, HBA_NAME, Record*), uint16_t deviceId,
                                      RM_STATUS status = RM_STATUS_OK)
    {
        SCOPED_TRACE(testing::Message() << typeid(Record).name() << ", PCI device id 0x" << std::hex << deviceId);
        Record local{}, remote{};
        EXPECT_EQ(read(LOCAL_HOST, wwpnOf(port(deviceId)), &local), status);
        EXPECT_EQ(read(host, remoteWwpnOf(deviceId), &remote), status);
        EXPECT_EQ(hexText(&local, sizeof local), hexText(&remote, sizeof remote));
    }

    // Waits until the test with `handle` has finished, and returns its results.
    rm_diag_results waitForRemoteResults(HBA_NAME port)
    {
        rm_diag_results results{};
        EXPECT_TRUE(
            waitUntil([&] { return RM_DiagGetResults(host, port, handle, &results) != RM_STATUS_ERROR_TEST_RUNNING; }));
        return results;
    }

    // Returns the command that changes a setting of a port on the remote host.
    static std::string formatSetCommand(uint16_t deviceId, const std::string& setting)
    {
        return "adapterctl set " + std::to_string(port(deviceId)->board) + " " + setting;
    }

    sim::TestAgent agent{"rm-diag=10.73.0.2", formatSetCommand(PELLIX, "loop-map 'EF E8 01'") + " && " +
                                                  formatSetCommand(DIREZOV_G6, "dport-errors 3")};
    const HBA_NAME host = agent.host();
    uint32_t handle = 0;  // identifies the test that was started last
};

}  // namespace

TEST_F(RemoteDiagnostics, RunLoopbackUntilItIsCanceled)
{
    const HBA_NAME port = remoteWwpnOf(DIREZOV_G6);
    constexpr uint32_t CYCLES = 5;  // has no effect, because the test is infinite
    constexpr char PATTERN[] = "abc";
    ASSERT_EQ(RM_DiagLoopBackTestV3(host, port, RM_DIAG_LB_INTERNAL, CYCLES, STOP_ON_ERROR, &handle, INFINITE, PATTERN),
              RM_STATUS_OK);

    // The test is still running after more cycles than the caller has requested.
    rm_diag_results results{};
    ASSERT_TRUE(waitUntil([&] {
        const bool isRunning = RM_DiagGetResults(host, port, handle, &results) == RM_STATUS_ERROR_TEST_RUNNING;
        return !isRunning || results.ComplCycles > CYCLES;
    }));
    EXPECT_EQ(results.DiagState, RM_DIAG_STATE_RUNNING);
    EXPECT_EQ(results.RequestedCycles, RM_DIAG_UNTIL_CANCELED);
    EXPECT_EQ(RM_DiagBeacon(host, port, RM_BEACON_ON), RM_STATUS_ERROR_TEST_RUNNING) << "the test uses the port";

    EXPECT_EQ(RM_DiagCancelDiagnostic(host, port, handle), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil([&] {
        const RM_STATUS status = RM_DiagGetResults(host, port, handle, &results);
        return status != RM_STATUS_OK || results.DiagState != RM_DIAG_STATE_CANCELING;
    }));
    EXPECT_EQ(results.DiagState, RM_DIAG_STATE_CANCELED);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK);

    // After the loopback test, the port reaches its targets again.
    _RM_DiagResultsFTR route{};
    const HBA_NAME target = getTargetWwpn(this->port(DIREZOV_G6), 0);
    ASSERT_EQ(RM_DiagRunFTR(host, port, target, &handle), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil(
        [&] { return RM_DiagGetResultsFTR(host, port, handle, &results, &route) != RM_STATUS_ERROR_TEST_RUNNING; }));
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK);
    EXPECT_EQ(route.HopCount, 1u);
}

TEST_F(RemoteDiagnostics, ReadSameRecordsAsLocalHost)
{
    // This port is in an arbitrated loop with three addresses. The remote host has the same setting.
    port(PELLIX).changeSetting("loop-map", "EF E8 01");
    for (const uint16_t kind : {DRAXIL, PELLIX, SILVAR, DIREZOV_G5, ZEVUDE}) {
        expectSameRecordForBothHosts(RM_DiagReadPCIRegisters, kind);
        expectSameRecordForBothHosts(RM_DiagReadPCIRegistersV2, kind);
    }

    // Only SLI-3 adapters have these records.
    expectSameRecordForBothHosts(RM_DiagGetLoadListParams, PELLIX);
    expectSameRecordForBothHosts(RM_DiagGetLoadListParams, DIREZOV_G5, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    expectSameRecordForBothHosts(RM_DiagGetWakeupParams, PELLIX);
    expectSameRecordForBothHosts(RM_DiagGetLoopMap, PELLIX);

    constexpr uint16_t SECONDS = 600;
    EXPECT_EQ(RM_DiagBeaconV2(LOCAL_HOST, wwpnOf(port(DIREZOV_G5)), RM_BEACON_ON, SECONDS), RM_STATUS_OK);
    EXPECT_EQ(RM_DiagBeaconV2(host, remoteWwpnOf(DIREZOV_G5), RM_BEACON_ON, SECONDS), RM_STATUS_OK);
    expectSameRecordForBothHosts(RM_DiagBeaconState, DIREZOV_G5);
}

TEST_F(RemoteDiagnostics, ReportTrunkLinkOfLoopback)
{
    // This test only checks that the results contain the number of the tested link. The loopback itself fails with the
    // code of a timeout, because the port has no trunk.
    const HBA_NAME port = remoteWwpnOf(ZEVUDE);
    constexpr uint8_t LANE = 2;  // counted from 1; the results count from 0
    constexpr uint32_t CYCLES = 7;
    ASSERT_EQ(RM_DiagTrunkedLoopBackTest(host, port, RM_DIAG_LB_INTERNAL, LANE, CYCLES, STOP_ON_ERROR, &handle, FINITE,
                                         DEFAULT_PATTERN),
              RM_STATUS_OK);
    const rm_diag_results results = waitForRemoteResults(port);
    EXPECT_EQ(results.RequestedCycles, CYCLES);
    EXPECT_EQ(results.TrunkLink, 1u);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR_TIMEOUT) << "the port has no trunk";
}

TEST_F(RemoteDiagnostics, RestoreLinkAfterDPortTest)
{
    const HBA_NAME port = remoteWwpnOf(DIREZOV_G6);
    constexpr uint32_t NO_OPTIONS = 0;
    _RM_DIAG_RESULTS_DPORT results{};
    ASSERT_EQ(RM_DiagDPortTest(host, port, NO_OPTIONS, &handle), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil(
        [&] { return RM_DiagGetResultsDPort(host, port, handle, &results) != RM_STATUS_ERROR_TEST_RUNNING; }));
    EXPECT_EQ(RM_DiagGetResultsDPort(host, port, handle, &results), RM_STATUS_OK);

    // The last phase has errors, because the remote port has the setting "dport-errors".
    EXPECT_EQ(results.NumPhases, 4);
    EXPECT_EQ(results.LinkDistance, 20u);
    EXPECT_EQ(results.phases[3].RemDetErrs, 3u);

    // After the D-Port test, the port reaches its targets again.
    ASSERT_EQ(RM_DiagRunFTR(host, port, getTargetWwpn(this->port(DIREZOV_G6), 0), &handle), RM_STATUS_OK);
    EXPECT_EQ(waitForRemoteResults(port).DiagStatus, RM_DIAG_STATUS_OK);
}

TEST_F(RemoteDiagnostics, RunLoopbacksOfConvergedAdapters)
{
    // The management agent of a host with converged adapters runs these tests, also on the FCoE port.
    const sim::TestAgent convergedHost{"rm-diag=10.73.0.3", "", "converged.scn"};
    constexpr uint32_t CYCLES = 3;
    rm_diag_results results{};
    const auto start = [&](HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, Duration duration) {
        return RM_DiagLoopBackTestV3(convergedHost.host(), port, type, cycles, CONTINUE_ON_ERROR, &handle, duration,
                                     DEFAULT_PATTERN);
    };
    for (const HBA_NAME port : {FIRST_NIC, FCOE_FUNCTION}) {
        SCOPED_TRACE(port == FIRST_NIC ? "NIC" : "FCoE");
        for (const RM_DIAG_LB_TYPE type : {RM_DIAG_LB_DDR_DMA, RM_DIAG_LB_MAC, RM_DIAG_LB_PHY}) {
            ASSERT_EQ(start(port, type, CYCLES, FINITE), RM_STATUS_OK);
            ASSERT_EQ(RM_DiagGetResults(convergedHost.host(), port, handle, &results), RM_STATUS_OK);
            EXPECT_EQ(results.DiagState, RM_DIAG_STATE_COMPLETE);
            EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK);
            EXPECT_EQ(results.ComplCycles, CYCLES);
        }
        EXPECT_EQ(start(port, RM_DIAG_LB_INTERNAL, CYCLES, FINITE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

        // The oldest function sends another kind of request for the external loopback.
        constexpr uint8_t EXTERNAL = 0;
        ASSERT_EQ(RM_DiagLoopBackTest(convergedHost.host(), port, EXTERNAL, CYCLES, CONTINUE_ON_ERROR, &handle),
                  RM_STATUS_OK);
        ASSERT_EQ(RM_DiagGetResults(convergedHost.host(), port, handle, &results), RM_STATUS_OK);
        EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK);

        ASSERT_EQ(start(port, RM_DIAG_LB_MAC, RM_DIAG_UNTIL_CANCELED, INFINITE), RM_STATUS_OK);
        EXPECT_EQ(RM_DiagGetResults(convergedHost.host(), port, handle, &results), RM_STATUS_ERROR_TEST_RUNNING);
        EXPECT_EQ(RM_DiagCancelDiagnostic(convergedHost.host(), port, handle), RM_STATUS_OK);
        EXPECT_EQ(RM_DiagGetResults(convergedHost.host(), port, handle, &results), RM_STATUS_OK);
        EXPECT_EQ(results.DiagState, RM_DIAG_STATE_CANCELED);
    }
}
