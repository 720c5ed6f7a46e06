// Sockets of the transport, and the one wait over all of them.
#pragma once

#include <netinet/in.h>
#include <sys/epoll.h>

#include <array>
#include <chrono>

#include "common/Files.h"
#include "rmapi/remote/transport/OobTransport.h"

int RizSockInit();  // a broken pipe must not end the process
void pipehandler(int signal);

int RizSockSetOpMode(int socket);      // frames leave at once, closing waits for nothing: 0 or OOB_SOCKET
int RizSockSetOpModeIPv6(int socket);  // IPv6 only: 0 or OOB_SOCKET

// A peer that is cut off says no goodbye: the connection ends when nothing has come from it for 90 s.
void enableShortKeepAlive(int socket);
// Firewalls forget a connection that lies idle, and tell nobody: so something passes each minute. Only an outage of two
// hours ends the connection, since earlier agents would never free the place of its other end.
void enableLongKeepAlive(int socket);
// The peer reads an end. It may still send, and closing the socket waits for nothing.
void shutDownOutput(int socket);

Descriptor openSocket(bool ipv6);  // that never blocks; none when the machine refuses one
// To the port on all addresses of this host: OOB_OK or OOB_BIND.
int bindSocket(int socket, bool ipv6, uint16_t port);
// OOB_OK, OOB_REFUSED, OOB_CONNECT_TIMEOUT or OOB_CONNECT.
int connectSocket(int socket, const RM_IP_INFO& peer, std::chrono::milliseconds limit);

// Room for an address of either kind.
union SocketAddress {
    sockaddr any;
    sockaddr_in ipv4;
    sockaddr_in6 ipv6;
};
RM_IP_INFO toIpInfo(const sockaddr* address);  // without a port

bool isShutDown(int socket);  // in both directions: reset by the peer, or shut down

using OobClock = std::chrono::steady_clock;

// For poll() and its kin; the latest time there is means no limit.
int millisecondsUntil(OobClock::time_point deadline);

// Sleeps until something happens on one of its sockets. Each has a key that names it.
//
// What happened is told once and to one thread, which then reads and writes until the socket would block.
class OobPoller {
public:
    OobPoller() : m_epoll(epoll_create1(EPOLL_CLOEXEC)) {}

    bool watch(int socket, uint64_t key);  // false when the machine refuses
    // Tells the present state anew, for a socket that was left before it would block.
    void reportAgain(int socket, uint64_t key);

    // Calls the function with the key of each socket on which something happened.
    template <typename Function>
    void wait(OobClock::time_point deadline, Function function)
    {
        std::array<epoll_event, 16> events;
        const int count = epoll_wait(m_epoll.get(), events.data(), events.size(), millisecondsUntil(deadline));
        for (int i = 0; i < count; ++i)
            function(events[i].data.u64);
    }

private:
    Descriptor m_epoll;
};
