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

// The connections of this process to agents. Usually each request has a connection of its own. But requests share the
// connections if there are many at the same time, because older agents accept only 30 connections from all their
// clients together, and never close an unused one.
//
// Each request locks the mutex twice. So the mutex is held only for a short time, and not while a connection is opened
// or closed.
class HandleCache {
public:
    static int installForkHandlers();

    int open(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort, bool isRetry);
    int release(uint32_t handle, bool hasFailed);
    int stop();  // also stops the client

    int control(int value);

private:
    struct Entry {
        RM_IP_INFO peer;
        uint16_t localPort;
        bool hasFailed;           // no further request may use the connection
        int users = 0;            // number of requests that are using the connection
        std::atomic<int> status;  // OOB_PENDING while the connection is being opened, then the result
        uint32_t handle = 0;      // does not change any more when status is no longer OOB_PENDING
        std::thread::id user;     // the thread that was the first to use the connection since it was last idle
        OobClock::time_point idleSince;

        bool isFree() const { return users == 0 && handle == 0; }
        bool isIdle() const { return users == 0 && handle != 0; }
        bool connectsTo(const RM_IP_INFO& otherPeer, uint16_t otherPort) const
        {
            return localPort == otherPort && OOB_RizIpInfoEqual(&peer, &otherPeer);
        }
    };

    static constexpr int MAX_IDLE = 16;    // number of idle connections to all hosts
    static constexpr int MAX_IN_USE = 16;  // number of connections to one host before requests share them
    static constexpr int MAX_USERS = 16;   // number of requests that share a connection; agents accept at most 20

    bool keepsOpen() const { return m_control & OOB_CACHE_KEEP_OPEN; }
    // Both functions return null if there is no suitable connection.
    Entry* reserveIdle(const RM_IP_INFO& peer, uint16_t localPort);
    Entry* share(const RM_IP_INFO& peer, uint16_t localPort);
    Entry& add(const RM_IP_INFO& peer, uint16_t localPort);

    int connect(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort);
    // Closes one idle connection for which mayClose() returns true: the one that has been idle longest. Returns false
    // if there is none.
    template <typename Function>
    bool closeIdle(Function mayClose);
    bool closeIdle()
    {
        return closeIdle([](const Entry&) { return true; });
    }
    void closeSurplus(OobClock::time_point now);

    std::mutex m_mutex;
    std::deque<Entry> m_entries;  // entries never move, because threads use them without the mutex
    int m_idle = 0;               // number of idle connections
    OobClock::time_point m_nextSurplusCheck;
    int m_control = OOB_CACHE_KEEP_OPEN;
};

HandleCache& cache()
{
    static auto& cache = *new HandleCache;  // never deleted, because threads can still run when main() has returned
    return cache;
}

bool isReusable(uint32_t handle)
{
    std::shared_ptr<OobConnection> connection;
    return findClientConnection(handle, connection) == OOB_OK && connection->isReusable();
}

}  // namespace

// Makes sure that a forked child can use the cache and the client. No other thread may hold their mutexes during the
// fork. The child also forgets the connections that threads of its parent were using, because it does not have these
// threads.
int HandleCache::installForkHandlers()
{
    const auto lock = [] {
        cache().m_mutex.lock();
        lockClient();
    };
    const auto unlock = [] {
        unlockClient();
        cache().m_mutex.unlock();
    };
    const auto inChild = [] {
        for (Entry& entry : cache().m_entries)
            if (std::exchange(entry.users, 0) > 0)
                entry.handle = 0;
        unlockClient();
        cache().m_mutex.unlock();
    };
    return pthread_atfork(lock, unlock, inChild);
}

// The handlers are installed when the library is loaded. So they also work for a fork during the first use of the
// cache.
static const int gForkHandlers = HandleCache::installForkHandlers();

