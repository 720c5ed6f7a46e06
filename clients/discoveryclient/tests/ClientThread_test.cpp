// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <ctime>
#include <optional>

#include "clients/discoveryclient/tests/ClientTest.h"
#include "simulation/testing/Timing.h"

using Call = Callbacks::Call;
using Calls = std::vector<Callbacks::Call>;

namespace {

class ClientThread : public ClientTest {};

// What the client requests before the daemon sends a push. A directed update reads a single port again.
enum Request { NO_REQUEST = 0, CYCLE = 1, DIRECTED_UPDATE = 2, BOTH = CYCLE | DIRECTED_UPDATE };

void sendRequests(Request requests)
{
    if (requests & CYCLE) {
        ASSERT_TRUE(HBADisc_StartDiscoveryCycle());
    }
    if (requests & DIRECTED_UPDATE) {
        ASSERT_TRUE(HBADisc_DirectedDiscoveryUpdate({}, ALL_ITEMS));
    }
}

const char* nameOf(Request requests)
{
    const char* const names[] = {"no request", "a cycle", "a directed update", "a cycle and a directed update"};
    return names[requests];
}

TEST_F(ClientThread, CallbackReasonDependsOnMaskRequestAndPush)
{
    // In each row, the client registers a callback with this mask, sends these requests, and receives a push with
    // pushReason. The callback then receives one of these reasons, if the mask allows it:
    //   - FORCED if the push completes a request of this client
    //   - otherwise CHANGED if ports have changed
    //   - otherwise EVERY if a directed update has ended
    // The reason can also contain other flags of the push or of the mask.
    constexpr uint32_t EVERY = DISC_REASON_EVERY, FORCED = DISC_REASON_FORCED, CHANGED = DISC_REASON_CHANGED,
                       DIRECTED = DISC_REASON_DIRECTED, INTERMEDIATE = DISC_REASON_INTERMEDIATE;
    constexpr uint32_t ALL_BUT_EVERY = FORCED | CHANGED | DIRECTED;
    constexpr uint32_t NO_CALLBACK = 0;
    const struct {
        uint32_t mask;
        Request requests;
        uint32_t pushReason;
        uint32_t expectedReason;
    } rows[] = {
        // Without a request, a callback with this mask receives changes, and the ends of updates of a single port
        // (DIRECTED).
        {ALL_BUT_EVERY, NO_REQUEST, EVERY | CHANGED, CHANGED},
        {ALL_BUT_EVERY, NO_REQUEST, EVERY, NO_CALLBACK},
        {ALL_BUT_EVERY, NO_REQUEST, EVERY | CHANGED | DIRECTED, CHANGED | DIRECTED},
        // The end of a requested cycle is always reported.
        {ALL_BUT_EVERY, CYCLE, EVERY | FORCED | CHANGED, FORCED | CHANGED},
        {ALL_BUT_EVERY, CYCLE, EVERY | FORCED, FORCED},
        // These pushes do not belong to the requested cycle, which is still running.
        {ALL_BUT_EVERY, CYCLE, EVERY | CHANGED, CHANGED},
        {ALL_BUT_EVERY, CYCLE, EVERY, NO_CALLBACK},
        {ALL_BUT_EVERY, CYCLE, INTERMEDIATE | CHANGED, CHANGED},
        // The end of a requested update is also reported as FORCED.
        {ALL_BUT_EVERY, DIRECTED_UPDATE, EVERY | DIRECTED, FORCED | DIRECTED},
        {ALL_BUT_EVERY, DIRECTED_UPDATE, EVERY | CHANGED | DIRECTED, FORCED | CHANGED | DIRECTED},

        // A push is ignored if it reports no change and completes no request. This is so even if the mask contains
        // EVERY. If the callback is called, its reason contains EVERY, too.
        {EVERY, NO_REQUEST, EVERY, NO_CALLBACK},
        {EVERY, NO_REQUEST, EVERY | CHANGED, EVERY | CHANGED},
        {EVERY, CYCLE, EVERY | FORCED, EVERY | FORCED},
        {EVERY, CYCLE, EVERY | FORCED | CHANGED, EVERY | FORCED | CHANGED},

        // A callback that wants only FORCED receives only the ends of its own requests.
        {FORCED, NO_REQUEST, EVERY | CHANGED, NO_CALLBACK},
        {FORCED, CYCLE, EVERY | CHANGED, NO_CALLBACK},
        {FORCED, CYCLE, EVERY | FORCED, FORCED},
        {FORCED, CYCLE, EVERY | FORCED | CHANGED, FORCED | CHANGED},

        // A callback that wants only CHANGED receives only changes.
        {CHANGED, NO_REQUEST, EVERY | CHANGED, CHANGED},
        {CHANGED, CYCLE, EVERY | FORCED, NO_CALLBACK},
        {CHANGED, CYCLE, EVERY | FORCED | CHANGED, CHANGED},
        {CHANGED, DIRECTED_UPDATE, EVERY | DIRECTED, NO_CALLBACK},

        // If the mask contains only DIRECTED, the callback receives not only the ends of directed updates, but also
        // changes.
        {DIRECTED, NO_REQUEST, EVERY | CHANGED, CHANGED},
        {DIRECTED, DIRECTED_UPDATE, EVERY | DIRECTED, EVERY | DIRECTED},
        {DIRECTED, DIRECTED_UPDATE, EVERY | CHANGED | DIRECTED, CHANGED | DIRECTED},
        // The first push after the request for a directed update counts as the reply, even if its reason is not
        // DIRECTED.
        {DIRECTED, DIRECTED_UPDATE, EVERY, EVERY},

        // With EVERY in the mask, the end of a directed update is also reported as FORCED, but only if this client has
        // requested the update.
        {EVERY | DIRECTED, NO_REQUEST, EVERY | CHANGED | DIRECTED, EVERY | CHANGED | DIRECTED},
        {EVERY | DIRECTED, DIRECTED_UPDATE, EVERY | DIRECTED, EVERY | FORCED | DIRECTED},

        // The end of a directed update is not reported as FORCED if another client has requested the update, or while
        // a requested cycle is still running. Changes are reported as usual.
        {ALL_BUT_EVERY, NO_REQUEST, EVERY | DIRECTED, EVERY | DIRECTED},
        {ALL_BUT_EVERY, CYCLE, EVERY | DIRECTED, EVERY | DIRECTED},
        {ALL_BUT_EVERY, BOTH, EVERY | DIRECTED, EVERY | DIRECTED},
        {ALL_BUT_EVERY, BOTH, EVERY | CHANGED, CHANGED},
        {ALL_BUT_EVERY, BOTH, EVERY | FORCED | DIRECTED, FORCED | DIRECTED},
        {EVERY, NO_REQUEST, EVERY | DIRECTED, EVERY},
        {FORCED, NO_REQUEST, EVERY | DIRECTED, NO_CALLBACK},
        {FORCED, BOTH, EVERY | DIRECTED, NO_CALLBACK},
    };
    ScriptedDaemon daemon({portBytes(1)});
    for (const auto& row : rows) {
        SCOPED_TRACE("mask " + formatReason(row.mask) + ", requested " + nameOf(row.requests) + ", push with reason " +
                     formatReason(row.pushReason));
        daemon.setPorts({portBytes(1)});
        restartClient(daemon, row.mask);
        daemon.push(CYCLE_WITH_CHANGE);  // the client counts this push as the reply to HBADisc_Startup()
        ASSERT_EQ(m_callbacks.takeCalls(1).size(), 1u);

        sendRequests(row.requests);
        daemon.setPorts({portBytes(2)});
        daemon.push(row.pushReason);
        if (row.expectedReason != NO_CALLBACK) {
            EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = row.expectedReason, .ports = {2}}}));
        }

        // Each callback receives a change at the end of a requested cycle, whatever its mask is. If the push above had
        // caused an unexpected callback, takeCalls() would return that callback here.
        EXPECT_EQ(HBADisc_StartDiscoveryCycle(), CYCLE_STARTED);
        daemon.setPorts({portBytes(3)});
        daemon.push(REQUESTED_CYCLE_WITH_CHANGE);
        const Calls calls = m_callbacks.takeCalls(1);
        ASSERT_EQ(calls.size(), 1u);
        EXPECT_EQ(calls[0].ports, std::vector{3});
    }
}

