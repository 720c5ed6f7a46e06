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

void pipehandler(int signal)
{
    trace(TRACE_DETAIL, "Thread %#lx received signal %d\n", pthread_self(), signal);
}

int RizSockInit()
{
    struct sigaction action {};
    action.sa_handler = pipehandler;
    action.sa_flags = SA_ONSTACK;
    sigaction(SIGPIPE, &action, nullptr);
    return OOB_OK;
}

template <typename Value>
static bool setOption(int socket, int level, int option, Value value)
{
    return setsockopt(socket, level, option, &value, sizeof value) == 0;
}

int RizSockSetOpMode(int socket)
{
    setOption(socket, SOL_SOCKET, SO_LINGER, linger{1, 0});
    return setOption(socket, IPPROTO_TCP, TCP_NODELAY, 1) ? OOB_OK : OOB_SOCKET_FAILED;
}

int RizSockSetOpModeIPv6(int socket)
{
    return setOption(socket, IPPROTO_IPV6, IPV6_V6ONLY, 1) ? OOB_OK : OOB_SOCKET_FAILED;
}

// The kernel asks a peer that has been silent for so many seconds whether it is there, and again after each pause.
// After so many probes without an answer the connection ends.
static void probeAfter(int socket, int silence, int pause, int probes)
{
    setOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
    setOption(socket, IPPROTO_TCP, TCP_KEEPIDLE, silence);
    setOption(socket, IPPROTO_TCP, TCP_KEEPINTVL, pause);
    setOption(socket, IPPROTO_TCP, TCP_KEEPCNT, probes);
}

void enableShortKeepAlive(int socket)
{
    constexpr int SILENCE = 60, PAUSE = 10, PROBES = 3;  // seconds
    probeAfter(socket, SILENCE, PAUSE, PROBES);
    // While something that was sent waits for its acknowledgement, there are no probes.
    setOption(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, (SILENCE + PROBES * PAUSE) * 1000);
}

// TCP_USER_TIMEOUT could make it outlast any outage. But it also holds for what is under way, and a forked child may
// have the socket: a change that was given up long ago would still arrive.
void enableLongKeepAlive(int socket)
{
    constexpr int PAUSE = 60, MOST_PROBES = 127;  // that the kernel takes
    probeAfter(socket, PAUSE, PAUSE, MOST_PROBES);
}

void shutDownOutput(int socket)
{
    setOption(socket, SOL_SOCKET, SO_LINGER, linger{});  // else closing it resets the connection
    shutdown(socket, SHUT_WR);
}

Descriptor openSocket(bool ipv6)
{
    return Descriptor(socket(ipv6 ? AF_INET6 : AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
}

static SocketAddress socketAddress(bool ipv6, uint16_t port)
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

static socklen_t sizeOf(const SocketAddress& address)
{
    return address.any.sa_family == AF_INET6 ? sizeof address.ipv6 : sizeof address.ipv4;
}

int bindSocket(int socket, bool ipv6, uint16_t port)
{
    const SocketAddress address = socketAddress(ipv6, port);
    return bind(socket, &address.any, sizeOf(address)) == 0 ? OOB_OK : OOB_BIND_FAILED;
}

int millisecondsUntil(OobClock::time_point deadline)
{
    if (deadline == OobClock::time_point::max())
        return -1;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - OobClock::now());
    return int(std::clamp<int64_t>(left.count(), 0, std::numeric_limits<int>::max()));
}

// Waits until the connection stands (0) or has failed (why).
static int outcomeOfConnect(int socket, std::chrono::milliseconds limit)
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
    SocketAddress address = socketAddress(ipv6, peer.port);
    if (ipv6)
        std::copy_n(peer.address, sizeof(in6_addr), address.ipv6.sin6_addr.s6_addr);
    else
        std::copy_n(peer.address, sizeof(in_addr), reinterpret_cast<uint8_t*>(&address.ipv4.sin_addr));

    int error = connect(socket, &address.any, sizeOf(address)) == 0 ? 0 : errno;
    if (error == EINPROGRESS)
        error = outcomeOfConnect(socket, limit);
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

bool isShutDown(int socket)
{
    pollfd state{socket, 0, 0};
    return poll(&state, 1, 0) > 0;
}

// Edge-triggered: see the class.
static epoll_event eventsOf(uint64_t key)
{
    epoll_event events{};
    events.events = EPOLLIN | EPOLLOUT | EPOLLRDHUP | EPOLLET;
    events.data.u64 = key;
    return events;
}

bool OobPoller::watch(int socket, uint64_t key)
{
    epoll_event events = eventsOf(key);
    return epoll_ctl(m_epoll.get(), EPOLL_CTL_ADD, socket, &events) == 0;
}

void OobPoller::reportAgain(int socket, uint64_t key)
{
    epoll_event events = eventsOf(key);
    epoll_ctl(m_epoll.get(), EPOLL_CTL_MOD, socket, &events);
}
