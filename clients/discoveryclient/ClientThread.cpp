// The client threads. Each client thread registers with the daemon, receives pushes, and calls the callback.
#include <poll.h>

#include <algorithm>

#include "clients/discoveryclient/Client.h"
#include "clients/discoveryclient/Connection.h"
#include "daemon/SocketLog.h"

constexpr int MAX_REGISTRATIONS = 64;
constexpr std::chrono::milliseconds RECONNECT_PAUSE(500);

thread_local const DiscoveryClient* DiscoveryClient::m_clientOfThread = nullptr;

// Each client thread runs this function. It registers with the daemon, and handles pushes until Terminate() is called.
void DiscoveryClient::ClientThread(Registration& registration)
{
    m_clientOfThread = this;
    LogMsg("ClientThread: Waiting for Startup to be finish...");
    if (waitUntilDiscoveryStarted(registration.session)) {
        LogMsg("ClientThread: Calling ConnectToServer with request of %x...", DISC_REQ_REGISTER);
        Descriptor socket = ConnectToServer(DISC_REQ_REGISTER);
        if (!socket)
            LogErr(0, "ClientThread: ConnectToServer failed");
        bool isReconnect = false;
        for (;;) {
            if (socket) {
                const bool isAccepted = registerAndReceivePushes(registration, std::move(socket), isReconnect);
                if (!isAccepted)  // this process has too many registrations
                    break;
            }
            // The daemon could not be reached, or has ended. Wait for the next daemon, and register again.
            socket = waitForDaemonAndReconnect(registration.session);
            if (!socket)  // Terminate() has been called
                break;
            isReconnect = true;
            // Treat the first push of the new daemon as the reply to a request. So its list becomes the current list,
            // even if the new daemon does not report a change.
            setStateBits(STATE_PENDING);
        }
    }
    LogMsg("ClientThread: Calling pthread_exit...");
    std::lock_guard lock(m_lock);
    std::erase(m_registrations, &registration);
    m_change.notify_all();
}

// Waits until Startup() has read the first list of ports from the daemon. Returns false if Terminate() is called
// instead.
bool DiscoveryClient::waitUntilDiscoveryStarted(uint32_t session)
{
    std::unique_lock lock(m_lock);
    m_change.wait(lock, [&] { return isStarted() || hasSessionEnded(session); });
    return !hasSessionEnded(session);
}

// Waits until another daemon is running, connects to it, and sends the request to register. This function does not
// start a daemon itself. Returns an empty descriptor if Terminate() is called.
Descriptor DiscoveryClient::waitForDaemonAndReconnect(uint32_t session)
{
    std::unique_lock lock(m_lock);
    while (!m_change.wait_for(lock, RECONNECT_PAUSE, [&] { return hasSessionEnded(session); })) {
        lock.unlock();
        if (Descriptor socket = ConnectToRunningServer(DISC_REQ_REGISTER))
            return socket;
        lock.lock();
    }
    return Descriptor();
}

// Handles pushes until the connection is lost or Terminate() is called. Returns false if this process already has too
// many registrations: the thread must then end.
bool DiscoveryClient::registerAndReceivePushes(Registration& registration, Descriptor socket, bool isReconnect)
{
    setConnection(registration.pushConnection, std::move(socket));
    bool accepted = true;
    RegistrationId id;
    if (!hasSessionEnded(registration.session) && readRegistrationId(registration.pushConnection, id)) {
        accepted = RegListAdd(registration, id) == 0;
        if (accepted && isReconnect)
            requestDiscoveryCycleIfPushMayBeLost();
        if (accepted) {
            refreshPortListWithRetries(registration);
            ProcessDiscoveryData(registration, isReconnect);
        } else {
            LogErr(0, "ClientThread: RegListAdd failed");
        }
    }
    setConnection(registration.pushConnection, Descriptor());
    return accepted;
}

// After a reconnection, the push that reports the end of an earlier request may be lost. So the function requests a
// discovery cycle, which causes another push. Scheduled cycles can be switched off.
void DiscoveryClient::requestDiscoveryCycleIfPushMayBeLost()
{
    if (!(m_state & (STATE_FORCED_CYCLE | STATE_DIRECTED)))
        return;
    int32_t isNewCycle;  // ignored, because a push also follows if another cycle is already running
    if (const Descriptor socket = ConnectToRunningServer(DISC_REQ_ON_DEMAND))
        readn(socket.get(), &isNewCycle, sizeof isNewCycle);
}

