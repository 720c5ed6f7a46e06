// CTest runs this file on a simulated host: --net jni-diag-starts=10.117.0.1 --clock-speed 5
// docs/testing.md explains these options.
#include "HbaApi.h"
#include "RmParams.h"
#include "RmPortControl.h"
#include "jni/diagnostics/tests/DiagnosticsTest.h"
#include "simulation/adapters/FcPort.h"

namespace {

class JniTests : public DiagnosticsTest {
protected:
    static constexpr HBA_NAME TARGET{{1, 2, 3, 4, 5, 6, 7, 8}};
    // These numbers say whether a loopback runs inside the adapter. All numbers except 0 mean that it does.
    static constexpr int EXTERNAL = 0, INTERNAL = 1, ALSO_INTERNAL = 5;
    static constexpr bool INFINITE = true;
    static constexpr int CYCLES = 7, UNKNOWN_HANDLE = 99;

    // From diagnostic level 2 on, requests contain a test pattern, and from level 4 on, also the lane of a trunk.
    // ABSENT means that the port reports no level or state.
    static constexpr int ABSENT = -1, HIGHEST_DIAGNOSTIC_LEVEL = 4;

    JniTests() : DiagnosticsTest("jni-diag-starts=10.117.0.2") {}

    static Java createTest(int type, int internal = EXTERNAL, bool infinite = false)
    {
        return createObject("DiagnosticTest")
            .set("testType", type)
            .set("internalLoopbackFlag", internal)
            .set("testCycles", CYCLES)
            .set("errorAction", 1)  // stop at the first error
            .set("infinite", infinite)
            .set("testPattern", " 0xA1b2c3x4")  // the part before the second x is a hexadecimal number
            .set("testTarget", TARGET)
            .set("physPort", 1)
            .set("testHandle", UNKNOWN_HANDLE);
    }
    // Calls the native until the test has ended. Returns the last result of the native.
    static Java waitForResult(const char* native, HBA_NAME host, HBA_NAME port, const Java& test)
    {
        Java status;
        EXPECT_TRUE(waitUntil([&] {
            status = callNative(native, {host, port, test});
            return status != RM_STATUS_ERROR_TEST_RUNNING;
        })) << "the test must end";
        return status;
    }
    // Waits until the link test has ended. While the test is running, JniGetDPortTestStatus already returns
    // RM_STATUS_OK, and stores RM_STATUS_ERROR_TEST_RUNNING in the Java object.
    static bool waitForLinkTest(HBA_NAME host, HBA_NAME port, const Java& test)
    {
        return waitUntil([&] {
            return callNative("JniGetDPortTestStatus", {host, port, test}) != RM_STATUS_OK ||
                   test["status"] != RM_STATUS_ERROR_TEST_RUNNING;
        });
    }

    static constexpr uint32_t HANDLE = 0x1234;  // the remote host reports this handle for each test

    // Sets the diagnostic level and the port state that the remote host reports. The host then accepts each test, and
    // replies with HANDLE, but does not run the test.
    void setLevelAndPortState(int diagnosticLevel, int state) const
    {
        constexpr uint32_t DIAGNOSTIC_LEVEL = 0x0220, PORT_STATE = 0x0306;
        const auto formatAttribute = [](uint32_t tag, int value) {
            constexpr uint32_t COUNT = 1, SIZE = 4;
            return value == ABSENT ? formatWords({0}) : formatWords({COUNT, tag << 16 | SIZE, uint32_t(value)});
        };
        agent.replyNormally();
        setReply(opcodes::ADAPTER_ATTRIBUTES, formatAttribute(DIAGNOSTIC_LEVEL, diagnosticLevel));
        setReply(opcodes::PORT_ATTRIBUTES, formatAttribute(PORT_STATE, state));
        setReply(opcodes::START_TEST, formatWords({HANDLE}));
        setReply(opcodes::START_TEST_ON_LANE, formatWords({HANDLE}));
    }
    std::vector<std::string> getStartRequests() const
    {
        return getRequestPayloads({opcodes::START_TEST, opcodes::START_TEST_ON_LANE});
    }

