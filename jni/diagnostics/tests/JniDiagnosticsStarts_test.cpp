// run: simhost --net jni-diag-starts=10.117.0.1 --speed 5
#include "HbaApi.h"
#include "RmParams.h"
#include "RmPortControl.h"
#include "jni/diagnostics/tests/DiagnosticsTest.h"
#include "simulation/adapters/FcPort.h"

namespace {

class JniTests : public DiagnosticsTest {
protected:
    static constexpr HBA_NAME TARGET{{1, 2, 3, 4, 5, 6, 7, 8}};
    static constexpr int ABSENT = -1;
    static constexpr int INTERNAL = 1;  // a loopback inside the adapter
    static constexpr bool INFINITE = true;

    JniTests() : DiagnosticsTest("jni-diag-starts=10.117.0.2") {}

    static Java createTest(int kind, int internal = 0, bool infinite = false)
    {
        return createObject("DiagnosticTest")
            .set("testType", kind)
            .set("internalLoopbackFlag", internal)
            .set("testCycles", 7)
            .set("errorAction", 1)
            .set("infinite", infinite)
            .set("testPattern", " 0xA1b2c3x4")
            .set("testTarget", TARGET)
            .set("physPort", 1)
            .set("testHandle", 99);
    }
    static Java waitForResult(const char* name, HBA_NAME host, HBA_NAME port, const Java& test)
    {
        Java status;
        EXPECT_TRUE(waitUntil([&] {
            return (status = callNative(name, {host, port, test})) != RM_STATUS_ERROR_TEST_RUNNING;
        }));
        return status;
    }

    // The ports of the remote host report this diagnostic level and this port state (HBA_PORTSTATE_...). ABSENT means
    // that the attribute is missing. The remote host accepts each test, and replies with the handle 0x1234.
    void setPortState(int level, int state) const
    {
        const auto block = [](const std::string& tag, int value) {
            const auto byte = uint8_t(value);
            return value == ABSENT ? formatZeroBytes(4) : "00000001" + tag + "0004 000000" + hexText(&byte, 1);
        };
        agent.sendOrder("normal");
        setReply("102", block("0220", level));
        setReply("103", block("0306", state));
        setReply("125", "00001234");
        setReply("131", "00001234");
    }
    std::vector<std::string> getStartRequests() const
    {
        constexpr int START_TEST = 0x125, START_TRUNKED_LOOPBACK = 0x131;
        return getRequestPayloads({START_TEST, START_TRUNKED_LOOPBACK});
    }
};

}  // namespace

TEST_F(JniTests, TestAndDiagnosticLevelDetermineRequest)
{
    const HBA_NAME name = getRemoteWwpn(0xE300);
    const std::string allOnes = "ffffffff", zeroWord = formatZeroBytes(4), seven = "00000007" + allOnes,
                      names = formatHex(name) + formatHex(host);
    const std::string plain = names + formatZeroBytes(12), pattern = names + zeroWord + "c3b2a1" + formatZeroBytes(5),
                      noTarget = formatZeroBytes(8);
    const struct {
        int kind, internal, level;
        std::string payload;
    } rows[] = {
        {RM_DIAG_TEST_POST, 0, 4, "00000001 00000001" + zeroWord + zeroWord + noTarget + plain},
        {RM_DIAG_TEST_LOOPBACK, 5, ABSENT, "00000002" + seven + allOnes + noTarget + plain},
        {RM_DIAG_TEST_LOOPBACK, 0, 1, "00000002" + seven + zeroWord + noTarget + plain},
        {RM_DIAG_TEST_LOOPBACK, 5, 2, "00000005" + seven + allOnes + noTarget + pattern},
        {RM_DIAG_TEST_LOOPBACK, 0, 3, "0000000b" + seven + zeroWord + noTarget + pattern},
        {RM_DIAG_TEST_LOOPBACK, 5, 4, "00000005" + seven + allOnes + noTarget + pattern},
        {RM_DIAG_TEST_LOOPBACK, 0, 9, "0000000b" + seven + zeroWord + noTarget + pattern},
        {RM_DIAG_TEST_PCI_LOOPBACK, 0, 1, "00000003" + seven + zeroWord + noTarget + plain},
        {RM_DIAG_TEST_PCI_LOOPBACK, 0, 2, "00000006" + seven + zeroWord + noTarget + pattern},
        {RM_DIAG_TEST_ECHO, 0, 1, "00000004" + seven + zeroWord + formatHex(TARGET) + plain},
        {RM_DIAG_TEST_ECHO, 0, 2, "00000007" + seven + zeroWord + formatHex(TARGET) + pattern},
        {RM_DIAG_TEST_DDR_DMA_LOOPBACK, 1, 0, "00000008" + seven + zeroWord + noTarget + pattern},
        {RM_DIAG_TEST_MAC_LOOPBACK, 1, 0, "00000009" + seven + zeroWord + noTarget + pattern},
        {RM_DIAG_TEST_PHY_LOOPBACK, 1, 0, "0000000a" + seven + zeroWord + noTarget + pattern},
        {RM_DIAG_TEST_EXTERNAL_LOOPBACK, 1, 0, "0000000b" + seven + zeroWord + noTarget + pattern},
        {RM_DIAG_TEST_TDR, 0, 4, "0000000d" + formatZeroBytes(20) + plain},
        {RM_DIAG_TEST_FTR, 0, 4, "00000010" + formatZeroBytes(12) + formatHex(TARGET) + plain},
    };
    for (const auto& [kind, internal, level, payload] : rows) {
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", level " << level);
        setPortState(level, HBA_PORTSTATE_ONLINE);
        const Java test = createTest(kind, internal);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, name, test}), RM_STATUS_OK);
        EXPECT_THAT(getStartRequests(), testing::ElementsAre(formatHex(parseHex(payload))));
        EXPECT_EQ(test["testHandle"], 0x1234);
    }

    // The self test of a PHY is not supported. For other numbers, the native succeeds, but starts nothing.
    setPortState(4, HBA_PORTSTATE_ONLINE);
    EXPECT_EQ(callNative("JniRunDiagTest", {host, name, createTest(RM_DIAG_TEST_MDIO)}), RM_STATUS_ERROR_NOT_SUPPORTED);
    for (const int kind : {-1, 0, 5, 14, 15, 17}) {
        const Java test = createTest(kind);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, name, test}), RM_STATUS_OK);
        EXPECT_EQ(test["testHandle"], 0);
    }
    EXPECT_THAT(getStartRequests(), testing::IsEmpty());
}

