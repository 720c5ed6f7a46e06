// run: simhost --net jni-diag-starts=10.117.0.1 --speed 5
#include "RmParams.h"
#include "RmPortControl.h"
#include "jni/diagnostics/tests/DiagnosticsTest.h"
#include "simulation/adapters/FcPort.h"

namespace {

class JniTests : public DiagnosticsTest {
protected:
    static constexpr HBA_NAME FAR{{1, 2, 3, 4, 5, 6, 7, 8}};
    static constexpr int ABSENT = -1;

    JniTests() : DiagnosticsTest("jni-diag-starts=10.117.0.2") {}

    static Java request(int kind, int internal = 0, bool infinite = false)
    {
        return createObject("DiagnosticTest")
            .set("testType", kind)
            .set("internalLoopbackFlag", internal)
            .set("testCycles", 7)
            .set("errorAction", 1)
            .set("infinite", infinite)
            .set("testPattern", " 0xA1b2c3x4")
            .set("testTarget", FAR)
            .set("physPort", 1)
            .set("testHandle", 99);
    }
    static Java poll(const char* name, HBA_NAME host, HBA_NAME port, const Java& test)
    {
        Java status;
        EXPECT_TRUE(waitUntil([&] { return (status = callNative(name, {host, port, test})) != 60; }));
        return status;
    }

    // The agent's ports have just these attributes.
    void pretend(int level, int state) const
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
    std::vector<std::string> starts() const { return getRequestPayloads({0x125, 0x131}); }
};

}  // namespace

TEST_F(JniTests, KindAndLevelChooseTheRequest)
{
    const HBA_NAME name = remoteWwpnOf(0xE300);
    const std::string yes = "ffffffff", no = formatZeroBytes(4), seven = "00000007" + yes,
                      names = formatHex(name) + formatHex(host);
    const std::string plain = names + formatZeroBytes(12), pattern = names + no + "c3b2a1" + formatZeroBytes(5),
                      nobody = formatZeroBytes(8);
    const struct {
        int kind, internal, level;
        std::string payload;
    } rows[] = {
        {1, 0, 4, "00000001 00000001" + no + no + nobody + plain},
        {2, 5, ABSENT, "00000002" + seven + yes + nobody + plain},
        {2, 0, 1, "00000002" + seven + no + nobody + plain},
        {2, 5, 2, "00000005" + seven + yes + nobody + pattern},
        {2, 0, 3, "0000000b" + seven + no + nobody + pattern},
        {2, 5, 4, "00000005" + seven + yes + nobody + pattern},
        {2, 0, 9, "0000000b" + seven + no + nobody + pattern},
        {3, 0, 1, "00000003" + seven + no + nobody + plain},
        {3, 0, 2, "00000006" + seven + no + nobody + pattern},
        {4, 0, 1, "00000004" + seven + no + formatHex(FAR) + plain},
        {4, 0, 2, "00000007" + seven + no + formatHex(FAR) + pattern},
        {8, 1, 0, "00000008" + seven + no + nobody + pattern},
        {9, 1, 0, "00000009" + seven + no + nobody + pattern},
        {10, 1, 0, "0000000a" + seven + no + nobody + pattern},
        {11, 1, 0, "0000000b" + seven + no + nobody + pattern},
        {13, 0, 4, "0000000d" + formatZeroBytes(20) + plain},
        {16, 0, 4, "00000010" + formatZeroBytes(12) + formatHex(FAR) + plain},
    };
    for (const auto& [kind, internal, level, payload] : rows) {
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", level " << level);
        pretend(level, 2);
        const Java test = request(kind, internal);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, name, test}), 0);
        EXPECT_THAT(starts(), testing::ElementsAre(formatHex(parseHex(payload))));
        EXPECT_EQ(test["testHandle"], 0x1234);
    }

    pretend(4, 2);
    EXPECT_EQ(callNative("JniRunDiagTest", {host, name, request(12)}), 2);
    for (const int kind : {-1, 0, 5, 14, 15, 17}) {
        const Java test = request(kind);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, name, test}), 0);
        EXPECT_EQ(test["testHandle"], 0);
    }
    EXPECT_THAT(starts(), testing::IsEmpty());
}