    // The content of a request that starts a test. By default, it has the settings of createTest().
    struct StartRequest {
        uint32_t code;  // says which test the port runs
        uint32_t cycles = CYCLES;
        bool stopsAtError = true;
        bool isInternal = false;
        HBA_NAME target = {};
        bool hasPattern = false;
    };
    std::string formatStartRequest(const StartRequest& request, const HBA_NAME& port) const
    {
        constexpr uint32_t FALSE = 0, TRUE = UINT32_MAX;
        const std::string pattern = request.hasPattern ? "c3b2a10000000000" : formatZeroBytes(8);
        return formatWords({request.code, request.cycles, request.stopsAtError ? TRUE : FALSE,
                            request.isInternal ? TRUE : FALSE}) +
               formatHex(request.target) + formatHex(port) + formatHex(host) + formatWords({FALSE}) + pattern;
    }
};

}  // namespace

TEST_F(JniTests, TestAndDiagnosticLevelDetermineRequest)
{
    const HBA_NAME name = getRemoteWwpn(DIREZOV_G6);
    // `expected` lists only the values of the request that differ from the defaults: seven cycles, a stop at the first
    // error, a test outside the adapter, no target and no pattern. ABSENT means that the port does not report its
    // diagnostic level. Java can pass INTERNAL or another number except 0 (ALSO_INTERNAL).
    const struct {
        int type, internal, level;
        StartRequest expected;
    } rows[] = {
        // The power-on self test has one cycle.
        {RM_DIAG_TEST_POST, EXTERNAL, 4, {.code = 1, .cycles = 1, .stopsAtError = false}},
        // Below diagnostic level 2, these requests have no pattern.
        {RM_DIAG_TEST_LOOPBACK, ALSO_INTERNAL, ABSENT, {.code = 2, .isInternal = true}},
        {RM_DIAG_TEST_LOOPBACK, EXTERNAL, 1, {.code = 2}},
        {RM_DIAG_TEST_PCI_LOOPBACK, EXTERNAL, 1, {.code = 3}},
        {RM_DIAG_TEST_ECHO, EXTERNAL, 1, {.code = 4, .target = TARGET}},
        // From diagnostic level 2 on, the same tests have other codes, and a pattern.
        {RM_DIAG_TEST_LOOPBACK, ALSO_INTERNAL, 2, {.code = 5, .isInternal = true, .hasPattern = true}},
        {RM_DIAG_TEST_LOOPBACK, EXTERNAL, 3, {.code = 11, .hasPattern = true}},
        {RM_DIAG_TEST_LOOPBACK, ALSO_INTERNAL, 4, {.code = 5, .isInternal = true, .hasPattern = true}},
        {RM_DIAG_TEST_LOOPBACK, EXTERNAL, 9, {.code = 11, .hasPattern = true}},
        {RM_DIAG_TEST_PCI_LOOPBACK, EXTERNAL, 2, {.code = 6, .hasPattern = true}},
        {RM_DIAG_TEST_ECHO, EXTERNAL, 2, {.code = 7, .target = TARGET, .hasPattern = true}},
        // These loopbacks have the same code at each diagnostic level. The code already says which part of the adapter
        // the loopback uses, so INTERNAL has no effect.
        {RM_DIAG_TEST_DDR_DMA_LOOPBACK, INTERNAL, 0, {.code = 8, .hasPattern = true}},
        {RM_DIAG_TEST_MAC_LOOPBACK, INTERNAL, 0, {.code = 9, .hasPattern = true}},
        {RM_DIAG_TEST_PHY_LOOPBACK, INTERNAL, 0, {.code = 10, .hasPattern = true}},
        {RM_DIAG_TEST_EXTERNAL_LOOPBACK, INTERNAL, 0, {.code = 11, .hasPattern = true}},
        // The cable test and the trace route have no cycles.
        {RM_DIAG_TEST_TDR, EXTERNAL, 4, {.code = 13, .cycles = 0, .stopsAtError = false}},
        {RM_DIAG_TEST_FTR, EXTERNAL, 4, {.code = 16, .cycles = 0, .stopsAtError = false, .target = TARGET}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "RM_DIAG_TEST " << row.type << ", level " << row.level);
        setLevelAndPortState(row.level, HBA_PORTSTATE_ONLINE);
        const Java test = createTest(row.type, row.internal);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, name, test}), RM_STATUS_OK);
        EXPECT_THAT(getStartRequests(), testing::ElementsAre(formatStartRequest(row.expected, name)));
        EXPECT_EQ(test["testHandle"], HANDLE);
    }

    // The self test of a PHY is not supported.
    setLevelAndPortState(HIGHEST_DIAGNOSTIC_LEVEL, HBA_PORTSTATE_ONLINE);
    EXPECT_EQ(callNative("JniRunDiagTest", {host, name, createTest(RM_DIAG_TEST_MDIO)}), RM_STATUS_ERROR_NOT_SUPPORTED);

    // For numbers of unknown tests, the native succeeds, but starts nothing.
    for (const int type : {-1, 0, 5, 14, 15, 17}) {
        SCOPED_TRACE(testing::Message() << "unknown test " << type);
        const Java test = createTest(type);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, name, test}), RM_STATUS_OK);
        EXPECT_EQ(test["testHandle"], 0);
    }
    EXPECT_THAT(getStartRequests(), testing::IsEmpty());
}

