// The base class of the connections of client and server. It sends and receives frames.
//
// The thread that submits a frame also writes it, as far as the socket accepts the bytes. Another thread waits for
// events of the socket, and then calls writeAndRead() to write the rest and to read. On the server, this is one of the
// server's threads. On the client, it is one of the threads that wait for a reply.
#pragma once

#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "common/ThisProcess.h"
#include "rmapi/remote/transport/OobFrame.h"
#include "rmapi/remote/transport/OobSocket.h"

// Bytes of a message. They are overwritten with zeros before the memory is released, because they can contain
// passwords.
struct OobWipingDeleter {
    size_t size = 0;
    void operator()(uint8_t* bytes) const
    {
        explicit_bzero(bytes, size);
        delete[] bytes;
    }
};
using OobBytes = std::unique_ptr<uint8_t[], OobWipingDeleter>;
inline OobBytes allocateOobBytes(size_t size)  // returns null if there is no memory
{
    return {new (std::nothrow) uint8_t[size], OobWipingDeleter{size}};
}

// An unfinished request of the client, or a response of the server that is not completely sent. The thread that has
// submitted the item is its owner, and must keep it until it is finished.
struct OobItem {
    uint32_t tag;  // for a request, the client sets this number when it sends the request
    const uint8_t* payload;
    const uint32_t length;
    const OobClock::time_point deadline;
    uint8_t* const reply = nullptr;  // buffer for the reply to a request; replyCapacity is its size
    const uint32_t replyCapacity = 0;
    uint32_t* const replyLength = nullptr;

    // The mutex of the connection guards these members:
    int status = OOB_PENDING;
    int statusWhenLost = OOB_CONNECTION_LOST;  // the status if the connection is closed before the item is finished
    bool isPartlySent = false;                 // true if at least one byte of the frame was sent
    bool isOwnerWaiting = false;               // true if the owner is in wait()
    std::condition_variable change;

    // If a response cannot be sent at once, the connection becomes its owner, and deletes it when it is finished.
    std::unique_ptr<OobItem> self = nullptr;
    OobBytes payloadCopy = nullptr;
    // Copies the payload, because the original belongs to the caller. Returns false if there is no memory.
    bool copyPayload();
};

class OobConnection {
public:
    explicit OobConnection(Descriptor socket) : m_socket(std::move(socket)) {}
    virtual ~OobConnection() = default;
    OobConnection(const OobConnection&) = delete;
    OobConnection& operator=(const OobConnection&) = delete;

    bool watch(OobPoller& poller) { return poller.watch(m_socket.get(), handle); }

    // Adds an item, and sends as much of it as the socket accepts. Returns OOB_QUEUED, OOB_TIMED_OUT if the deadline
    // has passed, OOB_CONNECTION_LOST or OOB_TOO_MANY_REQUESTS.
    virtual int submit(OobItem& item);
    // Waits for the reply, but not longer than the deadline of the item. Only for connections of the client.
    virtual int wait(OobItem&) { return OOB_FAILED; }
    // Finishes an item with OOB_TIMED_OUT, unless it is already finished.
    void cancel(OobItem& item);
    void close();
    // Returns true if new requests can use this connection. This is not so if a request has timed out, because its
    // reply could still arrive.
    bool isReusable();
    // Returns false in a forked child. The child has a copy of the socket, but only the parent may use the connection.
    bool isOwnedByProcess() const { return m_process == thisProcess(); }

    uint32_t handle = 0;  // set by OobTable

protected:
    // The caller must hold m_mutex while he calls any of these functions or uses the members.

    // Writes and reads until the socket would block.
    void writeAndRead(OobPoller& poller);

    // Called when the header of a frame has arrived. The function must call expectPayload() or dropPayload(). If it
    // returns false instead, the frame stays in the buffer, and the function is called again at the next
    // writeAndRead().
    virtual bool accept(const OobFrameHeader& header) = 0;
    // Called when the whole payload of an accepted frame has arrived.
    virtual void payloadArrived() = 0;
    // Called when the whole frame of an item was written to the socket.
    virtual void frameWritten(OobItem& item) = 0;
    virtual bool expectsInput() const { return true; }  // writeAndRead() stops reading when this becomes false
    virtual void connectionLost() {}
    virtual void itemsExpired() {}  // called after the deadline of at least one item has passed
    virtual size_t itemsInUse() const { return m_items.size(); }

    // Copies the next payload to this place. The part that exceeds the capacity is discarded.
    void expectPayload(uint8_t* to, uint32_t capacity, uint32_t length);
    // Discards the next payload, even if it contains bytes that look like a frame.
    void dropPayload(uint32_t length) { m_bytesToDrop = length; }
    void finish(OobItem& item, int status);
    void finishExpiredItems();  // finishes the items whose deadline has passed
    void closeAndFinishItems();

    const Descriptor m_socket;  // not closed before the destructor, because threads can still wait for its events
    std::mutex m_mutex;
    bool m_open = true;
    bool m_hasWriteError = false;
    std::vector<OobItem*> m_items;       // unfinished items, in the order in which they were submitted
    OobItem* m_receivingItem = nullptr;  // the request whose reply is being received
    OobReceiveBuffer m_received;

private:
    void write();
    size_t send(iovec* parts, size_t count);
    void handleWriteError(int error);
    bool writeUnsentBytes();
    void wipeUnsentBytes();
    bool reserveUnsentBytes(const OobItem& item);
    bool beginFrame(OobItem& item);
    void read(OobPoller& poller);
    void processReceived();

    const unsigned m_process = thisProcess();

    std::vector<uint8_t> m_unsentBytes;  // the rest of a frame that the socket did not accept completely
    size_t m_unsentOffset = 0;           // number of bytes in m_unsentBytes that were sent in the meantime
    OobItem* m_writingItem = nullptr;    // the item to which the unsent frame belongs; null if it was cancelled

    bool m_isPayloadArriving = false;
    uint8_t* m_payloadTarget = nullptr;
    uint32_t m_payloadLeft = 0;  // number of payload bytes that must still be copied to m_payloadTarget
    uint64_t m_bytesToDrop = 0;  // number of bytes after this payload that must be discarded
    bool m_hasTimedOutItem = false;
};
