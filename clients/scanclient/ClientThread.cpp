// What a registration does from its start to its end.
#include <poll.h>

#include <algorithm>

#include "clients/scanclient/Client.h"
#include "clients/scanclient/Connection.h"
#include "daemon/SocketLog.h"

constexpr int MAX_REGISTRATIONS = 64;
constexpr std::chrono::milliseconds RECONNECT_PAUSE(500);

thread_local const DiscoveryClient* DiscoveryClient::m_served = nullptr;

void DiscoveryClient::ClientThread(Registration& self)
{
    m_served = this;
    LogMsg("ClientThread: Waiting for Startup to be finish...");
    if (waitForStartup(self.generation)) {
        LogMsg("ClientThread: Calling ConnectToServer with request of %x...", DISC_REQ_REGISTER);
        Descriptor socket = ConnectToServer(DISC_REQ_REGISTER);
        if (!socket)
            LogErr(0, "ClientThread: ConnectToServer failed");
        // The end of a daemon does not end the registration: the next daemon gets it.
        for (bool isRenewed = false; !socket || receivePushes(self, std::move(socket), isRenewed); isRenewed = true) {
            socket = waitForServer(self.generation);
            if (!socket)
                break;
            setState(STATE_PENDING);
        }
    }
    LogMsg("ClientThread: Calling pthread_exit...");
    std::lock_guard lock(m_lock);
    std::erase(m_registrations, &self);
    m_change.notify_all();
}

bool DiscoveryClient::waitForStartup(uint32_t generation)
{
    std::unique_lock lock(m_lock);
    m_change.wait(lock, [&] { return isStarted() || !isCurrent(generation); });
    return isCurrent(generation);
}

// Waits until a daemon listens that somebody else has started. No connection: the generation has ended.
Descriptor DiscoveryClient::waitForServer(uint32_t generation)
{
    std::unique_lock lock(m_lock);
    while (!m_change.wait_for(lock, RECONNECT_PAUSE, [&] { return !isCurrent(generation); })) {
        lock.unlock();
        if (Descriptor socket = ConnectToRunningServer(DISC_REQ_REGISTER))
            return socket;
        lock.lock();
    }
    return Descriptor();
}

// Returns when the connection is lost; false when the registration cannot go on with another one.
bool DiscoveryClient::receivePushes(Registration& self, Descriptor socket, bool isRenewed)
{
    setConnection(self.connection, std::move(socket));
    bool accepted = true;
    RegistrationId id;
    if (isCurrent(self.generation) && readRegistrationId(self.connection, id)) {
        accepted = RegListAdd(self, id) == 0;
        if (accepted && isRenewed)
            askAgain();
        if (accepted) {
            catchUp(self);
            ProcessDiscoveryData(self, isRenewed);
        } else {
            LogErr(0, "ClientThread: RegListAdd failed");
        }
    }
    setConnection(self.connection, Descriptor());
    return accepted;
}

// The answer to a request may have been pushed while nobody was registered, or have gone with the former daemon. Where
// no cycles are scheduled, nothing else would bring a push in its place.
void DiscoveryClient::askAgain()
{
    if (!(m_state & (STATE_FORCED_CYCLE | STATE_DIRECTED)))
        return;
    int32_t isStarted;  // if not, one is under way
    if (const Descriptor socket = ConnectToRunningServer(DISC_REQ_ON_DEMAND))
        readn(socket.get(), &isStarted, sizeof isStarted);
}

// What was pushed between the last list and the registration has not come here, and where no cycles are scheduled
// nothing else may come for long. So the list is read once. As long as it cannot be had, a push will do as well.
void DiscoveryClient::catchUp(Registration& self)
{
    pollfd push{self.connection.get(), POLLIN, 0};
    while (!readMissedList(self) && poll(&push, 1, int(RECONNECT_PAUSE.count())) <= 0) {
    }
}

static bool isSame(const DiscoveryList& one, const DiscoveryList& other)
{
    const auto bytes = [](PushedPort port) { return pushedBytes(port); };
    return std::ranges::equal(one, other, {}, bytes, bytes);
}

// A daemon that has no descriptor left answers nobody, but still pushes to those who are registered.
static bool isAnsweredBeforePush(const Descriptor& question, const Descriptor& pushes)
{
    pollfd sources[] = {{question.get(), POLLIN, 0}, {pushes.get(), POLLIN, 0}};
    return poll(sources, 2, -1) > 0 && sources[0].revents;
}

// False when it did not come whole. What is pending stays so: this is no answer to it.
bool DiscoveryClient::readMissedList(Registration& self)
{
    const uint64_t number = ++m_lastNumber;
    setConnection(self.question, ConnectToRunningServer(DISC_REQ_GET_LIST));
    Push push;
    const bool isRead = isCurrent(self.generation) && self.question &&
                        isAnsweredBeforePush(self.question, self.connection) &&
                        ReadDiscoveryData(self.question, self.generation, push) == 0;
    setConnection(self.question, Descriptor());
    if (!isRead || !push.reason)  // the first cycle goes on, and its end will be pushed
        return isRead;
    const auto list = std::make_shared<DiscoveryList>(std::move(push.ports));
    const DiscoveryListPtr former = UpdateDiscoveryLists(self.generation, number, list);
    if (former && !isSame(*former, *list) && m_state & STATE_CALLBACKS)
        DoCallBack(self.generation, DISC_REASON_CHANGED, false);
    return true;
}