TEST_F(JniTests, SendsPatternAsNumberOfEightBytes)
{
    // The request contains the entered number with its lowest byte first. An echo test needs a link, and a pattern
    // needs diagnostic level 2.
    const struct {
        const char* pattern;  // a hexadecimal number
        std::string expectedBytes;
    } rows[] = {
        {"", "0000000000000000"},
        {"1122334455667788", "8877665544332211"},
        {"-2", "feffffffffffffff"},
        {"a5a5a5a5a5a5a5a5a5", "ffffffffffffff7f"},  // too large: becomes the largest number
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string("pattern \"") + row.pattern + '"');
        setLevelAndPortState(HIGHEST_DIAGNOSTIC_LEVEL, HBA_PORTSTATE_ONLINE);
        const Java echo = createTest(RM_DIAG_TEST_ECHO).set("testPattern", row.pattern);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, getRemoteWwpn(DIREZOV_G6), echo}), RM_STATUS_OK);
        EXPECT_THAT(getStartRequests(), testing::ElementsAre(testing::EndsWith(row.expectedBytes)));
    }
}

TEST_F(JniTests, TracesTestAndFailedStart)
{
    // Run an echo test, which starts, and a test that is not supported. It fails with status 2
    // (RM_STATUS_ERROR_NOT_SUPPORTED).
    constexpr int SWITCH_TRACES_ON = 1, SWITCH_TRACES_OFF = 0;
    setLevelAndPortState(HIGHEST_DIAGNOSTIC_LEVEL, HBA_PORTSTATE_ONLINE);
    callNative("JniSetJniDebugMode", {SWITCH_TRACES_ON});
    testing::internal::CaptureStdout();
    for (const int type : {RM_DIAG_TEST_ECHO, RM_DIAG_TEST_MDIO})
        callNative("JniRunDiagTest", {host, getRemoteWwpn(DIREZOV_G6), createTest(type)});
    const std::string traces = testing::internal::GetCapturedStdout();
    callNative("JniSetJniDebugMode", {SWITCH_TRACES_OFF});

    const std::string native = " JNI: Java_RmApiJni_JniRunDiagTest()";
    const std::string tracesOfEcho = native + "\n \t\tRM_DIAG_ECHO\n" + native + "DONE\n";
    const std::string tracesOfFailure = native + "\n \t\tRM_DIAG_MDIO\n" + native + "returning with error: 2\n";
    EXPECT_EQ(traces, tracesOfEcho + tracesOfFailure);
}

