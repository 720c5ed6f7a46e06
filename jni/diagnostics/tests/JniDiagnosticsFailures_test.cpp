// run: simhost --net jni-diag-failures=10.120.0.1 --speed 20
#include "jni/diagnostics/tests/ChangesTest.h"
#include "platform/adapters/Restart.h"
#include "platform/testing/AgentCalls.h"

namespace {

class JniDiagnosticFailures : public ChangesTest {
protected:
    JniDiagnosticFailures() : ChangesTest("jni-diag-failures=10.120.0.2") {}
};

}  // namespace

TEST_F(JniDiagnosticFailures, ARefusalComesBackAsAStatus)
{
    sim::AgentCalls refusals(agent, "answer", hex(bytes("02000000 0a102000 80014000 00ff0040" + zeros(96))));
    for (const Change& change : changes()) {
        SCOPED_TRACE(change.name);
        const auto check = [&](const sim::Outcome& outcome) {
            const int opcode = outcome.failed.command;
            const bool isOfTrunks = opcode != change.opcode && opcode != 0x102 && opcode != 0x103;
            const bool isPassedOver = isOfTrunks || change.name == std::string("JniCancelDiagTest");
            EXPECT_EQ(outcome.status == 0, isPassedOver);
            EXPECT_EQ(requests({change.opcode}).size(), isOfTrunks || opcode == change.opcode ? 1u : 0u);
        };
        sim::sweep({.prepare = [&] { prepare(change); },
                    .operation = [&] { return uint32_t(call(change).number()); },
                    .check = check,
                    .sources = {&refusals}});
    }
}

TEST_F(JniDiagnosticFailures, ALocalPortStaysUsable)
{
    const sim::Port& adapter = port(0xF400);
    const HBA_NAME name = nameOf(adapter);
    const Java state = holding(0), level = holding(0);
    sim::sweep({.operation =
                    [&] {
                        return uint32_t(native("JniChangeBeaconState", {HERE, name, holding(3)}).number());
                    },
                .check =
                    [&](const sim::Outcome& outcome) {
                        EXPECT_EQ(native("JniGetBeaconState", {HERE, name, state}), 0);
                        EXPECT_EQ(state["value"], outcome.status ? 2 : 3);
                    }});
    sim::sweep({.prepare =
                    [&] {
                        store().reset();
                        EXPECT_EQ(native("JniSetFwLog", {HERE, name, 1, 2}), 0);
                    },
                .operation =
                    [&] {
                        return uint32_t(native("JniGetFwLog", {HERE, name}).number());
                    },
                .check =
                    [&](const sim::Outcome& outcome) {
                        EXPECT_EQ(native("JniGetFwLogConfig", {HERE, name, state, level}), 0);
                        EXPECT_TRUE(outcome.status || state["value"] == 1);
                        EXPECT_EQ(sim::environmentOf(adapter), sim::AdapterState::Online);
                    }});
}