void DiscoveryClient::setConnection(Descriptor& place, Descriptor connection)
{
    std::lock_guard lock(m_lock);
    place = std::move(connection);
}

bool DiscoveryClient::readRegistrationId(const Descriptor& socket, RegistrationId& id)
{
    LogMsg("ClientThread: calling readn for regid (%d bytes) on socket %d", int(sizeof id), socket.get());
    const int count = readn(socket.get(), &id, sizeof id);
    if (count != sizeof id) {
        LogErr(count < 0 ? errno : 0, "ClientThread: readn failed: trying to read regid");
        return false;
    }
    LogMsg("ClientThread: readn complete (%d bytes) on socket %d, regid = %d", count, socket.get(), int(id));
    return true;
}

// 0, or -1 when no further registration has room. One that has its place keeps it with a new id.
int DiscoveryClient::RegListAdd(Registration& self, RegistrationId id)
{
    std::lock_guard lock(m_lock);
    const auto hasPlace = [](const Registration* registration) { return registration->id != 0; };
    if (!self.id && std::ranges::count_if(m_registrations, hasPlace) >= MAX_REGISTRATIONS) {
        LogErr(0, "RegListAdd: Maximum number of client threads (%d) has been exceeded", MAX_REGISTRATIONS);
        return -1;
    }
    self.id = id;
    m_change.notify_all();
    return 0;
}

// ---- Pushes

int DiscoveryClient::ProcessDiscoveryData(const Registration& self, bool isRenewed)
{
    for (bool first = true; isCurrent(self.generation); first = false) {
        Push push;
        if (ReadDiscoveryData(self.connection, self.generation, push) != 0) {
            if (isCurrent(self.generation))
                LogErr(0, "ProcessDiscoveryData: ReadDiscoveryData failed.");
            return -1;
        }
        if (first && isRenewed && m_state & STATE_DIRECTED)  // its end may have come while nobody was registered
            push.reason |= DISC_REASON_DIRECTED;
        handlePush(self.generation, std::move(push), first);
    }
    return 0;
}

void DiscoveryClient::handlePush(uint32_t generation, Push push, bool first)
{
    if (!isCurrent(generation))  // what is pending by now belongs to the next start
        return;
    const bool changed = push.reason & DISC_REASON_CHANGED;
    // The end of a directed update is always told: who asked for it may have had other pushes in between.
    const bool directed = push.reason & DISC_REASON_DIRECTED;
    if (directed)
        clearState(STATE_DIRECTED);
    const bool pending = takePending(push.reason, first);
    if (!changed && !directed && !pending)
        return;
    UpdateDiscoveryLists(generation, ++m_lastNumber, std::make_shared<DiscoveryList>(std::move(push.ports)));
    if (directed || pending || m_state & STATE_CALLBACKS)
        DoCallBack(generation, push.reason, pending);
}

// Whether the push answers a request of this process. It is then no longer waited for. The first push after a new
// registration counts as the end of a forced cycle: the real one may have come while nobody was registered. As long as
// such a cycle goes on, no other answer is told as its end.
bool DiscoveryClient::takePending(uint32_t reason, bool first)
{
    uint32_t answered = STATE_PENDING;
    if (first || reason & DISC_REASON_FORCED)
        answered |= STATE_FORCED_CYCLE;
    const uint32_t before = m_state.fetch_and(~answered);
    return before & answered && !(before & ~answered & STATE_FORCED_CYCLE);
}

// What the callback is told; 0: it is not called. All but pending, which tells that the push answers a request of this
// process, are HbaDiscReason bits.
static uint32_t callbackReason(uint32_t mask, uint32_t pushed, bool pending)
{
    const uint32_t every = mask & DISC_REASON_EVERY, changed = pushed & DISC_REASON_CHANGED;
    if (pending && mask & (DISC_REASON_FORCED | DISC_REASON_EVERY))
        return DISC_REASON_FORCED | changed | every | (pushed & DISC_REASON_DIRECTED);
    const uint32_t directed = mask & pushed & DISC_REASON_DIRECTED;
    if (changed && mask & (DISC_REASON_CHANGED | DISC_REASON_DIRECTED | DISC_REASON_EVERY))
        return DISC_REASON_CHANGED | directed | every;
    if (mask & (DISC_REASON_EVERY | DISC_REASON_DIRECTED))
        return DISC_REASON_EVERY | directed;
    return 0;
}

void DiscoveryClient::DoCallBack(uint32_t generation, uint32_t pushed, bool pending)
{
    std::unique_lock lock(m_lock);
    const auto callback = m_callback;
    void* const userArgument = m_userArgument;
    const uint32_t reason = callbackReason(m_mask, pushed, pending);
    lock.unlock();
    if (callback && reason && isCurrent(generation))
        callback(reason, userArgument);
}
