#include <new>

#include "rmapi/remote/transport/OobTable.h"

using namespace std::chrono_literals;

namespace {

// A connection of the client to an agent. One of the threads that wait for replies reads the socket, and wakes each of
// the other threads when its reply has arrived.
class ClientConnection : public OobConnection {
public:
    using OobConnection::OobConnection;

    bool addToPoller() { return OobConnection::watch(m_poller); }
    int sendOrQueue(OobMessage& message) override;
    int wait(OobMessage& message) override;

private:
    bool acceptFrame(const OobFrameHeader& header) override
    {
        // A reply has the same tag as its request. A request that was not sent yet cannot have a reply.
        const auto message = std::find_if(m_messages.begin(), m_messages.end(), [&](const OobMessage* candidate) {
            return candidate->hasStartedSending && candidate->tag == header.tag;
        });
        m_replyLength = header.length;
        m_requestWithArrivingReply = message == m_messages.end() ? nullptr : *message;
        if (m_requestWithArrivingReply)
            startReceivingPayload(m_requestWithArrivingReply->reply, m_requestWithArrivingReply->replyCapacity,
                                  m_replyLength);
        else
            discardPayload(m_replyLength);
        return true;
    }

    void handleReceivedPayload() override
    {
        *m_requestWithArrivingReply->replyLength = m_replyLength;
        finish(*m_requestWithArrivingReply, OOB_OK);
    }

    // Does nothing, because a request is only finished when its reply has arrived.
    void handleSentMessage(OobMessage&) override {}
    // Stops reading after the last reply. This saves a system call for each request. If the agent closes the connection
    // later, sendOrQueue() notices it before it sends the next request.
    bool expectsInput() const override { return !m_messages.empty(); }

    OobPoller m_poller;
    bool m_hasReader = false;    // true while one of the waiting threads waits for events of the socket
    uint32_t m_replyLength = 0;  // length of the reply that is being received
};

std::atomic<uint32_t> globalTag;  // tag for the next request

struct Client {
    int start()
    {
        globalTag = 0;
        return OOB_OK;
    }
    void stop() { connections.close(); }

    OobTable<ClientConnection, OOB_MAX_CONNECTIONS> connections;
};

OobInstance<Client>& clientInstance()
{
    static auto& client = *new OobInstance<Client>;  // never deleted, because threads can still run after main()
    return client;
}

}  // namespace

int ClientConnection::sendOrQueue(OobMessage& message)
{
    std::unique_lock lock(m_mutex);
    // The agent may have closed the connection. If no other thread is reading the socket, read it now, so that the
    // request is not sent on a closed connection.
    if (!m_hasReader)
        writeAndReadSocket(m_poller);
    lock.unlock();
    message.tag = globalTag++;
    return OobConnection::sendOrQueue(message);
}

int ClientConnection::wait(OobMessage& message)
{
    std::unique_lock lock(m_mutex);
    message.isOwnerWaiting = true;
    while (message.status == OOB_PENDING) {
        // Only one of the waiting threads reads the socket. If another thread is doing this, wait until it wakes this
        // thread.
        if (m_hasReader) {
            message.change.wait_until(lock, message.deadline);
            finishExpiredMessages();
            continue;
        }
        // Release the mutex while this thread waits for events. m_hasReader keeps other threads from doing the same.
        // The callback does nothing, because the poller has only one socket.
        m_hasReader = true;
        lock.unlock();
        m_poller.wait(message.deadline, [](uint64_t) {});
        lock.lock();
        m_hasReader = false;
        writeAndReadSocket(m_poller);  // also finishes expired messages
    }

    // If this thread was reading the socket, wake another waiting thread, which then reads the socket. The message of
    // this thread is no longer in m_messages, because finish() has removed it.
    const auto next = std::find_if(m_messages.begin(), m_messages.end(),
                                   [](const OobMessage* other) { return other->isOwnerWaiting; });
    if (!m_hasReader && next != m_messages.end())
        (*next)->change.notify_one();
    return message.status;
}

// Locks the mutexes of the client before a fork. Otherwise, another thread could hold them during the fork, and they
// would stay locked in the child.
void lockClientForFork()
{
    clientInstance().lock();
}

void unlockClientAfterFork()
{
    clientInstance().unlock();
}

int findClientConnection(uint32_t handle, std::shared_ptr<OobConnection>& connection)
{
    const auto client = clientInstance().get();
    if (!client)
        return OOB_NOT_RUNNING;
    connection = client->connections.find(handle);
    return connection ? OOB_OK : OOB_BAD_HANDLE;
}

int RizOBTcpSockInit()
{
    RizSockInit();
    return clientInstance().start();
}

int RizOBTcpSockUninit()
{
    return clientInstance().stop();
}

bool isOobClientRunning()
{
    return clientInstance().get() != nullptr;
}

static int openTcpConnection(uint32_t* handle, uint16_t localPort, const RM_IP_INFO& peer)
try {
    const auto client = clientInstance().get();
    if (!client)
        return OOB_NOT_RUNNING;
    if (client->connections.isFull())
        return OOB_TABLE_FULL;

    const bool ipv6 = peer.flags & RM_IP_V6;
    Descriptor socket = openTcpSocket(ipv6);
    if (!socket || RizSockSetOpMode(socket.get()) != OOB_OK)
        return OOB_SOCKET_FAILED;
    if (localPort != 0 && bindSocket(socket.get(), ipv6, localPort) != OOB_OK)
        return OOB_BIND_FAILED;
    constexpr auto IPV4_LIMIT = 400ms, IPV6_LIMIT = 800ms;  // OobTransport.h documents these time limits
    if (const int status = connectSocket(socket.get(), peer, ipv6 ? IPV6_LIMIT : IPV4_LIMIT); status != OOB_OK)
        return status;
    enableLongKeepAlive(socket.get());

    const auto connection = std::make_shared<ClientConnection>(std::move(socket));
    if (!connection->addToPoller())
        return OOB_SOCKET_FAILED;
    if (!client->connections.add(connection))
        return OOB_TABLE_FULL;
    *handle = connection->handle;
    return OOB_OK;
} catch (const std::bad_alloc&) {
    return OOB_NO_MEMORY;
}

int RizOBTcpSockOpenRemoteHost(uint32_t* handle, uint16_t localPort, RM_IP_INFO peer)
{
    if (peer.port == 0)
        peer.port = DEFAULT_OOB_PORT;
    return openTcpConnection(handle, localPort, peer);
}

int RizOBTcpSockOpenRemoteHostIPv6(uint32_t* handle, uint16_t localPort, RM_IP_INFO peer)
{
    peer.flags |= RM_IP_V6;
    return RizOBTcpSockOpenRemoteHost(handle, localPort, peer);
}

int RizOBTcpSockCloseRemoteHost(uint32_t handle)
{
    const auto client = clientInstance().get();
    if (!client)
        return OOB_NOT_RUNNING;
    const auto connection = client->connections.remove(handle);
    if (!connection)
        return OOB_BAD_HANDLE;
    connection->close();
    return OOB_OK;
}
