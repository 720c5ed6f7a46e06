#include "rmapi/remote/transport/OobSocket.h"

#include <netinet/tcp.h>
#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <limits>

#include "common/Log.h"

// Handles the signal SIGPIPE, which the kernel sends when the process writes to a broken connection. Nothing needs to
// be done, because the write also fails.
void pipehandler(int signal)
{
    trace(TRACE_DETAIL, "Thread %#lx received signal %d\n", pthread_self(), signal);
}

// Installs pipehandler(). Without a handler, the signal SIGPIPE would end the process.
int RizSockInit()
{
    struct sigaction action {};
    action.sa_handler = pipehandler;
    // Use the alternate signal stack if the thread has one. In some programs, for example in Go, the usual stacks of
    // threads are too small for a signal handler.
    action.sa_flags = SA_ONSTACK;
    sigaction(SIGPIPE, &action, nullptr);
    return OOB_OK;
}

template <typename Value>
static bool setOption(int socket, int level, int option, Value value)
{
    return setsockopt(socket, level, option, &value, sizeof value) == 0;
}

// Makes the socket send small messages without delay, and makes close() return at once. The "operation mode" in the
// name consists of these two options, which all sockets of the transport have.
int RizSockSetOpMode(int socket)
{
    // With this option, close() resets the connection, and discards bytes that were not sent yet.
    constexpr linger CLOSE_AT_ONCE{.l_onoff = 1, .l_linger = 0};
    setOption(socket, SOL_SOCKET, SO_LINGER, CLOSE_AT_ONCE);
    return setOption(socket, IPPROTO_TCP, TCP_NODELAY, 1) ? OOB_OK : OOB_SOCKET_FAILED;
}

// Makes an IPv6 socket refuse IPv4 connections, because the server has a separate socket for IPv4.
int RizSockSetOpModeIPv6(int socket)
{
    return setOption(socket, IPPROTO_IPV6, IPV6_V6ONLY, 1) ? OOB_OK : OOB_SOCKET_FAILED;
}

// Makes the kernel send a probe after `silence` seconds without data, and then every `pause` seconds. If the peer does
// not respond, the kernel ends the connection.
static void enableKeepAlive(int socket, int silence, int pause, int probes)
{
    setOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
    setOption(socket, IPPROTO_TCP, TCP_KEEPIDLE, silence);
    setOption(socket, IPPROTO_TCP, TCP_KEEPINTVL, pause);
    setOption(socket, IPPROTO_TCP, TCP_KEEPCNT, probes);
}

void enableShortKeepAlive(int socket)
{
    constexpr int SILENCE = 60, PAUSE = 10;  // in seconds
    constexpr int PROBES = 3, MILLISECONDS = 1000;
    enableKeepAlive(socket, SILENCE, PAUSE, PROBES);
    // The kernel sends no probes while it waits until the peer has acknowledged data. So set a separate time limit for
    // unacknowledged data.
    setOption(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, (SILENCE + PROBES * PAUSE) * MILLISECONDS);
}

// Does not set TCP_USER_TIMEOUT. With a large value, the kernel would try to send unacknowledged data for hours, even
// after close() if a forked child has a copy of the socket. So a request could reach the agent long after its caller
// has given up.
void enableLongKeepAlive(int socket)
{
    constexpr int PAUSE = 60;        // in seconds
    constexpr int MAX_PROBES = 127;  // the largest number that the kernel accepts
    enableKeepAlive(socket, PAUSE, PAUSE, MAX_PROBES);
}

void shutDownOutput(int socket)
{
    // RizSockSetOpMode() has set this option so that close() resets the connection. Restore the default, so that the
    // peer reads a normal end of the connection.
    setOption(socket, SOL_SOCKET, SO_LINGER, linger{});
    shutdown(socket, SHUT_WR);
}