TEST_F(JniTests, SendsPatternAsNumberOfEightBytes)
{
    const std::pair<const char*, std::string> rows[] = {{"", formatZeroBytes(8)},
                                                        {"1122334455667788", "8877665544332211"},
                                                        {"-2", "feffffffffffffff"},
                                                        {"a5a5a5a5a5a5a5a5a5", "ffffffffffffff7f"}};
    for (const auto& [text, sent] : rows) {
        setPortState(4, HBA_PORTSTATE_ONLINE);
        EXPECT_EQ(callNative("JniRunDiagTest",
                             {host, getRemoteWwpn(0xE300), createTest(RM_DIAG_TEST_ECHO).set("testPattern", text)}),
                  RM_STATUS_OK);
        EXPECT_THAT(getStartRequests(), testing::ElementsAre(testing::EndsWith(sent))) << text;
    }
}

TEST_F(JniTests, TracesTestAndFailedStart)
{
    setPortState(4, HBA_PORTSTATE_ONLINE);
    callNative("JniSetJniDebugMode", {1});
    testing::internal::CaptureStdout();
    for (const int kind : {RM_DIAG_TEST_ECHO, RM_DIAG_TEST_MDIO})
        callNative("JniRunDiagTest", {host, getRemoteWwpn(0xE300), createTest(kind)});
    const std::string trace = testing::internal::GetCapturedStdout();
    callNative("JniSetJniDebugMode", {0});
    const std::string name = " JNI: Java_RmApiJni_JniRunDiagTest()";
    EXPECT_EQ(trace, name + "\n \t\tRM_DIAG_ECHO\n" + name + "DONE\n" +  //
                         name + "\n \t\tRM_DIAG_MDIO\n" + name + "returning with error: 2\n");
}

