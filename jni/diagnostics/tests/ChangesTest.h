// Fixture for tests in which a step of a native fails. It lists the natives that change something.
#pragma once

#include "jni/diagnostics/tests/DiagnosticsTest.h"

class ChangesTest : public DiagnosticsTest {
protected:
    struct NativeCall {
        const char* name;
        JavaList arguments;  // without the first two arguments, the host and the port
        int opcode;          // the number of the request that makes the change
    };

    using DiagnosticsTest::DiagnosticsTest;

    static std::vector<NativeCall> listChangingNatives()
    {
        const Java echo = createObject("DiagnosticTest")
                              .set("testType", RM_DIAG_TEST_ECHO)
                              .set("testCycles", 1)
                              .set("testTarget", getRemoteWwpn(0xF100));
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
    // The remote host accepts the request that makes the change, but does not execute it.
    void acceptRequest(const NativeCall& native) const
    {
        agent.sendOrder("normal");
        setReply((testing::Message() << std::hex << native.opcode).GetString(), formatZeroBytes(8));
    }
    Java callChangingNative(const NativeCall& native) const
    {
        JavaList arguments = {host, getRemoteWwpn(0xE300)};
        arguments.insert(arguments.end(), native.arguments.begin(), native.arguments.end());
        return callNative(native.name, arguments);
    }
};
