// run: simhost --net jni-diag-handles=10.126.0.1 --speed 20
//
// Tests that only the holder of their handle can end, when the front end does not get it, or goes.
#include "jni/diagnostics/tests/DiagnosticsTest.h"
#include "platform/testing/Timing.h"

using namespace std::chrono_literals;

namespace {

class JniTestHandles : public DiagnosticsTest {
protected:
    JniTestHandles() : DiagnosticsTest("jni-diag-handles=10.126.0.2") {}

    static Java loopback(bool isEndless)
    {
        return make("DiagnosticTest")
            .set("testType", 2)
            .set("internalLoopbackFlag", 1)
            .set("testCycles", 1)
            .set("infinite", isEndless)
            .set("testPattern", "");
    }
    static Java start(HBA_NAME where, HBA_NAME name, const Java& test, bool isOfLink = false)
    {
        return native(isOfLink ? "JniRunDPortTest" : "JniRunDiagTest", {where, name, test});
    }
    // A port runs one test at a time, and refuses a D_Port test while an earlier one is not finished.
    static void expectToBeFree(HBA_NAME where, HBA_NAME name)
    {
        const Java link = make("DPortTest"), next = loopback(false);
        ASSERT_EQ(start(where, name, link, true), 0);
        EXPECT_TRUE(eventually([&] {
            return native("JniGetDPortTestStatus", {where, name, link}) != 0 || link["status"] != 60;
        }));
        EXPECT_EQ(link["status"], 0);
        ASSERT_EQ(start(where, name, next), 0);
        EXPECT_TRUE(eventually([&] { return native("JniGetDiagTestStatus", {where, name, next}) != 60; }));
        EXPECT_EQ(next["diagState"], 6);
    }
};

}  // namespace

TEST_F(JniTestHandles, ATestWhoseHandleIsLostIsEnded)
{
    for (const auto& [where, name] : {std::pair{HERE, nameOf(port(0xE300))}, {host, there(0xE300)}}) {
        for (const bool isOfLink : {false, true}) {
            SCOPED_TRACE(testing::Message() << (where == HERE ? "here" : "there") << ", of the link: " << isOfLink);
            failCall("setTestHandle");
            EXPECT_EQ(start(where, name, isOfLink ? make("DPortTest") : loopback(true), isOfLink), 1002);
            expectToBeFree(where, name);
        }
    }
}

TEST_F(JniTestHandles, TheUnloadEndsTestsOnOtherHostsWhileOneOfThemIsSilent)
{
    constexpr int CANCEL = 0x129;
    const sim::TestAgent second("jni-diag-handles=10.126.0.3");
    const HBA_NAME name = there(0xE300);
    for (const bool isOfLink : {false, true}) {
        for (const uint16_t kind : {0xE300, 0xF400})
            ASSERT_EQ(start(host, there(kind), loopback(true)), 0);
        ASSERT_EQ(start(second.host(), name, isOfLink ? make("DPortTest") : loopback(true), isOfLink), 0);
        agent.tell("forget");
        agent.tell("silent 129");
        native("JniUnloadRmApi");
        EXPECT_EQ(requests({CANCEL}).size(), 1u) << "the time was over";
        agent.tell("normal");

        ASSERT_EQ(native("JniLoadRmApi"), 0);
        expectToBeFree(second.host(), name);
        native("JniUnloadRmApi");
        EXPECT_GE(requests({CANCEL}).size(), 2u) << "a later unload makes up for it";
        ASSERT_EQ(native("JniLoadRmApi"), 0);
    }
}

TEST_F(JniTestHandles, TheUnloadEndsATestThatIsJustBeingStarted)
{
    constexpr int START = 0x125;
    const HBA_NAME name = there(0xE300);
    for (const bool isOfLink : {false, true}) {
        agent.tell("normal");
        agent.tell("late 125 1000");
        std::thread starting([&] { start(host, name, isOfLink ? make("DPortTest") : loopback(true), isOfLink); });
        while (requests({START}).empty())
            std::this_thread::sleep_for(1ms);
        native("JniUnloadRmApi");
        agent.tell("heal 125");
        ASSERT_EQ(native("JniLoadRmApi"), 0);
        expectToBeFree(host, name);
        starting.join();
    }
}

TEST_F(JniTestHandles, TheUnloadDoesNotWaitForResultsFromAHostThatFallsSilent)
{
    const HBA_NAME name = there(0xE300);
    ASSERT_EQ(start(host, name, make("DPortTest"), true), 0);
    agent.tell("silent 720");
    EXPECT_TRUE(canBeDoneWithin(1min, [] {
        native("JniUnloadRmApi");
        ASSERT_EQ(native("JniLoadRmApi"), 0);
    }));
    agent.tell("normal");
    native("JniUnloadRmApi");
    ASSERT_EQ(native("JniLoadRmApi"), 0);
    expectToBeFree(host, name);
}

TEST_F(JniTestHandles, TheUnloadEndsAnEndlessTestBesideALinkTestThatTakesLongToEnd)
{
    const HBA_NAME link = there(0xE200), endless = there(0xE300);
    ASSERT_EQ(start(host, link, make("DPortTest"), true), 0);
    ASSERT_EQ(start(host, endless, loopback(true)), 0);
    agent.tell("refuse 720 ff 0 3c");  // it still runs
    native("JniUnloadRmApi");
    agent.tell("normal");
    ASSERT_EQ(native("JniLoadRmApi"), 0);
    expectToBeFree(host, endless);
    native("JniUnloadRmApi");
    ASSERT_EQ(native("JniLoadRmApi"), 0);
    expectToBeFree(host, link);
}

TEST_F(JniTestHandles, TheUnloadReleasesAPortBeforeItCancelsTheNextLinkTest)
{
    constexpr int RESULTS = 0x720;
    const HBA_NAME first = there(0xE200), second = there(0xE300);
    for (const HBA_NAME name : {first, second})
        ASSERT_EQ(start(host, name, make("DPortTest"), true), 0);
    agent.tell("forget");
    agent.tell("silent 129");
    agent.tell("after 129 1");
    native("JniUnloadRmApi");
    EXPECT_EQ(requests({RESULTS}).size(), 1u) << "the second cancel used up the time";
    agent.tell("normal");
    ASSERT_EQ(native("JniLoadRmApi"), 0);
    expectToBeFree(host, first);
    native("JniUnloadRmApi");
    ASSERT_EQ(native("JniLoadRmApi"), 0);
    expectToBeFree(host, second);
}

TEST_F(JniTestHandles, TheUnloadLeavesAloneWhatHasEnded)
{
    const HBA_NAME name = there(0xE300);
    const Java canceled = loopback(true);
    ASSERT_EQ(start(host, name, canceled), 0);
    EXPECT_EQ(native("JniCancelDiagTest", {host, name, canceled}), 0);
    expectToBeFree(host, name);
    agent.tell("forget");
    native("JniUnloadRmApi");
    EXPECT_THAT(agent.received(), testing::IsEmpty());
    ASSERT_EQ(native("JniLoadRmApi"), 0);
}