TEST_F(JniTests, RefusesTestsThatNeedMissingLink)
{
    // The port state says whether the port has a link. ABSENT means that the port reports no state. INTERNAL means that
    // RM_DIAG_TEST_LOOPBACK does not use the link. It has no effect on an echo test.
    const struct {
        int type, internal, portState, expectedStatus;
    } rows[] = {
        // Tests that send data to the fabric need a link.
        {RM_DIAG_TEST_ECHO, INTERNAL, HBA_PORTSTATE_UNKNOWN, RM_STATUS_ERROR_LINK_UNAVAILABLE},
        {RM_DIAG_TEST_ECHO, EXTERNAL, HBA_PORTSTATE_OFFLINE, RM_STATUS_ERROR_LINK_UNAVAILABLE},
        {RM_DIAG_TEST_FTR, EXTERNAL, HBA_PORTSTATE_LINKDOWN, RM_STATUS_ERROR_LINK_UNAVAILABLE},
        {RM_DIAG_TEST_LOOPBACK, EXTERNAL, HBA_PORTSTATE_ERROR, RM_STATUS_ERROR_LINK_UNAVAILABLE},
        // Without a state, an echo test starts, but an external loopback test does not.
        {RM_DIAG_TEST_LOOPBACK, EXTERNAL, ABSENT, BRIDGE_NO_ATTRIBUTE},
        {RM_DIAG_TEST_ECHO, EXTERNAL, ABSENT, RM_STATUS_OK},
        // A port with one of these states counts as a port with a link.
        {RM_DIAG_TEST_LOOPBACK, EXTERNAL, HBA_PORTSTATE_BYPASSED, RM_STATUS_OK},
        {RM_DIAG_TEST_ECHO, EXTERNAL, HBA_PORTSTATE_LOOPBACK, RM_STATUS_OK},
        // These tests run without a link. RM_DIAG_TEST_EXTERNAL_LOOPBACK is one of them, unlike RM_DIAG_TEST_LOOPBACK
        // with EXTERNAL.
        {RM_DIAG_TEST_EXTERNAL_LOOPBACK, EXTERNAL, HBA_PORTSTATE_LINKDOWN, RM_STATUS_OK},
        {RM_DIAG_TEST_LOOPBACK, INTERNAL, ABSENT, RM_STATUS_OK},
        {RM_DIAG_TEST_LOOPBACK, INTERNAL, HBA_PORTSTATE_LINKDOWN, RM_STATUS_OK},
        {RM_DIAG_TEST_POST, EXTERNAL, HBA_PORTSTATE_LINKDOWN, RM_STATUS_OK},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "RM_DIAG_TEST " << row.type << ", port state " << row.portState);
        setLevelAndPortState(HIGHEST_DIAGNOSTIC_LEVEL, row.portState);
        const Java test = createTest(row.type, row.internal);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, getRemoteWwpn(DIREZOV_G6), test}), row.expectedStatus);
        EXPECT_EQ(getStartRequests().size(), row.expectedStatus == RM_STATUS_OK ? 1u : 0u);
    }
}

TEST_F(JniTests, TestsOneLaneOfTrunk)
{
    // Two links of the remote port work as a trunk.
    const HBA_NAME name = getRemoteWwpn(ZEVUDE);
    ASSERT_EQ(RM_SetTrunkMode(host, name, TRUNK_TWO_LINKS), RM_STATUS_OK);
    ASSERT_EQ(RM_ResetHBA(host, name), RM_STATUS_OK);

    // The request contains the lane only from diagnostic level 4 on. The test starts without a link, because the port
    // state does not say whether the lane has a link.
    constexpr uint32_t EXTERNAL_LOOPBACK = 11, LANE = 2;
    const struct {
        int level;
        std::vector<uint32_t> firstWords;
    } rows[] = {{4, {EXTERNAL_LOOPBACK, LANE, CYCLES}}, {3, {EXTERNAL_LOOPBACK, CYCLES}}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "level " << row.level);
        setLevelAndPortState(row.level, HBA_PORTSTATE_LINKDOWN);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, name, createTest(RM_DIAG_TEST_LOOPBACK)}), RM_STATUS_OK);
        EXPECT_THAT(getStartRequests(), testing::ElementsAre(testing::StartsWith(formatWords(row.firstWords))));
    }

    // If the trunk cannot be read, the port counts as a single port, and needs a link.
    setLevelAndPortState(HIGHEST_DIAGNOSTIC_LEVEL, HBA_PORTSTATE_LINKDOWN);
    agent.refuse(opcodes::TRUNKS, RM_STATUS_ERROR);
    EXPECT_EQ(callNative("JniRunDiagTest", {host, name, createTest(RM_DIAG_TEST_LOOPBACK)}),
              RM_STATUS_ERROR_LINK_UNAVAILABLE);
}

