#include "daemon/SocketProtocol.h"

#include <errno.h>
#include <poll.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>

std::string serializePushedPort(PushedPort& port)
{
    std::string bytes;
    readOrWritePort(port, [&](PushPiece, const void* data, size_t size) {
        bytes.append(static_cast<const char*>(data), size);
        return true;
    });
    return bytes;
}

sockaddr_un getDaemonAddress(socklen_t& length, const std::string& root)
{
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    const std::string path = root + DAEMON_SOCKET;
    const size_t pathLength = path.copy(address.sun_path, sizeof address.sun_path);
    length = offsetof(sockaddr_un, sun_path) + pathLength;
    return address;
}

bool getPeerUser(int socket, uid_t& user)
{
    ucred peer{};
    socklen_t size = sizeof peer;
    if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size))
        return false;
    user = peer.uid;
    return true;
}

static ssize_t readAvailableBytes(int socket, void* buffer, size_t size)
{
    ssize_t count;
    do {
        count = read(socket, buffer, size);
    } while (count < 0 && errno == EINTR);
    return count;
}

int readn(int socket, void* buffer, size_t size)
{
    size_t done = 0;
    while (done < size) {
        const ssize_t count = readAvailableBytes(socket, static_cast<char*>(buffer) + done, size - done);
        if (count < 0)
            return count;
        if (count == 0)  // the peer has closed the connection
            break;
        done += count;
    }
    return done;
}

// Waits until the socket is writable. Fails with ETIMEDOUT after limitMs milliseconds. A signal restarts the wait.
static bool waitUntilWritable(int socket, int limitMs)
{
    pollfd pollSocket{socket, POLLOUT, 0};
    int ready;
    do {
        ready = poll(&pollSocket, 1, limitMs);
    } while (ready < 0 && errno == EINTR);
    if (ready == 0)
        errno = ETIMEDOUT;
    return ready > 0;
}

int writen(int socket, const void* buffer, size_t size, int limitMs)
{
    size_t done = 0;
    while (done < size) {
        const ssize_t count =
            send(socket, static_cast<const char*>(buffer) + done, size - done, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count > 0) {
            done += count;
            continue;
        }
        // Try again after a signal, or when the full buffer of the socket has space again.
        if (count < 0 && (errno == EINTR || (errno == EAGAIN && waitUntilWritable(socket, limitMs))))
            continue;
        perror("writen: write");
        return count;
    }
    return done;
}

int readline(int socket, char* buffer, int size)
{
    int stored = 0;
    while (stored < size - 1) {
        const ssize_t count = readAvailableBytes(socket, buffer + stored, 1);
        if (count < 0)
            return -1;
        if (count == 0 && stored == 0)
            return 0;
        if (count == 0)
            break;
        if (buffer[stored++] == '\n') {
            buffer[stored] = 0;
            return stored;
        }
    }
    buffer[stored] = 0;
    // The text does not end with a newline. The additional 1 reports this to the caller.
    return stored + 1;
}