TEST_F(JniTests, RefusesExternalTestsWithoutLink)
{
    const struct {
        int kind, internal, state, result;
    } rows[] = {
        // Tests that send data to the fabric need a link.
        {RM_DIAG_TEST_ECHO, 1, HBA_PORTSTATE_UNKNOWN, RM_STATUS_ERROR_LINK_UNAVAILABLE},
        {RM_DIAG_TEST_ECHO, 0, HBA_PORTSTATE_OFFLINE, RM_STATUS_ERROR_LINK_UNAVAILABLE},
        {RM_DIAG_TEST_FTR, 0, HBA_PORTSTATE_LINKDOWN, RM_STATUS_ERROR_LINK_UNAVAILABLE},
        {RM_DIAG_TEST_LOOPBACK, 0, HBA_PORTSTATE_ERROR, RM_STATUS_ERROR_LINK_UNAVAILABLE},
        {RM_DIAG_TEST_LOOPBACK, 0, HBA_PORTSTATE_BYPASSED, RM_STATUS_OK},
        {RM_DIAG_TEST_ECHO, 0, HBA_PORTSTATE_LOOPBACK, RM_STATUS_OK},
        {RM_DIAG_TEST_LOOPBACK, 0, ABSENT, BRIDGE_NO_ATTRIBUTE},
        // All other tests run without a link.
        {RM_DIAG_TEST_EXTERNAL_LOOPBACK, 0, HBA_PORTSTATE_LINKDOWN, RM_STATUS_OK},
        {RM_DIAG_TEST_LOOPBACK, 1, ABSENT, RM_STATUS_OK},
        {RM_DIAG_TEST_LOOPBACK, 1, HBA_PORTSTATE_LINKDOWN, RM_STATUS_OK},
        {RM_DIAG_TEST_POST, 0, HBA_PORTSTATE_LINKDOWN, RM_STATUS_OK},
    };
    for (const auto& [kind, internal, state, result] : rows) {
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", state " << state);
        setPortState(4, state);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, getRemoteWwpn(0xE300), createTest(kind, internal)}), result);
        EXPECT_EQ(getStartRequests().size(), result == RM_STATUS_OK ? 1u : 0u);
    }
}

TEST_F(JniTests, TestsOneLaneOfTrunk)
{
    const HBA_NAME name = getRemoteWwpn(0xF400);
    ASSERT_EQ(RM_SetTrunkMode(host, name, TRUNK_TWO_LINKS), RM_STATUS_OK);
    ASSERT_EQ(RM_ResetHBA(host, name), RM_STATUS_OK);

    // From diagnostic level 4 on, the request also contains the number of the lane. The port needs no link.
    for (const auto& [level, begin] : {std::pair{4, "0000000b0000000200000007"}, {3, "0000000b00000007"}}) {
        setPortState(level, HBA_PORTSTATE_LINKDOWN);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, name, createTest(RM_DIAG_TEST_LOOPBACK)}), RM_STATUS_OK);
        EXPECT_THAT(getStartRequests(), testing::ElementsAre(testing::StartsWith(begin)));
    }

    // If the trunk cannot be read, the port counts as a single port.
    setPortState(4, HBA_PORTSTATE_LINKDOWN);
    agent.sendOrder("refuse 761 ff 0 1");
    EXPECT_EQ(callNative("JniRunDiagTest", {host, name, createTest(RM_DIAG_TEST_LOOPBACK)}),
              RM_STATUS_ERROR_LINK_UNAVAILABLE);
}

TEST_F(JniTests, RepeatsFailedReadsOfLocalTrunk)
{
    const HBA_NAME name = wwpnOf(port(0xF400));
    ASSERT_EQ(RM_SetTrunkMode(LOCAL_HOST, name, TRUNK_TWO_LINKS), RM_STATUS_OK);
    ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, name), RM_STATUS_OK);

    // The native reads the trunk three times at most. If it succeeds, the loopback runs on a lane of the trunk.
    for (const auto& [failures, calls] : {std::pair{2u, 1u}, {3u, 0u}}) {
        sim::resetCallCounts();
        sim::injectFault({.call = "KDL_GetTrunkInfo", .times = failures, .result = 1});
        const Java test = createTest(RM_DIAG_TEST_LOOPBACK, INTERNAL);
        EXPECT_EQ(callNative("JniRunDiagTest", {LOCAL_HOST, name, test}), RM_STATUS_OK);
        EXPECT_EQ(waitForResult("JniGetDiagTestStatus", LOCAL_HOST, name, test), RM_STATUS_OK);
        EXPECT_EQ(sim::callCount(-1, "KDL_ConfigLoopbackV2") > 0, calls > 0) << failures;
    }
}

