// The table of registered clients. Each of them has its own response thread, which sends pushes.
//
// SIGUSR1 wakes a response thread after a discovery callback, and SIGUSR2 at the end of the registration. The table
// also stores these events, because the thread may be sending a push.
#pragma once

#include <pthread.h>
#include <signal.h>

#include <optional>

#include "daemon/SocketProtocol.h"

constexpr int DISCOVERY_DONE_SIGNAL = SIGUSR1;
constexpr int TERMINATE_SIGNAL = SIGUSR2;

// The entry of a response thread. The constructor adds the calling thread to the table, and the destructor removes it.
class ResponseThreadEntry {
public:
    ResponseThreadEntry();
    ~ResponseThreadEntry();
    ResponseThreadEntry(const ResponseThreadEntry&) = delete;
    ResponseThreadEntry& operator=(const ResponseThreadEntry&) = delete;

    RegistrationId id() const { return m_id; }

    // Returns the combined reasons of all discovery callbacks since the last call. If there were none, the function
    // waits for the next callback. Returns nullopt when the registration ends.
    std::optional<uint32_t> waitForDiscoveryCallback();

private:
    friend void RTMarkDiscoveryDone(uint32_t reason);
    friend bool RTMarkTerminated(RegistrationId id);
    friend void endRegistrationsOfAllClients();

    void endRegistration();

    RegistrationId m_id;
    pthread_t m_thread;
    pid_t m_systemThreadId;  // identifies this thread in the log
    bool m_terminated = false;
    std::optional<uint32_t> m_pendingReasons;
};

// Wakes the response threads of all registered clients, so that each client receives a push: the list of ports, and
// this reason (HbaDiscReason flags).
void RTMarkDiscoveryDone(uint32_t reason);

// Ends the registration with this id. Returns false if no registration has this id.
bool RTMarkTerminated(RegistrationId id);

// Ends all registrations because the daemon is ending. Clients that register later get no pushes.
void endRegistrationsOfAllClients();
