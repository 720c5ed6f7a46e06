#include "clients/discoveryclient/Client.h"

#include <pthread.h>

#include <algorithm>
#include <system_error>
#include <thread>
#include <utility>

#include "clients/discoveryclient/Connection.h"
#include "common/ProcessWide.h"
#include "daemon/SocketLog.h"

constexpr auto THREAD_END_LIMIT = std::chrono::seconds(5);
constexpr auto REGISTRATION_LIMIT = std::chrono::seconds(5);
constexpr uint32_t ALL_REASONS = DISC_REASON_EVERY | DISC_REASON_FORCED | DISC_REASON_CHANGED | DISC_REASON_DIRECTED;

// Returns the client object of this process. A forked child gets a new object.
DiscoveryClient& DiscoveryClient::get()
{
    static constinit ProcessWide<DiscoveryClient, AfterFork::Recreate> client;
    return client.get();
}

// ---- The current list, which a forked child keeps

static std::mutex gListLock;
// This pointer is null before Startup() and after Terminate(). The pointer object itself is never destroyed, because
// threads may still use it after the end of main().
static DiscoveryListPtr& gList = *new DiscoveryListPtr;
// Runs after a fork, in both processes. The list was locked during the fork, so that the child gets a complete list.
static void unlockPortList()
{
    gListLock.unlock();
}
static const int gForkGuard = pthread_atfork([] { gListLock.lock(); }, unlockPortList, unlockPortList);

static DiscoveryListPtr replacePortListAndReturnOld(DiscoveryListPtr list)
{
    const std::lock_guard lock(gListLock);
    return std::exchange(gList, std::move(list));
}

DiscoveryListPtr DiscoveryClient::currentList()
{
    std::unique_lock lock(gListLock);
    if (gList)
        return gList;
    // Release gListLock before memory is allocated. A thread that calls fork() waits for gListLock, and may already
    // hold the lock of the allocator. Then both threads would wait forever.
    lock.unlock();
    return std::make_shared<DiscoveryList>();
}

// Returns whether discovery has been started in this process, or in the parent of this forked child. gList is null
// before Startup() and after Terminate().
bool DiscoveryClient::isStarted()
{
    const std::lock_guard lock(gListLock);
    return gList != nullptr;
}

// ---- Start and registrations

// A forked child gets a new client object, but keeps the list of its parent. So if the parent had started discovery,
// the new object begins in the same state as after Startup().
DiscoveryClient::DiscoveryClient()
{
    const bool hasParentStarted = isStarted();
    if (!hasParentStarted)
        return;
    configLogging(g_pLogFp, g_nLogMode);
    setStateBits(STATE_CALLBACKS | STATE_PENDING);
}

// Reads the first list of ports from the daemon, and starts the daemon if necessary.
bool DiscoveryClient::Startup()
{
    configLogging(g_pLogFp, g_nLogMode);
    const uint32_t session = m_session;              // ends if another thread calls Terminate() in the meantime
    setStateBits(STATE_CALLBACKS | STATE_PENDING);   // the first push of the daemon counts as the reply to Startup()
    const uint64_t listNumber = ++m_lastListNumber;  // a list pushed meanwhile gets a higher number, so it is kept
    const Descriptor socket = ConnectToServer(DISC_REQ_GET_LIST);
    if (!socket) {
        LogErr(0, "Startup: ConnectToServer failed");
        return false;
    }
    Push push;
    if (ReadDiscoveryData(socket, session, push) != 0) {
        LogErr(0, "Startup: ReadDiscoveryData failed");
        return false;
    }
    UpdateDiscoveryLists(session, listNumber, std::make_shared<DiscoveryList>(std::move(push.ports)));
    return !hasSessionEnded(session);
}

