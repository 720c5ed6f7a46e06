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

// Two threads wait for sockets. One that received a request runs the callback itself, unless the other is at it, and
// leaves the sockets to the other: no request waits for a thread to wake up. So callbacks never run side by side.
class Server : public std::enable_shared_from_this<Server> {
public:
    int start(uint16_t port, OobServerCallback callback);
    void stop();
    int respond(uint32_t handle, std::unique_ptr<OobItem> response);

    // Stations, and as many that have just been dismissed.
    OobTable<OobServerConnection, 2 * OOB_MAX_SERVER_CONNECTIONS> connections;

private:
    using Connection = std::shared_ptr<OobServerConnection>;
    enum Key : uint64_t { STOP = 1ull << 32, TIMER, IPV4_LISTENER, IPV6_LISTENER };  // beyond all handles

    static void* run(void* server);
    void attend(uint64_t key);
    void accept(int listener, Key key);
    bool makeRoom();
    void add(Descriptor socket, const SocketAddress& address);
    void attendAll();
    void wakeAt(OobClock::time_point time);
    void attend(const Connection& connection);
    void runCallbacks();

    OobServerCallback m_callback = nullptr;
    OobPoller m_poller;
    Descriptor m_stopEvent{eventfd(0, EFD_CLOEXEC)};
    std::atomic<bool> m_stopped{false};
    Descriptor m_ipv4;
    Descriptor m_ipv6;
    std::mutex m_accepting;

    std::mutex m_mutex;
    const Descriptor m_timer{timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK)};
    OobClock::time_point m_wakeTime = OobClock::time_point::max();
    std::deque<Connection> m_waiting;  // for the callback, each once
    bool m_calling = false;

    CRizThread m_threads[2];
};

OobInstance<Server>& running()
{
    static auto& server = *new OobInstance<Server>;  // stays for threads that outlive main
    return server;
}

}  // namespace

static int openListener(Descriptor& listener, bool ipv6, uint16_t port)
{
    const auto failed = [ipv6](int status, const char* what) {
        if (ipv6)
            trace(TRACE_DETAIL, "StartServer_IPv6: %s", what);
        return status;
    };

    Descriptor socket = openSocket(ipv6);
    if (!socket)
        return failed(OOB_SOCKET_FAILED, "IPv6 socket open failed!");
    RizSockSetOpMode(socket.get());
    if (ipv6)
        RizSockSetOpModeIPv6(socket.get());
    const int reuse = 1;  // connections of an earlier server may linger in the system
    setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
    if (bindSocket(socket.get(), ipv6, port) != OOB_OK)
        return failed(OOB_BIND_FAILED, "bind IPv6 socket failed!");
    if (listen(socket.get(), SOMAXCONN) != 0)
        return failed(OOB_SOCKET_FAILED, "enable listen on IPv6 socket failed!");
    listener = std::move(socket);
    return OOB_OK;
}

int Server::start(uint16_t port, OobServerCallback callback)
{
    m_callback = callback;
    if (const int status = openListener(m_ipv4, false, port); status != OOB_OK)
        return status;
    openListener(m_ipv6, true, port);  // does without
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

// Connections end first: no request that waits will reach the callback.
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
    const auto server = static_cast<Server*>(data)->shared_from_this();  // a callback may stop the server
    while (!server->m_stopped) {
        server->m_poller.wait(OobClock::time_point::max(), [&server](uint64_t key) { server->attend(key); });
        server->runCallbacks();
    }
    return nullptr;
}

void Server::attend(uint64_t key)
{
    if (key == STOP && m_stopped)
        m_poller.reportAgain(m_stopEvent.get(), STOP);  // to the other thread
    else if (key == TIMER)
        attendAll();
    else if (key == IPV4_LISTENER)
        accept(m_ipv4.get(), IPV4_LISTENER);
    else if (key == IPV6_LISTENER)
        accept(m_ipv6.get(), IPV6_LISTENER);
    else if (const Connection connection = connections.find(uint32_t(key)))
        attend(connection);
}

