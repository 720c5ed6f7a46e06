// run: simhost --net jni-diag-handles=10.126.0.1 --speed 20
//
// Tests that only the holder of their handle can end, when the front end does not get it, or goes.
#include "jni/diagnostics/tests/DiagnosticsTest.h"
#include "simulation/testing/Timing.h"

using namespace std::chrono_literals;

namespace {

class JniTestHandles : public DiagnosticsTest {
protected:
    JniTestHandles() : DiagnosticsTest("jni-diag-handles=10.126.0.2") {}

    static Java loopback(bool isEndless)
    {
        return createObject("DiagnosticTest")
            .set("testType", 2)
            .set("internalLoopbackFlag", 1)
            .set("testCycles", 1)
            .set("infinite", isEndless)
            .set("testPattern", "");
    }
    static Java start(HBA_NAME where, HBA_NAME name, const Java& test, bool isOfLink = false)
    {
        return callNative(isOfLink ? "JniRunDPortTest" : "JniRunDiagTest", {where, name, test});
    }
    // A port runs one test at a time, and refuses a D_Port test while an earlier one is not finished.
    static void expectToBeFree(HBA_NAME where, HBA_NAME name)
    {
        const Java link = createObject("DPortTest"), next = loopback(false);
        ASSERT_EQ(start(where, name, link, true), 0);
        EXPECT_TRUE(waitUntil([&] {
            return callNative("JniGetDPortTestStatus", {where, name, link}) != 0 || link["status"] != 60;
        }));
        EXPECT_EQ(link["status"], 0);
        ASSERT_EQ(start(where, name, next), 0);
        EXPECT_TRUE(waitUntil([&] { return callNative("JniGetDiagTestStatus", {where, name, next}) != 60; }));
        EXPECT_EQ(next["diagState"], 6);
    }
};

}  // namespace

TEST_F(JniTestHandles, ATestWhoseHandleIsLostIsEnded)
{
    for (const auto& [where, name] : {std::pair{LOCAL_HOST, wwpnOf(port(0xE300))}, {host, remoteWwpnOf(0xE300)}}) {
        for (const bool isOfLink : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << (where == LOCAL_HOST ? "here" : "there") << ", of the link: " << isOfLink);
            failCall("setTestHandle");
            EXPECT_EQ(start(where, name, isOfLink ? createObject("DPortTest") : loopback(true), isOfLink), 1002);
            expectToBeFree(where, name);
        }
    }
}

TEST_F(JniTestHandles, TheUnloadEndsTestsOnOtherHostsWhileOneOfThemIsSilent)
{
    constexpr int CANCEL = 0x129;
    const sim::TestAgent second("jni-diag-handles=10.126.0.3");
    const HBA_NAME name = remoteWwpnOf(0xE300);
    for (const bool isOfLink : {false, true}) {
        for (const uint16_t kind : {0xE300, 0xF400})
            ASSERT_EQ(start(host, remoteWwpnOf(kind), loopback(true)), 0);
        ASSERT_EQ(start(second.host(), name, isOfLink ? createObject("DPortTest") : loopback(true), isOfLink), 0);
        agent.sendOrder("forget");
        agent.sendOrder("silent 129");
        callNative("JniUnloadRmApi");
        EXPECT_EQ(getRequestPayloads({CANCEL}).size(), 1u) << "the time was over";
        agent.sendOrder("normal");

        ASSERT_EQ(callNative("JniLoadRmApi"), 0);
        expectToBeFree(second.host(), name);
        callNative("JniUnloadRmApi");
        EXPECT_GE(getRequestPayloads({CANCEL}).size(), 2u) << "a later unload makes up for it";
        ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    }
}

TEST_F(JniTestHandles, TheUnloadEndsATestThatIsJustBeingStarted)
{
    constexpr int START = 0x125;
    const HBA_NAME name = remoteWwpnOf(0xE300);
    for (const bool isOfLink : {false, true}) {
        agent.sendOrder("normal");
        agent.sendOrder("late 125 1000");
        std::thread starting(
            [&] { start(host, name, isOfLink ? createObject("DPortTest") : loopback(true), isOfLink); });
        while (getRequestPayloads({START}).empty())
            std::this_thread::sleep_for(1ms);
        callNative("JniUnloadRmApi");
        agent.sendOrder("heal 125");
        ASSERT_EQ(callNative("JniLoadRmApi"), 0);
        expectToBeFree(host, name);
        starting.join();
    }
}

TEST_F(JniTestHandles, TheUnloadDoesNotWaitForResultsFromAHostThatFallsSilent)
{
    const HBA_NAME name = remoteWwpnOf(0xE300);
    ASSERT_EQ(start(host, name, createObject("DPortTest"), true), 0);
    agent.sendOrder("silent 720");
    EXPECT_TRUE(canBeDoneWithin(1min, [] {
        callNative("JniUnloadRmApi");
        ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    }));
    agent.sendOrder("normal");
    callNative("JniUnloadRmApi");
    ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    expectToBeFree(host, name);
}

TEST_F(JniTestHandles, TheUnloadEndsAnEndlessTestBesideALinkTestThatTakesLongToEnd)
{
    const HBA_NAME link = remoteWwpnOf(0xE200), endless = remoteWwpnOf(0xE300);
    ASSERT_EQ(start(host, link, createObject("DPortTest"), true), 0);
    ASSERT_EQ(start(host, endless, loopback(true)), 0);
    agent.sendOrder("refuse 720 ff 0 3c");  // it still runs
    callNative("JniUnloadRmApi");
    agent.sendOrder("normal");
    ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    expectToBeFree(host, endless);
    callNative("JniUnloadRmApi");
    ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    expectToBeFree(host, link);
}

TEST_F(JniTestHandles, TheUnloadReleasesAPortBeforeItCancelsTheNextLinkTest)
{
    constexpr int RESULTS = 0x720;
    const HBA_NAME first = remoteWwpnOf(0xE200), second = remoteWwpnOf(0xE300);
    for (const HBA_NAME name : {first, second})
        ASSERT_EQ(start(host, name, createObject("DPortTest"), true), 0);
    agent.sendOrder("forget");
    agent.sendOrder("silent 129");
    agent.sendOrder("after 129 1");
    callNative("JniUnloadRmApi");
    EXPECT_EQ(getRequestPayloads({RESULTS}).size(), 1u) << "the second cancel used up the time";
    agent.sendOrder("normal");
    ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    expectToBeFree(host, first);
    callNative("JniUnloadRmApi");
    ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    expectToBeFree(host, second);
}

TEST_F(JniTestHandles, TheUnloadLeavesAloneWhatHasEnded)
{
    const HBA_NAME name = remoteWwpnOf(0xE300);
    const Java canceled = loopback(true);
    ASSERT_EQ(start(host, name, canceled), 0);
    EXPECT_EQ(callNative("JniCancelDiagTest", {host, name, canceled}), 0);
    expectToBeFree(host, name);
    agent.sendOrder("forget");
    callNative("JniUnloadRmApi");
    EXPECT_THAT(agent.receivedRequests(), testing::IsEmpty());
    ASSERT_EQ(callNative("JniLoadRmApi"), 0);
}
