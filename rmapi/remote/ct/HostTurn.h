// An agent keeps one request key for each station, and a new one takes the place of the last. So the threads of a
// process take turns with their secured exchanges (key, then command) with one host, in the order in which they came.
//
// So they do with their file transfers, since a fragment does not say to which file it belongs. These have a line of
// their own: each request of a transfer may be a secured one.
#pragma once

#include <chrono>
#include <condition_variable>

#include "RmHost.h"

class HostTurn {
public:
    enum Purpose { SECURED_EXCHANGE, FILE_TRANSFER };

    // Waits for those who came before, as long as the line moves: until nobody has got a turn for the time of the
    // limit.
    HostTurn(const RM_IP_INFO& host, std::chrono::seconds limit, Purpose purpose = SECURED_EXCHANGE);
    ~HostTurn();
    HostTurn(const HostTurn&) = delete;
    HostTurn& operator=(const HostTurn&) = delete;

    explicit operator bool() const { return m_hasTurn; }

private:
    HostTurn* firstInLine() const;

    RM_IP_INFO m_host;  // without its port
    const Purpose m_purpose;
    std::chrono::steady_clock::time_point m_waitStart;  // came into the line, or first in it
    std::condition_variable m_change;
    bool m_hasTurn = false;
};
