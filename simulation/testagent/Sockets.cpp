// What the agent does on plain sockets: the same service as on the transport, and the orders of tests.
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

static Descriptor listenAt(uint16_t port)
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

// A thread for each connection.
static void serveAt(uint16_t port, void (*service)(const Connection& connection))
{
    std::thread([service, listener = listenAt(port)] {
        for (;;) {
            const auto connection =
                std::make_shared<Descriptor>(accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
            if (*connection)
                std::thread(service, connection).detach();
        }
    }).detach();
}

static void write(const Connection& connection, const void* bytes, size_t size)
{
    (void)!send(connection->get(), bytes, size, MSG_NOSIGNAL);
}

static bool readAll(const Connection& connection, Bytes& bytes)
{
    return bytes.empty() || recv(connection->get(), bytes.data(), bytes.size(), MSG_WAITALL) == ssize_t(bytes.size());
}

// ---- Plain port

// Marker, version, length, tag.
static constexpr size_t FRAME_HEADER = 28;
static constexpr size_t LENGTH = 20;
static constexpr uint32_t MAX_LENGTH = 0xFFFF;

static void sendFrame(const Connection& connection, Bytes frame, const Bytes& reply)
{
    std::unique_lock lock(agentLock());
    const std::optional<size_t> cut = orders().closeAfterBytes;
    putNumber(frame, LENGTH, orders().announcedLength.value_or(uint32_t(reply.size())));
    lock.unlock();

    frame.insert(frame.end(), reply.begin(), reply.end());
    write(connection, frame.data(), std::min(frame.size(), cut.value_or(SIZE_MAX)));
    if (cut)
        shutdown(connection->get(), SHUT_RDWR);
}

static void serveFrames(const Connection& connection)
{
    for (Bytes header(FRAME_HEADER); readAll(connection, header);) {
        Bytes message(std::min(numberAt(header, LENGTH), MAX_LENGTH));
        if (!readAll(connection, message))
            return;
        replyToMessage(std::move(message), [=](const Bytes& reply) { sendFrame(connection, header, reply); });
    }
}

void startPlainPort()
{
    serveAt(PLAIN_PORT, serveFrames);
}

// ---- Control port

static void takeOrder(const Connection& connection)
{
    std::string line;
    char part[4096];
    for (ssize_t size; (size = recv(connection->get(), part, sizeof part, 0)) > 0;)
        line.append(part, size_t(size));
    std::lock_guard lock(agentLock());
    const std::string answer = executeLine(line);
    write(connection, answer.data(), answer.size());
}

void startControlPort()
{
    serveAt(CONTROL_PORT, takeOrder);
}

}  // namespace agent
