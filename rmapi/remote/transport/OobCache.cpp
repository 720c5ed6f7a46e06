// Keeps connections to agents open between requests. Also contains the functions of OobTransport.h that the rest of the
// library and the agents call.
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>
#include <mutex>
#include <thread>

#include "common/HostAddress.h"
#include "common/Log.h"
#include "rmapi/remote/transport/OobTable.h"

using namespace std::chrono_literals;

namespace {

// Contains the connections of this process to agents. If there are many requests to a host, they share connections,
// because older agents accept only 30 connections from all clients together, and never close an unused connection.
//
// A thread does not hold the mutex while it connects to an agent, so that other requests can continue.
class ConnectionCache {
public:
    static int installForkHandlers();

    int findOrOpenConnection(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort, bool isRetry);
    int release(uint32_t handle, bool hasFailed);
    int stopClientAndClearConnections();

    int setFlags(int flags);

private:
    struct Entry {
        RM_IP_INFO peer;
        uint16_t localPort;
        bool hasFailed;     // true if no further request may use the connection
        int userCount = 0;  // number of requests that are using the connection
        // OOB_PENDING while a thread opens the connection. Afterwards the result of opening it.
        std::atomic<int> status;
        uint32_t handle = 0;  // valid when status is OOB_OK; 0 if this entry has no connection
        // The thread that last took this connection when it was idle. Its next request prefers the same connection.
        std::thread::id user;
        OobClock::time_point idleSince;

        bool isFree() const { return userCount == 0 && handle == 0; }
        bool isIdle() const { return userCount == 0 && handle != 0; }
        bool connectsTo(const RM_IP_INFO& otherPeer, uint16_t otherPort) const
        {
            return localPort == otherPort && OOB_RizIpInfoEqual(&peer, &otherPeer);
        }
    };

    static constexpr int MAX_IDLE = 16;  // largest number of idle connections to all hosts together
    // If this number of connections to one host are in use, further requests to this host share them.
    static constexpr int MAX_IN_USE = 16;
    static constexpr int MAX_USERS = 16;  // largest number of requests that share a connection; agents accept up to 20

    bool keepsIdleConnectionsOpen() const { return m_flags & OOB_CACHE_KEEP_OPEN; }
    // reserveIdleConnection() and shareLeastUsedConnection() return null if there is no suitable connection.
    Entry* reserveIdleConnection(const RM_IP_INFO& peer, uint16_t localPort);
    Entry* shareLeastUsedConnection(const RM_IP_INFO& peer, uint16_t localPort);
    Entry& addPendingConnection(const RM_IP_INFO& peer, uint16_t localPort);

    int connect(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort);
    // Closes the connection that has been idle for the longest time. Considers only connections for which mayClose()
    // returns true. Returns false if there is no such connection.
    template <typename Function>
    bool closeLongestIdleConnection(Function mayClose);
    bool closeLongestIdleConnection()
    {
        return closeLongestIdleConnection([](const Entry&) { return true; });
    }
    bool scheduleNextIdleCheckIfDue(OobClock::time_point now);
    void closeSurplusIdleConnections(OobClock::time_point now);

    std::mutex m_mutex;
    // The container is a deque because a deque never moves its entries in memory. Threads use their entries without
    // holding the mutex.
    std::deque<Entry> m_entries;
    int m_idleCount = 0;
    OobClock::time_point m_nextSurplusCheck;
    int m_flags = OOB_CACHE_KEEP_OPEN;
};

ConnectionCache& connectionCache()
{
    // The cache is never deleted, because threads can still run when main() has returned.
    static auto& cache = *new ConnectionCache;
    return cache;
}

bool allowsNewRequests(uint32_t handle)
{
    std::shared_ptr<OobConnection> connection;
    return findClientConnection(handle, connection) == OOB_OK && connection->allowsNewRequests();
}

}  // namespace