Descriptor openTcpSocket(bool ipv6)
{
    return Descriptor(socket(ipv6 ? AF_INET6 : AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
}

// Returns a socket address with this TCP port. Its IP address is 0, which means all addresses of the local host.
static SocketAddress makeWildcardSocketAddress(bool ipv6, uint16_t port)
{
    SocketAddress address{};
    if (ipv6) {
        address.ipv6.sin6_family = AF_INET6;
        address.ipv6.sin6_port = htons(port);
    } else {
        address.ipv4.sin_family = AF_INET;
        address.ipv4.sin_port = htons(port);
    }
    return address;
}

static socklen_t getAddressSize(const SocketAddress& address)
{
    return address.any.sa_family == AF_INET6 ? sizeof address.ipv6 : sizeof address.ipv4;
}

int bindSocket(int socket, bool ipv6, uint16_t port)
{
    const SocketAddress address = makeWildcardSocketAddress(ipv6, port);
    return bind(socket, &address.any, getAddressSize(address)) == 0 ? OOB_OK : OOB_BIND_FAILED;
}

int millisecondsUntil(OobClock::time_point deadline)
{
    constexpr int NO_LIMIT = -1;
    if (deadline == OobClock::time_point::max())
        return NO_LIMIT;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - OobClock::now());
    return int(std::clamp<int64_t>(left.count(), 0, std::numeric_limits<int>::max()));
}

// Waits until connect() has finished. Returns 0 if the socket is connected, and otherwise an error number of errno.h.
static int waitForConnect(int socket, std::chrono::milliseconds limit)
{
    const OobClock::time_point deadline = OobClock::now() + limit;
    pollfd state{socket, POLLOUT, 0};
    int ready;
    do
        ready = poll(&state, 1, millisecondsUntil(deadline));
    while (ready < 0 && errno == EINTR);
    if (ready == 0)
        return ETIMEDOUT;

    int error = 0;
    socklen_t size = sizeof error;
    return ready < 0 || getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) != 0 ? errno : error;
}

int connectSocket(int socket, const RM_IP_INFO& peer, std::chrono::milliseconds limit)
{
    const bool ipv6 = peer.flags & RM_IP_V6;
    SocketAddress address = makeWildcardSocketAddress(ipv6, peer.port);
    if (ipv6)
        std::copy_n(peer.address, sizeof(in6_addr), address.ipv6.sin6_addr.s6_addr);
    else
        std::copy_n(peer.address, sizeof(in_addr), reinterpret_cast<uint8_t*>(&address.ipv4.sin_addr));

    int error = connect(socket, &address.any, getAddressSize(address)) == 0 ? 0 : errno;
    if (error == EINPROGRESS)
        error = waitForConnect(socket, limit);
    switch (error) {
        case 0:
            return OOB_OK;
        case ECONNREFUSED:
            return OOB_REFUSED;
        case ETIMEDOUT:
            return OOB_CONNECT_TIMEOUT;
        default:
            return OOB_CONNECT_FAILED;
    }
}

RM_IP_INFO toIpInfo(const sockaddr* address)
{
    RM_IP_INFO info{};
    if (address->sa_family == AF_INET6) {
        info.flags = RM_IP_V6;
        std::copy_n(reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr.s6_addr, sizeof(in6_addr), info.address);
    } else {
        const in_addr& ipv4 = reinterpret_cast<const sockaddr_in*>(address)->sin_addr;
        std::copy_n(reinterpret_cast<const uint8_t*>(&ipv4), sizeof ipv4, info.address);
    }
    return info;
}

bool isSocketShutDown(int socket)
{
    constexpr short NO_EVENTS = 0;  // then poll() reports only errors and closed connections
    constexpr int DO_NOT_WAIT = 0;
    pollfd state{socket, NO_EVENTS, 0};
    return poll(&state, 1, DO_NOT_WAIT) > 0;
}

// Returns the events that epoll must report for a socket. EPOLLET makes epoll report each event only once.
static epoll_event makeEpollEvent(uint64_t key)
{
    epoll_event events{};
    events.events = EPOLLIN | EPOLLOUT | EPOLLRDHUP | EPOLLET;
    events.data.u64 = key;
    return events;
}

bool OobPoller::watch(int socket, uint64_t key)
{
    epoll_event events = makeEpollEvent(key);
    return epoll_ctl(m_epoll.get(), EPOLL_CTL_ADD, socket, &events) == 0;
}

void OobPoller::reportEventsAgain(int socket, uint64_t key)
{
    epoll_event events = makeEpollEvent(key);
    // Although the events do not change, this call makes epoll check the socket again, and report it if it is still
    // ready.
    epoll_ctl(m_epoll.get(), EPOLL_CTL_MOD, socket, &events);
}
