// Lets the threads of a process communicate with one remote host in turn. Two kinds of work need this:
//
// - Requests with a login. Such a request needs a key, which the agent sends in reply to another request. The agent
// remembers only the last key that it has sent to this host. So no other thread may request a key before this thread
// has used its key.
// - File transfers. A file is sent in several requests, and a request does not say to which file it belongs.
//
// Each kind has its own queue, because the requests of a file transfer can also need a login.
#pragma once

#include <chrono>
#include <condition_variable>

#include "RmHost.h"

// A thread creates a HostTurn before it sends requests that must not be mixed with those of other threads, and deletes
// it after the last reply. Meanwhile, other threads wait in the constructor if they need the same host for the same
// purpose.
class HostTurn {
public:
    enum Purpose { SECURED_EXCHANGE, FILE_TRANSFER };

    // Waits until it is the turn of this thread. Gives up if another thread keeps its turn for longer than
    // limitPerTurn. If several threads are before this one in the queue, each of them may use this time.
    HostTurn(const RM_IP_INFO& host, std::chrono::seconds limitPerTurn, Purpose purpose = SECURED_EXCHANGE);
    ~HostTurn();
    HostTurn(const HostTurn&) = delete;
    HostTurn& operator=(const HostTurn&) = delete;

    explicit operator bool() const { return m_hasTurn; }  // false if the constructor gave up

private:
    HostTurn* findFirstTurnForSameHost() const;

    RM_IP_INFO m_host;  // the TCP port is set to 0, because all TCP ports of a host share a queue
    const Purpose m_purpose;
    std::chrono::steady_clock::time_point m_turnStart;  // only valid when this object has become the head of its queue
    std::condition_variable m_becameHead;
    bool m_hasTurn = false;
};
