#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/timerfd.h>

#include <cerrno>
#include <deque>
#include <new>

#include "common/Log.h"
#include "common/Settings.h"
#include "common/Threads.h"
#include "rmapi/remote/transport/OobServerConnection.h"
#include "rmapi/remote/transport/OobTable.h"

using namespace std::chrono_literals;

namespace {

// The server has two threads, which both wait for events of the sockets. The thread that receives a request also calls
// the callback, because this is faster than waking another thread. Meanwhile, the other thread handles only the
// sockets.
class Server : public std::enable_shared_from_this<Server> {
public:
    int start(uint16_t port, OobServerCallback callback);
    void stop();
    int respond(uint32_t handle, std::unique_ptr<OobMessage> response);

    // The table is twice as large as the allowed number of connections, because it also contains the connections that
    // the server is closing.
    OobTable<OobServerConnection, 2 * OOB_MAX_SERVER_CONNECTIONS> connections;

private:
    using Connection = std::shared_ptr<OobServerConnection>;
    // The keys by which m_poller reports events. The key of a connection is its handle. Handles have only 32 bits, so
    // the other keys begin above them.
    enum Key : uint64_t { STOP = 1ull << 32, TIMER, IPV4_LISTENER, IPV6_LISTENER };

    static void* run(void* server);
    void handlePollerEvent(uint64_t key);
    void acceptConnection(int listener, Key key);
    bool ensureSpaceByClosingIdleConnection();
    void addConnection(Descriptor socket, const SocketAddress& address);
    void handleAllConnections();
    void setTimer(OobClock::time_point time);
    void handleConnection(const Connection& connection);
    void runCallbacks();

    OobServerCallback m_callback = nullptr;
    OobPoller m_poller;
    Descriptor m_stopEvent{eventfd(0, EFD_CLOEXEC)};
    std::atomic<bool> m_stopped{false};
    Descriptor m_ipv4;
    Descriptor m_ipv6;
    std::mutex m_acceptMutex;  // held by the thread that accepts a connection

    std::mutex m_mutex;  // guards the members below, except m_threads
    const Descriptor m_timer{timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK)};
    OobClock::time_point m_wakeTime = OobClock::time_point::max();
    std::deque<Connection> m_connectionsWithRequests;  // contains each connection only once
    bool m_isInCallback = false;

    CRizThread m_threads[2];
};

OobInstance<Server>& serverInstance()
{
    static auto& server = *new OobInstance<Server>;  // never deleted, because threads can still run after main()
    return server;
}

}  // namespace

// Opens the socket on which the server accepts connections. Returns OOB_OK, OOB_SOCKET_FAILED or OOB_BIND_FAILED.
static int openListener(Descriptor& listener, bool ipv6, uint16_t port)
{
    // Server::start() returns a failure with IPv4 to its caller. But it ignores a failure with IPv6, so only the log
    // shows it.
    const auto fail = [ipv6](int status, const char* what) {
        if (ipv6)
            trace(TRACE_DETAIL, "StartServer_IPv6: %s", what);
        return status;
    };

    Descriptor socket = openTcpSocket(ipv6);
    if (!socket)
        return fail(OOB_SOCKET_FAILED, "IPv6 socket open failed!");
    RizSockSetOpMode(socket.get());  // makes the socket send small messages without delay
    if (ipv6)
        RizSockSetOpModeIPv6(socket.get());  // makes the socket refuse IPv4 connections, which have their own listener
    // Without this option, bind() fails while the system still has connections of an earlier server.
    const int reuse = 1;
    setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
    if (bindSocket(socket.get(), ipv6, port) != OOB_OK)
        return fail(OOB_BIND_FAILED, "bind IPv6 socket failed!");
    if (listen(socket.get(), SOMAXCONN) != 0)
        return fail(OOB_SOCKET_FAILED, "enable listen on IPv6 socket failed!");
    listener = std::move(socket);
    return OOB_OK;
}

