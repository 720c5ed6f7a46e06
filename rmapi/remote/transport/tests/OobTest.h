// Helpers for tests of the transport. The tests use plain sockets as the other end of a connection, and write the
// frames themselves.
#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <string>
#include <thread>

#include "common/Files.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/Memory.h"

constexpr uint16_t TEST_PORT = 24000;

// Arguments of the functions that open a connection
constexpr uint16_t ANY_LOCAL_PORT = 0;
// With REOPEN, the client always opens a new connection, in place of one that the caller has lost. With DO_NOT_REOPEN,
// it can also reuse an open connection.
constexpr int DO_NOT_REOPEN = 0, REOPEN = 1;

// The first argument of OOB_SendMgmtResponseCommandFunc(), which has no effect
constexpr int UNUSED_ARGUMENT = 0;

inline std::string formatBigEndian(uint32_t number)
{
    return {char(number >> 24), char(number >> 16), char(number >> 8), char(number)};
}

// Returns a frame whose header contains payloadLength as the length of the payload. If payloadLength is larger than the
// payload, the frame is incomplete.
inline std::string makeFrame(uint32_t tag, const std::string& payload, uint32_t payloadLength)
{
    const std::string mark = "!!!TVXOBSTART!!!", version("\0\1\0\0", 4);
    return mark + version + formatBigEndian(payloadLength) + formatBigEndian(tag) + payload;
}

inline std::string makeFrame(uint32_t tag, const std::string& payload)
{
    return makeFrame(tag, payload, uint32_t(payload.size()));
}

inline RM_IP_INFO localHost(uint16_t port = TEST_PORT)
{
    return {.address = {127, 0, 0, 1}, .port = port};
}

// Reads and writes a TCP connection directly, without the transport that is being tested.
class PlainSocket {
public:
    explicit PlainSocket(int fd) : m_fd(fd)
    {
        const int on = 1;
        setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    int fd() const { return m_fd.get(); }
    void close() { m_fd.reset(); }

    bool write(const std::string& bytes) const
    {
        return send(fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL) == ssize_t(bytes.size());
    }

    // Reads this number of bytes. Returns fewer bytes if the connection ends, or if nothing arrives for ten seconds.
    std::string read(size_t count) const
    {
        constexpr int TEN_SECONDS = 10000;  // in milliseconds
        std::string bytes(count, 0);
        size_t done = 0;
        pollfd ready{fd(), POLLIN, 0};
        while (done < count && poll(&ready, 1, TEN_SECONDS) == 1) {
            const ssize_t size = recv(fd(), &bytes[done], count - done, 0);
            if (size <= 0)
                break;
            done += size_t(size);
        }
        bytes.resize(done);
        return bytes;
    }

    std::string readFrame() const
    {
        const std::string header = read(OOB_HEADER_SIZE);
        return header.size() < OOB_HEADER_SIZE ? header : header + read(lengthIn(header));
    }

    // Discards all data until the peer closes the connection. Returns false if the connection is still open after ten
    // seconds without data.
    bool waitUntilClosed() const
    {
        while (read(1).size() == 1)
            ;
        char byte;
        return recv(fd(), &byte, 1, MSG_DONTWAIT) >= 0 || errno != EAGAIN;
    }

    // These two functions return the length of the payload and the tag from the header of a frame.
    static uint32_t lengthIn(const std::string& frame) { return readNumber(frame, LENGTH_OFFSET); }
    static uint32_t tagIn(const std::string& frame) { return readNumber(frame, TAG_OFFSET); }

private:
    static constexpr size_t LENGTH_OFFSET = 20, TAG_OFFSET = 24;

    static uint32_t readNumber(const std::string& frame, size_t offset)
    {
        uint32_t number = 0;
        for (size_t i = offset; i < offset + sizeof number; ++i)
            number = number << 8 | uint8_t(frame.at(i));
        return number;
    }

    Descriptor m_fd;
};

// Connects to a server on the local host.
inline PlainSocket connectToLocalServer(uint16_t port = TEST_PORT)
{
    PlainSocket connection(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int result = connect(connection.fd(), reinterpret_cast<sockaddr*>(&address), sizeof address);
    // A server without space for another client accepts the connection, and resets it at once. connect() can already
    // return this reset.
    EXPECT_TRUE(result == 0 || errno == ECONNRESET) << strerror(errno);
    return connection;
}

// A server on the local host that only accepts connections.
class PlainListener {
public:
    explicit PlainListener(uint16_t port = TEST_PORT, int backlog = 300)
        : m_fd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
    {
        const int on = 1;
        setsockopt(m_fd.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        EXPECT_EQ(bind(m_fd.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(listen(m_fd.get(), backlog), 0);
    }

    PlainSocket accept() const { return PlainSocket(::accept4(m_fd.get(), nullptr, nullptr, SOCK_CLOEXEC)); }

private:
    Descriptor m_fd;
};

// Sends a request with OobRequest::send(), and owns the buffers of the request and of the reply. The requests on a
// connection have the tags 0, 1 and so on.
class Exchange {
public:
    Exchange(uint32_t handle, std::string text, uint32_t replyCapacity = 1000, uint32_t timeoutSeconds = 10)
        : m_text(std::move(text)), m_reply(replyCapacity, 0), m_length(replyCapacity)
    {
        sendStatus =
            m_request.send(handle, m_text.data(), uint32_t(m_text.size()), m_reply.data(), &m_length, timeoutSeconds);
    }

    int wait() { return m_request.wait(); }
    std::string reply() const { return m_reply.substr(0, m_length); }
    uint32_t length() const { return m_length; }  // of the whole reply, even if it is longer than the buffer

    int sendStatus;

private:
    std::string m_text, m_reply;
    uint32_t m_length;
    OobRequest m_request;
};