// Makes sure that a forked child can use the cache and the client.
//
// The forking thread holds the mutexes of both objects. Otherwise, a mutex could stay locked in the child forever. The
// child also removes the connections that were in use, because the threads that would release them exist only in the
// parent.
int ConnectionCache::installForkHandlers()
{
    const auto lock = [] {
        connectionCache().m_mutex.lock();
        lockClientForFork();
    };
    const auto unlock = [] {
        unlockClientAfterFork();
        connectionCache().m_mutex.unlock();
    };
    const auto inChild = [] {
        for (Entry& entry : connectionCache().m_entries)
            if (std::exchange(entry.userCount, 0) > 0)
                entry.handle = 0;  // an entry without users and handle is free
        unlockClientAfterFork();
        connectionCache().m_mutex.unlock();
    };
    return pthread_atfork(lock, unlock, inChild);
}

// The handlers are installed when the library is loaded. If they were installed at the first use of the cache, another
// thread could fork before they exist.
static const int gForkHandlers = ConnectionCache::installForkHandlers();

// Finds a connection to the peer, or opens a new one. If isRetry is true, a connection was lost. Then always opens a
// new one, because the others may also be lost.
int ConnectionCache::findOrOpenConnection(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort, bool isRetry)
{
    auto lock = spinThenLock(m_mutex);
    if (!keepsIdleConnectionsOpen()) {
        lock.unlock();
        return connect(handle, peer, localPort);
    }
    Entry* entry = nullptr;
    if (!isRetry) {
        entry = reserveIdleConnection(peer, localPort);
        if (!entry)
            entry = shareLeastUsedConnection(peer, localPort);
    }
    const bool isNew = !entry;
    if (isNew)
        entry = &addPendingConnection(peer, localPort);
    lock.unlock();
    if (isNew) {
        entry->status = connect(&entry->handle, peer, localPort);
        entry->status.notify_all();
    }

    // If the connection is shared, another thread may still be opening it.
    int status = entry->status;
    while (status == OOB_PENDING) {
        entry->status.wait(OOB_PENDING);
        status = entry->status;
    }
    *handle = entry->handle;
    if (status != OOB_OK) {
        // The entry has no connection. Without users, it is free for another connection.
        lock.lock();
        --entry->userCount;
    }
    return status;
}

// Reserves an idle connection for one request. Prefers a connection that the same thread has used before, because its
// data are often still in the cache of the processor.
ConnectionCache::Entry* ConnectionCache::reserveIdleConnection(const RM_IP_INFO& peer, uint16_t localPort)
{
    const std::thread::id thisThread = std::this_thread::get_id();
    Entry* found = nullptr;
    for (Entry& entry : m_entries)
        if (entry.isIdle() && (!found || entry.user == thisThread) && entry.connectsTo(peer, localPort))
            found = &entry;
    if (found) {
        found->userCount = 1;
        found->user = thisThread;
        --m_idleCount;
    }
    return found;
}

// Lets one more request use the connection with the fewest users, which may still be opening. Returns null if fewer
// than MAX_IN_USE connections to the host are in use, or if each of them has MAX_USERS users.
ConnectionCache::Entry* ConnectionCache::shareLeastUsedConnection(const RM_IP_INFO& peer, uint16_t localPort)
{
    const auto canShare = [&](const Entry& entry) {
        return entry.userCount > 0 && !entry.hasFailed && entry.connectsTo(peer, localPort);
    };
    if (std::ranges::count_if(m_entries, canShare) < MAX_IN_USE)
        return nullptr;
    for (;;) {
        Entry* leastUsed = nullptr;
        for (Entry& entry : m_entries)
            if (canShare(entry) && entry.userCount < (leastUsed ? leastUsed->userCount : MAX_USERS))
                leastUsed = &entry;
        if (!leastUsed)
            return nullptr;
        if (leastUsed->status == OOB_PENDING || allowsNewRequests(leastUsed->handle)) {
            ++leastUsed->userCount;
            return leastUsed;
        }
        leastUsed->hasFailed = true;  // so the next round of the loop does not choose this connection again
    }
}

// Adds an entry for a new connection. Afterwards, the caller must open the connection.
ConnectionCache::Entry& ConnectionCache::addPendingConnection(const RM_IP_INFO& peer, uint16_t localPort)
{
    // Release the free entries at the end of the list. Free entries before a used entry must stay in the list, because
    // other threads have pointers to the used entries.
    while (!m_entries.empty() && m_entries.back().isFree())
        m_entries.pop_back();
    const auto free = std::ranges::find_if(m_entries, &Entry::isFree);
    Entry& entry = free == m_entries.end() ? m_entries.emplace_back() : *free;
    entry.peer = peer;
    entry.localPort = localPort;
    entry.hasFailed = false;
    entry.userCount = 1;
    entry.status = OOB_PENDING;
    entry.user = std::this_thread::get_id();
    return entry;
}

