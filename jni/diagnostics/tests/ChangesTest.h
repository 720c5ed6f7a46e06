// The natives that change something, for the sweeps of their failures.
#pragma once

#include "jni/diagnostics/tests/DiagnosticsTest.h"

class ChangesTest : public DiagnosticsTest {
protected:
    // A native that changes something, by a request that the agent accepts and does not carry out.
    struct Change {
        const char* name;
        JavaList arguments;  // behind host and port
        int opcode;
    };

    using DiagnosticsTest::DiagnosticsTest;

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
