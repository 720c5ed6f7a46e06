// Opens and configures the TCP sockets of the transport. The class OobPoller waits for events on several sockets.
#pragma once

#include <netinet/in.h>
#include <sys/epoll.h>

#include <array>
#include <chrono>

#include "common/Files.h"
#include "rmapi/remote/transport/OobTransport.h"

// Installs a handler for the signal SIGPIPE. Without a handler, a broken connection would end the process.
int RizSockInit();
void pipehandler(int signal);

// Makes the socket send small messages without delay, and makes close() return at once. Bytes that were not sent before
// close() are lost. Returns OOB_OK or OOB_SOCKET_FAILED.
int RizSockSetOpMode(int socket);
// Makes an IPv6 socket refuse IPv4 connections. Returns OOB_OK or OOB_SOCKET_FAILED.
int RizSockSetOpModeIPv6(int socket);

// Makes the kernel end the connection if the peer does not respond for 90 seconds, for example after a power failure.
void enableShortKeepAlive(int socket);
// Sends a probe each minute, because firewalls forget unused connections. Ends the connection only after two hours
// without a response. Otherwise, an older agent would keep its end open, and could accept fewer other connections.
void enableLongKeepAlive(int socket);
// Tells the peer that no more data will be sent. The socket can still receive data, and close() still returns at once.
void shutDownOutput(int socket);

// Opens a non-blocking TCP socket. The result is empty if the system has no more sockets.
Descriptor openTcpSocket(bool ipv6);
// Binds the socket to a TCP port, on all addresses of the local host. Returns OOB_OK or OOB_BIND_FAILED.
int bindSocket(int socket, bool ipv6, uint16_t port);
// Connects to a peer, and waits no longer than the limit. Returns OOB_OK, OOB_REFUSED, OOB_CONNECT_TIMEOUT or
// OOB_CONNECT_FAILED.
int connectSocket(int socket, const RM_IP_INFO& peer, std::chrono::milliseconds limit);

// An IPv4 or IPv6 address, in the form that system calls expect.
union SocketAddress {
    sockaddr any;
    sockaddr_in ipv4;
    sockaddr_in6 ipv6;
};
RM_IP_INFO toIpInfo(const sockaddr* address);  // the TCP port of the result is 0

bool isSocketShutDown(int socket);  // true if the connection can neither send nor receive, for example after a reset

using OobClock = std::chrono::steady_clock;

// Returns the time until the deadline, as poll() and epoll_wait() expect it. If the deadline is
// OobClock::time_point::max(), returns -1, which means no limit.
int millisecondsUntil(OobClock::time_point deadline);

// Waits for events on several sockets, and reports them with the keys that the caller has chosen.
//
// Each event is reported to only one of the waiting threads. This thread must read and write until the socket would
// block. Otherwise, it may miss later events.
class OobPoller {
public:
    OobPoller() : m_epoll(epoll_create1(EPOLL_CLOEXEC)) {}

    bool watch(int socket, uint64_t key);  // returns false if the system call fails
    // Makes wait() report another event if the socket can still be read or written. Call this function if you stop
    // reading before the socket would block.
    void reportEventsAgain(int socket, uint64_t key);

    // Waits for events until the deadline. Calls the function for each event, with the key of its socket.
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
