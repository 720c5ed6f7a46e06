// CTest runs this file on a simulated host: --net jni-diag-handles=10.126.0.1 --clock-speed 20
// docs/testing.md explains these options.
//
// Endless loopbacks and link tests keep a port busy until Java ends them. The library must end them itself if Java does
// not receive the handle of the test, and when the library is unloaded.
#include "jni/diagnostics/tests/DiagnosticsTest.h"
#include "simulation/testing/Timing.h"

using namespace std::chrono_literals;

namespace {

class JniTestHandles : public DiagnosticsTest {
protected:
    enum TestKind { ENDLESS_LOOPBACK, SHORT_LOOPBACK, LINK_TEST };

    JniTestHandles() : DiagnosticsTest("jni-diag-handles=10.126.0.2") {}

    static Java createTest(TestKind kind)
    {
        if (kind == LINK_TEST)
            return createObject("DPortTest");
        return createObject("DiagnosticTest")
            .set("testType", RM_DIAG_TEST_LOOPBACK)
            .set("internalLoopbackFlag", 1)
            .set("testCycles", 1)
            .set("infinite", kind == ENDLESS_LOOPBACK)
            .set("testPattern", "");
    }
    static Java start(HBA_NAME testHost, HBA_NAME name, TestKind kind, const Java& test)
    {
        return callNative(kind == LINK_TEST ? "JniRunDPortTest" : "JniRunDiagTest", {testHost, name, test});
    }
    static Java start(HBA_NAME testHost, HBA_NAME name, TestKind kind)
    {
        return start(testHost, name, kind, createTest(kind));
    }
    static std::string getTitle(TestKind kind) { return kind == LINK_TEST ? "link test" : "endless loopback"; }

    // Expects that no other test is running on the port: a port runs only one test at a time, and refuses a link test
    // while an earlier test has not finished.
    static void expectPortIsFree(HBA_NAME testHost, HBA_NAME name)
    {
        const Java linkTest = createTest(LINK_TEST);
        ASSERT_EQ(start(testHost, name, LINK_TEST, linkTest), RM_STATUS_OK);
        EXPECT_TRUE(waitUntil([&] {
            return callNative("JniGetDPortTestStatus", {testHost, name, linkTest}) != RM_STATUS_OK ||
                   linkTest["status"] != RM_STATUS_ERROR_TEST_RUNNING;
        })) << "the link test must end";
        EXPECT_EQ(linkTest["status"], RM_STATUS_OK);

        const Java loopback = createTest(SHORT_LOOPBACK);
        ASSERT_EQ(start(testHost, name, SHORT_LOOPBACK, loopback), RM_STATUS_OK);
        EXPECT_TRUE(waitUntil([&] {
            return callNative("JniGetDiagTestStatus", {testHost, name, loopback}) != RM_STATUS_ERROR_TEST_RUNNING;
        })) << "the loopback must end";
        EXPECT_EQ(loopback["diagState"], RM_DIAG_STATE_COMPLETE);
    }

    // The fixture has loaded the library before the test. With these functions, a test unloads it and loads it again.
    static void unloadLibrary() { callNative("JniUnloadRmApi"); }
    static void loadLibraryAgain() { ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK); }

    size_t countCancellations() const { return getRequestPayloads({opcodes::CANCEL_TEST}).size(); }
};

}  // namespace

TEST_F(JniTestHandles, CancelsTestIfJavaCannotStoreHandle)
{
    // The Java method that receives the handle throws an exception. Only the native can cancel the test now.
    for (const auto& [testHost, name] :
         {std::pair{LOCAL_HOST, wwpnOf(port(DIREZOV_G6))}, {host, getRemoteWwpn(DIREZOV_G6)}}) {
        for (const TestKind kind : {ENDLESS_LOOPBACK, LINK_TEST}) {
            SCOPED_TRACE(getTitle(kind) + (testHost == LOCAL_HOST ? " on the local host" : " on the remote host"));
            makeCallFail("setTestHandle");
            EXPECT_EQ(start(testHost, name, kind), BRIDGE_EXCEPTION);
            expectPortIsFree(testHost, name);
        }
    }
}

TEST_F(JniTestHandles, UnloadCancelsTestsOnOtherHostsWhileOneDoesNotReply)
{
    const sim::TestAgent secondAgent("jni-diag-handles=10.126.0.3");
    const HBA_NAME secondHost = secondAgent.host(), portOfSecondHost = getRemoteWwpn(DIREZOV_G6);
    for (const TestKind kind : {ENDLESS_LOOPBACK, LINK_TEST}) {
        // Two tests are running on the first host (`agent`), and one on the second host. The ports of both hosts have
        // the same names.
        SCOPED_TRACE(getTitle(kind) + " on the second host");
        ASSERT_EQ(start(host, getRemoteWwpn(DIREZOV_G6), ENDLESS_LOOPBACK), RM_STATUS_OK);
        ASSERT_EQ(start(host, getRemoteWwpn(ZEVUDE), ENDLESS_LOOPBACK), RM_STATUS_OK);
        ASSERT_EQ(start(secondHost, portOfSecondHost, kind), RM_STATUS_OK);

        // The first host does not reply to the first cancellation. So the unload gives up before it cancels the other
        // test of this host.
        forgetReceivedRequests();
        agent.carryOutWithoutReply(opcodes::CANCEL_TEST);
        unloadLibrary();
        EXPECT_EQ(countCancellations(), 1u) << "there was no time left for another request";
        agent.replyNormally();

        // But the unload has cancelled the test on the second host.
        loadLibraryAgain();
        expectPortIsFree(secondHost, portOfSecondHost);

        // The first host replies again. The next unload must cancel both of its tests.
        unloadLibrary();
        EXPECT_GE(countCancellations(), 2u);
        loadLibraryAgain();
    }
}