TEST_F(ClientThread, ReportsCycleThatIsRequestedRightAfterStart)
{
    // A program can request a cycle before the client has registered with the daemon.
    ScriptedDaemon daemon({portBytes(1)});
    HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_FORCED, &m_callbacks);
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), CYCLE_STARTED);

    // This push only reaches clients that have already registered. So HBADisc_StartDiscoveryCycle() must have waited
    // for the registration.
    daemon.push(REQUESTED_CYCLE_WITHOUT_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_FORCED, .ports = {1}}}));
}

TEST_F(ClientThread, PushWithoutRequestChangesListOnlyIfPortsHaveChanged)
{
    // The client uses a pushed list if the daemon reports a change, or if the client is waiting for the end of a
    // request.
    ScriptedDaemon daemon;
    restartClient(daemon, DISC_REASON_EVERY);
    daemon.push(CYCLE_WITHOUT_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(1).size(), 1u) << "the first push must count as the reply to HBADisc_Startup()";

    // While discovery is paused, a changed list replaces the current one without a callback.
    HBADisc_PauseDiscovery();
    daemon.setPorts({portBytes(1)});
    daemon.push(CYCLE_WITH_CHANGE);
    while (listedPorts() != std::vector{1})
        std::this_thread::yield();

    // Without a request, the client ignores a list that is reported as unchanged. waitUntilRead() returns when the
    // client has received this list.
    daemon.setPorts({portBytes(2)});
    daemon.push(CYCLE_WITHOUT_CHANGE);
    daemon.waitUntilRead();

    // The client requests a cycle. At its end, the client must store the list, although it is reported as unchanged.
    // This must be the only callback since HBADisc_PauseDiscovery().
    HBADisc_StartDiscoveryCycle();
    daemon.setPorts({portBytes(3)});
    daemon.push(REQUESTED_CYCLE_WITHOUT_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_EVERY | DISC_REASON_FORCED, .ports = {3}}}));
}