// Makes this list the current list, unless the current list is newer. The numbers of the lists show which one is newer.
// Returns the former list, or null if it was not replaced.
DiscoveryListPtr DiscoveryClient::UpdateDiscoveryLists(uint32_t session, uint64_t listNumber, DiscoveryListPtr list)
{
    std::lock_guard lock(m_lock);
    if (hasSessionEnded(session))
        return nullptr;
    // Client threads wait for the first list before they register. They continue when this function releases m_lock.
    m_change.notify_all();
    if (listNumber < m_listNumber)  // a newer list has arrived before this one
        return nullptr;
    m_listNumber = listNumber;
    return replacePortListAndReturnOld(std::move(list));
}

void DiscoveryClient::RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument)
{
    std::lock_guard lock(m_lock);
    // Store the callback even if its mask is not valid. So the client threads that are already running stop calling the
    // former callback.
    m_callback = callback;
    m_mask = mask;
    m_userArgument = userArgument;
    if (!(mask & ALL_REASONS)) {
        LogErr(0, "HBADisc_RegisterCallBack: Invalid CallBackMask = %d", mask);
        return;
    }
    LogMsg("HBADisc_RegisterCallBack: Calling pthread_create with request = %x", DISC_REQ_REGISTER);
    // The client thread owns its registration. At its end, it erases the registration from m_registrations.
    const auto registration = std::make_shared<Registration>(m_session);
    try {
        // This function holds m_lock until it returns, and the new thread waits for m_lock before it uses
        // m_registrations. So the registration can be added after the start of the thread.
        std::thread([this, registration] { ClientThread(*registration); }).detach();
        m_registrations.push_back(registration.get());
    } catch (const std::system_error& error) {
        LogErr(error.code().value(), "HBADisc_RegisterCallBack: pthread_create failed");
    }
}

void DiscoveryClient::waitUntilRegisteredWithDaemon()
{
    std::unique_lock lock(m_lock);
    const auto isWaitingForId = [this](const Registration* registration) {
        return !registration->id && !hasSessionEnded(registration->session);
    };
    m_change.wait_for(lock, REGISTRATION_LIMIT,
                      [&] { return !isStarted() || std::ranges::none_of(m_registrations, isWaitingForId); });
}

// ---- Termination

void DiscoveryClient::Terminate()
{
    std::vector<RegistrationId> ids;
    uint32_t endedSession;
    {
        std::lock_guard lock(m_lock);
        endedSession = m_session;
        ++m_session;  // all client threads that are running now will stop
        replacePortListAndReturnOld(nullptr);
        for (const Registration* registration : m_registrations)
            if (registration->id)
                ids.push_back(registration->id);
        m_change.notify_all();
    }
    // The daemon may reply slowly, so m_lock is not held any more.
    Unregister(ids);
    endClientThreads(endedSession);
}

// Sends a request to the daemon for each of these registrations, so that the daemon ends it.
void DiscoveryClient::Unregister(const std::vector<RegistrationId>& ids)
{
    LogMsg("Unregister: g_RegListIdx = %d", int(ids.size()));
    for (const RegistrationId id : ids) {
        // If no daemon is running, the registrations have already ended. So do not start a daemon to end them.
        const Descriptor socket = ConnectToRunningServer(DISC_REQ_UNREGISTER);
        if (!socket) {
            LogErr(0, "Unregister: ConnectToServer failed");
            return;
        }
        if (!sendFieldAndLog(socket, "Unregister", {"regid", " = " + std::to_string(id)}, &id, sizeof id))
            return;
    }
}

// Ends the client threads of this session and of earlier sessions. Normally the daemon closes their connections, but it
// may hang, so this function also shuts them down.
void DiscoveryClient::endClientThreads(uint32_t endedSession)
{
    std::unique_lock lock(m_lock);
    const auto isObsolete = [=](const Registration* registration) { return registration->session <= endedSession; };
    for (const Registration* registration : m_registrations) {
        if (!isObsolete(registration))
            continue;
        shutdown(registration->pushConnection.get(), SHUT_RDWR);
        shutdown(registration->listConnection.get(), SHUT_RDWR);
    }
    const bool isInCallback = m_clientOfThread == this;  // a client thread cannot wait for its own end
    if (!isInCallback)
        m_change.wait_for(lock, THREAD_END_LIMIT, [&] { return std::ranges::none_of(m_registrations, isObsolete); });
}