TEST_F(JniTests, RepeatsFailedReadsOfLocalTrunk)
{
    const HBA_NAME name = wwpnOf(port(ZEVUDE));
    ASSERT_EQ(RM_SetTrunkMode(LOCAL_HOST, name, TRUNK_TWO_LINKS), RM_STATUS_OK);
    ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, name), RM_STATUS_OK);

    // JniRunDiagTest tries three times to read the trunk, and then assumes that there is none. A loopback on one lane
    // of a trunk calls KDL_ConfigLoopbackV2().
    const struct {
        uint32_t failedReads;
        bool mustTestLane;
    } rows[] = {{2, true}, {3, false}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.failedReads << " failed reads");
        sim::resetCallCounts();
        sim::injectFault({.call = "KDL_GetTrunkInfo", .times = row.failedReads, .result = 1});
        const Java test = createTest(RM_DIAG_TEST_LOOPBACK, INTERNAL);
        EXPECT_EQ(callNative("JniRunDiagTest", {LOCAL_HOST, name, test}), RM_STATUS_OK);
        EXPECT_EQ(waitForResult("JniGetDiagTestStatus", LOCAL_HOST, name, test), RM_STATUS_OK);
        constexpr int ANY_BOARD = -1;
        EXPECT_EQ(sim::callCount(ANY_BOARD, "KDL_ConfigLoopbackV2") > 0, row.mustTestLane);
    }
}