TEST_F(ClientThread, RegistersAgainAfterEndOfDaemon)
{
    // Each list contains a different port, which shows which list the client has received.
    //
    // The client treats the first push of each daemon as the reply to a request, and uses its list even if the daemon
    // reports no change.
    std::optional<ScriptedDaemon> daemon;
    daemon.emplace(std::vector{portBytes(1)});
    restartClient(*daemon, DISC_REASON_FORCED | DISC_REASON_CHANGED);
    daemon->push(CYCLE_WITH_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_FORCED | DISC_REASON_CHANGED, .ports = {1}}}));

    // The client requests a cycle, but the daemon ends before this cycle has finished. The first push of the next
    // daemon must count as the end of the cycle.
    HBADisc_StartDiscoveryCycle();
    daemon.emplace(std::vector{portBytes(2)});
    ASSERT_TRUE(daemon->waitForRegistrations(1));
    daemon->push(CYCLE_WITHOUT_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_FORCED, .ports = {2}}}));

    // The next cycle was requested by another client, so its end causes no callback. The next callback is for a change.
    daemon->push(REQUESTED_CYCLE_WITHOUT_CHANGE);
    daemon->setPorts({portBytes(3)});
    daemon->push(CYCLE_WITH_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_CHANGED, .ports = {3}}}));

    // A third daemon starts. The client always reports the first push of a new daemon as FORCED, even if it is not
    // waiting for a cycle.
    daemon.emplace(std::vector{portBytes(4)});
    ASSERT_TRUE(daemon->waitForRegistrations(1));
    daemon->push(CYCLE_WITHOUT_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_FORCED, .ports = {4}}}));

    HBADisc_Terminate();
    EXPECT_TRUE(daemon->waitForEnd()) << "the client must unregister with the id from the last daemon";
}

