// run: simhost --net jni-diag-failures=10.120.0.1 --speed 20
#include "jni/diagnostics/tests/ChangesTest.h"
#include "simulation/adapters/Restart.h"
#include "simulation/testing/AgentSweep.h"

namespace {

class JniDiagnosticFailures : public ChangesTest {
protected:
    JniDiagnosticFailures() : ChangesTest("jni-diag-failures=10.120.0.2") {}
};

}  // namespace

TEST_F(JniDiagnosticFailures, ReportsRefusedRequests)
{
    constexpr int READ_ADAPTER = 0x102, READ_PORT = 0x103;
    sim::AgentCalls refusals(agent, "answer",
                             formatHex(parseHex("02000000 0a102000 80014000 00ff0040" + formatZeroBytes(96))));
    for (const NativeCall& native : listChangingNatives()) {
        SCOPED_TRACE(native.name);
        const auto check = [&](const sim::Outcome& outcome) {
            const int opcode = outcome.failedCall.command;
            // All other requests read whether the port belongs to a trunk. If they fail, the native assumes that it
            // does not.
            const bool isReadingTrunk = opcode != native.opcode && opcode != READ_ADAPTER && opcode != READ_PORT;
            const bool isIgnored = isReadingTrunk || native.name == std::string("JniCancelDiagTest");
            EXPECT_EQ(outcome.status == RM_STATUS_OK, isIgnored);
            EXPECT_EQ(getRequestPayloads({native.opcode}).size(), isReadingTrunk || opcode == native.opcode ? 1u : 0u);
        };
        sim::testWithEachCallFailing({.prepare = [&] { acceptRequest(native); },
                                      .operation = [&] { return uint32_t(callChangingNative(native).number()); },
                                      .check = check,
                                      .sources = {&refusals}});
    }
}

TEST_F(JniDiagnosticFailures, LocalPortRemainsUsableAfterFailure)
{
    const sim::Port& adapter = port(0xF400);
    const HBA_NAME name = wwpnOf(adapter);
    const Java state = createIntHolder(0), level = createIntHolder(0);

    // If the beacon cannot be switched on, it remains off.
    sim::testWithEachCallFailing(
        {.operation =
             [&] {
                 return uint32_t(
                     callNative("JniChangeBeaconState", {LOCAL_HOST, name, createIntHolder(RM_BEACON_ON)}).number());
             },
         .check =
             [&](const sim::Outcome& outcome) {
                 EXPECT_EQ(callNative("JniGetBeaconState", {LOCAL_HOST, name, state}), RM_STATUS_OK);
                 EXPECT_EQ(state["value"], outcome.status ? RM_BEACON_OFF : RM_BEACON_ON);
             }});

    // The port remains online, whether or not the firmware log could be read.
    sim::testWithEachCallFailing(
        {.prepare =
             [&] {
                 store().reset();
                 EXPECT_EQ(callNative("JniSetFwLog", {LOCAL_HOST, name, 1, 2}), RM_STATUS_OK);
             },
         .operation =
             [&] {
                 return uint32_t(callNative("JniGetFwLog", {LOCAL_HOST, name}).number());
             },
         .check =
             [&](const sim::Outcome& outcome) {
                 EXPECT_EQ(callNative("JniGetFwLogConfig", {LOCAL_HOST, name, state, level}), RM_STATUS_OK);
                 EXPECT_TRUE(outcome.status || state["value"] == 1);
                 EXPECT_EQ(sim::getRequestedState(adapter), sim::AdapterState::Online);
             }});
}