TEST_F(JniTests, RunsLoopbackAndCancelsEndlessLoopback)
{
    const struct {
        const char* title;
        HBA_NAME host, port;
    } rows[] = {{"local host", LOCAL_HOST, wwpnOf(port(DIREZOV_G6))}, {"remote host", host, getRemoteWwpn(DIREZOV_G6)}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);

        // A loopback with seven cycles ends without being cancelled.
        const Java test = createTest(RM_DIAG_TEST_LOOPBACK, INTERNAL);
        ASSERT_EQ(callNative("JniRunDiagTest", {row.host, row.port, test}), RM_STATUS_OK);
        EXPECT_EQ(waitForResult("JniGetDiagTestStatus", row.host, row.port, test), RM_STATUS_OK);
        EXPECT_EQ(test["diagState"], RM_DIAG_STATE_COMPLETE);
        EXPECT_EQ(test["diagStatus"], RM_DIAG_STATUS_OK);
        EXPECT_EQ(test["complCycles"], CYCLES);

        // An endless loopback runs for more than seven cycles. The wait also stops if the loopback ends too early.
        const Java endless = createTest(RM_DIAG_TEST_LOOPBACK, INTERNAL, INFINITE);
        ASSERT_EQ(callNative("JniRunDiagTest", {row.host, row.port, endless}), RM_STATUS_OK);
        ASSERT_TRUE(waitUntil([&] {
            return callNative("JniGetDiagTestStatus", {row.host, row.port, endless}) != RM_STATUS_ERROR_TEST_RUNNING ||
                   endless["complCycles"].number() > CYCLES;
        })) << "the test must run for more than seven cycles";
        EXPECT_EQ(endless["diagState"], RM_DIAG_STATE_RUNNING);

        // The endless loopback ends when it is cancelled.
        EXPECT_EQ(callNative("JniCancelDiagTest", {row.host, row.port, endless}), RM_STATUS_OK);
        EXPECT_TRUE(waitUntil([&] {
            return callNative("JniGetDiagTestStatus", {row.host, row.port, endless}) == RM_STATUS_OK &&
                   endless["diagState"] == RM_DIAG_STATE_CANCELED;
        })) << "the cancelled test must end";
    }

    // Two natives cancel tests. Only the native for link tests reports that a test does not exist.
    const HBA_NAME name = wwpnOf(port(DIREZOV_G6));
    const Java unknownLoopback = createTest(RM_DIAG_TEST_LOOPBACK);
    const Java unknownLinkTest = createObject("DPortTest").set("testHandle", UNKNOWN_HANDLE);
    EXPECT_EQ(callNative("JniCancelDiagTest", {LOCAL_HOST, name, unknownLoopback}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniCancelDPortTest", {LOCAL_HOST, name, unknownLinkTest}), RM_STATUS_ERROR_INVALID_HANDLE);
}

TEST_F(JniTests, PassesTestResultsToJava)
{
    // The results of a test consist of twelve numbers. The first number is the type of the test.
    const HBA_NAME name = getRemoteWwpn(DIREZOV_G6);
    const std::string otherNumbers = formatWords({
        RM_DIAG_STATE_COMPLETE,
        3,           // requested cycles
        4,           // completed cycles
        5,           // time
        0x16,        // status
        0x01020384,  // additional information
        8,           // cycles with errors
        9,           // errors while sending
        10,          // errors while receiving
        11,          // wrong data
        12,          // link of a trunk
    });
    const Java loopback = createTest(RM_DIAG_TEST_LOOPBACK), cableTest = createTest(RM_DIAG_TEST_TDR);

    // Java receives eight of these numbers: state, time, status, completed cycles, cycles with errors, additional
    // information, errors while sending, and errors while receiving.
    setReply(opcodes::TEST_RESULTS, formatWords({RM_DIAG_TEST_LOOPBACK}) + otherNumbers);
    EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, loopback}), RM_STATUS_OK);
    EXPECT_EQ(loopback.lastArguments("setStatus"),
              (JavaList{RM_DIAG_STATE_COMPLETE, 5, 0x16, 4, 8, 0x01020384, 9, 10}));

    // For a cable test, the additional information consists of the results of four wire pairs. The next four numbers
    // are the lengths of these pairs.
    setReply(opcodes::TEST_RESULTS, formatWords({RM_DIAG_TEST_TDR}) + otherNumbers);
    EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, cableTest}), RM_STATUS_OK);
    EXPECT_EQ(cableTest.lastArguments("setTDRStatus"), (JavaList{RM_DIAG_STATE_COMPLETE, 1, 2, 3, 0x84, 8, 9, 10, 11}));

    // A running loopback already reports results, but a running cable test does not. If the test does not exist, Java
    // receives no results.
    agent.replyNormally();
    for (const RM_STATUS status : {RM_STATUS_ERROR_TEST_RUNNING, RM_STATUS_ERROR_NO_SUCH_TEST}) {
        SCOPED_TRACE(testing::Message() << "status " << status);
        agent.refuse(opcodes::TEST_RESULTS, status);
        EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, cableTest}), status);
        EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, loopback}), status);
    }
    constexpr int ONLY_AFTER_END = 1, AFTER_END_AND_WHILE_RUNNING = 2;  // numbers of calls that set results
    EXPECT_EQ(cableTest.recordedCalls("setTDRStatus").size(), ONLY_AFTER_END);
    EXPECT_EQ(cableTest.lastArguments("setStatus"), nullptr);
    EXPECT_EQ(loopback.recordedCalls("setStatus").size(), AFTER_END_AND_WHILE_RUNNING);
}