TEST_F(ClientThread, ReportsEndOfRequestThatWasSentBeforeRegistration)
{
    // The daemon ends, the client sends a request to a new daemon, and only then registers with the new daemon. So the
    // client may miss the push at the end of this request. Its callback must receive this end nevertheless.
    static std::atomic<bool> isCallbackHeld;
    const auto heldCallback = [](uint32_t reason, void* callbacks) {
        Callbacks::callback(reason, callbacks);
        isCallbackHeld.wait(true);
    };
    const auto releaseCallback = [] {
        isCallbackHeld = false;
        isCallbackHeld.notify_all();
    };
    for (const Request request : {CYCLE, DIRECTED_UPDATE, NO_REQUEST}) {
        SCOPED_TRACE(std::string("requested ") + nameOf(request));

        // The client registers with a first daemon, and receives a push. Its callback does not return yet, so the
        // client thread will not notice when this daemon ends.
        std::optional<ScriptedDaemon> daemon(std::in_place);
        isCallbackHeld = true;
        HBADisc_RegisterCallBack(heldCallback, DISC_REASON_FORCED, &m_callbacks);
        ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
        ASSERT_TRUE(daemon->waitForRegistrations(1));
        daemon->push(CYCLE_WITHOUT_CHANGE);
        EXPECT_EQ(m_callbacks.takeCalls(1).size(), 1u);

        // The first daemon ends, and a new daemon receives the request. After that, the callback returns, and the
        // client registers with the new daemon.
        daemon.emplace(std::vector{portBytes(2)});
        sendRequests(request);
        if (request != NO_REQUEST) {
            EXPECT_NE(daemon->nextRequest(), "") << "the new daemon has not received the request";
        }
        releaseCallback();
        ASSERT_TRUE(daemon->waitForRegistrations(1));

        // The callback must receive the first push of a new daemon as FORCED, even without a request. After the request
        // for a directed update, the reason must also contain DIRECTED.
        daemon->push(REQUESTED_CYCLE_WITHOUT_CHANGE);
        const uint32_t expectedReason =
            request == DIRECTED_UPDATE ? DISC_REASON_FORCED | DISC_REASON_DIRECTED : DISC_REASON_FORCED;
        EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = expectedReason, .ports = {2}}}));

        // The daemon may have finished the request before the registration. So the client must request a cycle right
        // after its registration, which causes a push. Without an earlier request, the next request must be that of
        // HBADisc_Terminate(), UNREGISTER.
        HBADisc_Terminate();
        EXPECT_EQ(takeRequestNames(*daemon, 2),
                  (std::vector<std::string>{"REGISTER", request == NO_REQUEST ? "UNREGISTER" : "START_CYCLE"}));
    }
}

TEST_F(ClientThread, ReportsPushThatWasMissedBeforeRegistration)
{
    // The client misses a push if a cycle ends before its registration. The next push can come much later, so the
    // client requests the list after each registration.
    constexpr uint32_t MASK = DISC_REASON_FORCED | DISC_REASON_CHANGED | DISC_REASON_DIRECTED;

    // The list changes after the start of the client, but before its registration.
    std::optional<ScriptedDaemon> daemon(std::in_place, std::vector{portBytes(1)}, FIRST_CYCLE_HAS_ENDED);
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    daemon->setPorts({portBytes(2)});
    HBADisc_RegisterCallBack(Callbacks::callback, MASK, &m_callbacks);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_CHANGED, .ports = {2}}}));

    // A new daemon has another list. The client registers with this daemon by itself.
    daemon.emplace(std::vector{portBytes(3)}, FIRST_CYCLE_HAS_ENDED);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_CHANGED, .ports = {3}}}));

    // Until now, the client has only requested lists. This is the first push, which the client always reports as
    // FORCED, even if no cycle was requested and nothing has changed.
    daemon->push(CYCLE_WITHOUT_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_FORCED, .ports = {3}}}))
        << "the first push must count as the reply to HBADisc_Startup()";

    // The client requests the list, but receives only a part of it. The client must repeat the request.
    constexpr size_t INCOMPLETE_SIZE = 100;
    daemon->holdNextList();
    HBADisc_RegisterCallBack(Callbacks::callback, MASK, &m_callbacks);
    ASSERT_TRUE(daemon->waitForHeldList());
    daemon->setPorts({portBytes(4)});
    EXPECT_TRUE(daemon->sendHeldList(INCOMPLETE_SIZE));
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_CHANGED, .ports = {4}}}));

    // HBADisc_Terminate() does not wait for the requested list, but closes the connection.
    daemon->holdNextList();
    HBADisc_RegisterCallBack(Callbacks::callback, MASK, &m_callbacks);
    ASSERT_TRUE(daemon->waitForHeldList());
    HBADisc_Terminate();
    EXPECT_FALSE(daemon->sendHeldList()) << "the client must have closed the connection";
}

