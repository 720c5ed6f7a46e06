// The registered clients. Each has a response thread of its own; signals wake it: SIGUSR1 after a discovery callback,
// SIGUSR2 to end the registration. What is to be done stands in its entry, so nothing is lost while it is busy.
#pragma once

#include <pthread.h>
#include <signal.h>

#include <optional>

#include "daemon/SocketProtocol.h"

constexpr int DISCOVERY_DONE_SIGNAL = SIGUSR1;
constexpr int TERMINATE_SIGNAL = SIGUSR2;

// The calling thread is in the table as long as this lives.
class ResponseThreadEntry {
public:
    ResponseThreadEntry();
    ~ResponseThreadEntry();
    ResponseThreadEntry(const ResponseThreadEntry&) = delete;
    ResponseThreadEntry& operator=(const ResponseThreadEntry&) = delete;

    RegistrationId id() const { return m_id; }

    // The reason bits of all callbacks since the last call, waited for; nothing when the registration is to end.
    std::optional<uint32_t> waitForDiscovery();

private:
    friend void RTMarkDiscoveryDone(uint32_t reason);
    friend bool RTMarkTerminated(RegistrationId id);
    friend void RTMarkAllTerminated();

    void markTerminated();

    RegistrationId m_id;
    pthread_t m_thread;
    pid_t m_systemThreadId;  // the same thread, as the log names it
    bool m_terminated = false;
    std::optional<uint32_t> m_pendingReasons;
};

void RTMarkDiscoveryDone(uint32_t reason);  // all
bool RTMarkTerminated(RegistrationId id);   // false: nobody has that id
void RTMarkAllTerminated();                 // also those that come later