TEST_F(JniTests, TraceRouteReportsHopsIfSuccessful)
{
    // A trace route finds the switches between the port and a target. They are called hops.
    constexpr int HOPS = 20;
    sim::Port& localPort = port(DIREZOV_G6);
    const HBA_NAME name = wwpnOf(localPort);
    localPort.changeSetting("fabric.hops", std::to_string(HOPS));
    const auto readFirstTarget = [&] {
        const std::lock_guard lock(localPort);
        return loadLe<HBA_NAME>(sim::targets(localPort)[0].wwpn);
    };

    // The first test reaches its target. The second test keeps the target of createTest(), which does not exist.
    const Java successful = createTest(RM_DIAG_TEST_FTR).set("testTarget", readFirstTarget());
    const Java failed = createTest(RM_DIAG_TEST_FTR);
    for (const Java& test : {successful, failed}) {
        ASSERT_EQ(callNative("JniRunDiagTest", {LOCAL_HOST, name, test}), RM_STATUS_OK);
        EXPECT_EQ(waitForResult("JniGetFTRTestStatus", LOCAL_HOST, name, test), RM_STATUS_OK);
        EXPECT_EQ(test["diagState"], RM_DIAG_STATE_COMPLETE);
    }

    // Java receives the same hops as callers of the management API.
    const auto handle = uint32_t(successful["testHandle"].number());
    rm_diag_results results{};
    _RM_DiagResultsFTR route{};
    ASSERT_EQ(RM_DiagGetResultsFTR(LOCAL_HOST, name, handle, &results, &route), RM_STATUS_OK);
    const Java hops = successful.call("getFTRHopList");
    ASSERT_EQ(hops.size(), HOPS);
    for (int i = 0; i < HOPS; ++i) {
        const auto& [first, second, third] = route.hops[i].entries;
        EXPECT_EQ(hops[i].lastArguments("setFTRHopInfo"),
                  (JavaList{first.port, first.value, second.port, second.value, third.port, third.value}))
            << "hop " << i;
    }

    EXPECT_NE(failed["diagStatus"], RM_DIAG_STATUS_OK);
    EXPECT_EQ(failed.recordedCalls("getFTRHopList").size(), 0) << "after a failure, Java must receive no hops";
}

