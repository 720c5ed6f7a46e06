// run: simhost --net jni-diag-handles=10.126.0.1 --speed 20
//
// Some diagnostic tests run until somebody cancels them, and this needs their handle. The bridge must do so if Java
// does not receive the handle, and when the bridge is unloaded.
#include "jni/diagnostics/tests/DiagnosticsTest.h"
#include "simulation/testing/Timing.h"

using namespace std::chrono_literals;

namespace {

class JniTestHandles : public DiagnosticsTest {
protected:
    JniTestHandles() : DiagnosticsTest("jni-diag-handles=10.126.0.2") {}

    static Java createLoopback(bool isEndless)
    {
        return createObject("DiagnosticTest")
            .set("testType", RM_DIAG_TEST_LOOPBACK)
            .set("internalLoopbackFlag", 1)
            .set("testCycles", 1)
            .set("infinite", isEndless)
            .set("testPattern", "");
    }
    static Java start(HBA_NAME testHost, HBA_NAME name, const Java& test, bool isLinkTest = false)
    {
        return callNative(isLinkTest ? "JniRunDPortTest" : "JniRunDiagTest", {testHost, name, test});
    }
    // Expects that no other test is running on the port: a port runs only one test at a time, and refuses a link test
    // while an earlier test has not finished.
    static void expectPortIsFree(HBA_NAME testHost, HBA_NAME name)
    {
        const Java linkTest = createObject("DPortTest"), next = createLoopback(false);
        ASSERT_EQ(start(testHost, name, linkTest, true), RM_STATUS_OK);
        EXPECT_TRUE(waitUntil([&] {
            return callNative("JniGetDPortTestStatus", {testHost, name, linkTest}) != RM_STATUS_OK ||
                   linkTest["status"] != RM_STATUS_ERROR_TEST_RUNNING;
        }));
        EXPECT_EQ(linkTest["status"], 0);
        ASSERT_EQ(start(testHost, name, next), RM_STATUS_OK);
        EXPECT_TRUE(waitUntil([&] {
            return callNative("JniGetDiagTestStatus", {testHost, name, next}) != RM_STATUS_ERROR_TEST_RUNNING;
        }));
        EXPECT_EQ(next["diagState"], RM_DIAG_STATE_COMPLETE);
    }
};

}  // namespace

TEST_F(JniTestHandles, CancelsTestIfJavaCannotStoreHandle)
{
    for (const auto& [testHost, name] : {std::pair{LOCAL_HOST, wwpnOf(port(0xE300))}, {host, getRemoteWwpn(0xE300)}}) {
        for (const bool isLinkTest : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << (testHost == LOCAL_HOST ? "local" : "remote") << " host, link test: " << isLinkTest);
            failCall("setTestHandle");
            EXPECT_EQ(start(testHost, name, isLinkTest ? createObject("DPortTest") : createLoopback(true), isLinkTest),
                      BRIDGE_EXCEPTION);
            expectPortIsFree(testHost, name);
        }
    }
}

TEST_F(JniTestHandles, UnloadCancelsTestsOnOtherHostsWhileOneDoesNotReply)
{
    constexpr int CANCEL = 0x129;
    const sim::TestAgent second("jni-diag-handles=10.126.0.3");
    const HBA_NAME name = getRemoteWwpn(0xE300);
    for (const bool isLinkTest : {false, true}) {
        for (const uint16_t kind : {0xE300, 0xF400})
            ASSERT_EQ(start(host, getRemoteWwpn(kind), createLoopback(true)), RM_STATUS_OK);
        ASSERT_EQ(start(second.host(), name, isLinkTest ? createObject("DPortTest") : createLoopback(true), isLinkTest),
                  RM_STATUS_OK);
        // The first host does not reply to the first cancellation. So the unload gives up before it cancels the second
        // test.
        agent.sendOrder("forget");
        agent.sendOrder("silent 129");
        callNative("JniUnloadRmApi");
        EXPECT_EQ(getRequestPayloads({CANCEL}).size(), 1u) << "there was no time left for another request";
        agent.sendOrder("normal");

        // The test on the second host has been cancelled. The next unload also cancels those on the first host.
        ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
        expectPortIsFree(second.host(), name);
        callNative("JniUnloadRmApi");
        EXPECT_GE(getRequestPayloads({CANCEL}).size(), 2u) << "the next unload must cancel the remaining tests";
        ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    }
}

