// Lets the threads of a process communicate with one remote host in turn. Two kinds of work need this:
//
// - Requests with a login: the agent remembers only the last key that it has sent. So no other thread may request a key
//   before this thread has used its key.
// - File transfers: a request does not say to which file it belongs.
//
// Each kind has its own queue, because a file transfer can also need a login.
#pragma once

#include <chrono>
#include <condition_variable>

#include "RmHost.h"

// Reserves a remote host for the thread that creates this object, until the object is deleted. Other threads that need
// the host for the same purpose wait in the constructor.
class HostTurn {
public:
    enum Purpose { SECURED_EXCHANGE, FILE_TRANSFER };

    // Waits for the turn of this thread. Gives up if a thread before it keeps its turn for longer than limitPerTurn.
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
