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

    static std::vector<Change> listChanges()
    {
        const Java echo = createObject("DiagnosticTest")
                              .set("testType", 4)
                              .set("testCycles", 1)
                              .set("testTarget", remoteWwpnOf(0xF100));
        return {
            {"JniGenerateDump", {}, 0x11B},
            {"JniGenerateEfdDump", {1}, 0x11B},
            {"JniDeleteDumpFiles", {}, 0x11A},
            {"JniSetDumpRetentionCount", {3}, 0x119},
            {"JniGetDumpFiles", {JavaList{"a"}, 1, createObject("StringBuffer")}, 0x110},
            {"JniSetFwLog", {1, 2}, 0x770},
            {"JniSetBCEventLogModuleInfo", {createObject("BCEventLogModuleInfo")}, 0x45A},
            {"JniSetBCEventLogTraceLevel", {2, 1, 0, 0, 0}, 0x45B},
            {"JniSetBCEventLogDefault", {}, 0x45C},
            {"JniRunDiagTest", {echo}, 0x125},
            {"JniCancelDiagTest", {echo}, 0x129},
            {"JniRunDPortTest", {createObject("DPortTest")}, 0x125},
            {"JniCancelDPortTest", {createObject("DPortTest")}, 0x129},
            {"JniDiagSetNvp", {createIntHolder(70)}, 0x11E},
            {"JniChangeBeaconState", {createIntHolder(3)}, 0x187},
            {"JniChangeBeaconStateV2", {createIntHolder(3), createIntHolder(9)}, 0x207},
        };
    }
    void prepare(const Change& change) const
    {
        agent.sendOrder("normal");
        setReply((testing::Message() << std::hex << change.opcode).GetString(), formatZeroBytes(8));
    }
    Java makeChange(const Change& change) const
    {
        JavaList arguments = {host, remoteWwpnOf(0xE300)};
        arguments.insert(arguments.end(), change.arguments.begin(), change.arguments.end());
        return callNative(change.name, arguments);
    }
};
