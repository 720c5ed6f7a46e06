// Sends and receives frames on a TCP connection. The client and the server each derive a class from OobConnection.
//
// The thread that submits a frame also writes it. If the socket does not accept all bytes, the thread that calls
// writeAndReadSocket() writes the rest. This is one of the server's own threads, or on the client, a thread that waits
// for a reply.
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

// Overwrites the bytes of a message with zeros before it releases their memory, because they can contain passwords.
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

// A request of the client or a response of the server. It is finished when the reply has arrived, when the response is
// completely sent, or after a failure. The thread that has submitted a message owns it, and must not delete it earlier.
struct OobMessage {
    uint32_t tag;  // in a request, the client sets this number when it sends the request
    const uint8_t* payload;
    const uint32_t length;
    const OobClock::time_point deadline;
    // Only for requests: the buffer for the reply, its size, and a pointer to the variable that receives the length of
    // the reply.
    uint8_t* const reply = nullptr;
    const uint32_t replyCapacity = 0;
    uint32_t* const replyLength = nullptr;

    // The mutex of the connection guards the members below.

    int status = OOB_PENDING;
    int statusWhenLost = OOB_CONNECTION_LOST;  // the status if the connection is closed before the message is finished
    bool hasStartedSending = false;            // true if at least one byte of the frame was sent
    bool isOwnerWaiting = false;               // true if the owner has called OobConnection::wait()
    std::condition_variable change;            // wakes the owner

    // Only for a response that cannot be sent at once. No thread waits for such a response. So this pointer keeps the
    // response in memory until finish() deletes it.
    std::unique_ptr<OobMessage> self = nullptr;
    OobBytes payloadCopy = nullptr;
    // Copies the payload, so that the caller can release the original. Returns false if there is no memory.
    bool copyPayload();
};

class OobConnection {
public:
    explicit OobConnection(Descriptor socket) : m_socket(std::move(socket)) {}
    virtual ~OobConnection() = default;
    OobConnection(const OobConnection&) = delete;
    OobConnection& operator=(const OobConnection&) = delete;

    bool watch(OobPoller& poller) { return poller.watch(m_socket.get(), handle); }

    // Adds a message, and sends as many of its bytes as the socket accepts. Returns OOB_QUEUED, OOB_TIMED_OUT if the
    // deadline has passed, OOB_CONNECTION_LOST or OOB_TOO_MANY_REQUESTS.
    virtual int sendOrQueue(OobMessage& message);
    // Waits for the reply, but not longer than the deadline of the message. Only for connections of the client.
    virtual int wait(OobMessage&) { return OOB_FAILED; }
    // Finishes a message, unless it is already finished. The status becomes OOB_TIMED_OUT, so that no new request uses
    // the connection. The reply can still arrive, as after a time-out.
    void cancelMessage(OobMessage& message);
    void close();
    // Returns true if new requests can use this connection. Returns false if a request has timed out, because its reply
    // could still arrive.
    bool allowsNewRequests();
    // Returns false in a forked child. The child has a copy of the socket, but only the parent may use the connection.
    bool isOwnedByThisProcess() const { return m_process == getForkDepth(); }

    uint32_t handle = 0;  // OobTable::add() sets this member

protected:
    // A thread must hold m_mutex while it calls the functions below or uses the members below.

    // Writes the unsent frames and reads the received bytes, until the socket would block.
    void writeAndReadSocket(OobPoller& poller);

    // Called when the header of a frame has arrived. The derived class calls startReceivingPayload() or
    // discardPayload(), and returns true. After false, the next writeAndReadSocket() calls this function again.
    virtual bool acceptFrame(const OobFrameHeader& header) = 0;
    // Called when the whole payload of an accepted frame has arrived.
    virtual void handleReceivedPayload() = 0;
    // Called when all bytes of a message were written to the socket.
    virtual void handleSentMessage(OobMessage& message) = 0;
    virtual bool expectsInput() const { return true; }  // writeAndReadSocket() stops reading when this becomes false
    // Called after the connection was closed, by either end.
    virtual void handleClosedConnection() {}
    // Called after the deadline of at least one message has passed.
    virtual void handleExpiredMessages() {}
    // If the result is OOB_MAX_REQUESTS, sendOrQueue() accepts no further message.
    virtual size_t countUnfinishedMessages() const { return m_messages.size(); }

    // Makes the connection copy the next payload into this buffer, and discard the part that does not fit.
    void startReceivingPayload(uint8_t* to, uint32_t capacity, uint32_t length);
    // Makes the connection discard the next payload, even if this payload contains bytes that look like a frame.
    void discardPayload(uint32_t length) { m_bytesToDiscard = length; }
    // Sets the status of a message, and removes the message from the connection. Its owner can delete the message as
    // soon as the mutex is unlocked.
    void finish(OobMessage& message, int status);
    void finishExpiredMessages();
    void closeAndFailMessages();

    const Descriptor m_socket;  // stays open until the destructor runs, because threads can still wait for its events
    std::mutex m_mutex;
    bool m_open = true;
    bool m_hasWriteError = false;
    std::vector<OobMessage*> m_messages;  // unfinished messages, in the order in which they were submitted
    OobMessage* m_requestWithArrivingReply = nullptr;
    OobReceiveBuffer m_received;

private:
    void write();
    size_t send(iovec* parts, size_t count);
    void shutDownAfterWriteError(int error);
    bool writeUnsentBytes();
    void wipeUnsentBytes();
    bool reserveSpaceForUnsentBytes(const OobMessage& message);
    bool startWritingFrame(OobMessage& message);
    void read(OobPoller& poller);
    void parseReceivedFrames();

    const unsigned m_process = getForkDepth();

    std::vector<uint8_t> m_unsentBytes;      // the rest of a frame that the socket did not accept completely
    size_t m_unsentOffset = 0;               // number of bytes of m_unsentBytes that have already been sent
    OobMessage* m_writingMessage = nullptr;  // the message to which the unsent frame belongs; null if it was cancelled

    bool m_isPayloadArriving = false;
    uint8_t* m_payloadTarget = nullptr;
    uint32_t m_payloadLeft = 0;     // how many bytes must still be copied to m_payloadTarget
    uint64_t m_bytesToDiscard = 0;  // how many bytes must be discarded after the bytes of m_payloadLeft
    bool m_hasTimedOutMessage = false;
};
