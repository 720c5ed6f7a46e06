// run: simhost --net jni-diag-failures=10.120.0.1 --speed 20
#include "jni/diagnostics/tests/DiagnosticsTest.h"
#include "platform/adapters/Restart.h"
#include "platform/testing/AgentCalls.h"

namespace {

class JniDiagnosticFailures : public DiagnosticsTest {
protected:
    // A native that changes something, by a request that the agent accepts and does not carry out.
    struct Change {
        const char* name;
        JavaList arguments;  // behind host and port
        int opcode;
    };

    JniDiagnosticFailures() : DiagnosticsTest("jni-diag-failures=10.120.0.2") {}

    static std::vector<Change> changes()
    {
        const Java echo =
            make("DiagnosticTest").set("testType", 4).set("testCycles", 1).set("testTarget", there(0xF100));
        return {
            {"JniGenerateDump", {}, 0x11B},
            {"JniGenerateEfdDump", {1}, 0x11B},
            {"JniDeleteDumpFiles", {}, 0x11A},
            {"JniSetDumpRetentionCount", {3}, 0x119},
            {"JniGetDumpFiles", {JavaList{"a"}, 1, make("StringBuffer")}, 0x110},
            {"JniSetFwLog", {1, 2}, 0x770},
            {"JniSetBCEventLogModuleInfo", {make("BCEventLogModuleInfo")}, 0x45A},
            {"JniSetBCEventLogTraceLevel", {2, 1, 0, 0, 0}, 0x45B},
            {"JniSetBCEventLogDefault", {}, 0x45C},
            {"JniRunDiagTest", {echo}, 0x125},
            {"JniCancelDiagTest", {echo}, 0x129},
            {"JniRunDPortTest", {make("DPortTest")}, 0x125},
            {"JniCancelDPortTest", {make("DPortTest")}, 0x129},
            {"JniDiagSetNvp", {holding(70)}, 0x11E},
            {"JniChangeBeaconState", {holding(3)}, 0x187},
            {"JniChangeBeaconStateV2", {holding(3), holding(9)}, 0x207},
        };
    }
    void prepare(const Change& change) const
    {
        agent.tell("normal");
        answer((testing::Message() << std::hex << change.opcode).GetString(), zeros(8));
    }
    Java call(const Change& change) const
    {
        JavaList arguments = {host, there(0xE300)};
        arguments.insert(arguments.end(), change.arguments.begin(), change.arguments.end());
        return native(change.name, arguments);
    }
};

}  // namespace

TEST_F(JniDiagnosticFailures, NothingIsAskedForWhenAGetterThrows)
{
    for (const Change& change : changes()) {
        SCOPED_TRACE(change.name);
        prepare(change);
        const auto check = [&](const std::string& failed, const Java& result) {
            EXPECT_EQ(result, failed == "ArrayList.get" ? 1003 : 1002) << failed;
            EXPECT_EQ(requests({change.opcode}).size(), failed.ends_with("setTestHandle") ? 1u : 0u) << failed;
            agent.tell("forget");
        };
        EXPECT_EQ(sweepCalls([&] { return call(change); }, check), 0);
        EXPECT_EQ(requests({change.opcode}).size(), 1u);
    }
}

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
