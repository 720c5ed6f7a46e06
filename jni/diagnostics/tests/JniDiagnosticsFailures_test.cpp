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

TEST_F(JniDiagnosticFailures, ARefusalComesBackAsAStatus)
{
    sim::AgentCalls refusals(agent, "answer",
                             formatHex(parseHex("02000000 0a102000 80014000 00ff0040" + formatZeroBytes(96))));
    for (const Change& change : listChanges()) {
        SCOPED_TRACE(change.name);
        const auto check = [&](const sim::Outcome& outcome) {
            const int opcode = outcome.failedCall.command;
            const bool isOfTrunks = opcode != change.opcode && opcode != 0x102 && opcode != 0x103;
            const bool isPassedOver = isOfTrunks || change.name == std::string("JniCancelDiagTest");
            EXPECT_EQ(outcome.status == 0, isPassedOver);
            EXPECT_EQ(getRequestPayloads({change.opcode}).size(), isOfTrunks || opcode == change.opcode ? 1u : 0u);
        };
        sim::testWithEachCallFailing({.prepare = [&] { prepare(change); },
                                      .operation = [&] { return uint32_t(makeChange(change).number()); },
                                      .check = check,
                                      .sources = {&refusals}});
    }
}

TEST_F(JniDiagnosticFailures, ALocalPortStaysUsable)
{
    const sim::Port& adapter = port(0xF400);
    const HBA_NAME name = wwpnOf(adapter);
    const Java state = createIntHolder(0), level = createIntHolder(0);
    sim::testWithEachCallFailing(
        {.operation =
             [&] {
                 return uint32_t(callNative("JniChangeBeaconState", {LOCAL_HOST, name, createIntHolder(3)}).number());
             },
         .check =
             [&](const sim::Outcome& outcome) {
                 EXPECT_EQ(callNative("JniGetBeaconState", {LOCAL_HOST, name, state}), 0);
                 EXPECT_EQ(state["value"], outcome.status ? 2 : 3);
             }});
    sim::testWithEachCallFailing(
        {.prepare =
             [&] {
                 store().reset();
                 EXPECT_EQ(callNative("JniSetFwLog", {LOCAL_HOST, name, 1, 2}), 0);
             },
         .operation =
             [&] {
                 return uint32_t(callNative("JniGetFwLog", {LOCAL_HOST, name}).number());
             },
         .check =
             [&](const sim::Outcome& outcome) {
                 EXPECT_EQ(callNative("JniGetFwLogConfig", {LOCAL_HOST, name, state, level}), 0);
                 EXPECT_TRUE(outcome.status || state["value"] == 1);
                 EXPECT_EQ(sim::environmentOf(adapter), sim::AdapterState::Online);
             }});
}
