#include <sys/eventfd.h>
#include <sys/socket.h>

#include <cerrno>
#include <deque>
#include <new>

#include "common/Log.h"
#include "common/Settings.h"
#include "common/Threads.h"
#include "rmapi/remote/transport/OobTable.h"

namespace {

class ServerConnection : public OobConnection {
public:
    ServerConnection(Descriptor socket, const RM_IP_INFO& peer) : OobConnection(std::move(socket)), peer(peer) {}

    enum class State { QUIET, HAS_REQUEST, OVER };
    State attend(OobPoller& poller);            // reads and writes
    void callBack(OobServerCallback callback);  // with the oldest request

    const RM_IP_INFO peer;

private:
    struct Request {
        uint32_t length = 0;
        uint32_t tag = 0;
        std::unique_ptr<uint8_t[]> payload;
    };

    bool accept(const OobFrameHeader& header) override;
    void payloadArrived() override { m_requests.push_back(std::move(m_incoming)); }
    void frameWritten(OobItem& item) override { finish(item, OOB_OK); }
    void lost() override;
    // A station that does not read would hold the callback, and so all other stations, with each of its requests.
    void expired() override { lose(); }
    size_t itemsInUse() const override;

    Request m_incoming;  // has a payload while one comes in
    std::deque<Request> m_requests;
    bool m_calling = false;
};

// Two threads wait for sockets. One that received a request runs the callback itself, unless the other is at it, and
// leaves the sockets to the other: no request waits for a thread to wake up. So callbacks never run side by side.
class Server : public std::enable_shared_from_this<Server> {
public:
    int start(uint16_t port, OobServerCallback callback);
    void stop();

    OobTable<ServerConnection, OOB_MAX_SERVER_CONNECTIONS> connections;

private:
    using Connection = std::shared_ptr<ServerConnection>;
    enum Key : uint64_t { STOP = 1ull << 32, IPV4_LISTENER, IPV6_LISTENER };  // beyond all handles

    static void* run(void* server);
    void attend(uint64_t key);
    void accept(int listener, Key key);
    void add(Descriptor socket, const SocketAddress& address);
    void attend(const Connection& connection);
    void runCallbacks();

    OobServerCallback m_callback = nullptr;
    OobPoller m_poller;
    Descriptor m_stopEvent{eventfd(0, EFD_CLOEXEC)};
    std::atomic<bool> m_stopped{false};
    Descriptor m_ipv4;
    Descriptor m_ipv6;

    std::mutex m_mutex;
    std::deque<Connection> m_waiting;  // for the callback, each once
    bool m_calling = false;

    CRizThread m_threads[2];
};

OobRunning<Server>& running()
{
    static auto& server = *new OobRunning<Server>;  // stays for threads that outlive main
    return server;
}

}  // namespace

// ---- Connections

size_t ServerConnection::itemsInUse() const
{
    return m_items.size() + m_requests.size() + (m_incoming.payload ? 1 : 0) + (m_calling ? 1 : 0);
}

bool ServerConnection::accept(const OobFrameHeader& header)
{
    if (header.length > OOB_MAX_SERVER_PAYLOAD) {
        dropPayload(header.length);
        return true;
    }
    if (itemsInUse() >= OOB_MAX_REQUESTS - 1)  // one stays for a response
        return false;
    m_incoming.payload.reset(new (std::nothrow) uint8_t[header.length]);
    if (!m_incoming.payload)
        return false;
    m_incoming.length = header.length;
    m_incoming.tag = header.tag;
    expectPayload(m_incoming.payload.get(), header.length, header.length);
    return true;
}

void ServerConnection::lost()
{
    m_incoming.payload.reset();
    m_requests.clear();
}

ServerConnection::State ServerConnection::attend(OobPoller& poller)
{
    std::lock_guard lock(m_mutex);
    progress(poller);
    if (!m_open && !m_calling)  // the callback may still use the handle
        return State::OVER;
    return m_requests.empty() ? State::QUIET : State::HAS_REQUEST;
}

void ServerConnection::callBack(OobServerCallback callback)
{
    constexpr int MAX_CALLS = 3;
    constexpr uint32_t PAUSE = 20000;  // microseconds, longer each time

    std::unique_lock lock(m_mutex);
    if (m_requests.empty())
        return;
    const Request request = std::move(m_requests.front());
    m_requests.pop_front();
    m_calling = true;
    lock.unlock();

    for (int calls = 1; callback(request.payload.get(), request.length, request.tag, handle) == OOB_NO_MEMORY;
         ++calls) {
        if (calls == MAX_CALLS)
            break;
        riz_usleep(PAUSE * calls);
    }

    lock.lock();
    m_calling = false;
}