TEST_F(JniTestHandles, UnloadCancelsTestThatIsBeingStarted)
{
    constexpr int DELAY_MS = 1000;
    const HBA_NAME name = getRemoteWwpn(DIREZOV_G6);
    for (const TestKind kind : {ENDLESS_LOOPBACK, LINK_TEST}) {
        SCOPED_TRACE(getTitle(kind));

        // The remote host has received the request that starts the test, but has not replied yet. So nobody knows the
        // handle of the test when the unload begins.
        agent.replyNormally();  // also clears the list of received requests
        agent.delayReplies(opcodes::START_TEST, DELAY_MS);
        std::thread starting([&] { start(host, name, kind); });
        while (getRequestPayloads({opcodes::START_TEST}).empty())
            std::this_thread::sleep_for(1ms);
        unloadLibrary();

        // From now on, replies are not delayed, so that a further test can start at once.
        agent.replyNormallyTo(opcodes::START_TEST);
        loadLibraryAgain();
        expectPortIsFree(host, name);
        starting.join();
    }
}

TEST_F(JniTestHandles, UnloadDoesNotWaitForHostThatStopsReplying)
{
    // A link test is running, and the host does not reply when its results are read.
    const HBA_NAME name = getRemoteWwpn(DIREZOV_G6);
    ASSERT_EQ(start(host, name, LINK_TEST), RM_STATUS_OK);
    agent.carryOutWithoutReply(opcodes::DPORT_RESULTS);
    EXPECT_TRUE(canBeDoneWithin(1min, [] {
        unloadLibrary();
        loadLibraryAgain();
    })) << "the unload must give up";

    // The host replies again. The next unload must end the test.
    agent.replyNormally();
    unloadLibrary();
    loadLibraryAgain();
    expectPortIsFree(host, name);
}

TEST_F(JniTestHandles, UnloadCancelsEndlessTestBesideSlowLinkTest)
{
    const HBA_NAME slowPort = getRemoteWwpn(DIREZOV_G5), endlessPort = getRemoteWwpn(DIREZOV_G6);
    ASSERT_EQ(start(host, slowPort, LINK_TEST), RM_STATUS_OK);
    ASSERT_EQ(start(host, endlessPort, ENDLESS_LOOPBACK), RM_STATUS_OK);

    // The unload cancels the link test, but the host reports that this test is still running. So the unload waits in
    // vain for its results. It must still cancel the endless loopback.
    agent.refuse(opcodes::DPORT_RESULTS, RM_STATUS_ERROR_TEST_RUNNING);
    unloadLibrary();
    agent.replyNormally();
    loadLibraryAgain();
    expectPortIsFree(host, endlessPort);

    // Now the link test can end. The next unload must read its results, which releases the port.
    unloadLibrary();
    loadLibraryAgain();
    expectPortIsFree(host, slowPort);
}

TEST_F(JniTestHandles, UnloadReleasesPortBeforeItCancelsNextLinkTest)
{
    const HBA_NAME firstPort = getRemoteWwpn(DIREZOV_G5), secondPort = getRemoteWwpn(DIREZOV_G6);
    for (const HBA_NAME name : {firstPort, secondPort})
        ASSERT_EQ(start(host, name, LINK_TEST), RM_STATUS_OK);

    // The host does not reply to the second cancellation. Before the unload waits for this reply, it must read the
    // results of the first test, because this releases the port.
    forgetReceivedRequests();
    agent.carryOutWithoutReply(opcodes::CANCEL_TEST);
    agent.sendOrder(std::string("after ") + opcodes::CANCEL_TEST + " 1");  // one normal reply first
    unloadLibrary();
    EXPECT_EQ(getRequestPayloads({opcodes::DPORT_RESULTS}).size(), 1u);
    agent.replyNormally();
    loadLibraryAgain();
    expectPortIsFree(host, firstPort);

    // The host replies again. The library still has the second test in its list, so the next unload must end this test.
    unloadLibrary();
    loadLibraryAgain();
    expectPortIsFree(host, secondPort);
}

TEST_F(JniTestHandles, UnloadSendsNoRequestForFinishedTests)
{
    // Java cancels an endless loopback. Then expectPortIsFree() runs two more tests, which end by themselves.
    const HBA_NAME name = getRemoteWwpn(DIREZOV_G6);
    const Java canceled = createTest(ENDLESS_LOOPBACK);
    ASSERT_EQ(start(host, name, ENDLESS_LOOPBACK, canceled), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniCancelDiagTest", {host, name, canceled}), RM_STATUS_OK);
    expectPortIsFree(host, name);

    forgetReceivedRequests();
    unloadLibrary();
    EXPECT_THAT(agent.receivedRequests(), testing::IsEmpty());
    loadLibraryAgain();
}