// Opens a connection. If the client already has its largest number of connections, first closes an idle one.
int ConnectionCache::connect(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort)
{
    int status;
    do {
        status = RizOBTcpSockOpenRemoteHost(handle, localPort, peer);
    } while (status == OOB_TABLE_FULL && closeLongestIdleConnection());
    return status;
}

// Ends the use of a connection by one request. After the last user, the cache keeps the connection open, unless a
// request has failed on it, or keepsIdleConnectionsOpen() returns false.
int ConnectionCache::release(uint32_t handle, bool hasFailed)
{
    // After a time-out, the connection may not be used again, because the reply can still arrive.
    hasFailed |= !allowsNewRequests(handle);
    const OobClock::time_point now = OobClock::now();
    auto lock = spinThenLock(m_mutex);
    const auto entry = std::ranges::find_if(
        m_entries, [=](const Entry& e) { return e.userCount > 0 && e.status == OOB_OK && e.handle == handle; });
    if (entry != m_entries.end()) {
        entry->hasFailed |= hasFailed;
        if (--entry->userCount > 0)
            return OOB_OK;
        if (keepsIdleConnectionsOpen() && !entry->hasFailed) {
            entry->idleSince = now;
            ++m_idleCount;
            const bool isCheckDue = scheduleNextIdleCheckIfDue(now);
            lock.unlock();
            if (isCheckDue)
                closeSurplusIdleConnections(now);
            return OOB_OK;
        }
        entry->handle = 0;  // now the entry is free for another connection
    }
    lock.unlock();
    // The connection is not in the cache, or no longer. So close it.
    return RizOBTcpSockCloseRemoteHost(handle);
}

// Returns true if the caller must call closeSurplusIdleConnections() now: at once if there are too many idle
// connections, but only once a second to find old ones.
bool ConnectionCache::scheduleNextIdleCheckIfDue(OobClock::time_point now)
{
    const bool isDue = m_idleCount > MAX_IDLE || now >= m_nextSurplusCheck;
    if (isDue)
        m_nextSurplusCheck = now + 1s;
    return isDue;
}

template <typename Function>
bool ConnectionCache::closeLongestIdleConnection(Function mayClose)
{
    std::unique_lock lock(m_mutex);
    Entry* longestIdle = nullptr;
    for (Entry& entry : m_entries)
        if (entry.isIdle() && (!longestIdle || entry.idleSince < longestIdle->idleSince) && mayClose(entry))
            longestIdle = &entry;
    if (!longestIdle)
        return false;
    const uint32_t handle = std::exchange(longestIdle->handle, 0);
    --m_idleCount;
    lock.unlock();
    RizOBTcpSockCloseRemoteHost(handle);
    return true;
}

// Closes idle connections until there are no more than MAX_IDLE. Also closes connections that have been idle for more
// than a minute, but keeps one connection to each host.
void ConnectionCache::closeSurplusIdleConnections(OobClock::time_point now)
{
    const auto hasNewerToSameHost = [this](const Entry& entry) {
        return std::ranges::any_of(m_entries, [&](const Entry& newer) {
            return newer.isIdle() && newer.idleSince > entry.idleSince && newer.connectsTo(entry.peer, entry.localPort);
        });
    };
    const auto isSurplus = [&](const Entry& entry) {
        return m_idleCount > MAX_IDLE || (entry.idleSince < now - 1min && hasNewerToSameHost(entry));
    };
    while (closeLongestIdleConnection(isSurplus))
        continue;
}

// Stops the client, which closes all connections. Holds the mutex all the time, so that no other thread can put a lost
// connection into the cache.
int ConnectionCache::stopClientAndClearConnections()
{
    const std::lock_guard lock(m_mutex);
    for (Entry& entry : m_entries) {
        entry.hasFailed = true;  // because the connection is closed below
        // If a request is still using the connection, keep the handle. release() finds the entry by this handle.
        if (entry.isIdle())
            entry.handle = 0;
    }
    m_idleCount = 0;
    return RizOBTcpSockUninit();
}

