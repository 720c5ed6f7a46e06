// Connections that stay open between requests, and what the rest of the library and the agent call.
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>
#include <list>
#include <mutex>
#include <thread>

#include "common/HostAddress.h"
#include "common/Log.h"
#include "rmapi/remote/transport/OobTable.h"

using namespace std::chrono_literals;

namespace {

// The connections of this process to agents. Each request has one for itself, as far as the agent can bear it: earlier
// agents have 30 places for all stations, and never free one themselves.
class HandleCache {
public:
    HandleCache();

    int open(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort, bool isRetry);
    int release(uint32_t handle, bool hasFailed);
    void forget();  // the transport closes all connections

    int control(int value);

private:
    struct Entry {
        const RM_IP_INFO peer;
        const uint16_t localPort;
        uint32_t handle = 0;
        std::atomic<int> status = OOB_PENDING;  // of the attempt to connect; then the handle stays as it is
        int users = 1;
        bool hasFailed = false;  // nobody else is to use it
        std::thread::id user = std::this_thread::get_id();
        OobClock::time_point idleSince = {};

        bool leadsTo(const RM_IP_INFO& otherPeer, uint16_t otherPort) const
        {
            return localPort == otherPort && OOB_RizIpInfoEqual(&peer, &otherPeer);
        }
    };
    using Entries = std::list<Entry>;
    using Position = Entries::iterator;

    static constexpr size_t MOST_IDLE = 16;
    static constexpr int MOST_IN_USE = 16;  // at one host, before its users share them
    static constexpr int MOST_USERS = 16;   // an agent takes 20 requests of one connection

    bool keepsOpen() const { return m_control & OOB_CACHE_KEEP_OPEN; }
    // m_used.end(): there is none to be had.
    Position takeIdle(const RM_IP_INFO& peer, uint16_t localPort);
    Position share(const RM_IP_INFO& peer, uint16_t localPort);
    void connect(Entry& entry);
    bool closeLastIdle();
    void closeSurplus();
    Position closeIdle(Position entry);