TEST_F(JniTestHandles, UnloadCancelsTestThatIsBeingStarted)
{
    constexpr int START = 0x125;
    const HBA_NAME name = getRemoteWwpn(0xE300);
    for (const bool isLinkTest : {false, true}) {
        agent.sendOrder("normal");
        agent.sendOrder("late 125 1000");  // replies to the start after one second
        std::thread starting(
            [&] { start(host, name, isLinkTest ? createObject("DPortTest") : createLoopback(true), isLinkTest); });
        while (getRequestPayloads({START}).empty())
            std::this_thread::sleep_for(1ms);
        callNative("JniUnloadRmApi");
        agent.sendOrder("heal 125");
        ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
        expectPortIsFree(host, name);
        starting.join();
    }
}

TEST_F(JniTestHandles, UnloadDoesNotWaitForHostThatStopsReplying)
{
    const HBA_NAME name = getRemoteWwpn(0xE300);
    ASSERT_EQ(start(host, name, createObject("DPortTest"), true), RM_STATUS_OK);
    agent.sendOrder("silent 720");  // does not send the results
    EXPECT_TRUE(canBeDoneWithin(1min, [] {
        callNative("JniUnloadRmApi");
        ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    }));
    agent.sendOrder("normal");
    callNative("JniUnloadRmApi");
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    expectPortIsFree(host, name);
}

TEST_F(JniTestHandles, UnloadCancelsEndlessTestBesideSlowLinkTest)
{
    const HBA_NAME linkTest = getRemoteWwpn(0xE200), endless = getRemoteWwpn(0xE300);
    ASSERT_EQ(start(host, linkTest, createObject("DPortTest"), true), RM_STATUS_OK);
    ASSERT_EQ(start(host, endless, createLoopback(true)), RM_STATUS_OK);
    agent.sendOrder("refuse 720 ff 0 3c");  // reports that the link test is still running
    callNative("JniUnloadRmApi");
    agent.sendOrder("normal");
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    expectPortIsFree(host, endless);
    callNative("JniUnloadRmApi");
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    expectPortIsFree(host, linkTest);
}

TEST_F(JniTestHandles, UnloadReleasesPortBeforeItCancelsNextLinkTest)
{
    constexpr int RESULTS = 0x720;
    const HBA_NAME first = getRemoteWwpn(0xE200), second = getRemoteWwpn(0xE300);
    for (const HBA_NAME name : {first, second})
        ASSERT_EQ(start(host, name, createObject("DPortTest"), true), RM_STATUS_OK);
    // The host replies to the first cancellation, but not to the second.
    agent.sendOrder("forget");
    agent.sendOrder("silent 129");
    agent.sendOrder("after 129 1");
    callNative("JniUnloadRmApi");
    EXPECT_EQ(getRequestPayloads({RESULTS}).size(), 1u) << "the second cancellation takes the remaining time";
    agent.sendOrder("normal");
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    expectPortIsFree(host, first);
    callNative("JniUnloadRmApi");
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    expectPortIsFree(host, second);
}

TEST_F(JniTestHandles, UnloadSendsNoRequestForFinishedTests)
{
    const HBA_NAME name = getRemoteWwpn(0xE300);
    const Java canceled = createLoopback(true);
    ASSERT_EQ(start(host, name, canceled), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniCancelDiagTest", {host, name, canceled}), RM_STATUS_OK);
    expectPortIsFree(host, name);
    agent.sendOrder("forget");
    callNative("JniUnloadRmApi");
    EXPECT_THAT(agent.receivedRequests(), testing::IsEmpty());
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
}
