// Lets the threads of a process communicate with one remote host in turn. Two kinds of work need this:
//
// - Requests with a login. Such a request needs a key, which the agent sends in reply to another request. The agent
//   remembers only the last key that it has sent to this host. So no other thread may request a key in between.
// - File transfers. A file is sent in several requests, and a request does not say to which file it belongs.
//
// Each kind has its own queue, because the requests of a file transfer can also need a login.
#pragma once

#include <chrono>
#include <condition_variable>

#include "RmHost.h"

// The right of a thread to do one of these kinds of work with a remote host. The destructor gives the right to the
// thread that has waited longest.
class HostTurn {
public:
    enum Purpose { SECURED_EXCHANGE, FILE_TRANSFER };

    // Waits until it is the turn of this thread. Gives up if the thread at the head of the queue keeps its turn for
    // longer than the limit. So the whole wait can be longer than the limit.
    HostTurn(const RM_IP_INFO& host, std::chrono::seconds limit, Purpose purpose = SECURED_EXCHANGE);
    ~HostTurn();
    HostTurn(const HostTurn&) = delete;
    HostTurn& operator=(const HostTurn&) = delete;

    explicit operator bool() const { return m_hasTurn; }  // false if the constructor gave up

private:
    HostTurn* findQueueHead() const;

    RM_IP_INFO m_host;  // the TCP port is 0, because all ports of a host share a queue
    const Purpose m_purpose;
    // The time when this object entered its queue, or later the time when it became the head of the queue.
    std::chrono::steady_clock::time_point m_waitStart;
    std::condition_variable m_becameHead;
    bool m_hasTurn = false;
};