int Server::start(uint16_t port, OobServerCallback callback)
{
    constexpr bool IPV4 = false, IPV6 = true;
    m_callback = callback;
    if (const int status = openListener(m_ipv4, IPV4, port); status != OOB_OK)
        return status;
    openListener(m_ipv6, IPV6, port);  // a failure is ignored, because the server also works without IPv6
    bool ready = m_poller.watch(m_stopEvent.get(), STOP) && m_poller.watch(m_timer.get(), TIMER);
    for (CRizThread& thread : m_threads)
        ready = ready && thread.Create(run, this);
    if (!ready || !m_poller.watch(m_ipv4.get(), IPV4_LISTENER)) {
        stop();
        return OOB_THREAD_FAILED;
    }
    if (m_ipv6)
        m_poller.watch(m_ipv6.get(), IPV6_LISTENER);
    return OOB_OK;
}

// Closes the connections first, so that the threads pass no further request to the callback while they end.
void Server::stop()
{
    connections.close();
    m_stopped = true;
    eventfd_write(m_stopEvent.get(), 1);
    for (CRizThread& thread : m_threads)
        thread.Terminate();
    m_ipv4.reset();
    m_ipv6.reset();
}

void* Server::run(void* data)
{
    // The callback can stop the server. So this thread needs its own pointer, which keeps the server in memory until
    // the thread has ended.
    const auto server = static_cast<Server*>(data)->shared_from_this();
    while (!server->m_stopped) {
        server->m_poller.wait(OobClock::time_point::max(), [&server](uint64_t key) { server->handlePollerEvent(key); });
        server->runCallbacks();
    }
    return nullptr;
}

void Server::handlePollerEvent(uint64_t key)
{
    if (key == STOP) {
        // The poller also reports this event once when the server starts. At that time, m_stopped is still false.
        if (m_stopped)
            m_poller.reportEventsAgain(m_stopEvent.get(), STOP);  // wakes the server's second thread, too
    } else if (key == TIMER) {
        handleAllConnections();  // the deadline of a connection may have passed
    } else if (key == IPV4_LISTENER) {
        acceptConnection(m_ipv4.get(), IPV4_LISTENER);
    } else if (key == IPV6_LISTENER) {
        acceptConnection(m_ipv6.get(), IPV6_LISTENER);
    } else if (const Connection connection = connections.find(uint32_t(key))) {
        handleConnection(connection);
    }
}

