// CTest runs this file on a simulated host: --net jni-diag-failures=10.120.0.1 --clock-speed 20
// docs/testing.md explains these options.
#include "jni/diagnostics/tests/ChangesTest.h"
#include "simulation/adapters/Restart.h"
#include "simulation/testing/AgentSweep.h"

namespace {

class JniDiagnosticFailures : public ChangesTest {
protected:
    JniDiagnosticFailures() : ChangesTest("jni-diag-failures=10.120.0.2") {}

    // Returns a source of failures: the remote host refuses one request with the status RM_STATUS_ERROR_HBA_BUSY.
    sim::AgentCalls createRefusals() const
    {
        // The third word begins with 8001, which means "refused". The last byte of the header is the status (0x40).
        constexpr char HEADER[] = "02000000 0a102000 80014000 00ff0040";
        constexpr size_t REST_OF_REPLY = 96;
        return sim::AgentCalls(agent, "reply", formatHex(parseHex(HEADER + formatZeroBytes(REST_OF_REPLY))));
    }
};

}  // namespace

TEST_F(JniDiagnosticFailures, ChangingNativesReportRefusedRequests)
{
    // The remote host refuses each request of a native in turn. The native must fail, with two exceptions:
    // - If the trunk of the port cannot be read, the native assumes that there is none.
    // - JniCancelDiagTest() always succeeds.
    sim::AgentCalls refusals = createRefusals();
    for (const NativeCall& native : listChangingNatives()) {
        SCOPED_TRACE(native.name);
        const auto expectStatusOfChange = [&](const sim::Outcome& outcome) {
            const std::string refused = (testing::Message() << std::hex << outcome.failedCall.command).GetString();
            const bool isChange = refused == native.opcode;
            const bool isRequiredRead = refused == opcodes::ADAPTER_ATTRIBUTES || refused == opcodes::PORT_ATTRIBUTES;
            const bool isReadOfTrunk = !isChange && !isRequiredRead;
            const bool mustSucceed = isReadOfTrunk || native.name == std::string("JniCancelDiagTest");
            EXPECT_EQ(outcome.status == RM_STATUS_OK, mustSucceed) << "the status is " << outcome.status;
            EXPECT_EQ(getRequestPayloads({native.opcode}).size(), isRequiredRead ? 0u : 1u);
        };
        sim::testWithEachCallFailing({.prepare = [&] { acceptRequest(native); },
                                      .operation = [&] { return uint32_t(callChangingNative(native).number()); },
                                      .check = expectStatusOfChange,
                                      .sources = {&refusals}});
    }
}

TEST_F(JniDiagnosticFailures, LocalPortRemainsUsableAfterFailure)
{
    // In these tests, each call to the adapter fails in turn.
    const sim::Port& adapter = port(ZEVUDE);
    const HBA_NAME name = wwpnOf(adapter);
    const Java state = createIntHolder(0), level = createIntHolder(0);

    // If the beacon cannot be switched on, it remains off.
    const auto switchBeaconOn = [&] {
        const Java status = callNative("JniChangeBeaconState", {LOCAL_HOST, name, createIntHolder(RM_BEACON_ON)});
        return uint32_t(status.number());
    };
    const auto checkBeacon = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(callNative("JniGetBeaconState", {LOCAL_HOST, name, state}), RM_STATUS_OK);
        EXPECT_EQ(state["value"], outcome.status == RM_STATUS_OK ? RM_BEACON_ON : RM_BEACON_OFF);
    };
    sim::testWithEachCallFailing({.operation = switchBeaconOn, .check = checkBeacon});

    // The capture of the firmware log pauses while the native writes the log to a file. After a success, the capture
    // must run again. Even after a failure, the port must be online.
    constexpr int ENABLED = 1, LOG_LEVEL = 2;
    const auto enableLog = [&] {
        simulatedAdapters().restoreInitialState();
        EXPECT_EQ(callNative("JniSetFwLog", {LOCAL_HOST, name, ENABLED, LOG_LEVEL}), RM_STATUS_OK);
    };
    const auto readLog = [&] { return uint32_t(callNative("JniGetFwLog", {LOCAL_HOST, name}).number()); };
    const auto checkPort = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(callNative("JniGetFwLogConfig", {LOCAL_HOST, name, state, level}), RM_STATUS_OK);
        if (outcome.status == RM_STATUS_OK) {
            EXPECT_EQ(state["value"], ENABLED);
        }
        EXPECT_EQ(sim::getAdapterStateAfterRestart(adapter), sim::AdapterState::Online);
    };
    sim::testWithEachCallFailing({.prepare = enableLog, .operation = readLog, .check = checkPort});
}
