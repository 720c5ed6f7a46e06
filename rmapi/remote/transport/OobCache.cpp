// Connections that stay open between requests, and what the rest of the library and the agent call.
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

// The connections of this process to agents. Each request has one for itself, as far as the agent can bear it: earlier
// agents have 30 places for all stations, and never free one themselves.
//
// Every request takes the lock twice, so it is held for a look at a few entries only, and connections close without it.
class HandleCache {
public:
    static int guardForks();

    int open(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort, bool isRetry);
    int release(uint32_t handle, bool hasFailed);
    int stop();  // the transport with it

    int control(int value);

private:
    struct Entry {
        RM_IP_INFO peer;
        uint16_t localPort;
        bool hasFailed;  // nobody else is to use it
        int users = 0;
        std::atomic<int> status;  // of the attempt to connect; when it has ended, the handle stays as it is
        uint32_t handle = 0;
        std::thread::id user;  // the first of them
        OobClock::time_point idleSince;

        bool isFree() const { return users == 0 && handle == 0; }
        bool isIdle() const { return users == 0 && handle != 0; }
        bool leadsTo(const RM_IP_INFO& otherPeer, uint16_t otherPort) const
        {
            return localPort == otherPort && OOB_RizIpInfoEqual(&peer, &otherPeer);
        }
    };

    static constexpr int MOST_IDLE = 16;
    static constexpr int MOST_IN_USE = 16;  // at one host, before its users share them
    static constexpr int MOST_USERS = 16;   // an agent takes 20 requests of one connection

    bool keepsOpen() const { return m_control & OOB_CACHE_KEEP_OPEN; }
    // Null when there is none to be had.
    Entry* takeIdle(const RM_IP_INFO& peer, uint16_t localPort);
    Entry* share(const RM_IP_INFO& peer, uint16_t localPort);
    Entry& add(const RM_IP_INFO& peer, uint16_t localPort);

    int connect(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort);
    // Of the idle connections that the function names, the one that was not used for the longest time.
    template <typename Function>
    bool closeIdle(Function mayClose);
    bool closeIdle()
    {
        return closeIdle([](const Entry&) { return true; });
    }
    void closeSurplus(OobClock::time_point now);

    std::mutex m_mutex;
    std::deque<Entry> m_entries;  // which stay where they are; free ones are used again
    int m_idle = 0;
    OobClock::time_point m_nextLook;  // for connections that have been idle for long
    int m_control = OOB_CACHE_KEEP_OPEN;
};

HandleCache& cache()
{
    static auto& cache = *new HandleCache;  // stays for threads that outlive main
    return cache;
}

bool isReusable(uint32_t handle)
{
    std::shared_ptr<OobConnection> connection;
    return findClientConnection(handle, connection) == OOB_OK && connection->isReusable();
}

}  // namespace

// A child may use cache and client, whatever the other threads of its parent were doing. It would wait for these, so
// what they were using is forgotten there.
int HandleCache::guardForks()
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

// While the library is loaded, since a fork may meet the first use.
static const int gForkGuard = HandleCache::guardForks();

// A retry follows a loss, which the idle connections and those of others may share.
int HandleCache::open(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort, bool isRetry)
{
    auto lock = spinThenLock(m_mutex);
    if (!keepsOpen()) {
        lock.unlock();
        return connect(handle, peer, localPort);
    }
    Entry* entry = isRetry ? nullptr : takeIdle(peer, localPort);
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

// A thread keeps to its connection: the socket's memory and its work in the kernel then stay on one processor.
HandleCache::Entry* HandleCache::takeIdle(const RM_IP_INFO& peer, uint16_t localPort)
{
    const std::thread::id me = std::this_thread::get_id();
    Entry* found = nullptr;
    for (Entry& entry : m_entries)
        if (entry.isIdle() && (!found || entry.user == me) && entry.leadsTo(peer, localPort))
            found = &entry;
    if (found) {
        found->users = 1;
        found->user = me;
        --m_idle;
    }
    return found;
}

// That with the fewest users, also while it is still being made.
HandleCache::Entry* HandleCache::share(const RM_IP_INFO& peer, uint16_t localPort)
{
    const auto isGood = [&](const Entry& entry) {
        return entry.users > 0 && !entry.hasFailed && entry.leadsTo(peer, localPort);
    };
    if (std::ranges::count_if(m_entries, isGood) < MOST_IN_USE)
        return nullptr;
    for (;;) {
        Entry* best = nullptr;
        for (Entry& entry : m_entries)
            if (isGood(entry) && entry.users < (best ? best->users : MOST_USERS))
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
            const bool mayHaveSurplus = ++m_idle > MOST_IDLE || now >= m_nextLook;
            if (mayHaveSurplus)
                m_nextLook = now + 1s;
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
    Entry* longest = nullptr;
    for (Entry& entry : m_entries)
        if (entry.isIdle() && (!longest || entry.idleSince < longest->idleSince) && mayClose(entry))
            longest = &entry;
    if (!longest)
        return false;
    const uint32_t handle = std::exchange(longest->handle, 0);
    --m_idle;
    lock.unlock();
    RizOBTcpSockCloseRemoteHost(handle);
    return true;
}

// The latest to each host stays for its next request, however long that takes.
void HandleCache::closeSurplus(OobClock::time_point now)
{
    const auto hasLater = [this](const Entry& entry) {
        return std::ranges::any_of(m_entries, [&](const Entry& later) {
            return later.isIdle() && later.idleSince > entry.idleSince && later.leadsTo(entry.peer, entry.localPort);
        });
    };
    while (closeIdle(
        [&](const Entry& entry) { return m_idle > MOST_IDLE || (entry.idleSince < now - 1min && hasLater(entry)); }))
        continue;
}

// Both under the lock, so that no connection of the former transport is left in the cache of the next.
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
    if (value == -1)
        return m_control;
    const int former = std::exchange(m_control, value & ~OOB_CACHE_FLUSH);
    lock.unlock();
    if (value & OOB_CACHE_FLUSH || !(value & OOB_CACHE_KEEP_OPEN))
        while (closeIdle())
            continue;
    return former;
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
    constexpr uint32_t TIMEOUT = 60;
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
