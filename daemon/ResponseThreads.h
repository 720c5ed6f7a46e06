// The table of registered clients. Each registered client has its own response thread.
//
// Signals wake this thread: SIGUSR1 after a discovery callback, SIGUSR2 at the end of the registration. The table entry
// of the thread stores what has happened, so that no event is lost while the thread sends a push.
#pragma once

#include <pthread.h>
#include <signal.h>

#include <optional>

#include "daemon/SocketProtocol.h"

constexpr int DISCOVERY_DONE_SIGNAL = SIGUSR1;
constexpr int TERMINATE_SIGNAL = SIGUSR2;

// Adds the calling thread to the table. The destructor removes the thread.
class ResponseThreadEntry {
public:
    ResponseThreadEntry();
    ~ResponseThreadEntry();
    ResponseThreadEntry(const ResponseThreadEntry&) = delete;
    ResponseThreadEntry& operator=(const ResponseThreadEntry&) = delete;

    RegistrationId id() const { return m_id; }

    // Waits for a discovery callback, unless one has arrived since the last call. Returns the combined reasons of these
    // callbacks, or nullopt when the registration ends.
    std::optional<uint32_t> waitForDiscovery();

private:
    friend void RTMarkDiscoveryDone(uint32_t reason);
    friend bool RTMarkTerminated(RegistrationId id);
    friend void RTMarkAllTerminated();

    void markTerminated();

    RegistrationId m_id;
    pthread_t m_thread;
    pid_t m_systemThreadId;  // the number of this thread in the log
    bool m_terminated = false;
    std::optional<uint32_t> m_pendingReasons;
};

// Wakes all response threads in the table, so that they send a push with this reason (HbaDiscReason flags).
void RTMarkDiscoveryDone(uint32_t reason);

// Ends the registration with this id. Returns false if there is none.
bool RTMarkTerminated(RegistrationId id);

// Ends all registrations. Registrations that begin later end at once.
void RTMarkAllTerminated();
