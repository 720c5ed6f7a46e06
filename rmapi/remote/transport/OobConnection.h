// What the connections of client and server have in common: frames that go out, payloads that come in.
//
// Who queues a frame writes it as well, if the socket takes it. The rest, and what comes in, is the work of whoever
// waits for the socket and then calls progress(): on the server its threads, on the client one of those who wait for
// a reply.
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

// A message, or a part of one. It may be a secret, and is wiped when it goes.
struct OobWipingDeleter {
    size_t size = 0;
    void operator()(uint8_t* bytes) const
    {
        explicit_bzero(bytes, size);
        delete[] bytes;
    }
};
using OobBytes = std::unique_ptr<uint8_t[], OobWipingDeleter>;
inline OobBytes allocateOobBytes(size_t size)  // null when there is no memory
{
    return {new (std::nothrow) uint8_t[size], OobWipingDeleter{size}};
}

// A request on its way to its reply, or a response on its way out. Its owner keeps it until it is finished.
struct OobItem {
    uint32_t tag;  // that of a request comes from the client
    const uint8_t* payload;
    const uint32_t length;
    const OobClock::time_point deadline;
    uint8_t* const reply = nullptr;  // of a request, with its room
    const uint32_t replyCapacity = 0;
    uint32_t* const replyLength = nullptr;

    // Under the lock of the connection:
    int status = OOB_PENDING;
    int statusWhenLost = OOB_CONNECTION_LOST;
    bool isPartlySent = false;    // at least a part of its frame has gone out
    bool isOwnerWaiting = false;  // its owner sleeps, or reads
    std::condition_variable change;

    // Of a response that its sender has left to the connection. It goes when it is finished.
    std::unique_ptr<OobItem> self = nullptr;
    OobBytes payloadCopy = nullptr;
    bool copyPayload();  // false when there is no memory
};

class OobConnection {
public:
    explicit OobConnection(Descriptor socket) : m_socket(std::move(socket)) {}
    virtual ~OobConnection() = default;
    OobConnection(const OobConnection&) = delete;
    OobConnection& operator=(const OobConnection&) = delete;

    bool watch(OobPoller& poller) { return poller.watch(m_socket.get(), handle); }

    virtual int submit(OobItem& item);                 // OOB_QUEUED, OOB_DEADLINE, OOB_LOST or OOB_NO_ITEM
    virtual int wait(OobItem&) { return OOB_FAILED; }  // of a client: for the reply, at the deadline at the latest
    void cancel(OobItem& item);                      // for an owner who does not wait
    void close();
    // Open, and no reply may still come that nobody waits for.
    bool isReusable();
    // A forked process has the socket, too, but the connection remains its parent's.
    bool isOwnedByProcess() const { return m_process == thisProcess(); }

    uint32_t handle = 0;  // given by the table

protected:
    // All that follows is for those who hold the lock.

    // Writes and reads until the socket would block.
    void writeAndRead(OobPoller& poller);

    // A frame comes in: expectPayload() or dropPayload(), or false to leave it in the buffer until there is progress
    // again.
    virtual bool accept(const OobFrameHeader& header) = 0;
    virtual void payloadArrived() = 0;
    virtual void frameWritten(OobItem& item) = 0;
    virtual bool expectsInput() const { return true; }  // reading ends when it no longer does
    virtual void connectionLost() {}
    virtual void itemsExpired() {}  // the time of an item was over
    virtual size_t itemsInUse() const { return m_items.size(); }

    void expectPayload(uint8_t* to, uint32_t capacity, uint32_t length);  // what exceeds the room is dropped
    void dropPayload(uint32_t length) { m_bytesToDrop = length; }         // whatever it looks like
    void finish(OobItem& item, int status);
    void finishExpiredItems();  // finishes the items whose time is over
    void closeAndFinishItems();

    const Descriptor m_socket;  // open as long as somebody may wait for it
    std::mutex m_mutex;
    bool m_open = true;
    bool m_hasWriteError = false;          // a write has failed
    std::vector<OobItem*> m_items;  // in the order in which they came
    OobItem* m_receivingItem = nullptr;  // whose reply is coming in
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

    std::vector<uint8_t> m_unsentBytes;  // of the frame that is being written
    size_t m_unsentOffset = 0;
    OobItem* m_writingItem = nullptr;  // whose frame it is; null when nobody waits for it any more

    bool m_isPayloadArriving = false;
    uint8_t* m_payloadTarget = nullptr;
    uint32_t m_payloadLeft = 0;     // of the payload, to be copied
    uint64_t m_bytesToDrop = 0;  // behind that, to be dropped
    bool m_hasTimedOutItem = false;
};