TEST_F(JniTests, ThePatternIsANumberOfEightBytes)
{
    const std::pair<const char*, std::string> rows[] = {{"", formatZeroBytes(8)},
                                                        {"1122334455667788", "8877665544332211"},
                                                        {"-2", "feffffffffffffff"},
                                                        {"a5a5a5a5a5a5a5a5a5", "ffffffffffffff7f"}};
    for (const auto& [text, sent] : rows) {
        pretend(4, 2);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, remoteWwpnOf(0xE300), request(4).set("testPattern", text)}), 0);
        EXPECT_THAT(starts(), testing::ElementsAre(testing::EndsWith(sent))) << text;
    }
}

TEST_F(JniTests, TheTraceTellsTheKindAndHowTheStartWent)
{
    pretend(4, 2);
    callNative("JniSetJniDebugMode", {1});
    testing::internal::CaptureStdout();
    for (const int kind : {4, 12})
        callNative("JniRunDiagTest", {host, remoteWwpnOf(0xE300), request(kind)});
    const std::string trace = testing::internal::GetCapturedStdout();
    callNative("JniSetJniDebugMode", {0});
    const std::string name = " JNI: Java_RmApiJni_JniRunDiagTest()";
    EXPECT_EQ(trace, name + "\n \t\tRM_DIAG_ECHO\n" + name + "DONE\n" +  //
                         name + "\n \t\tRM_DIAG_MDIO\n" + name + "returning with error: 2\n");
}

TEST_F(JniTests, ThoseThatLeaveTheAdapterNeedItsLink)
{
    const struct {
        int kind, internal, state, result;
    } rows[] = {{4, 1, 1, 253}, {4, 0, 3, 253},       {16, 0, 6, 253},   {2, 0, 7, 253}, {2, 0, 4, 0}, {4, 0, 8, 0},
                {11, 0, 6, 0},  {2, 0, ABSENT, 1004}, {2, 1, ABSENT, 0}, {2, 1, 6, 0},   {1, 0, 6, 0}};
    for (const auto& [kind, internal, state, result] : rows) {
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", state " << state);
        pretend(4, state);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, remoteWwpnOf(0xE300), request(kind, internal)}), result);
        EXPECT_EQ(starts().size(), result == 0 ? 1u : 0u);
    }
}

TEST_F(JniTests, OnATrunkALoopbackRunsOnOneLane)
{
    const HBA_NAME name = remoteWwpnOf(0xF400);
    ASSERT_EQ(RM_SetTrunkMode(host, name, 1), 0u);
    ASSERT_EQ(RM_ResetHBA(host, name), 0u);
    for (const auto& [level, begin] : {std::pair{4, "0000000b0000000200000007"}, {3, "0000000b00000007"}}) {
        pretend(level, 6);
        EXPECT_EQ(callNative("JniRunDiagTest", {host, name, request(2)}), 0);
        EXPECT_THAT(starts(), testing::ElementsAre(testing::StartsWith(begin)));
    }
    pretend(4, 6);
    agent.sendOrder("refuse 761 ff 0 1");
    EXPECT_EQ(callNative("JniRunDiagTest", {host, name, request(2)}), 253);
}