// If isRetry is true, always opens a new connection. The caller has lost his connection, and the other connections to
// the same host may be lost too.
int HandleCache::open(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort, bool isRetry)
{
    auto lock = spinThenLock(m_mutex);
    if (!keepsOpen()) {
        lock.unlock();
        return connect(handle, peer, localPort);
    }
    Entry* entry = isRetry ? nullptr : reserveIdle(peer, localPort);
    if (!entry && !isRetry)
        entry = share(peer, localPort);
    const bool isNew = !entry;
    if (isNew)
        entry = &add(peer, localPort);
    lock.unlock();
    if (isNew) {
        entry->status = connect(&entry->handle, peer, localPort);
        entry->status.notify_all();
    }

    int status;
    while ((status = entry->status) == OOB_PENDING)
        entry->status.wait(OOB_PENDING);
    *handle = entry->handle;
    if (status != OOB_OK) {
        lock.lock();
        --entry->users;
    }
    return status;
}

// Prefers a connection that the same thread has used before. This is faster, because the data of the socket are often
// still in the cache of the processor.
HandleCache::Entry* HandleCache::reserveIdle(const RM_IP_INFO& peer, uint16_t localPort)
{
    const std::thread::id thisThread = std::this_thread::get_id();
    Entry* found = nullptr;
    for (Entry& entry : m_entries)
        if (entry.isIdle() && (!found || entry.user == thisThread) && entry.connectsTo(peer, localPort))
            found = &entry;
    if (found) {
        found->users = 1;
        found->user = thisThread;
        --m_idle;
    }
    return found;
}

// Adds a user to the connection that has the fewest users. This can also be a connection that is still being opened.
// Returns null if the host has fewer than MAX_IN_USE connections, or if all of them have MAX_USERS users.
HandleCache::Entry* HandleCache::share(const RM_IP_INFO& peer, uint16_t localPort)
{
    const auto canShare = [&](const Entry& entry) {
        return entry.users > 0 && !entry.hasFailed && entry.connectsTo(peer, localPort);
    };
    if (std::ranges::count_if(m_entries, canShare) < MAX_IN_USE)
        return nullptr;
    for (;;) {
        Entry* best = nullptr;
        for (Entry& entry : m_entries)
            if (canShare(entry) && entry.users < (best ? best->users : MAX_USERS))
                best = &entry;
        if (!best)
            return nullptr;
        if (best->status == OOB_PENDING || isReusable(best->handle)) {
            ++best->users;
            return best;
        }
        best->hasFailed = true;
    }
}

// Returns an entry for a connection that the caller must open.
HandleCache::Entry& HandleCache::add(const RM_IP_INFO& peer, uint16_t localPort)
{
    while (!m_entries.empty() && m_entries.back().isFree())
        m_entries.pop_back();
    const auto free = std::ranges::find_if(m_entries, &Entry::isFree);
    Entry& entry = free == m_entries.end() ? m_entries.emplace_back() : *free;
    entry.peer = peer;
    entry.localPort = localPort;
    entry.hasFailed = false;
    entry.users = 1;
    entry.status = OOB_PENDING;
    entry.user = std::this_thread::get_id();
    return entry;
}

// Opens a connection. If the client has no free slot for it, closes idle connections until there is one.
int HandleCache::connect(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort)
{
    int status;
    do {
        status = RizOBTcpSockOpenRemoteHost(handle, localPort, peer);
    } while (status == OOB_TABLE_FULL && closeIdle());
    return status;
}

int HandleCache::release(uint32_t handle, bool hasFailed)
{
    hasFailed |= !isReusable(handle);
    const OobClock::time_point now = OobClock::now();
    auto lock = spinThenLock(m_mutex);
    const auto entry = std::ranges::find_if(
        m_entries, [=](const Entry& e) { return e.users > 0 && e.status == OOB_OK && e.handle == handle; });
    if (entry != m_entries.end()) {
        entry->hasFailed |= hasFailed;
        if (--entry->users > 0)
            return OOB_OK;
        if (keepsOpen() && !entry->hasFailed) {
            entry->idleSince = now;
            ++m_idle;
            const bool mayHaveSurplus = m_idle > MAX_IDLE || now >= m_nextSurplusCheck;
            if (mayHaveSurplus)
                m_nextSurplusCheck = now + 1s;
            lock.unlock();
            if (mayHaveSurplus)
                closeSurplus(now);
            return OOB_OK;
        }
        entry->handle = 0;
    }
    lock.unlock();
    return RizOBTcpSockCloseRemoteHost(handle);
}