// One at a time: stations that left meanwhile make room for the next.
void Server::accept(int listener, Key key)
{
    std::lock_guard lock(m_accepting);
    SocketAddress address;
    socklen_t size = sizeof address;
    Descriptor socket(accept4(listener, &address.any, &size, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!socket && errno == EAGAIN)
        return;
    if (!socket)
        riz_usleep(20000);  // no descriptors left, perhaps: who knocks must wait
    else if (makeRoom())
        add(std::move(socket), address);
    m_poller.reportAgain(listener, key);
}

// When all places are taken, the station that has been at rest longest gives up its own.
bool Server::makeRoom()
{
    constexpr auto REST = 1s;
    for (;;) {
        int stations = 0;
        Connection quietest;
        OobClock::time_point since = OobClock::now() - REST;
        for (const Connection& connection : connections.copySlots()) {
            if (!connection || connection->isDismissed())
                continue;
            ++stations;
            if (const auto rest = connection->getIdleStart(); rest <= since) {
                since = rest;
                quietest = connection;
            }
        }
        if (stations < OOB_MAX_SERVER_CONNECTIONS)
            return true;
        if (!quietest)
            return false;
        attend(quietest);  // its next request may be there already
        if (quietest->dismissIfIdle())
            wakeAt(quietest->deadline());
    }
}

void Server::add(Descriptor socket, const SocketAddress& address)
try {
    RizSockSetOpMode(socket.get());
    enableShortKeepAlive(socket.get());
    RM_IP_INFO peer = toIpInfo(&address.any);
    peer.port = peer.flags & RM_IP_V6 ? address.ipv6.sin6_port : address.ipv4.sin_port;  // as it is on the wire
    const auto connection = std::make_shared<OobServerConnection>(std::move(socket), peer);
    if (connections.add(connection) && !connection->watch(m_poller))
        connections.remove(connection->handle);
} catch (const std::bad_alloc&) {
    // No room for one more station: its connection is closed.
}

void Server::attend(const Connection& connection)
{
    const auto state = connection->handleSocketEvent(m_poller);
    if (state == OobServerConnection::State::CLOSED)
        connections.remove(connection->handle);
    if (state != OobServerConnection::State::HAS_REQUEST)
        return;
    std::lock_guard lock(m_mutex);
    if (std::find(m_waiting.begin(), m_waiting.end(), connection) == m_waiting.end())
        m_waiting.push_back(connection);
}

// Some of them have something to end.
void Server::attendAll()
{
    std::unique_lock lock(m_mutex);
    m_wakeTime = OobClock::time_point::max();
    lock.unlock();
    for (const Connection& connection : connections.copySlots()) {
        if (!connection)
            continue;
        attend(connection);
        wakeAt(connection->deadline());
    }
}

// One of the threads, at this time or earlier.
void Server::wakeAt(OobClock::time_point time)
{
    std::lock_guard lock(m_mutex);
    if (time >= m_wakeTime)
        return;
    m_wakeTime = time;
    const std::chrono::nanoseconds left = std::max(time - OobClock::now(), OobClock::duration(1));  // 0 is never
    const itimerspec alarm{{}, {time_t(left / 1s), long(left % 1s / 1ns)}};
    timerfd_settime(m_timer.get(), 0, &alarm, nullptr);
}

int Server::respond(uint32_t handle, std::unique_ptr<OobItem> response)
{
    const Connection connection = connections.find(handle);
    if (!connection)
        return OOB_BAD_HANDLE;
    const int status = connection->isOwnedByProcess() ? connection->sendResponse(std::move(response)) : OOB_CONNECTION_LOST;
    if (status != OOB_PENDING)
        return status;
    wakeAt(connection->deadline());
    return OOB_OK;
}

void Server::runCallbacks()
{
    std::unique_lock lock(m_mutex);
    if (m_calling)
        return;
    m_calling = true;
    while (!m_waiting.empty()) {
        const Connection connection = std::move(m_waiting.front());
        m_waiting.pop_front();
        lock.unlock();
        connection->reportRequest(m_callback);
        attend(connection);  // an item is free: what had to wait in the buffer can come in
        lock.lock();
    }
    m_calling = false;
}

// ---- Interface

int RizOBTcpSockStartServer(uint16_t port, OobServerCallback callback)
{
    RizSockInit();
    return running().start(port, callback);
}

int RizOBTcpSockStopServer()
{
    return running().stop();
}

int RizOBTcpSockSendResp(uint32_t handle, uint32_t tag, const void* response, uint32_t length, uint32_t timeoutSeconds)
{
    const auto server = running().get();
    if (!server)
        return OOB_NOT_RUNNING;
    return server->respond(handle, std::unique_ptr<OobItem>(new OobItem{
                                       .tag = tag,
                                       .payload = static_cast<const uint8_t*>(response),
                                       .length = length,
                                       .deadline = OobClock::now() + std::chrono::seconds(timeoutSeconds)}));
}

int RizOBGetConnIpAddress(uint32_t handle, RM_IP_INFO* peer)
{
    const auto server = running().get();
    const auto connection = server ? server->connections.find(handle) : nullptr;
    if (!connection)
        return OOB_BAD_HANDLE;
    *peer = connection->peer;
    return OOB_OK;
}