TEST_F(JniTests, RunsLoopbackAndCancelsEndlessLoopback)
{
    for (const auto& [testHost, name] : {std::pair{LOCAL_HOST, wwpnOf(port(0xE300))}, {host, getRemoteWwpn(0xE300)}}) {
        // A loopback test with seven cycles ends without being cancelled.
        const Java test = createTest(RM_DIAG_TEST_LOOPBACK, INTERNAL);
        ASSERT_EQ(callNative("JniRunDiagTest", {testHost, name, test}), RM_STATUS_OK);
        EXPECT_EQ(waitForResult("JniGetDiagTestStatus", testHost, name, test), RM_STATUS_OK);
        EXPECT_EQ((JavaList{test["diagState"], test["diagStatus"], test["complCycles"]}),
                  (JavaList{RM_DIAG_STATE_COMPLETE, RM_DIAG_STATUS_OK, 7}));

        // An endless loopback runs for more than seven cycles, until it is cancelled.
        const Java endless = createTest(RM_DIAG_TEST_LOOPBACK, INTERNAL, INFINITE);
        ASSERT_EQ(callNative("JniRunDiagTest", {testHost, name, endless}), RM_STATUS_OK);
        ASSERT_TRUE(waitUntil([&, testHost = testHost, name = name] {
            return callNative("JniGetDiagTestStatus", {testHost, name, endless}) != RM_STATUS_ERROR_TEST_RUNNING ||
                   endless["complCycles"].number() > 7;
        }));
        EXPECT_EQ(endless["diagState"], RM_DIAG_STATE_RUNNING);
        EXPECT_EQ(callNative("JniCancelDiagTest", {testHost, name, endless}), RM_STATUS_OK);
        EXPECT_TRUE(waitUntil([&, testHost = testHost, name = name] {
            return callNative("JniGetDiagTestStatus", {testHost, name, endless}) == RM_STATUS_OK &&
                   endless["diagState"] == RM_DIAG_STATE_CANCELED;
        }));
    }

    // Only the native for link tests reports that a test does not exist.
    const HBA_NAME name = wwpnOf(port(0xE300));
    EXPECT_EQ(callNative("JniCancelDiagTest", {LOCAL_HOST, name, createTest(RM_DIAG_TEST_LOOPBACK)}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniCancelDPortTest", {LOCAL_HOST, name, createObject("DPortTest").set("testHandle", 99)}),
              RM_STATUS_ERROR_INVALID_HANDLE);
}

TEST_F(JniTests, PassesResultsToSetterOfTest)
{
    const HBA_NAME name = getRemoteWwpn(0xE300);
    const std::string resultWords =
        "00000006 00000003 00000004 00000005 00000016 01020384 00000008 00000009 0000000a "
        "0000000b 0000000c";
    const Java loopback = createTest(RM_DIAG_TEST_LOOPBACK), cableTest = createTest(RM_DIAG_TEST_TDR);
    setReply("128", "00000002" + resultWords);
    EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, loopback}), RM_STATUS_OK);
    EXPECT_EQ(loopback.lastArguments("setStatus"),
              (JavaList{RM_DIAG_STATE_COMPLETE, 5, 0x16, 4, 8, 0x01020384, 9, 10}));

    setReply("128", "0000000d" + resultWords);
    EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, cableTest}), RM_STATUS_OK);

    // A running loopback also reports results, but a running cable test does not.
    constexpr int OTHER_FAILURE = 61;
    agent.sendOrder("normal");
    for (const int status : {int(RM_STATUS_ERROR_TEST_RUNNING), OTHER_FAILURE}) {
        agent.sendOrder(status == RM_STATUS_ERROR_TEST_RUNNING ? "refuse 128 ff 0 3c" : "refuse 128 ff 0 3d");
        EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, cableTest}), status);
        EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, loopback}), status);
    }
    EXPECT_EQ(cableTest.recordedCalls("setTDRStatus"),
              (JavaList{JavaList{RM_DIAG_STATE_COMPLETE, 1, 2, 3, 0x84, 8, 9, 10, 11}}));
    EXPECT_EQ(cableTest.lastArguments("setStatus"), nullptr);
    EXPECT_EQ(loopback.recordedCalls("setStatus").size(), 2);
}

TEST_F(JniTests, TraceRouteReportsHopsIfSuccessful)
{
    sim::Port& localPort = port(0xE300);
    localPort.changeSetting("fabric.hops", "20");
    const auto target = [&] {
        const std::lock_guard lock(localPort);
        return loadLe<HBA_NAME>(sim::targets(localPort)[0].wwpn);
    }();

    // One test reaches its target. The other test has a target that does not exist.
    const Java test = createTest(RM_DIAG_TEST_FTR).set("testTarget", target), lost = createTest(RM_DIAG_TEST_FTR);
    for (const Java& each : {test, lost}) {
        ASSERT_EQ(callNative("JniRunDiagTest", {LOCAL_HOST, wwpnOf(localPort), each}), RM_STATUS_OK);
        EXPECT_EQ(waitForResult("JniGetFTRTestStatus", LOCAL_HOST, wwpnOf(localPort), each), RM_STATUS_OK);
        EXPECT_EQ(each["diagState"], RM_DIAG_STATE_COMPLETE);
    }

    // Java receives the same hops as the management API.
    rm_diag_results results{};
    _RM_DiagResultsFTR route{};
    ASSERT_EQ(
        RM_DiagGetResultsFTR(LOCAL_HOST, wwpnOf(localPort), uint32_t(test["testHandle"].number()), &results, &route),
        RM_STATUS_OK);
    const Java hops = test.call("getFTRHopList");
    ASSERT_EQ(hops.size(), 20);
    for (int i = 0; i < 20; ++i) {
        const auto& [a, b, c] = route.hops[i].entries;
        EXPECT_EQ(hops[i].lastArguments("setFTRHopInfo"),
                  (JavaList{a.port, a.value, b.port, b.value, c.port, c.value}));
    }

    EXPECT_NE(lost["diagStatus"], RM_DIAG_STATUS_OK);
    EXPECT_EQ(lost.recordedCalls("getFTRHopList").size(), 0);
}