TEST_F(JniTests, ATrunkOfThisHostThatIsSilentForAMomentIsStillOne)
{
    const HBA_NAME name = wwpnOf(port(0xF400));
    ASSERT_EQ(RM_SetTrunkMode(LOCAL_HOST, name, 1), 0u);
    ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, name), 0u);
    for (const auto& [failures, calls] : {std::pair{2u, 1u}, {3u, 0u}}) {
        sim::resetCallCounts();
        sim::injectFault({.call = "KDL_GetTrunkInfo", .times = failures, .result = 1});
        const Java test = request(2, 1);
        EXPECT_EQ(callNative("JniRunDiagTest", {LOCAL_HOST, name, test}), 0);
        EXPECT_EQ(poll("JniGetDiagTestStatus", LOCAL_HOST, name, test), 0);
        EXPECT_EQ(sim::callCount(-1, "KDL_ConfigLoopbackV2") > 0, calls > 0) << failures;
    }
}

TEST_F(JniTests, ALoopbackIsPolledToItsEndAndAnEndlessOneCancelled)
{
    for (const auto& [where, name] : {std::pair{LOCAL_HOST, wwpnOf(port(0xE300))}, {host, remoteWwpnOf(0xE300)}}) {
        const Java test = request(2, 1);
        ASSERT_EQ(callNative("JniRunDiagTest", {where, name, test}), 0);
        EXPECT_EQ(poll("JniGetDiagTestStatus", where, name, test), 0);
        EXPECT_EQ((JavaList{test["diagState"], test["diagStatus"], test["complCycles"]}), (JavaList{6, 0, 7}));

        const Java endless = request(2, 1, true);
        ASSERT_EQ(callNative("JniRunDiagTest", {where, name, endless}), 0);
        ASSERT_TRUE(waitUntil([&, where = where, name = name] {
            return callNative("JniGetDiagTestStatus", {where, name, endless}) != 60 ||
                   endless["complCycles"].number() > 7;
        }));
        EXPECT_EQ(endless["diagState"], 2);
        EXPECT_EQ(callNative("JniCancelDiagTest", {where, name, endless}), 0);
        EXPECT_TRUE(waitUntil([&, where = where, name = name] {
            return callNative("JniGetDiagTestStatus", {where, name, endless}) == 0 && endless["diagState"] == 5;
        }));
    }
    const HBA_NAME name = wwpnOf(port(0xE300));
    EXPECT_EQ(callNative("JniCancelDiagTest", {LOCAL_HOST, name, request(2)}), 0);
    EXPECT_EQ(callNative("JniCancelDPortTest", {LOCAL_HOST, name, createObject("DPortTest").set("testHandle", 99)}), 3);
}

TEST_F(JniTests, ResultsReachTheSetterOfTheirKind)
{
    const HBA_NAME name = remoteWwpnOf(0xE300);
    const std::string counts =
        "00000006 00000003 00000004 00000005 00000016 01020384 00000008 00000009 0000000a "
        "0000000b 0000000c";
    const Java loopback = request(2), cable = request(13);
    setReply("128", "00000002" + counts);
    EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, loopback}), 0);
    EXPECT_EQ(loopback.lastArguments("setStatus"), (JavaList{6, 5, 0x16, 4, 8, 0x01020384, 9, 10}));

    setReply("128", "0000000d" + counts);
    EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, cable}), 0);
    agent.sendOrder("normal");
    for (const int status : {60, 61}) {
        agent.sendOrder(status == 60 ? "refuse 128 ff 0 3c" : "refuse 128 ff 0 3d");
        EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, cable}), status);
        EXPECT_EQ(callNative("JniGetDiagTestStatus", {host, name, loopback}), status);
    }
    EXPECT_EQ(cable.recordedCalls("setTDRStatus"), (JavaList{JavaList{6, 1, 2, 3, 0x84, 8, 9, 10, 11}}));
    EXPECT_EQ(cable.lastArguments("setStatus"), nullptr);
    EXPECT_EQ(loopback.recordedCalls("setStatus").size(), 2);
}

