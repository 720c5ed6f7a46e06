// Classes and functions for tests that start a daemon, and send requests to it.
#pragma once

#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "common/Files.h"
#include "daemon/SocketProtocol.h"

// A connection to the daemon.
class Client {
public:
    // Connects to the daemon, and sends a request: its code (see DaemonRequest) and its fields.
    explicit Client(int32_t request);
    template <typename Field, typename... Fields>
    Client(int32_t request, const Field& field, const Fields&... moreFields) : Client(request)
    {
        send(field);
        (send(moreFields), ...);
    }

    void send(const void* data, size_t size) { EXPECT_EQ(writen(m_socket.get(), data, size), int(size)); }
    template <typename Value>
    void send(const Value& value)
    {
        send(&value, sizeof value);
    }

    // Receives a number or a record. Returns nullopt if the daemon closes the connection instead.
    template <typename Value>
    std::optional<Value> receive()
    {
        Value value;
        return readn(m_socket.get(), &value, sizeof value) == sizeof value ? std::optional(value) : std::nullopt;
    }
    // Waits until the daemon closes the connection. Returns false if it sends something instead.
    bool waitUntilClosed()
    {
        char unexpected;
        return readn(m_socket.get(), &unexpected, 1) <= 0;
    }
    // Waits up to this limit until the daemon has sent data, or has closed the connection. Does not read the data.
    bool hasInput(std::chrono::milliseconds limit) const { return waitForEvent(POLLIN, limit); }
    // Waits up to this limit until the daemon has closed the connection. Returns true even if the client has not read
    // all data yet.
    bool isClosedByDaemon(std::chrono::milliseconds limit) const { return waitForEvent(POLLRDHUP, limit); }

    struct Push {
        uint32_t reason;
        std::vector<PushedPort> ports;
    };
    // Receives a list of ports. Returns nullopt if the daemon closes the connection before the end of the list.
    std::optional<Push> receivePush();
    // Receives a push, and returns its reason, or NO_PUSH if the daemon closes the connection.
    uint32_t receiveReason()
    {
        constexpr uint32_t NO_PUSH = ~0u;
        const auto push = receivePush();
        return push ? push->reason : NO_PUSH;
    }

private:
    bool waitForEvent(short event, std::chrono::milliseconds limit) const
    {
        pollfd socket{m_socket.get(), event, 0};
        return poll(&socket, 1, int(limit.count())) > 0;
    }

    Descriptor m_socket;
};

// A client that receives a push (the list of ports) after each discovery callback.
struct RegisteredClient : Client {
    RegisteredClient() : Client(DISC_REQ_REGISTER), id(receive<RegistrationId>().value()) {}
    const RegistrationId id;
};

// Requests a discovery cycle. This has no effect while a cycle is running.
void requestDiscoveryCycle();
// Requests a discovery cycle, and waits for its end. If a cycle that another client has requested is already running,
// the function waits for the end of that cycle.
void requestDiscoveryCycleAndWait();
// Requests that discovery reads the targets of a port again.
void requestTargetUpdate(const HBA_NAME& port);

// Returns whether a process of this user receives the list of ports from the daemon.
bool canUserReadPortList(const char* user);

// A daemon in a child process. The destructor stops the daemon, and checks that its exit status is 0.
class RunningDaemon {
public:
    // Starts a child process, which calls run() and returns the result as its exit status. Normally, run is a function
    // that starts the daemon, such as runDaemonInForeground() or execDaemonInForeground().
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
    // Waits until clients can connect to the daemon. Returns false after 100 seconds.
    static bool waitUntilServing();
    // Waits until the daemon has ended, and returns its exit status. If a signal has killed the daemon, the result is
    // 128 plus the number of this signal.
    int wait();
    // Sends SIGTERM to the daemon, waits until it has ended, and returns its exit status like wait().
    int stop()
    {
        kill(m_process, SIGTERM);
        return wait();
    }

private:
    pid_t m_process;
};

// Calls runDaemon() with this argument, or without arguments if the text is empty.
int runDaemonWith(std::string argument);
// runDaemonInBackground() calls runDaemon() without arguments: the daemon gives up its terminal, and writes a PID file.
// runDaemonInForeground() calls runDaemon() with "-debug".
int runDaemonInBackground();
int runDaemonInForeground();

// These functions replace the calling process by the program varezuderozuv, which uses the real discovery library, and
// not a fake one. The functions return only after a failure.
int execDaemonInBackground();
int execDaemonInForeground();
