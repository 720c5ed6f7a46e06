// For tests that talk to a running daemon as its clients do.
#pragma once

#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "common/Files.h"
#include "daemon/SocketProtocol.h"

// A connection to the daemon, with the request written already.
class Client {
public:
    explicit Client(int32_t request);

    void send(const void* data, size_t size) { EXPECT_EQ(writen(m_socket.get(), data, size), int(size)); }
    template <typename Value>
    void send(const Value& value)
    {
        send(&value, sizeof value);
    }

    template <typename Value>
    std::optional<Value> receive()
    {
        Value value;
        return readn(m_socket.get(), &value, sizeof value) == sizeof value ? std::optional(value) : std::nullopt;
    }
    bool waitForEnd()  // waits for it
    {
        char more;
        return readn(m_socket.get(), &more, 1) <= 0;
    }
    bool hasInput(int limitMs) const { return waitForEvent(POLLIN, limitMs); }
    bool isClosedByDaemon(int limitMs) const { return waitForEvent(POLLRDHUP, limitMs); }  // the daemon has closed; there may be input

    struct Push {
        uint32_t reason;
        std::vector<PushedPort> ports;
    };
    std::optional<Push> receivePush();
    uint32_t receiveReason()  // of a whole push; ~0: there was none
    {
        const auto push = receivePush();
        return push ? push->reason : ~0u;
    }

private:
    bool waitForEvent(short event, int limitMs) const
    {
        pollfd socket{m_socket.get(), event, 0};
        return poll(&socket, 1, limitMs) > 0;
    }

    Descriptor m_socket;
};

// A client that the daemon tells about every callback.
struct RegisteredClient : Client {
    RegisteredClient() : Client(DISC_REQ_REGISTER), id(receive<RegistrationId>().value()) {}
    const RegistrationId id;
};

// Whether the daemon serves a client that this user runs.
bool isUserServed(const char* user);

// The daemon in a process of its own. Asked to end, at the latest when this goes, it has to end well.
class RunningDaemon {
public:
    explicit RunningDaemon(const std::function<int()>& run);
    RunningDaemon(const RunningDaemon&) = delete;
    RunningDaemon& operator=(const RunningDaemon&) = delete;
    ~RunningDaemon()
    {
        if (m_process > 0) {
            EXPECT_EQ(stop(), 0);
        }
    }

    pid_t pid() const { return m_process; }
    static bool waitUntilServing();
    int wait();  // its exit status; 128 and the signal's number when one ended it
    int stop()
    {
        kill(m_process, SIGTERM);
        return wait();
    }

private:
    pid_t m_process;
};

// The daemon's main function; an empty argument is none.
int runDaemonWith(std::string argument);

// Replaces the calling process by the built program, with the real discovery; returns only when that fails.
int execDaemon(const char* argument);
