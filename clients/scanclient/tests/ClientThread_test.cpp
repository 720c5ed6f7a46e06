// run: simhost
// run: threads
#include <ctime>
#include <optional>

#include "clients/scanclient/tests/ClientTest.h"
#include "platform/testing/Timing.h"

using Call = Callbacks::Call;

namespace {

class ClientThread : public ClientTest {};

enum Request { NOTHING, CYCLE, DIRECTED, BOTH };

TEST_F(ClientThread, ReasonsOfCallbacks)
{
    const struct {
        uint32_t mask;
        Request request;
        uint32_t pushed;
        uint32_t reason;  // 0: no call
    } cases[] = {
        {14, NOTHING, 5, 4},  {14, NOTHING, 1, 0},  {14, NOTHING, 13, 12},  // a port changed on directed request
        {14, CYCLE, 7, 6},    {14, CYCLE, 3, 2},    {14, CYCLE, 5, 4},      // the answer is yet to come
        {14, CYCLE, 1, 0},    {14, CYCLE, 20, 4},   {14, DIRECTED, 9, 10}, {14, DIRECTED, 13, 14}, {1, NOTHING, 1, 0},
        {1, NOTHING, 5, 5},   {1, CYCLE, 3, 3},     {1, CYCLE, 7, 7},      {2, NOTHING, 5, 0},     {2, CYCLE, 5, 0},
        {2, CYCLE, 3, 2},     {2, CYCLE, 7, 6},     {4, NOTHING, 5, 4},    {4, CYCLE, 3, 0},       {4, CYCLE, 7, 4},
        {4, DIRECTED, 9, 0},  {8, NOTHING, 5, 4},   {8, DIRECTED, 9, 9},   {8, DIRECTED, 13, 12},  {8, DIRECTED, 1, 1},
        {9, NOTHING, 13, 13}, {9, DIRECTED, 9, 11}, {14, NOTHING, 9, 9},   {14, CYCLE, 9, 9},      {14, BOTH, 9, 9},
        {14, BOTH, 5, 4},     {14, BOTH, 11, 10},   {1, NOTHING, 9, 1},    {2, NOTHING, 9, 0},     {2, BOTH, 9, 0},
    };
    ScriptedDaemon daemon({portBytes(1)});
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << "mask " << row.mask << " request " << row.request << " push " << row.pushed);
        daemon.setPorts({portBytes(1)});
        start(daemon, row.mask);
        daemon.push(5);  // answers the start
        ASSERT_EQ(m_callbacks.take(1).size(), 1u);

        ASSERT_TRUE(!(row.request & CYCLE) || HBADisc_StartDiscoveryCycle());
        ASSERT_TRUE(!(row.request & DIRECTED) || HBADisc_DirectedDiscoveryUpdate({}, 0));
        daemon.setPorts({portBytes(2)});
        daemon.push(row.pushed);

        if (row.reason) {
            EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{row.reason, {2}}}));
        }

        // Every mask hears of a change that answers a request: then no call came before.
        EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
        daemon.setPorts({portBytes(3)});
        daemon.push(7);
        const std::vector<Call> last = m_callbacks.take(1);
        ASSERT_EQ(last.size(), 1u);
        EXPECT_EQ(last[0].ports, std::vector{3});
    }
}

TEST_F(ClientThread, HearsOfACycleThatIsRequestedRightAfterTheStart)
{
    ScriptedDaemon daemon({portBytes(1)});
    HBADisc_RegisterCallBack(Callbacks::callback, 2, &m_callbacks);
    ASSERT_TRUE(HBADisc_Startup(0));
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    daemon.push(3);  // reaches those who are registered by now
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{2, {1}}}));
}

// The process asked for nothing, so an unchanged list is not taken over, and while it pauses a changed one only
// quietly.
TEST_F(ClientThread, PushesThatNobodyAskedFor)
{
    ScriptedDaemon daemon;
    start(daemon, 1);
    daemon.push(1);
    EXPECT_EQ(m_callbacks.take(1).size(), 1u);
    HBADisc_PauseDiscovery();
    daemon.setPorts({portBytes(1)});
    daemon.push(5);
    while (listedPorts() != std::vector{1})
        std::this_thread::yield();
    daemon.setPorts({portBytes(2)});
    daemon.push(1);
    daemon.waitUntilRead();
    HBADisc_StartDiscoveryCycle();
    daemon.setPorts({portBytes(3)});
    daemon.push(3);
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{3, {3}}}));
}

