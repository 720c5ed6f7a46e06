// Connections that stay open between requests, and what the rest of the library and the agent call.
#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <list>
#include <mutex>
#include <thread>
#include <vector>

#include "common/HostAddress.h"
#include "common/Log.h"
#include "rmapi/remote/transport/OobTable.h"

namespace {

// At most 16 connections, those in use first, then the latest used. Each serves one user at a time.
class HandleCache {
public:
    // The handle of an idle connection, which is then in use, or 0. When all places are in use it waits a moment for
    // one: a connection that is made for a single request costs as much as many requests.
    uint32_t take(const RM_IP_INFO& peer, uint16_t localPort);
    // The connection is in use. It stays outside when there is no place for it, or none are kept.
    void add(const RM_IP_INFO& peer, uint16_t localPort, uint32_t handle);
    // False when the connection is to be closed: it is not in the cache, or not any more.
    bool release(uint32_t handle);
    void forget(uint32_t handle);
    bool closeIdle();  // the one that was not used for the longest time; false when all are in use
    void close();

    int control(int value);

private:
    struct Entry {
        RM_IP_INFO peer;
        uint16_t localPort;
        uint32_t handle;
        bool inUse;
        std::thread::id user = std::this_thread::get_id();  // the present or the last one
    };
    using Position = std::vector<Entry>::iterator;

    struct Waiter {
        Entry wanted;  // its handle is 0 until one is handed over
        const OobClock::time_point turn = OobClock::now() + PATIENCE;
        std::condition_variable change;
    };

    static constexpr size_t CAPACITY = 16;
    // Until then a waiter leaves a released connection to whoever asks next, who is awake. Were each one handed over,
    // its user would be the next to wait, and every request would cost a sleep.
    static constexpr std::chrono::milliseconds PATIENCE{1};
    static constexpr std::chrono::milliseconds LONGEST_WAIT{2};

    bool keepsOpen() const { return m_control & OOB_CACHE_KEEP_OPEN; }
    static bool leadsTo(const Entry& entry, const RM_IP_INFO& peer, uint16_t localPort)
    {
        return entry.localPort == localPort && OOB_RizIpInfoEqual(&entry.peer, &peer);
    }
    Position find(uint32_t handle)
    {
        return std::find_if(m_entries.begin(), m_entries.end(), [=](const Entry& e) { return e.handle == handle; });
    }
    uint32_t dropLast();  // its handle, to be closed without the lock; 0 when it is in use
    uint32_t takeIdle(const RM_IP_INFO& peer, uint16_t localPort);
    uint32_t awaitHandOver(std::unique_lock<std::mutex>& lock, const RM_IP_INFO& peer, uint16_t localPort);
    bool handOver(Entry& entry);  // to who has waited longest for such a one, if it is his turn; it stays in use

    std::mutex m_mutex;
    std::vector<Entry> m_entries;
    std::list<Waiter> m_waiters;
    int m_control = OOB_CACHE_KEEP_OPEN;
};

HandleCache& cache()
{
    static auto& cache = *new HandleCache;  // stays for threads that outlive main
    return cache;
}

}  // namespace

uint32_t HandleCache::take(const RM_IP_INFO& peer, uint16_t localPort)
{
    auto lock = lockBriefly(m_mutex);
    if (!keepsOpen())
        return 0;
    const uint32_t handle = takeIdle(peer, localPort);
    return handle ? handle : awaitHandOver(lock, peer, localPort);
}

// A thread keeps to its connection: the socket's memory and its work in the kernel then stay on one processor.
uint32_t HandleCache::takeIdle(const RM_IP_INFO& peer, uint16_t localPort)
{
    const auto fits = [&](const Entry& e) { return !e.inUse && leadsTo(e, peer, localPort); };
    const std::thread::id me = std::this_thread::get_id();
    Position entry = std::ranges::find_if(m_entries, [&](const Entry& e) { return e.user == me && fits(e); });
    if (entry == m_entries.end())
        entry = std::ranges::find_if(m_entries, fits);
    if (entry == m_entries.end())
        return 0;
    entry->inUse = true;
    entry->user = me;
    std::rotate(m_entries.begin(), entry, entry + 1);
    return m_entries.front().handle;
}

uint32_t HandleCache::awaitHandOver(std::unique_lock<std::mutex>& lock, const RM_IP_INFO& peer, uint16_t localPort)
{
    const bool hasPlace = m_entries.size() < CAPACITY || !m_entries.back().inUse;
    if (hasPlace || std::ranges::none_of(m_entries, [&](const Entry& e) { return leadsTo(e, peer, localPort); }))
        return 0;
    const auto waiter = m_waiters.emplace(m_waiters.end());
    waiter->wanted = {peer, localPort, 0, true};
    uint32_t& handed = waiter->wanted.handle;
    for (const auto wait : {PATIENCE, LONGEST_WAIT - PATIENCE})  // nobody tells of one that was left idle
        if (!waiter->change.wait_for(lock, wait, [&] { return handed != 0; }))
            handed = takeIdle(peer, localPort);
    const uint32_t handle = handed;
    m_waiters.erase(waiter);
    return handle;
}