    std::mutex m_mutex;
    Entries m_used;
    Entries m_idle;  // the latest first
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

// The users are threads of the parent, and a forked child would wait for them.
HandleCache::HandleCache()
{
    const auto inChild = [] {
        cache().m_used.clear();
        cache().m_mutex.unlock();
    };
    pthread_atfork([] { cache().m_mutex.lock(); }, [] { cache().m_mutex.unlock(); }, inChild);
}

// A retry follows a loss, which the idle connections and those of others may share.
int HandleCache::open(uint32_t* handle, const RM_IP_INFO& peer, uint16_t localPort, bool isRetry)
{
    auto lock = lockBriefly(m_mutex);
    if (!keepsOpen()) {
        lock.unlock();
        return RizOBTcpSockOpenRemoteHost(handle, localPort, peer);
    }
    Position entry = isRetry ? m_used.end() : takeIdle(peer, localPort);
    if (!isRetry && entry == m_used.end())
        entry = share(peer, localPort);
    const bool isNew = entry == m_used.end();
    if (isNew)
        entry = m_used.emplace(entry, peer, localPort);
    lock.unlock();
    if (isNew)
        connect(*entry);

    entry->status.wait(OOB_PENDING);
    const int status = entry->status;
    *handle = entry->handle;
    if (status == OOB_OK)
        return OOB_OK;
    lock.lock();
    if (--entry->users == 0)
        m_used.erase(entry);
    return status;
}

// A thread keeps to its connection: the socket's memory and its work in the kernel then stay on one processor.
HandleCache::Position HandleCache::takeIdle(const RM_IP_INFO& peer, uint16_t localPort)
{
    const auto fits = [&](const Entry& entry) { return entry.leadsTo(peer, localPort); };
    const std::thread::id me = std::this_thread::get_id();
    Position entry = std::ranges::find_if(m_idle, [&](const Entry& e) { return e.user == me && fits(e); });
    if (entry == m_idle.end())
        entry = std::ranges::find_if(m_idle, fits);
    if (entry == m_idle.end())
        return m_used.end();
    entry->users = 1;
    entry->user = me;
    m_used.splice(m_used.begin(), m_idle, entry);
    return entry;
}

// That with the fewest users, also while it is still being made.
HandleCache::Position HandleCache::share(const RM_IP_INFO& peer, uint16_t localPort)
{
    const auto isGood = [&](const Entry& entry) { return !entry.hasFailed && entry.leadsTo(peer, localPort); };
    if (std::ranges::count_if(m_used, isGood) < MOST_IN_USE)
        return m_used.end();
    Position best = m_used.end();
    for (Position entry = m_used.begin(); entry != m_used.end(); ++entry)
        if (isGood(*entry) && entry->users < (best == m_used.end() ? MOST_USERS : best->users) &&
            (entry->status == OOB_PENDING || isReusable(entry->handle)))
            best = entry;
    if (best != m_used.end())
        ++best->users;
    return best;
}

void HandleCache::connect(Entry& entry)
{
    int status;
    do {
        status = RizOBTcpSockOpenRemoteHost(&entry.handle, entry.localPort, entry.peer);
    } while (status == OOB_TABLE_FULL && closeLastIdle());
    entry.status = status;
    entry.status.notify_all();
}

int HandleCache::release(uint32_t handle, bool hasFailed)
{
    hasFailed |= !isReusable(handle);
    auto lock = lockBriefly(m_mutex);
    const Position entry =
        std::ranges::find_if(m_used, [=](const Entry& e) { return e.status == OOB_OK && e.handle == handle; });
    if (entry != m_used.end()) {
        entry->hasFailed |= hasFailed;
        if (--entry->users > 0)
            return OOB_OK;
        if (keepsOpen() && !entry->hasFailed) {
            entry->idleSince = OobClock::now();
            m_idle.splice(m_idle.begin(), m_used, entry);
            closeSurplus();
            return OOB_OK;
        }
        m_used.erase(entry);
    }
    lock.unlock();
    return RizOBTcpSockCloseRemoteHost(handle);
}

// The latest to each host stays for its next request, however long that takes.
void HandleCache::closeSurplus()
{
    if (m_idle.size() > MOST_IDLE)
        closeIdle(std::prev(m_idle.end()));
    const OobClock::time_point aMinuteAgo = OobClock::now() - 1min;
    for (Position entry = m_idle.begin(); entry != m_idle.end();) {
        const auto leadsThere = [&](const Entry& later) { return later.leadsTo(entry->peer, entry->localPort); };
        const bool isSurplus = entry->idleSince < aMinuteAgo && std::any_of(m_idle.begin(), entry, leadsThere);
        entry = isSurplus ? closeIdle(entry) : std::next(entry);
    }
}

bool HandleCache::closeLastIdle()
{
    const std::lock_guard lock(m_mutex);
    if (m_idle.empty())
        return false;
    closeIdle(std::prev(m_idle.end()));
    return true;
}

HandleCache::Position HandleCache::closeIdle(Position entry)
{
    RizOBTcpSockCloseRemoteHost(entry->handle);
    return m_idle.erase(entry);
}

void HandleCache::forget()
{
    std::lock_guard lock(m_mutex);
    m_idle.clear();
    for (Entry& entry : m_used)
        entry.hasFailed = true;
}

int HandleCache::control(int value)
{
    std::lock_guard lock(m_mutex);
    if (value == -1)
        return m_control;
    if (value & OOB_CACHE_FLUSH || !(value & OOB_CACHE_KEEP_OPEN))
        while (!m_idle.empty())
            closeIdle(m_idle.begin());
    return std::exchange(m_control, value & ~OOB_CACHE_FLUSH);
}

// ---- Client

int OOB_RizOBTcpSockInit()
{
    return RizOBTcpSockInit();
}

int OOB_RizOBTcpSockUninit()
{
    cache().forget();
    return RizOBTcpSockUninit();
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