TEST_F(JniTests, ATraceRouteTellsItsHopsWhenItHasPassed)
{
    sim::Port& own = port(0xE300);
    own.changeSetting("fabric.hops", "20");
    const auto target = [&] {
        const std::lock_guard lock(own);
        return loadLe<HBA_NAME>(sim::targets(own)[0].wwpn);
    }();
    const Java test = request(16).set("testTarget", target), lost = request(16);
    for (const Java& each : {test, lost}) {
        ASSERT_EQ(callNative("JniRunDiagTest", {LOCAL_HOST, wwpnOf(own), each}), 0);
        EXPECT_EQ(poll("JniGetFTRTestStatus", LOCAL_HOST, wwpnOf(own), each), 0);
        EXPECT_EQ(each["diagState"], 6);
    }
    rm_diag_results results{};
    _RM_DiagResultsFTR route{};
    ASSERT_EQ(RM_DiagGetResultsFTR(LOCAL_HOST, wwpnOf(own), uint32_t(test["testHandle"].number()), &results, &route),
              0u);
    const Java hops = test.call("getFTRHopList");
    ASSERT_EQ(hops.size(), 20);
    for (int i = 0; i < 20; ++i) {
        const auto& [a, b, c] = route.hops[i].entries;
        EXPECT_EQ(hops[i].lastArguments("setFTRHopInfo"),
                  (JavaList{a.port, a.value, b.port, b.value, c.port, c.value}));
    }
    EXPECT_NE(lost["diagStatus"], 0);
    EXPECT_EQ(lost.recordedCalls("getFTRHopList").size(), 0);
}

TEST_F(JniTests, ADPortTestTellsItsPhasesAndItsOutcome)
{
    const HBA_NAME name = wwpnOf(port(0xE300));
    const Java test = createObject("DPortTest");
    ASSERT_EQ(callNative("JniRunDPortTest", {LOCAL_HOST, name, test}), 0);
    ASSERT_TRUE(waitUntil([&] {
        return callNative("JniGetDPortTestStatus", {LOCAL_HOST, name, test}) != 0 || test["status"] != 60;
    }));
    EXPECT_EQ((JavaList{test["status"], test["result"], test["wordAt56"]}), (JavaList{0, 0, 20}));

    const std::string phases = "0102fe00 0000000c 00000009 0384ff00 00000001 00000003" + formatZeroBytes(424);
    const struct {
        const char *state, *status;
        int outcome;
    } rows[] = {{"6", "0", 0}, {"6", "9", 1}, {"4", "9", 4}, {"5", "0", 5}};
    for (const auto& [state, status, outcome] : rows) {
        setReply("720", formatZeroBytes(8) + "0000000" + state + formatZeroBytes(12) + "0000000" + status +
                            formatZeroBytes(24) + "07020000 000004b0 00000014 8840 0008" + phases);
        EXPECT_EQ(callNative("JniGetDPortTestStatus", {host, remoteWwpnOf(0xE300), test}), 0);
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

    const Java refused = createObject("DPortTest");
    agent.sendOrder("normal");
    agent.sendOrder("refuse 720 ff 0 f8");
    EXPECT_EQ(callNative("JniGetDPortTestStatus", {host, remoteWwpnOf(0xE300), refused}), 0);
    EXPECT_EQ(refused.lastArguments("update"), (JavaList{248, 1, -1, -1, -1, -1}));
    EXPECT_EQ(refused.lastArguments("setTestPhases"), nullptr);
}

TEST_F(JniTests, ACancelledDPortTestGivesTheLinkBack)
{
    const HBA_NAME name = wwpnOf(port(0xE300));
    const Java test = createObject("DPortTest");
    ASSERT_EQ(callNative("JniRunDPortTest", {LOCAL_HOST, name, test}), 0);
    EXPECT_EQ(callNative("JniCancelDPortTest", {LOCAL_HOST, name, test}), 0);
    ASSERT_TRUE(waitUntil([&] {
        return callNative("JniGetDPortTestStatus", {LOCAL_HOST, name, test}) != 0 || test["status"] != 60;
    }));
    EXPECT_TRUE(waitUntil([&] { return callNative("JniRunDiagTest", {LOCAL_HOST, name, request(4)}) == 0; }));
}