// ---- Server

static int openListener(Descriptor& listener, bool ipv6, uint16_t port)
{
    const auto failed = [ipv6](int status, const char* what) {
        if (ipv6)
            trace(TRACE_DETAIL, "StartServer_IPv6: %s", what);
        return status;
    };

    Descriptor socket = openSocket(ipv6);
    if (!socket)
        return failed(OOB_SOCKET, "IPv6 socket open failed!");
    RizSockSetOpMode(socket.get());
    if (ipv6)
        RizSockSetOpModeIPv6(socket.get());
    const int reuse = 1;  // connections of an earlier server may linger in the system
    setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
    if (bindSocket(socket.get(), ipv6, port) != OOB_OK)
        return failed(OOB_BIND, "bind IPv6 socket failed!");
    if (listen(socket.get(), OOB_MAX_SERVER_CONNECTIONS) != 0)
        return failed(OOB_SOCKET, "enable listen on IPv6 socket failed!");
    listener = std::move(socket);
    return OOB_OK;
}

int Server::start(uint16_t port, OobServerCallback callback)
{
    m_callback = callback;
    if (const int status = openListener(m_ipv4, false, port); status != OOB_OK)
        return status;
    openListener(m_ipv6, true, port);  // does without
    bool ready = m_poller.watch(m_stopEvent.get(), STOP);
    for (CRizThread& thread : m_threads)
        ready = ready && thread.Create(run, this);
    if (!ready || !m_poller.watch(m_ipv4.get(), IPV4_LISTENER)) {
        stop();
        return OOB_THREAD;
    }
    if (m_ipv6)
        m_poller.watch(m_ipv6.get(), IPV6_LISTENER);
    return OOB_OK;
}

// Responses end first: the callback may be waiting for one.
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
        m_poller.tellAgain(m_stopEvent.get(), STOP);  // to the other thread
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
    SocketAddress address;
    socklen_t size = sizeof address;
    Descriptor socket(accept4(listener, &address.any, &size, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!socket && errno == EAGAIN)
        return;
    if (!socket)
        riz_usleep(20000);  // no descriptors left, perhaps: who knocks must wait
    else if (!connections.full())
        add(std::move(socket), address);
    m_poller.tellAgain(listener, key);
}

void Server::add(Descriptor socket, const SocketAddress& address)
try {
    RizSockSetOpMode(socket.get());
    RM_IP_INFO peer = ipInfoOf(&address.any);
    peer.port = peer.flags & RM_IP_V6 ? address.ipv6.sin6_port : address.ipv4.sin_port;  // as it is on the wire
    const auto connection = std::make_shared<ServerConnection>(std::move(socket), peer);
    if (connections.add(connection) && !connection->watch(m_poller))
        connections.remove(connection->handle);
} catch (const std::bad_alloc&) {
    // No room for one more station: its connection is closed.
}

void Server::attend(const Connection& connection)
{
    const auto state = connection->attend(m_poller);
    if (state == ServerConnection::State::OVER)
        connections.remove(connection->handle);
    if (state != ServerConnection::State::HAS_REQUEST)
        return;
    std::lock_guard lock(m_mutex);
    if (std::find(m_waiting.begin(), m_waiting.end(), connection) == m_waiting.end())
        m_waiting.push_back(connection);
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
        connection->callBack(m_callback);
        attend(connection);  // an item is free: what had to wait in the buffer can come in
        lock.lock();
    }
    m_calling = false;
}

// ---- Interface

int findServerConnection(uint32_t handle, std::shared_ptr<OobConnection>& connection)
{
    const auto server = running().get();
    if (!server)
        return OOB_NOT_RUNNING;
    connection = server->connections.find(handle);
    return connection ? OOB_OK : OOB_HANDLE;
}

int RizOBTcpSockStartServer(uint16_t port, OobServerCallback callback)
{
    RizSockInit();
    return running().start(port, callback);
}

int RizOBTcpSockStopServer()
{
    return running().stop();
}

int RizOBGetConnIpAddress(uint32_t handle, RM_IP_INFO* peer)
{
    const auto server = running().get();
    const auto connection = server ? server->connections.find(handle) : nullptr;
    if (!connection)
        return OOB_HANDLE;
    *peer = connection->peer;
    return OOB_OK;
}