TEST_F(JniTests, LinkTestReportsPhasesAndResult)
{
    const HBA_NAME name = wwpnOf(port(0xE300));
    const Java test = createObject("DPortTest");
    ASSERT_EQ(callNative("JniRunDPortTest", {LOCAL_HOST, name, test}), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil([&] {
        return callNative("JniGetDPortTestStatus", {LOCAL_HOST, name, test}) != RM_STATUS_OK ||
               test["status"] != RM_STATUS_ERROR_TEST_RUNNING;
    }));
    EXPECT_EQ((JavaList{test["status"], test["result"], test["wordAt56"]}), (JavaList{0, 0, 20}));

    // The result depends on the state and the status of the test. The first phase has a latency, the second has errors.
    const std::string phases = "0102fe00 0000000c 00000009 0384ff00 00000001 00000003" + formatZeroBytes(424);
    constexpr int PASSED = 0, FAILED = 1;
    const struct {
        const char *state, *status;
        int outcome;
    } rows[] = {{"6", "0", PASSED},
                {"6", "9", FAILED},
                {"4", "9", RM_DIAG_STATE_CANCELING},
                {"5", "0", RM_DIAG_STATE_CANCELED}};
    for (const auto& [state, status, outcome] : rows) {
        setReply("720", formatZeroBytes(8) + "0000000" + state + formatZeroBytes(12) + "0000000" + status +
                            formatZeroBytes(24) + "07020000 000004b0 00000014 8840 0008" + phases);
        EXPECT_EQ(callNative("JniGetDPortTestStatus", {host, getRemoteWwpn(0xE300), test}), RM_STATUS_OK);
        EXPECT_EQ(test.lastArguments("update"), (JavaList{0, outcome, 0x8840, 8, 1200, 20}));
    }
    ASSERT_EQ(test["testPhases"].size(), 32);
    const auto phase = [&](int i) {
        const Java made = test["testPhases"][i];
        return JavaList{made["byte1"], made["byte0"], made["onlyValue"], made["firstValue"], made["secondValue"]};
    };
    EXPECT_EQ(phase(0), (JavaList{2, 1, 12, -1, -1}));
    EXPECT_EQ(phase(1), (JavaList{0x84, 3, -1, 1, 3}));
    EXPECT_EQ(phase(31), (JavaList{0, 0, 0, -1, -1}));

    // If the results cannot be read, Java receives the status only.
    const Java refused = createObject("DPortTest");
    agent.sendOrder("normal");
    agent.sendOrder("refuse 720 ff 0 f8");
    EXPECT_EQ(callNative("JniGetDPortTestStatus", {host, getRemoteWwpn(0xE300), refused}), RM_STATUS_OK);
    EXPECT_EQ(refused.lastArguments("update"), (JavaList{RM_STATUS_ERROR_HW_NOT_SUPPORTED, FAILED, -1, -1, -1, -1}));
    EXPECT_EQ(refused.lastArguments("setTestPhases"), nullptr);
}

TEST_F(JniTests, CancelledLinkTestReleasesPort)
{
    const HBA_NAME name = wwpnOf(port(0xE300));
    const Java test = createObject("DPortTest");
    ASSERT_EQ(callNative("JniRunDPortTest", {LOCAL_HOST, name, test}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniCancelDPortTest", {LOCAL_HOST, name, test}), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil([&] {
        return callNative("JniGetDPortTestStatus", {LOCAL_HOST, name, test}) != RM_STATUS_OK ||
               test["status"] != RM_STATUS_ERROR_TEST_RUNNING;
    }));
    EXPECT_TRUE(waitUntil([&] {
        return callNative("JniRunDiagTest", {LOCAL_HOST, name, createTest(RM_DIAG_TEST_ECHO)}) == RM_STATUS_OK;
    }));
}
