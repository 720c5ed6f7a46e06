// The client of the discovery daemon. It stores the latest list of ports, and runs the threads that receive new lists
// (pushes).
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "common/Files.h"
#include "daemon/SocketProtocol.h"

// A list is never modified after it has been read completely. Instead, a new list object replaces it. So threads can
// use a list without a lock.
using DiscoveryList = std::vector<PushedPort>;
using DiscoveryListPtr = std::shared_ptr<const DiscoveryList>;

enum ClientState : uint32_t {
    STATE_CALLBACKS = 0x1,      // callbacks also report cycles that this process did not request
    STATE_PENDING = 0x10,       // this process waits for the reply to a request; the next push is this reply
    STATE_FORCED_CYCLE = 0x20,  // this process waits for the end of a requested cycle: a push with DISC_REASON_FORCED
    STATE_DIRECTED = 0x40,      // this process waits for the end of a directed update, which reads one port again
};

class DiscoveryClient {
public:
    DiscoveryClient();
    // Returns the client object of this process. A forked child gets a new object. If discovery was running in the
    // parent, it also counts as started in the child.
    static DiscoveryClient& get();

    // Reads the first list from the daemon, and starts the daemon if necessary. Returns false if the list could not be
    // read, or if Terminate() was called meanwhile.
    bool Startup();
    // Ends all registrations, clears the list, and waits for the end of running callbacks: up to THREAD_END_LIMIT, but
    // not at all if it is called from a callback.
    void Terminate();
    // Starts a client thread, which registers with the daemon, and calls the callback when the daemon has sent a new
    // list (a push). All client threads use the callback that was registered last.
    void RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument);

    // Waits up to REGISTRATION_LIMIT until the daemon has accepted all registrations. Call this before you request a
    // discovery cycle: only registered clients receive the push at its end.
    void waitUntilRegisteredWithDaemon();

    // Returns the current list. It is empty before Startup() and after Terminate(). A forked child continues with the
    // list of its parent.
    static DiscoveryListPtr currentList();

    void setStateBits(uint32_t bits) { m_state |= bits; }
    void clearStateBits(uint32_t bits) { m_state &= ~bits; }

private:
    // The registration of one client thread with the daemon. Only this thread modifies the object, and only while it
    // holds m_lock. Other threads must hold m_lock to read the object.
    struct Registration {
        explicit Registration(uint32_t currentSession) : session(currentSession) {}
        const uint32_t session;  // the value of m_session when the thread was started
        Descriptor pushConnection;
        Descriptor listConnection;  // open only while refreshPortList() requests the list
        RegistrationId id = 0;      // 0 until the daemon has accepted the registration
    };
    struct Push {
        uint32_t reason = 0;  // HbaDiscReason bits
        DiscoveryList ports;
    };

    static bool isStarted();
    void ClientThread(Registration& registration);
    bool waitUntilDiscoveryStarted(uint32_t session);
    Descriptor waitForDaemonAndReconnect(uint32_t session);
    bool registerAndReceivePushes(Registration& registration, Descriptor socket, bool isReconnect);
    void requestDiscoveryCycleIfPushMayBeLost();
    void refreshPortListWithRetries(Registration& registration);
    bool refreshPortList(Registration& registration);
    bool requestPortList(Registration& registration, Push& push);
    void setConnection(Descriptor& destination, Descriptor connection);
    static bool readRegistrationId(const Descriptor& socket, RegistrationId& id);
    int RegListAdd(Registration& registration, RegistrationId id);

    int ProcessDiscoveryData(const Registration& registration, bool isReconnect);
    void handlePushFromDaemon(uint32_t session, Push push, bool isFirstPush);
    bool clearCompletedRequests(uint32_t reason, bool isFirstPush);
    // Replaces the current list, and returns the former list. Does nothing and returns null if the current list is
    // newer than `listNumber`, or if Terminate() has been called meanwhile.
    DiscoveryListPtr UpdateDiscoveryLists(uint32_t session, uint64_t listNumber, DiscoveryListPtr list);
    void DoCallBack(uint32_t session, uint32_t pushReason, bool completesRequest);

    int ReadDiscoveryData(const Descriptor& socket, uint32_t session, Push& push);
    bool readNumber(const Descriptor& socket, uint32_t session, const char* name, uint32_t& number);

    void Unregister(const std::vector<RegistrationId>& ids);
    void endClientThreads(uint32_t endedSession);
    bool hasSessionEnded(uint32_t session) const { return m_session != session; }
    bool isPaused() const { return !(m_state & STATE_CALLBACKS); }  // see HBADisc_PauseDiscovery()

    // In a client thread, this points to the client that the thread belongs to. In all other threads, it is null. So
    // Terminate() can find out whether a callback has called it.
    static thread_local const DiscoveryClient* m_clientOfThread;

    std::atomic<uint32_t> m_state = 0;  // ClientState bits
    // Terminate() ends a session. Threads and requests must stop when the session in which they have begun has ended.
    std::atomic<uint32_t> m_session = 0;
    // An older list must never replace a newer one. So a requested list gets its number before the request, and a
    // pushed list when it has arrived.
    std::atomic<uint64_t> m_lastListNumber = 0;

    std::mutex m_lock;                 // guards the members below; not held during socket I/O or callbacks
    std::condition_variable m_change;  // notified after a start, a registration, a termination, or a thread's end
    uint64_t m_listNumber = 0;         // the number of the current list, see m_lastListNumber
    std::vector<Registration*> m_registrations;
    HbaDiscCallBack m_callback = nullptr;
    uint32_t m_mask = 0;
    void* m_userArgument = nullptr;
};