TEST_F(ClientThread, EndOfADaemonDoesNotEndTheRegistration)
{
    std::optional<ScriptedDaemon> daemon;
    daemon.emplace(std::vector{portBytes(1)});
    start(*daemon, 6);
    daemon->push(5);
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{6, {1}}}));
    HBADisc_StartDiscoveryCycle();  // its end will never come

    daemon.emplace(std::vector{portBytes(2)});
    ASSERT_TRUE(daemon->waitForRegistrations(1));
    daemon->push(1);  // nothing new for the daemon, but for us
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{2, {2}}}));
    daemon->push(3);  // the cycle of another client
    daemon->setPorts({portBytes(3)});
    daemon->push(5);
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{4, {3}}}));

    daemon.emplace(std::vector{portBytes(4)});
    ASSERT_TRUE(daemon->waitForRegistrations(1));
    daemon->push(1);
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{2, {4}}}));

    HBADisc_Terminate();
    EXPECT_TRUE(daemon->waitForEnd()) << "unregistered with its new id";
}

// The callback keeps the thread from registering anew until the request has been answered to nobody.
TEST_F(ClientThread, ARequestJustAfterARestartDoesNotEndUnheard)
{
    static std::atomic<bool> isHeld;
    const auto held = [](uint32_t reason, void* callbacks) {
        Callbacks::callback(reason, callbacks);
        isHeld.wait(true);
    };
    for (const Request request : {CYCLE, DIRECTED, NOTHING}) {
        SCOPED_TRACE(request);
        std::optional<ScriptedDaemon> daemon(std::in_place);
        isHeld = true;
        HBADisc_RegisterCallBack(held, 2, &m_callbacks);
        ASSERT_TRUE(HBADisc_Startup(0));
        ASSERT_TRUE(daemon->waitForRegistrations(1));
        daemon->push(1);
        EXPECT_EQ(m_callbacks.take(1).size(), 1u);

        daemon.emplace(std::vector{portBytes(2)});
        EXPECT_TRUE(request != CYCLE || HBADisc_StartDiscoveryCycle());
        EXPECT_TRUE(request != DIRECTED || HBADisc_DirectedDiscoveryUpdate({}, 0));
        EXPECT_TRUE(request == NOTHING || !daemon->nextRequest().empty());
        isHeld = false;
        isHeld.notify_all();

        ASSERT_TRUE(daemon->waitForRegistrations(1));
        daemon->push(3);
        EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{request == DIRECTED ? 10u : 2u, {2}}}));
        HBADisc_Terminate();
        EXPECT_EQ(daemon->nextRequest(), bytesOf(3));
        EXPECT_EQ(daemon->nextRequest().substr(0, 4), bytesOf(request == NOTHING ? 4 : 2)) << "its end, or a cycle";
    }
}

// As when the first cycle ends between the start and the registration, or before a new daemon gets that. No cycles are
// scheduled, so nothing is pushed afterwards.
TEST_F(ClientThread, HearsOfWhatWasPushedBeforeItWasRegistered)
{
    std::optional<ScriptedDaemon> daemon(std::in_place, std::vector{portBytes(1)}, 7);
    ASSERT_TRUE(HBADisc_Startup(0));
    daemon->setPorts({portBytes(2)});
    HBADisc_RegisterCallBack(Callbacks::callback, 14, &m_callbacks);
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{4, {2}}}));
    daemon.emplace(std::vector{portBytes(3)}, 7);
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{4, {3}}}));
    daemon->push(1);
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{2, {3}}})) << "the answer to the start was still to come";

    // A list that does not come whole is asked for again, and the end waits for none.
    daemon->holdNextList();
    HBADisc_RegisterCallBack(Callbacks::callback, 14, &m_callbacks);
    ASSERT_TRUE(daemon->waitForHeldList());
    daemon->setPorts({portBytes(4)});
    EXPECT_TRUE(daemon->sendHeldList(100));
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{4, {4}}}));
    daemon->holdNextList();
    HBADisc_RegisterCallBack(Callbacks::callback, 14, &m_callbacks);
    ASSERT_TRUE(daemon->waitForHeldList());
    HBADisc_Terminate();
    EXPECT_FALSE(daemon->sendHeldList());
}

TEST_F(ClientThread, LateAnswerReplacesNoNewerList)
{
    ScriptedDaemon daemon({portBytes(1)}, 7);
    const auto startLate = [&] {
        daemon.holdNextList();
        std::thread thread([] { EXPECT_TRUE(HBADisc_Startup(0)); });
        EXPECT_TRUE(daemon.waitForHeldList());
        return thread;
    };
    std::thread late = startLate();
    const auto expectAfterIt = [&](int port) {
        EXPECT_TRUE(daemon.sendHeldList());
        late.join();
        EXPECT_EQ(listedPorts(), std::vector{port});
    };
    daemon.setPorts({portBytes(2)});
    EXPECT_TRUE(HBADisc_Startup(0));
    expectAfterIt(2);
    daemon.setPorts({portBytes(3)});
    HBADisc_RegisterCallBack(Callbacks::callback, 4, &m_callbacks);
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{4, {3}}}));

    late = startLate();
    daemon.setPorts({portBytes(4)});
    daemon.push(5);
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{4, {4}}}));
    expectAfterIt(4);

    daemon.holdNextList();
    HBADisc_RegisterCallBack(Callbacks::callback, 4, &m_callbacks);
    ASSERT_TRUE(daemon.waitForHeldList());
    daemon.setPorts({portBytes(5)});
    daemon.push(5);
    EXPECT_EQ(m_callbacks.take(2), (std::vector<Call>{{4, {5}}, {4, {5}}})) << "no push waits for an answer";
}

