#include "daemon/ResponseThreads.h"

#include <signal.h>
#include <sys/random.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

#include "daemon/SocketLog.h"

static std::mutex CriticalSection;  // guards gTable, gAllTerminated and the members of the entries
static std::vector<ResponseThreadEntry*> gTable;
static bool gAllTerminated = false;

static sigset_t getSignalsThatWakeResponseThreads()
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, DISCOVERY_DONE_SIGNAL);
    sigaddset(&signals, TERMINATE_SIGNAL);
    return signals;
}

// The first id is random, so that a client of an earlier daemon cannot end the registration of another client by its
// old id.
static RegistrationId createRegistrationId()
{
    static RegistrationId last = [] {
        RegistrationId firstId = 0;
        (void)!getrandom(&firstId, sizeof firstId, 0);
        return firstId;
    }();
    return ++last;
}

ResponseThreadEntry::ResponseThreadEntry() : m_thread(pthread_self()), m_systemThreadId(gettid())
{
    // The signals must be blocked before another thread can send them. They then stay pending until sigwait().
    const sigset_t signals = getSignalsThatWakeResponseThreads();
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    std::lock_guard lock(CriticalSection);
    m_id = createRegistrationId();
    m_terminated = gAllTerminated;  // if the daemon is ending, this registration ends at once
    gTable.push_back(this);
}

ResponseThreadEntry::~ResponseThreadEntry()
{
    std::lock_guard lock(CriticalSection);
    std::erase(gTable, this);
}

// Waits for the next discovery callback, and returns its reason. Returns nullopt at the end of the registration.
std::optional<uint32_t> ResponseThreadEntry::waitForDiscoveryCallback()
{
    for (;;) {
        {
            std::lock_guard lock(CriticalSection);
            if (m_terminated)
                return std::nullopt;
            if (m_pendingReasons)
                return std::exchange(m_pendingReasons, std::nullopt);
        }
        LogMsg("ProcessRegisterRequest: Wait for signal: pRTE = %p", static_cast<void*>(this));
        // The loop checks both members again after each signal, because an earlier call may already have returned the
        // reason of this signal.
        const sigset_t signals = getSignalsThatWakeResponseThreads();
        int signal = 0;
        if (const int status = sigwait(&signals, &signal))
            LogMsg("ProcessRegisterRequest: sigwait: sig = %d, status = %d, errno = %d\n", signal, status, status);
        else
            LogMsg("ProcessRegisterRequest: %s: Signal Caught! for thread %d",
                   signal == TERMINATE_SIGNAL ? "TERMINATE_SIGNAL" : "DISCOVERY_DONE_SIGNAL", m_systemThreadId);
    }
}

// Makes waitForDiscoveryCallback() return nullopt in the response thread of this entry, even if it is already waiting.
void ResponseThreadEntry::endRegistration()
{
    m_terminated = true;
    pthread_kill(m_thread, TERMINATE_SIGNAL);
}

// Wakes all response threads, so that they send a push with this reason to their clients.
void RTMarkDiscoveryDone(uint32_t reason)
{
    std::lock_guard lock(CriticalSection);
    for (ResponseThreadEntry* entry : gTable) {
        entry->m_pendingReasons = entry->m_pendingReasons.value_or(0) | reason;
        pthread_kill(entry->m_thread, DISCOVERY_DONE_SIGNAL);
    }
}

// Ends the registration with this id. Returns false if there is none.
bool RTMarkTerminated(RegistrationId id)
{
    std::lock_guard lock(CriticalSection);
    const auto found = std::ranges::find(gTable, id, &ResponseThreadEntry::id);
    if (found == gTable.end())
        return false;
    (*found)->endRegistration();
    return true;
}

// Ends all registrations. Later registrations end as soon as they begin, because gAllTerminated is set.
void endRegistrationsOfAllClients()
{
    std::lock_guard lock(CriticalSection);
    gAllTerminated = true;
    for (ResponseThreadEntry* entry : gTable) {
        LogMsg("KillSignalHandler: pthread_kill %d", entry->m_systemThreadId);
        entry->endRegistration();  // sends a signal with pthread_kill()
    }
}
