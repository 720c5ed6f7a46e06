#include <new>

#include "rmapi/remote/transport/OobTable.h"

using namespace std::chrono_literals;

namespace {

// A connection of the client to an agent. It has no thread of its own. Of all threads that wait for a reply on this
// connection, one reads the socket, also for the others.
class ClientConnection : public OobConnection {
public:
    using OobConnection::OobConnection;

    bool watch() { return OobConnection::watch(m_poller); }
    int submit(OobItem& item) override;
    int wait(OobItem& item) override;

private:
    bool accept(const OobFrameHeader& header) override
    {
        const auto item = std::find_if(m_items.begin(), m_items.end(), [&](const OobItem* candidate) {
            return candidate->isPartlySent && candidate->tag == header.tag;
        });
        m_length = header.length;
        m_receivingItem = item == m_items.end() ? nullptr : *item;
        if (m_receivingItem)
            expectPayload(m_receivingItem->reply, m_receivingItem->replyCapacity, m_length);
        else
            dropPayload(m_length);
        return true;
    }

    void payloadArrived() override
    {
        *m_receivingItem->replyLength = m_length;
        finish(*m_receivingItem, OOB_OK);
    }

    void frameWritten(OobItem&) override {}  // the request is not finished before its reply arrives
    // Stops reading after the last reply, which saves a system call for each request. If the agent then closes the
    // connection, submit() notices this before it sends the next request.
    bool expectsInput() const override { return !m_items.empty(); }

    OobPoller m_poller;
    bool m_hasReader = false;  // true while one of the waiting threads waits for events of the socket
    uint32_t m_length = 0;     // length of the reply that is being received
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

OobInstance<Client>& running()
{
    static auto& client = *new OobInstance<Client>;  // never deleted, because threads can still run after main()
    return client;
}

}  // namespace

int ClientConnection::submit(OobItem& item)
{
    std::unique_lock lock(m_mutex);
    if (!m_hasReader)
        writeAndRead(m_poller);  // notices if the peer has closed the connection
    lock.unlock();
    item.tag = globalTag++;
    return OobConnection::submit(item);
}

int ClientConnection::wait(OobItem& item)
{
    std::unique_lock lock(m_mutex);
    item.isOwnerWaiting = true;
    while (item.status == OOB_PENDING) {
        if (m_hasReader) {
            item.change.wait_until(lock, item.deadline);
            finishExpiredItems();
            continue;
        }
        m_hasReader = true;
        lock.unlock();
        m_poller.wait(item.deadline, [](uint64_t) {});
        lock.lock();
        m_hasReader = false;
        writeAndRead(m_poller);
    }

    const auto next =
        std::find_if(m_items.begin(), m_items.end(), [](const OobItem* other) { return other->isOwnerWaiting; });
    if (!m_hasReader && next != m_items.end())
        (*next)->change.notify_one();  // from now on, the owner of this item reads the socket
    return item.status;
}

void lockClient()
{
    running().lock();
}

void unlockClient()
{
    running().unlock();
}

int findClientConnection(uint32_t handle, std::shared_ptr<OobConnection>& connection)
{
    const auto client = running().get();
    if (!client)
        return OOB_NOT_RUNNING;
    connection = client->connections.find(handle);
    return connection ? OOB_OK : OOB_BAD_HANDLE;
}

int RizOBTcpSockInit()
{
    RizSockInit();
    return running().start();
}

int RizOBTcpSockUninit()
{
    return running().stop();
}

static int openConnection(uint32_t* handle, uint16_t localPort, const RM_IP_INFO& peer)
try {
    const auto client = running().get();
    if (!client)
        return OOB_NOT_RUNNING;
    if (client->connections.isFull())
        return OOB_TABLE_FULL;

    const bool ipv6 = peer.flags & RM_IP_V6;
    Descriptor socket = openSocket(ipv6);
    if (!socket || RizSockSetOpMode(socket.get()) != OOB_OK)
        return OOB_SOCKET_FAILED;
    if (localPort != 0 && bindSocket(socket.get(), ipv6, localPort) != OOB_OK)
        return OOB_BIND_FAILED;
    if (const int status = connectSocket(socket.get(), peer, ipv6 ? 800ms : 400ms); status != OOB_OK)
        return status;
    enableLongKeepAlive(socket.get());

    const auto connection = std::make_shared<ClientConnection>(std::move(socket));
    if (!connection->watch())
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
    return openConnection(handle, localPort, peer);
}

int RizOBTcpSockOpenRemoteHostIPv6(uint32_t* handle, uint16_t localPort, RM_IP_INFO peer)
{
    peer.flags |= RM_IP_V6;
    return RizOBTcpSockOpenRemoteHost(handle, localPort, peer);
}

int RizOBTcpSockCloseRemoteHost(uint32_t handle)
{
    const auto client = running().get();
    if (!client)
        return OOB_NOT_RUNNING;
    const auto connection = client->connections.remove(handle);
    if (!connection)
        return OOB_BAD_HANDLE;
    connection->close();
    return OOB_OK;
}