template <typename Function>
bool HandleCache::closeIdle(Function mayClose)
{
    std::unique_lock lock(m_mutex);
    Entry* longestIdle = nullptr;
    for (Entry& entry : m_entries)
        if (entry.isIdle() && (!longestIdle || entry.idleSince < longestIdle->idleSince) && mayClose(entry))
            longestIdle = &entry;
    if (!longestIdle)
        return false;
    const uint32_t handle = std::exchange(longestIdle->handle, 0);
    --m_idle;
    lock.unlock();
    RizOBTcpSockCloseRemoteHost(handle);
    return true;
}

// Closes idle connections if there are more than MAX_IDLE, and those that have been idle for more than a minute. But
// the connection to a host that was used last is kept for the next request, however long it has been idle.
void HandleCache::closeSurplus(OobClock::time_point now)
{
    const auto hasLater = [this](const Entry& entry) {
        return std::ranges::any_of(m_entries, [&](const Entry& later) {
            return later.isIdle() && later.idleSince > entry.idleSince && later.connectsTo(entry.peer, entry.localPort);
        });
    };
    while (closeIdle(
        [&](const Entry& entry) { return m_idle > MAX_IDLE || (entry.idleSince < now - 1min && hasLater(entry)); }))
        continue;
}

// Empties the cache and stops the client while the mutex is locked. Otherwise, another thread could put a connection
// into the cache in between, and this connection would still be there after a restart of the client.
int HandleCache::stop()
{
    const std::lock_guard lock(m_mutex);
    for (Entry& entry : m_entries) {
        entry.hasFailed = true;
        if (entry.isIdle())
            entry.handle = 0;
    }
    m_idle = 0;
    return RizOBTcpSockUninit();
}

int HandleCache::control(int value)
{
    std::unique_lock lock(m_mutex);
    constexpr int ONLY_READ = -1;
    if (value == ONLY_READ)
        return m_control;
    const int oldControl = std::exchange(m_control, value & ~OOB_CACHE_FLUSH);
    lock.unlock();
    if (value & OOB_CACHE_FLUSH || !(value & OOB_CACHE_KEEP_OPEN))
        while (closeIdle())
            continue;
    return oldControl;
}

// ---- Client

int OOB_RizOBTcpSockInit()
{
    return RizOBTcpSockInit();
}

int OOB_RizOBTcpSockUninit()
{
    return cache().stop();
}

int OOB_RizOBTcpSockOpenRemoteHost(uint32_t* handle, uint16_t localPort, int reopen, RM_IP_INFO peer)
{
    if (reopen)
        cache().release(*handle, true);
    *handle = 0;
    return cache().open(handle, peer, localPort, reopen != 0);
}

int OOB_RizOBTcpSockCloseRemoteHost(uint32_t handle)
{
    return cache().release(handle, false);
}

int OOB_RizOBTcpSockOpenCacheControl(int control)
{
    return cache().control(control);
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

int OOB_SendMgmtResponseCommandFunc(int, const void* response, uint32_t length, uint32_t tag, uint32_t handle)
{
    constexpr uint32_t TIMEOUT = 60;  // in seconds
    return RizOBTcpSockSendResp(handle, tag, response, length, TIMEOUT);
}

int OOB_RegisterForCTEventsFunc(uint32_t port, uint16_t, void*, OobServerCallback callback, int32_t* status)
{
    constexpr uint32_t LAST_RESERVED_PORT = 1023;
    *status = RizOBTcpSockStartServer(uint16_t(port > LAST_RESERVED_PORT ? port : DEFAULT_OOB_PORT), callback);
    if (*status != OOB_OK)
        rm_printf("OOB Register for Events: RizOBTcpSockStartServer() failed <%d>\n", *status);
    return OOB_OK;
}

int OOB_UnregisterForCTEventsFunc()
{
    RizOBTcpSockStopServer();
    return OOB_OK;
}

int OOB_GetConnIpAddress(uint32_t handle, RM_IP_INFO* peer)
{
    return RizOBGetConnIpAddress(handle, peer);
}