// Reads the current list of the daemon, which may have changed before the registration. After a failure, tries again
// until a push arrives, because a push contains the current list.
void DiscoveryClient::refreshPortListWithRetries(Registration& registration)
{
    pollfd pushSource{registration.pushConnection.get(), POLLIN, 0};
    while (!refreshPortList(registration)) {
        const bool hasPush = poll(&pushSource, 1, int(RECONNECT_PAUSE.count())) > 0;
        if (hasPush)
            return;
    }
}

// Compares the bytes that the daemon sends for each port, because PushedPort has no operator==.
static bool haveSamePorts(const DiscoveryList& first, const DiscoveryList& second)
{
    const auto bytes = [](PushedPort port) { return serializePushedPort(port); };
    return std::ranges::equal(first, second, {}, bytes, bytes);
}

// Returns false if a push arrives before the requested list. A daemon that has run out of file descriptors does not
// reply to the request, but still sends pushes.
static bool waitForListUnlessPushComesFirst(const Descriptor& listConnection, const Descriptor& pushConnection)
{
    constexpr int NO_TIME_LIMIT = -1;
    pollfd sources[] = {{listConnection.get(), POLLIN, 0}, {pushConnection.get(), POLLIN, 0}};
    const pollfd& listSource = sources[0];
    return poll(sources, std::size(sources), NO_TIME_LIMIT) > 0 && listSource.revents;
}

// Requests the list from the daemon, and reads it. Returns false if the list could not be read completely.
bool DiscoveryClient::requestPortList(Registration& registration, Push& push)
{
    setConnection(registration.listConnection, ConnectToRunningServer(DISC_REQ_GET_LIST));
    const bool isRead = !hasSessionEnded(registration.session) && registration.listConnection &&
                        waitForListUnlessPushComesFirst(registration.listConnection, registration.pushConnection) &&
                        ReadDiscoveryData(registration.listConnection, registration.session, push) == 0;
    setConnection(registration.listConnection, Descriptor());
    return isRead;
}

// Requests the list from the daemon, makes it the current list, and calls the callback if the list has changed. Returns
// false if the list could not be read completely.
bool DiscoveryClient::refreshPortList(Registration& registration)
{
    const uint64_t listNumber = ++m_lastListNumber;
    Push push;
    if (!requestPortList(registration, push))
        return false;
    // Reason 0 means that discovery has not reported any event to the daemon yet. Ignore this list, because the daemon
    // will push a new list after the first event.
    if (!push.reason)
        return true;
    const auto list = std::make_shared<DiscoveryList>(std::move(push.ports));
    const DiscoveryListPtr formerList = UpdateDiscoveryLists(registration.session, listNumber, list);
    if (formerList && !haveSamePorts(*formerList, *list) && !isPaused())
        DoCallBack(registration.session, DISC_REASON_CHANGED, /* completesRequest */ false);
    return true;
}