TEST_F(ClientThread, LateReplyDoesNotReplaceNewerList)
{
    // The daemon replies to a request for the list only after the client has received a newer list, which the late
    // reply must not replace. The number of the port shows which list it is.
    ScriptedDaemon daemon({portBytes(1)}, FIRST_CYCLE_HAS_ENDED);
    // Starts the client on another thread, which waits for the reply until sendLateReply() is called.
    const auto startWithLateReply = [&] {
        daemon.holdNextList();
        std::thread thread([] { EXPECT_TRUE(HBADisc_Startup(UNUSED_INTERVAL)); });
        EXPECT_TRUE(daemon.waitForHeldList());
        return thread;
    };
    const auto sendLateReply = [&](std::thread& lateStart) {
        EXPECT_TRUE(daemon.sendHeldList());
        lateStart.join();
    };

    // While the thread `lateStart` is waiting for the late reply (port 1), the main thread also starts the client, and
    // receives a newer list (port 2).
    std::thread lateStart = startWithLateReply();
    daemon.setPorts({portBytes(2)});
    EXPECT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    sendLateReply(lateStart);
    EXPECT_EQ(listedPorts(), std::vector{2});

    // The client registers, so that it can receive pushes. Then it receives a newer list (port 4) in a push, before the
    // late reply (port 3).
    daemon.setPorts({portBytes(3)});
    HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_CHANGED, &m_callbacks);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_CHANGED, .ports = {3}}}));
    lateStart = startWithLateReply();
    daemon.setPorts({portBytes(4)});
    daemon.push(CYCLE_WITH_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = DISC_REASON_CHANGED, .ports = {4}}}));
    sendLateReply(lateStart);
    EXPECT_EQ(listedPorts(), std::vector{4});

    // The second call of HBADisc_RegisterCallBack() starts a second client thread. This thread requests the list, but
    // never receives the reply. Both client threads must report the next push nevertheless.
    daemon.holdNextList();
    HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_CHANGED, &m_callbacks);
    ASSERT_TRUE(daemon.waitForHeldList());
    daemon.setPorts({portBytes(5)});
    daemon.push(CYCLE_WITH_CHANGE);
    const Callbacks::Call expectedCall = {.reason = DISC_REASON_CHANGED, .ports = {5}};
    EXPECT_EQ(m_callbacks.takeCalls(2), (Calls{expectedCall, expectedCall}));
}

TEST_F(ClientThread, IncompletePushChangesNothing)
{
    // The list has two ports. The second port has three targets.
    constexpr size_t HEADER_SIZE = 8, PORT_SIZE = 340, TARGET_SIZE = 568;
    constexpr size_t LIST_SIZE = HEADER_SIZE + 2 * PORT_SIZE + 3 * TARGET_SIZE;
    ScriptedDaemon daemon(
        {portBytes(1), portBytes(2, {.targets = 3}) + targetBytes("a") + targetBytes("b") + targetBytes("c")});
    restartClient(daemon, DISC_REASON_EVERY);

    // The daemon closes the connection in the middle of each push. The client must register again, and keep its list.
    int registrations = 1;  // restartClient() has registered the client once
    const size_t incompleteSizes[] = {
        2,                              // ends in the first number, the reason of the push
        4,                              // ends before the number of ports
        HEADER_SIZE,                    // ends before the first port
        HEADER_SIZE + PORT_SIZE + 100,  // ends in the second port
        LIST_SIZE - TARGET_SIZE,        // ends before the last target
        LIST_SIZE - 1,                  // ends before the last byte
    };
    for (const size_t size : incompleteSizes) {
        SCOPED_TRACE(testing::Message() << "the first " << size << " bytes");
        daemon.push(REQUESTED_CYCLE_WITH_CHANGE, size);
        daemon.closeRegistrations();
        ASSERT_TRUE(daemon.waitForRegistrations(++registrations));
        EXPECT_EQ(listedPorts(), (std::vector{1, 2}));
    }

    // The first callback must belong to this complete push.
    constexpr uint32_t EXPECTED_REASON = DISC_REASON_EVERY | DISC_REASON_FORCED | DISC_REASON_CHANGED;
    daemon.setPorts({});
    daemon.push(REQUESTED_CYCLE_WITH_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = EXPECTED_REASON, .ports = {}}}))
        << "the incomplete pushes must not cause callbacks";
}

TEST_F(ClientThread, CanBeStartedAgainAfterEnd)
{
    // In each round, the client reports the first push after the start as FORCED, even if no cycle was requested. The
    // reason also contains DISC_REASON_EVERY, because the mask of the callback does.
    constexpr uint32_t EXPECTED_REASON = DISC_REASON_EVERY | DISC_REASON_FORCED | DISC_REASON_CHANGED;
    ScriptedDaemon daemon({portBytes(1)});
    for (int round = 0; round < 5; ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round);
        restartClient(daemon, DISC_REASON_EVERY | DISC_REASON_CHANGED);
        EXPECT_EQ(listedPorts(), std::vector{1});
        daemon.push(CYCLE_WITH_CHANGE);
        EXPECT_EQ(m_callbacks.takeCalls(1), (Calls{{.reason = EXPECTED_REASON, .ports = {1}}}));

        HBADisc_Terminate();
        EXPECT_TRUE(daemon.waitForEnd()) << "the client must end its registration";
        EXPECT_EQ(listedPorts(), std::vector<int>());
    }
}