// Accepts one connection. If more clients are waiting, the poller reports them as a new event. Until then, the server
// can remove ended connections, and need not close a used one.
void Server::acceptConnection(int listener, Key key)
{
    constexpr uint32_t PAUSE = 20000;  // in microseconds
    std::lock_guard lock(m_acceptMutex);
    SocketAddress address;
    socklen_t size = sizeof address;
    Descriptor socket(accept4(listener, &address.any, &size, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!socket && errno == EAGAIN)
        return;
    if (!socket)
        riz_usleep(PAUSE);  // the process may have no free file descriptors at the moment, so try again later
    else if (ensureSpaceByClosingIdleConnection())
        addConnection(std::move(socket), address);
    m_poller.reportEventsAgain(listener, key);
}

// Makes sure that the server can accept another connection. If necessary, starts to close the connection that has been
// idle longest. Returns false if none has been idle for a second.
bool Server::ensureSpaceByClosingIdleConnection()
{
    constexpr auto MIN_IDLE_TIME = 1s;
    for (;;) {
        int count = 0;
        Connection longestIdle;
        OobClock::time_point earliestStart = OobClock::now() - MIN_IDLE_TIME;
        for (const Connection& connection : connections.copySlots()) {
            if (!connection || connection->isClosing())
                continue;
            ++count;
            if (const auto idleStart = connection->getIdleStart(); idleStart <= earliestStart) {
                earliestStart = idleStart;
                longestIdle = connection;
            }
        }
        if (count < OOB_MAX_SERVER_CONNECTIONS)
            return true;
        if (!longestIdle)
            return false;
        // Read the socket first, because the next request of this client may just have arrived. Then the connection is
        // no longer idle.
        handleConnection(longestIdle);
        if (longestIdle->startClosingIfIdle())
            setTimer(longestIdle->getNextDeadline());
    }
}

void Server::addConnection(Descriptor socket, const SocketAddress& address)
try {
    RizSockSetOpMode(socket.get());
    enableShortKeepAlive(socket.get());  // ends the connection soon if the client does not respond any more
    RM_IP_INFO peer = toIpInfo(&address.any);
    peer.port = peer.flags & RM_IP_V6 ? address.ipv6.sin6_port : address.ipv4.sin_port;  // in network order
    const auto connection = std::make_shared<OobServerConnection>(std::move(socket), peer);
    if (connections.add(connection) && !connection->watch(m_poller))
        connections.remove(connection->handle);
} catch (const std::bad_alloc&) {
    // There is no memory for another connection. The destructor of the socket closes it.
}

// Reads and writes the socket of a connection. If a request has arrived, adds the connection to
// m_connectionsWithRequests.
void Server::handleConnection(const Connection& connection)
{
    const auto state = connection->handleSocketEvent(m_poller);
    if (state == OobServerConnection::State::CLOSED)
        connections.remove(connection->handle);
    if (state != OobServerConnection::State::HAS_REQUEST)
        return;
    std::lock_guard lock(m_mutex);
    const auto end = m_connectionsWithRequests.end();
    if (std::find(m_connectionsWithRequests.begin(), end, connection) == end)
        m_connectionsWithRequests.push_back(connection);
}

// Called when the timer expires. Then a response has timed out, or the server must finish closing a connection (see
// OobServerConnection::startClosingIfIdle()).
void Server::handleAllConnections()
{
    std::unique_lock lock(m_mutex);
    m_wakeTime = OobClock::time_point::max();
    lock.unlock();
    for (const Connection& connection : connections.copySlots()) {
        if (!connection)
            continue;
        handleConnection(connection);
        setTimer(connection->getNextDeadline());
    }
}

// Makes sure that the timer wakes one of the threads at this time or earlier.
void Server::setTimer(OobClock::time_point time)
{
    std::lock_guard lock(m_mutex);
    if (time >= m_wakeTime)
        return;
    m_wakeTime = time;
    // The remaining time must not be 0, because this value would switch off the timer.
    const std::chrono::nanoseconds left = std::max(time - OobClock::now(), OobClock::duration(1));
    const itimerspec alarm{{}, {time_t(left / 1s), long(left % 1s / 1ns)}};
    timerfd_settime(m_timer.get(), 0, &alarm, nullptr);
}

int Server::respond(uint32_t handle, std::unique_ptr<OobMessage> response)
{
    const Connection connection = connections.find(handle);
    if (!connection)
        return OOB_BAD_HANDLE;
    // A forked child must not use the connections of its parent.
    const int status =
        connection->isOwnedByThisProcess() ? connection->sendResponse(std::move(response)) : OOB_CONNECTION_LOST;
    if (status != OOB_PENDING)
        return status;
    setTimer(connection->getNextDeadline());
    return OOB_OK;
}

// Calls the callback for all requests that have arrived. Does nothing if the other thread of the server is already
// doing this.
void Server::runCallbacks()
{
    std::unique_lock lock(m_mutex);
    if (m_isInCallback)
        return;
    m_isInCallback = true;
    while (!m_connectionsWithRequests.empty()) {
        const Connection connection = std::move(m_connectionsWithRequests.front());
        m_connectionsWithRequests.pop_front();
        lock.unlock();
        connection->reportOldestRequest(m_callback);
        // If the connection had too many unfinished requests, the next request is still in its receive buffer. The
        // connection may now be able to accept this request.
        handleConnection(connection);
        lock.lock();
    }
    m_isInCallback = false;
}

// ---- Interface

int RizOBTcpSockStartServer(uint16_t port, OobServerCallback callback)
{
    RizSockInit();
    return serverInstance().start(port, callback);
}

int RizOBTcpSockStopServer()
{
    return serverInstance().stop();
}

int RizOBTcpSockSendResp(uint32_t handle, uint32_t tag, const void* response, uint32_t length, uint32_t timeoutSeconds)
{
    const auto server = serverInstance().get();
    if (!server)
        return OOB_NOT_RUNNING;
    // respond() copies the part of the response that cannot be sent at once. So the caller can then release its buffer.
    return server->respond(handle, std::unique_ptr<OobMessage>(new OobMessage{
                                       .tag = tag,
                                       .payload = static_cast<const uint8_t*>(response),
                                       .length = length,
                                       .deadline = OobClock::now() + std::chrono::seconds(timeoutSeconds)}));
}

int RizOBGetConnIpAddress(uint32_t handle, RM_IP_INFO* peer)
{
    const auto server = serverInstance().get();
    const auto connection = server ? server->connections.find(handle) : nullptr;
    if (!connection)
        return OOB_BAD_HANDLE;
    *peer = connection->peer;
    return OOB_OK;
}