TEST_F(ClientThread, PushThatEndsEarlyChangesNothing)
{
    ScriptedDaemon daemon(
        {portBytes(1), portBytes(2, {.targets = 3}) + targetBytes("a") + targetBytes("b") + targetBytes("c")});
    start(daemon, 1);
    const size_t whole = 8 + 2 * 340 + 3 * 568;
    int registrations = 1;
    for (const size_t length : {size_t(2), size_t(4), size_t(8), size_t(8 + 340 + 100), whole - 568, whole - 1}) {
        SCOPED_TRACE(length);
        daemon.push(7, length);
        daemon.closeRegistrations();
        ASSERT_TRUE(daemon.waitForRegistrations(++registrations));
        EXPECT_EQ(listedPorts(), (std::vector{1, 2}));
    }
    daemon.setPorts({});
    daemon.push(7);
    EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{7, {}}})) << "the first call";
}

TEST_F(ClientThread, StartsAgainAfterTheEnd)
{
    ScriptedDaemon daemon({portBytes(1)});
    for (int round = 0; round < 5; ++round) {
        start(daemon, 5);
        EXPECT_EQ(listedPorts(), std::vector{1});
        daemon.push(5);
        EXPECT_EQ(m_callbacks.take(1), (std::vector<Call>{{7, {1}}}));
        HBADisc_Terminate();
        EXPECT_TRUE(daemon.waitForEnd());
        EXPECT_EQ(listedPorts(), std::vector<int>());
    }
}

// What a callback uses may go once the termination has returned.
TEST_F(ClientThread, TerminationWaitsForCallbacks)
{
    struct Use {
        std::atomic<bool> entered = false, left = false;
    } use;
    const auto slow = [](uint32_t, void* argument) {
        Use& use = *static_cast<Use*>(argument);
        use.entered = true;
        usleep(100'000);
        use.left = true;
    };
    ScriptedDaemon daemon;
    start(daemon, 1);
    HBADisc_RegisterCallBack(slow, 1, &use);
    ASSERT_TRUE(daemon.waitForRegistrations(2));
    daemon.push(5);
    while (!use.entered)
        std::this_thread::yield();
    HBADisc_Terminate();
    EXPECT_TRUE(use.left);

    // One that ends the client itself is not waited for.
    std::atomic<bool> ended = false;
    const auto last = [](uint32_t, void* argument) {
        HBADisc_Terminate();
        *static_cast<std::atomic<bool>*>(argument) = true;
    };
    HBADisc_RegisterCallBack(last, 1, &ended);
    ASSERT_TRUE(HBADisc_Startup(0));
    ASSERT_TRUE(daemon.waitForRegistrations(3));
    const time_t begin = time(nullptr);
    daemon.push(5);
    while (!ended)
        std::this_thread::yield();
    EXPECT_LT(time(nullptr) - begin, 4);
}

TEST_F(ClientThread, AtMost64Registrations)
{
    ScriptedDaemon daemon;
    HBADisc_RegisterCallBack(Callbacks::callback, 16, &m_callbacks);  // no reason to call, so none to register
    ASSERT_TRUE(HBADisc_Startup(0));
    for (int i = 0; i < 65; ++i)
        HBADisc_RegisterCallBack(Callbacks::callback, 4, &m_callbacks);
    ASSERT_TRUE(daemon.waitForRegistrations(65));
    daemon.push(5);
    EXPECT_EQ(m_callbacks.take(64).size(), 64u);
    daemon.push(5);
    EXPECT_EQ(m_callbacks.take(64).size(), 64u);
    EXPECT_TRUE(m_callbacks.take(0).empty());
    for (int i = 0; i < 65; ++i)
        EXPECT_NE(daemon.nextRequest(), "");
    HBADisc_Terminate();
    for (int i = 0; i < 64; ++i)
        EXPECT_EQ(daemon.nextRequest().substr(0, 4), bytesOf(4));
}

TEST_F(ClientThread, WaitingTakesNoProcessorTime)
{
    HBADisc_RegisterCallBack(Callbacks::callback, 1, &m_callbacks);  // waits for the start
    EXPECT_TRUE(canBeDoneWithin<ProcessorTime>(std::chrono::milliseconds(50), [] { usleep(300'000); }));
}

}  // namespace