bool HandleCache::handOver(Entry& entry)
{
    const auto waiter = std::ranges::find_if(m_waiters, [&](const Waiter& w) {
        return w.wanted.handle == 0 && leadsTo(w.wanted, entry.peer, entry.localPort);
    });
    if (waiter == m_waiters.end() || OobClock::now() < waiter->turn)
        return false;
    waiter->wanted.handle = entry.handle;
    entry.user = waiter->wanted.user;
    waiter->change.notify_one();
    return true;
}

void HandleCache::add(const RM_IP_INFO& peer, uint16_t localPort, uint32_t handle)
{
    std::unique_lock lock(m_mutex);
    if (!keepsOpen())
        return;
    const uint32_t dropped = m_entries.size() == CAPACITY ? dropLast() : 0;
    if (m_entries.size() < CAPACITY)
        m_entries.insert(m_entries.begin(), {peer, localPort, handle, true});
    lock.unlock();
    if (dropped)
        RizOBTcpSockCloseRemoteHost(dropped);
}

bool HandleCache::closeIdle()
{
    std::unique_lock lock(m_mutex);
    const uint32_t dropped = dropLast();
    lock.unlock();
    if (dropped)
        RizOBTcpSockCloseRemoteHost(dropped);
    return dropped != 0;
}

uint32_t HandleCache::dropLast()
{
    if (m_entries.empty() || m_entries.back().inUse)
        return 0;
    const uint32_t handle = m_entries.back().handle;
    m_entries.pop_back();
    return handle;
}

static bool isReusable(uint32_t handle)
{
    std::shared_ptr<OobConnection> connection;
    return findClientConnection(handle, connection) == OOB_OK && connection->isReusable();
}

bool HandleCache::release(uint32_t handle)
{
    const bool reusable = isReusable(handle);
    const auto lock = lockBriefly(m_mutex);
    const Position entry = find(handle);
    if (entry == m_entries.end())
        return false;
    if (!keepsOpen() || !reusable) {
        m_entries.erase(entry);
        return false;
    }
    if (handOver(*entry))
        return true;
    entry->inUse = false;
    const Position nextIdle = std::find_if(entry + 1, m_entries.end(), [](const Entry& e) { return !e.inUse; });
    std::rotate(entry, entry + 1, nextIdle);
    return true;
}

void HandleCache::forget(uint32_t handle)
{
    std::lock_guard lock(m_mutex);
    std::erase_if(m_entries, [=](const Entry& e) { return e.handle == handle; });
}

void HandleCache::close()
{
    std::lock_guard lock(m_mutex);
    for (const Entry& entry : m_entries)
        RizOBTcpSockCloseRemoteHost(entry.handle);
    m_entries.clear();
}

int HandleCache::control(int value)
{
    std::lock_guard lock(m_mutex);
    if (value == -1)
        return m_control;
    if (value & OOB_CACHE_FLUSH || !(value & OOB_CACHE_KEEP_OPEN))
        std::erase_if(m_entries, [](const Entry& entry) {
            return !entry.inUse && (RizOBTcpSockCloseRemoteHost(entry.handle), true);
        });
    return std::exchange(m_control, value & ~OOB_CACHE_FLUSH);
}

// ---- Client

int OOB_RizOBTcpSockInit()
{
    return RizOBTcpSockInit();
}

int OOB_RizOBTcpSockUninit()
{
    cache().close();
    return RizOBTcpSockUninit();
}

int OOB_RizOBTcpSockOpenRemoteHost(uint32_t* handle, uint16_t localPort, int reopen, RM_IP_INFO peer)
{
    if (reopen) {
        const uint32_t failed = std::exchange(*handle, 0);
        cache().forget(failed);
        RizOBTcpSockCloseRemoteHost(failed);
    } else {
        *handle = cache().take(peer, localPort);
        if (*handle)
            return OOB_OK;
    }
    int status;
    do {
        status = RizOBTcpSockOpenRemoteHost(handle, localPort, peer);
    } while (status == OOB_TABLE_FULL && cache().closeIdle());
    if (status == OOB_OK)
        cache().add(peer, localPort, *handle);
    return status;
}

int OOB_RizOBTcpSockCloseRemoteHost(uint32_t handle)
{
    return cache().release(handle) ? OOB_OK : RizOBTcpSockCloseRemoteHost(handle);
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
    OobRequest sent;
    const int status = sent.respond(handle, tag, response, length, TIMEOUT);
    return status == OOB_QUEUED ? sent.wait() : status;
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