// Changes the flags of the cache, unless `flags` is -1. Returns the previous flags. OOB_CACHE_FLUSH closes all idle
// connections. They are also closed if they may no longer stay open.
int ConnectionCache::setFlags(int flags)
{
    std::unique_lock lock(m_mutex);
    constexpr int ONLY_READ = -1;
    if (flags == ONLY_READ)
        return m_flags;
    const int oldFlags = std::exchange(m_flags, flags & ~OOB_CACHE_FLUSH);
    lock.unlock();
    if (flags & OOB_CACHE_FLUSH || !(flags & OOB_CACHE_KEEP_OPEN))
        while (closeLongestIdleConnection())
            continue;
    return oldFlags;
}

// ---- Client

// Starts the client that sends requests to remote hosts out of band, which means over TCP.
int OOB_RizOBTcpSockInit()
{
    return RizOBTcpSockInit();
}

int OOB_RizOBTcpSockUninit()
{
    return connectionCache().stopClientAndClearConnections();
}

int OOB_RizOBTcpSockOpenRemoteHost(uint32_t* handle, uint16_t localPort, int reopen, RM_IP_INFO peer)
{
    constexpr bool HAS_FAILED = true;
    // The caller replaces a connection that it has lost. No other request may reuse the lost connection.
    if (reopen)
        connectionCache().release(*handle, HAS_FAILED);
    *handle = 0;
    const bool isRetry = reopen != 0;
    return connectionCache().findOrOpenConnection(handle, peer, localPort, isRetry);
}

int OOB_RizOBTcpSockCloseRemoteHost(uint32_t handle)
{
    constexpr bool HAS_FAILED = false;
    return connectionCache().release(handle, HAS_FAILED);
}

// Changes the flags of the cache, and returns the previous flags.
int OOB_RizOBTcpSockOpenCacheControl(int control)
{
    return connectionCache().setFlags(control);
}

int OOB_RizIpInfoEqual(const RM_IP_INFO* a, const RM_IP_INFO* b)
{
    const size_t size = addressLength(a->flags & RM_IP_V6);
    return a->port == b->port && ((a->flags ^ b->flags) & RM_IP_V6) == 0 && memcmp(a->address, b->address, size) == 0;
}

int OOB_SendMgmtCommand(uint32_t handle, const HBA_NAME*, const void* request, uint32_t length, void* reply,
                        uint32_t* replyLength, uint32_t timeoutSeconds)
{
    OobRequest sent;
    const int status = sent.send(handle, request, length, reply, replyLength, timeoutSeconds);
    return status == OOB_QUEUED ? sent.wait() : status;
}

// ---- Agent

// Sends the response to a request that the server has received. The first parameter has no effect.
int OOB_SendMgmtResponseCommandFunc(int, const void* response, uint32_t length, uint32_t tag, uint32_t handle)
{
    constexpr uint32_t TIMEOUT = 60;  // in seconds
    return RizOBTcpSockSendResp(handle, tag, response, length, TIMEOUT);
}

// Starts the server, which then calls the callback for each request ("CT event").
int OOB_RegisterForCTEventsFunc(uint32_t port, uint16_t, void*, OobServerCallback callback, int32_t* status)
{
    constexpr uint32_t LAST_RESERVED_PORT = 1023;  // Linux reserves the TCP ports up to this one for system services
    *status = RizOBTcpSockStartServer(uint16_t(port > LAST_RESERVED_PORT ? port : DEFAULT_OOB_PORT), callback);
    if (*status != OOB_OK)
        rm_printf("OOB Register for Events: RizOBTcpSockStartServer() failed <%d>\n", *status);
    return OOB_OK;  // also after a failure, which only *status reports
}

// Stops the server, so that it receives no more requests ("CT events").
int OOB_UnregisterForCTEventsFunc()
{
    RizOBTcpSockStopServer();
    return OOB_OK;
}

int OOB_GetConnIpAddress(uint32_t handle, RM_IP_INFO* peer)
{
    return RizOBGetConnIpAddress(handle, peer);
}
