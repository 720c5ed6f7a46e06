// The two TCP ports of the agent that do not use the transport library: the plain port and the
// control port (see Agent.h).
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>

#include "common/Files.h"
#include "simulation/testagent/Agent.h"
#include "simulation/testagent/Orders.h"

namespace agent {

static Descriptor listenOnPort(uint16_t port)
{
    Descriptor listener(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int on = 1;
    setsockopt(listener.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(port);
    if (bind(listener.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) || listen(listener.get(), 20)) {
        perror("testagent: listening");
        exit(1);
    }
    return listener;
}

using Connection = std::shared_ptr<Descriptor>;

// Accepts connections to this port, and calls `service` in a new thread for each of them.
static void serveConnections(uint16_t port, void (*service)(const Connection& connection))
{
    std::thread([service, listener = listenOnPort(port)] {
        for (;;) {
            const auto connection =
                std::make_shared<Descriptor>(accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
            if (*connection)
                std::thread(service, connection).detach();
        }
    }).detach();
}

static void sendBytes(const Connection& connection, const void* bytes, size_t size)
{
    // This socket is blocking, so send() sends all bytes. If it fails, the connection has ended, and nobody waits for
    // the bytes.
    (void)!send(connection->get(), bytes, size, MSG_NOSIGNAL);
}

static bool receiveAllBytes(const Connection& connection, Bytes& bytes)
{
    return bytes.empty() || recv(connection->get(), bytes.data(), bytes.size(), MSG_WAITALL) == ssize_t(bytes.size());
}

// ---- Plain port: a TCP port on which the agent receives requests without the transport library.

// A frame begins with a header of 28 bytes: marker, version, length of the message, tag.
static constexpr size_t FRAME_HEADER_SIZE = 28;
static constexpr size_t LENGTH_OFFSET = 20;
static constexpr uint32_t MAX_MESSAGE_LENGTH = 0xFFFF;

// Sends a frame with this reply. `frame` is the header of the request's frame, which the agent sends back with a new
// length.
static void sendFrame(const Connection& connection, Bytes frame, const Bytes& reply)
{
    std::unique_lock lock(mutexOfTestAgent());
    // A test can let the agent close the connection in the middle of a reply, or announce a wrong length.
    const std::optional<size_t> closeAfter = getTestOrders().closeAfterBytes;
    storeNumber(frame, LENGTH_OFFSET, getTestOrders().announcedLength.value_or(uint32_t(reply.size())));
    lock.unlock();

    frame.insert(frame.end(), reply.begin(), reply.end());
    sendBytes(connection, frame.data(), std::min(frame.size(), closeAfter.value_or(SIZE_MAX)));
    if (closeAfter)
        shutdown(connection->get(), SHUT_RDWR);
}

static void receiveAndReplyToRequests(const Connection& connection)
{
    Bytes header(FRAME_HEADER_SIZE);
    while (receiveAllBytes(connection, header)) {
        Bytes message(std::min(readNumberAt(header, LENGTH_OFFSET), MAX_MESSAGE_LENGTH));
        if (!receiveAllBytes(connection, message))
            return;
        replyToMessage(std::move(message), [=](const Bytes& reply) { sendFrame(connection, header, reply); });
    }
}

void startPlainTcpPort()
{
    serveConnections(PLAIN_PORT, receiveAndReplyToRequests);
}

// ---- Control port: the TCP port for the orders of tests.

// Receives an order or a query of a test (see Orders.h), carries it out, and sends the result.
static void receiveAndExecuteTestCommand(const Connection& connection)
{
    std::string line;
    char part[4096];
    // The order is complete when the sender has closed its direction of the connection.
    for (ssize_t size; (size = recv(connection->get(), part, sizeof part, 0)) > 0;)
        line.append(part, size_t(size));
    std::lock_guard lock(mutexOfTestAgent());
    const std::string result = executeTestCommand(line);
    sendBytes(connection, result.data(), result.size());
}

void startTcpPortForTestCommands()
{
    serveConnections(CONTROL_PORT, receiveAndExecuteTestCommand);
}

}  // namespace agent