// Sets one of the two connections of a registration. Other threads may read them, so this needs the lock.
void DiscoveryClient::setConnection(Descriptor& destination, Descriptor connection)
{
    std::lock_guard lock(m_lock);
    destination = std::move(connection);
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

// Stores the id that the daemon has assigned to this registration. Returns -1 if this process already has
// MAX_REGISTRATIONS registrations. A registration that only gets a new id is not counted again.
int DiscoveryClient::RegListAdd(Registration& registration, RegistrationId id)
{
    std::lock_guard lock(m_lock);
    const auto hasId = [](const Registration* other) { return other->id != 0; };
    if (!registration.id && std::ranges::count_if(m_registrations, hasId) >= MAX_REGISTRATIONS) {
        LogErr(0, "RegListAdd: Maximum number of client threads (%d) has been exceeded", MAX_REGISTRATIONS);
        return -1;
    }
    registration.id = id;
    m_change.notify_all();
    return 0;
}

// ---- Pushes

// Handles pushes until the connection is lost or Terminate() is called. Returns 0 if Terminate() was called between two
// pushes, and otherwise -1.
int DiscoveryClient::ProcessDiscoveryData(const Registration& registration, bool isReconnect)
{
    for (bool isFirstPush = true; !hasSessionEnded(registration.session); isFirstPush = false) {
        Push push;
        if (ReadDiscoveryData(registration.pushConnection, registration.session, push) != 0) {
            if (!hasSessionEnded(registration.session))
                LogErr(0, "ProcessDiscoveryData: ReadDiscoveryData failed.");
            return -1;
        }
        // The push at the end of a directed update may have been lost with the former connection. So the first push
        // after a reconnection replaces it.
        if (isFirstPush && isReconnect && m_state & STATE_DIRECTED)
            push.reason |= DISC_REASON_DIRECTED;
        handlePushFromDaemon(registration.session, std::move(push), isFirstPush);
    }
    return 0;
}

// Stores the pushed list, and calls the callback. Ignores a push that reports neither a change nor the end of a
// request.
void DiscoveryClient::handlePushFromDaemon(uint32_t session, Push push, bool isFirstPush)
{
    if (hasSessionEnded(session))  // after Terminate(), the next Startup() may already use m_state
        return;
    const bool isChanged = push.reason & DISC_REASON_CHANGED;
    const bool isDirected = push.reason & DISC_REASON_DIRECTED;  // a directed update has ended: a port was read again
    if (isDirected)
        clearStateBits(STATE_DIRECTED);
    const bool completesRequest = clearCompletedRequests(push.reason, isFirstPush);
    if (!isChanged && !isDirected && !completesRequest)
        return;
    UpdateDiscoveryLists(session, ++m_lastListNumber, std::make_shared<DiscoveryList>(std::move(push.ports)));
    // During a pause, the callback is still called at the end of a directed update, and at the end of a request of this
    // process.
    if (isDirected || completesRequest || !isPaused())
        DoCallBack(session, push.reason, completesRequest);
}

// Clears the state bits of the requests that this push completes, and returns whether there was such a request:
// - STATE_PENDING: a start or a directed update. Any push completes it.
// - STATE_FORCED_CYCLE: a requested cycle. A push with DISC_REASON_FORCED completes it. So does the first push after a
//   registration, because the push at the end of the cycle may have been missed.
//
// Returns false while a requested cycle is still running. Otherwise the callback would receive DISC_REASON_FORCED too
// early.
bool DiscoveryClient::clearCompletedRequests(uint32_t reason, bool isFirstPush)
{
    uint32_t completed = STATE_PENDING;
    if (isFirstPush || reason & DISC_REASON_FORCED)
        completed |= STATE_FORCED_CYCLE;
    const uint32_t formerState = m_state.fetch_and(~completed);
    const bool hasCompletedRequest = formerState & completed;
    const bool isWaitingForCycle = formerState & ~completed & STATE_FORCED_CYCLE;
    return hasCompletedRequest && !isWaitingForCycle;
}

// Returns the reason to pass to the callback, or 0 if the callback must not be called. A callback can receive more than
// its mask contains. Existing programs may rely on this, so do not change it.
static uint32_t selectCallbackReason(uint32_t mask, uint32_t pushReason, bool completesRequest)
{
    const uint32_t everyBit = mask & DISC_REASON_EVERY;
    // The end of a request is reported as FORCED, also to a callback that wants only EVERY.
    if (completesRequest && mask & (DISC_REASON_FORCED | DISC_REASON_EVERY))
        return DISC_REASON_FORCED | everyBit | (pushReason & (DISC_REASON_CHANGED | DISC_REASON_DIRECTED));

    // A change of the list is reported as CHANGED, also to a callback that wants only EVERY or DIRECTED.
    const uint32_t directedBit = mask & pushReason & DISC_REASON_DIRECTED;
    const bool isChanged = pushReason & DISC_REASON_CHANGED;
    if (isChanged && mask & (DISC_REASON_CHANGED | DISC_REASON_DIRECTED | DISC_REASON_EVERY))
        return DISC_REASON_CHANGED | directedBit | everyBit;

    // Any other push is reported as EVERY, also to a callback that wants only DIRECTED.
    if (mask & (DISC_REASON_EVERY | DISC_REASON_DIRECTED))
        return DISC_REASON_EVERY | directedBit;
    return 0;
}

// Calls the callback of the program if its mask allows this. completesRequest says whether the push completes a request
// of this process.
void DiscoveryClient::DoCallBack(uint32_t session, uint32_t pushReason, bool completesRequest)
{
    std::unique_lock lock(m_lock);
    // Copy these members, because the lock must not be held during the callback.
    const auto callback = m_callback;
    void* const userArgument = m_userArgument;
    const uint32_t reason = selectCallbackReason(m_mask, pushReason, completesRequest);
    lock.unlock();
    if (callback && reason && !hasSessionEnded(session))
        callback(reason, userArgument);
}
