// The discovered ports as the daemon last pushed them to this process, and the threads that receive the pushes.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "common/Files.h"
#include "daemon/SocketProtocol.h"

// Never changed once it is complete, so that whoever holds it can read it without a lock.
using DiscoveryList = std::vector<PushedPort>;
using DiscoveryListPtr = std::shared_ptr<const DiscoveryList>;

enum ClientState : uint32_t {
    STATE_CALLBACKS = 0x1,      // also for cycles that this process did not ask for
    STATE_PENDING = 0x10,       // the next push answers a request of this process
    STATE_FORCED_CYCLE = 0x20,  // the push at the end of a forced cycle does
    STATE_DIRECTED = 0x40,      // a directed update has not ended
};

class DiscoveryClient {
public:
    DiscoveryClient();
    // In a child whose parent had started, the first call opens the log.
    static DiscoveryClient& get();

    // Reads the first list, after which the registrations begin. May start the daemon.
    bool Startup();
    // Ends all registrations and forgets the list. No callback runs afterwards, unless one takes longer than
    // END_OF_THREADS or is what called this.
    void Terminate();
    // Starts a thread that calls back. Every thread uses the callback that was registered last.
    void RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument);

    // Until the daemon calls back for all that was registered: what it is asked to do then does not end unheard.
    void waitForRegistrations();

    // Empty before the start and after the termination. A forked child has its parent's, and has started if that had.
    static DiscoveryListPtr currentList();

    void setState(uint32_t bits) { m_state |= bits; }
    void clearState(uint32_t bits) { m_state &= ~bits; }

private:
    // A client thread. Others touch it under the lock only.
    struct Registration {
        explicit Registration(uint32_t begun) : generation(begun) {}
        const uint32_t generation;
        Descriptor connection;
        Descriptor question;  // for the list
        RegistrationId id = 0;
    };
    struct Push {
        uint32_t reason = 0;
        DiscoveryList ports;
    };

    static bool isStarted();
    void ClientThread(Registration& self);
    bool waitForStartup(uint32_t generation);
    Descriptor waitForServer(uint32_t generation);
    bool receivePushes(Registration& self, Descriptor socket, bool isRenewed);
    void askAgain();
    void catchUp(Registration& self);
    bool readMissedList(Registration& self);
    void setConnection(Descriptor& place, Descriptor connection);
    static bool readRegistrationId(const Descriptor& socket, RegistrationId& id);
    int RegListAdd(Registration& self, RegistrationId id);

    int ProcessDiscoveryData(const Registration& self, bool isRenewed);
    void handlePush(uint32_t generation, Push push, bool first);
    bool takePending(uint32_t reason, bool first);
    // Returns the list that this one replaces, or null when it comes too late.
    DiscoveryListPtr UpdateDiscoveryLists(uint32_t generation, uint64_t number, DiscoveryListPtr list);
    void DoCallBack(uint32_t generation, uint32_t pushed, bool pending);

    int ReadDiscoveryData(const Descriptor& socket, uint32_t generation, Push& push);
    bool readWord(const Descriptor& socket, uint32_t generation, const char* name, uint32_t& word);

    void Unregister(const std::vector<RegistrationId>& ids);
    void endThreads(uint32_t generation);
    bool isCurrent(uint32_t generation) const { return m_generation == generation; }

    static thread_local const DiscoveryClient* m_served;  // by this thread

    std::atomic<uint32_t> m_state = 0;
    // Raised by each termination; what was begun under another one ends.
    std::atomic<uint32_t> m_generation = 0;
    // A list has its number from when it is asked for, a pushed one from when it comes. None replaces a later one.
    std::atomic<uint64_t> m_lastNumber = 0;

    std::mutex m_lock;                 // over what follows; not held while reading, writing or calling back
    std::condition_variable m_change;  // started, registered, terminated, or a thread has ended
    uint64_t m_number = 0;             // of the current list
    std::vector<Registration*> m_registrations;
    HbaDiscCallBack m_callback = nullptr;
    uint32_t m_mask = 0;
    void* m_userArgument = nullptr;
};
