// Fixture for tests in which a step of a native fails. It lists the natives that change something.
#pragma once

#include "jni/diagnostics/tests/DiagnosticsTest.h"

class ChangesTest : public DiagnosticsTest {
protected:
    struct NativeCall {
        const char* name;
        JavaList arguments;  // without the first two arguments, the host and the port
        const char* opcode;  // the opcode of the request that makes the change
    };

    using DiagnosticsTest::DiagnosticsTest;

    // Returns a call of each native that changes something. The arguments can have any valid values, because the remote
    // host does not carry out the requests.
    static std::vector<NativeCall> listChangingNatives()
    {
        // opcodes of requests that only these tests use
        static constexpr char DELETE_DUMP_FILES[] = "11a", SET_DUMP_RETENTION[] = "119", SET_LOG_CAPTURE[] = "770",
                              SET_CABLE_VELOCITY[] = "11e", SET_BEACON[] = "187", SET_BEACON_WITH_TIME_LIMIT[] = "207";
        const Java echo = createObject("DiagnosticTest")
                              .set("testType", RM_DIAG_TEST_ECHO)
                              .set("testCycles", 1)
                              .set("testTarget", getRemoteWwpn(PELLIX));
        const Java beacon = createIntHolder(RM_BEACON_ON), seconds = createIntHolder(9);
        return {
            {"JniGenerateDump", {}, opcodes::GENERATE_DUMP},
            {"JniGenerateEfdDump", {1}, opcodes::GENERATE_DUMP},
            {"JniDeleteDumpFiles", {}, DELETE_DUMP_FILES},
            {"JniSetDumpRetentionCount", {3}, SET_DUMP_RETENTION},
            {"JniGetDumpFiles", {JavaList{"file"}, 1, createObject("StringBuffer")}, opcodes::READ_FILE},
            {"JniSetFwLog", {1, 2}, SET_LOG_CAPTURE},
            {"JniSetBCEventLogModuleInfo", {createObject("BCEventLogModuleInfo")}, opcodes::SET_LOG_MODULE},
            {"JniSetBCEventLogTraceLevel", {2, 1, 0, 0, 0}, opcodes::SET_LOG_LEVEL},
            {"JniSetBCEventLogDefault", {}, opcodes::RESTORE_LOGGING},
            {"JniRunDiagTest", {echo}, opcodes::START_TEST},
            {"JniCancelDiagTest", {echo}, opcodes::CANCEL_TEST},
            {"JniRunDPortTest", {createObject("DPortTest")}, opcodes::START_TEST},
            {"JniCancelDPortTest", {createObject("DPortTest")}, opcodes::CANCEL_TEST},
            {"JniDiagSetNvp", {createIntHolder(70)}, SET_CABLE_VELOCITY},
            {"JniChangeBeaconState", {beacon}, SET_BEACON},
            {"JniChangeBeaconStateV2", {beacon, seconds}, SET_BEACON_WITH_TIME_LIMIT},
        };
    }
    // Lets the remote host accept the request of the native method, but not carry it out.
    void acceptRequest(const NativeCall& native) const
    {
        constexpr size_t REPLY_SIZE = 8;  // sufficient for all methods in listChangingNatives()
        agent.replyNormally();
        setReply(native.opcode, formatZeroBytes(REPLY_SIZE));
    }
    Java callChangingNative(const NativeCall& native) const
    {
        JavaList arguments = {host, getRemoteWwpn(DIREZOV_G6)};
        arguments.insert(arguments.end(), native.arguments.begin(), native.arguments.end());
        return callNative(native.name, arguments);
    }
};