TEST_F(ClientThread, TerminateWaitsForRunningCallbacks)
{
    // A program may delete the data of its callbacks as soon as HBADisc_Terminate() has returned. So the function must
    // first wait for a callback that is running.
    struct CallbackState {
        std::atomic<bool> hasBegun = false, hasEnded = false;
    } state;
    const auto slowCallback = [](uint32_t, void* argument) {
        CallbackState& state = *static_cast<CallbackState*>(argument);
        state.hasBegun = true;
        usleep(100'000);
        state.hasEnded = true;
    };
    ScriptedDaemon daemon;
    restartClient(daemon, DISC_REASON_EVERY);
    HBADisc_RegisterCallBack(slowCallback, DISC_REASON_EVERY, &state);
    // restartClient() has registered another callback before. The daemon counts all registrations since its start.
    ASSERT_TRUE(daemon.waitForRegistrations(2));
    daemon.push(CYCLE_WITH_CHANGE);
    while (!state.hasBegun)
        std::this_thread::yield();
    HBADisc_Terminate();
    EXPECT_TRUE(state.hasEnded) << "HBADisc_Terminate() has not waited for the callback";

    // Here the callback itself calls HBADisc_Terminate(). If the function waited for the end of this callback, it would
    // wait for itself until a time limit.
    constexpr time_t MAX_SECONDS = 4;
    std::atomic<bool> isTerminated = false;
    const auto terminatingCallback = [](uint32_t, void* argument) {
        HBADisc_Terminate();
        *static_cast<std::atomic<bool>*>(argument) = true;
    };
    HBADisc_RegisterCallBack(terminatingCallback, DISC_REASON_EVERY, &isTerminated);
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    ASSERT_TRUE(daemon.waitForRegistrations(3));
    const time_t begin = time(nullptr);
    daemon.push(CYCLE_WITH_CHANGE);
    while (!isTerminated)
        std::this_thread::yield();
    EXPECT_LT(time(nullptr) - begin, MAX_SECONDS);
}

TEST_F(ClientThread, HasAtMost64Registrations)
{
    // Each call of HBADisc_RegisterCallBack() causes another registration with the daemon. All registrations call the
    // same callback.
    constexpr int MAX_REGISTRATIONS = 64;
    ScriptedDaemon daemon;
    // The client library never reports intermediate events. So it ignores a callback that wants only these, and does
    // not register it with the daemon. This callback does not count.
    HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_INTERMEDIATE, &m_callbacks);
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    for (int i = 0; i < MAX_REGISTRATIONS + 1; ++i)
        HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_CHANGED, &m_callbacks);

    // The client closes the last of its 65 registrations, so each push must cause 64 callbacks. The next calls of
    // takeCalls() would return a 65th callback.
    ASSERT_TRUE(daemon.waitForRegistrations(MAX_REGISTRATIONS + 1));
    daemon.push(CYCLE_WITH_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(MAX_REGISTRATIONS).size(), size_t(MAX_REGISTRATIONS));
    daemon.push(CYCLE_WITH_CHANGE);
    EXPECT_EQ(m_callbacks.takeCalls(MAX_REGISTRATIONS).size(), size_t(MAX_REGISTRATIONS));
    EXPECT_TRUE(m_callbacks.takeCalls(0).empty()) << "a push has caused more than 64 callbacks";

    // The client has sent 65 registrations. HBADisc_Terminate() must end the 64 registrations that the client has kept.
    using Requests = std::vector<std::string>;
    EXPECT_EQ(takeRequestNames(daemon, MAX_REGISTRATIONS + 1), Requests(MAX_REGISTRATIONS + 1, "REGISTER"));
    HBADisc_Terminate();
    EXPECT_EQ(takeRequestNames(daemon, MAX_REGISTRATIONS), Requests(MAX_REGISTRATIONS, "UNREGISTER"));
}

TEST_F(ClientThread, UsesNoProcessorTimeWhileItWaitsForStart)
{
    // The client thread waits for HBADisc_Startup(), which the test never calls. In a busy loop, the thread would use
    // much more than 50 ms of processor time.
    HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_EVERY, &m_callbacks);
    constexpr std::chrono::milliseconds MAX_PROCESSOR_TIME(50);
    const auto sleep = [] { usleep(300'000); };
    EXPECT_TRUE(canBeDoneWithin<ProcessorTime>(MAX_PROCESSOR_TIME, sleep))
        << "the waiting thread uses too much processor time";
}

}  // namespace