TEST_F(JniTests, LinkTestReportsPhasesAndResult)
{
    // A link test of a local port passes. Some fields of the Java object are named after their offset in the results,
    // such as wordAt56.
    constexpr int PASSED = 0, FAILED = 1;
    const HBA_NAME localPort = wwpnOf(port(DIREZOV_G6)), remotePort = getRemoteWwpn(DIREZOV_G6);
    const Java test = createObject("DPortTest");
    ASSERT_EQ(callNative("JniRunDPortTest", {LOCAL_HOST, localPort, test}), RM_STATUS_OK);
    ASSERT_TRUE(waitForLinkTest(LOCAL_HOST, localPort, test)) << "the test must end";
    EXPECT_EQ(test["status"], RM_STATUS_OK);
    EXPECT_EQ(test["result"], PASSED);
    EXPECT_EQ(test["wordAt56"], 20);  // the length of the link

    // The remote host reports a test with two phases. The first phase has a latency, and the second phase has errors.
    constexpr uint32_t LATENCY = 12, LOCAL_ERRORS = 1, REMOTE_ERRORS = 3, IGNORED = 9;
    // Each phase begins with three bytes: its result, its number and its flags. Bit 0 of the flags says whether the
    // phase has errors. It is 0 in 0xFE, and 1 in 0xFF.
    const std::string phases = "0102fe00" + formatWords({LATENCY, IGNORED}) +             // first phase
                               "0384ff00" + formatWords({LOCAL_ERRORS, REMOTE_ERRORS}) +  // second phase
                               formatZeroBytes(424);                                      // unused phases

    // The result that Java receives depends on the state and the status of the test. All other numbers are passed to
    // Java unchanged.
    constexpr uint32_t ROUND_TRIP_LATENCY = 1200, LINK_LENGTH = 20, FRAME_SIZE = 0x8840, BUFFERS = 8;
    const struct {
        uint32_t state, status;
        int expectedResult;
    } rows[] = {
        {RM_DIAG_STATE_COMPLETE, RM_DIAG_STATUS_OK, PASSED},
        {RM_DIAG_STATE_COMPLETE, RM_DIAG_STATUS_ERROR_ECHO_FAILED, FAILED},
        {RM_DIAG_STATE_CANCELING, RM_DIAG_STATUS_ERROR_ECHO_FAILED, RM_DIAG_STATE_CANCELING},
        {RM_DIAG_STATE_CANCELED, RM_DIAG_STATUS_OK, RM_DIAG_STATE_CANCELED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "state " << row.state << ", status " << row.status);
        const std::string results = formatZeroBytes(4) +                              // type of the test
                                    formatWords({row.state}) + formatZeroBytes(12) +  // cycles and time
                                    formatWords({row.status}) + formatZeroBytes(24);  // errors
        const std::string resultAndNumberOfPhases = "07020000";  // 7 is the result of the adapter, and is not used
        setReply(opcodes::DPORT_RESULTS,
                 formatZeroBytes(4) + results + resultAndNumberOfPhases +
                     formatWords({ROUND_TRIP_LATENCY, LINK_LENGTH, FRAME_SIZE << 16 | BUFFERS}) + phases);
        EXPECT_EQ(callNative("JniGetDPortTestStatus", {host, remotePort, test}), RM_STATUS_OK);
        EXPECT_EQ(test.lastArguments("update"),
                  (JavaList{RM_STATUS_OK, row.expectedResult, FRAME_SIZE, BUFFERS, ROUND_TRIP_LATENCY, LINK_LENGTH}));
    }

    // Java always receives 32 phases. "byte0" is the result of a phase, and "byte1" its number. A phase has either a
    // latency ("onlyValue"), or local errors ("firstValue") and remote errors ("secondValue").
    constexpr int NO_VALUE = -1;
    const auto getPhase = [&](int index) {
        const Java phase = test["testPhases"][index];
        return JavaList{phase["byte1"], phase["byte0"], phase["onlyValue"], phase["firstValue"], phase["secondValue"]};
    };
    ASSERT_EQ(test["testPhases"].size(), 32);
    EXPECT_EQ(getPhase(0), (JavaList{2, 1, LATENCY, NO_VALUE, NO_VALUE}));
    EXPECT_EQ(getPhase(1), (JavaList{0x84, 3, NO_VALUE, LOCAL_ERRORS, REMOTE_ERRORS}));
    EXPECT_EQ(getPhase(31), (JavaList{0, 0, 0, NO_VALUE, NO_VALUE}));

    // If the results cannot be read, Java only receives the status.
    const Java refused = createObject("DPortTest");
    agent.replyNormally();
    agent.refuse(opcodes::DPORT_RESULTS, RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_EQ(callNative("JniGetDPortTestStatus", {host, remotePort, refused}), RM_STATUS_OK);
    EXPECT_EQ(refused.lastArguments("update"),
              (JavaList{RM_STATUS_ERROR_HW_NOT_SUPPORTED, FAILED, NO_VALUE, NO_VALUE, NO_VALUE, NO_VALUE}));
    EXPECT_EQ(refused.lastArguments("setTestPhases"), nullptr);
}

TEST_F(JniTests, CancelledLinkTestReleasesPort)
{
    const HBA_NAME name = wwpnOf(port(DIREZOV_G6));
    const Java test = createObject("DPortTest");
    ASSERT_EQ(callNative("JniRunDPortTest", {LOCAL_HOST, name, test}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniCancelDPortTest", {LOCAL_HOST, name, test}), RM_STATUS_OK);
    ASSERT_TRUE(waitForLinkTest(LOCAL_HOST, name, test)) << "the cancelled test must end";

    // The cancelled test must have released the port, so that the port can run another test.
    EXPECT_TRUE(waitUntil([&] {
        return callNative("JniRunDiagTest", {LOCAL_HOST, name, createTest(RM_DIAG_TEST_ECHO)}) == RM_STATUS_OK;
    })) << "an echo test must start";
}
