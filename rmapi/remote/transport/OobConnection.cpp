#include "rmapi/remote/transport/OobConnection.h"

#include <sys/socket.h>
#include <sys/uio.h>

#include <cerrno>
#include <new>

bool OobItem::copyPayload()
{
    payloadCopy = allocateOobBytes(length);
    if (!payloadCopy)
        return false;
    std::copy_n(payload, length, payloadCopy.get());
    payload = payloadCopy.get();
    return true;
}

int OobConnection::submit(OobItem& item)
{
    if (item.deadline <= OobClock::now())
        return OOB_TIMED_OUT;
    std::lock_guard lock(m_mutex);
    finishExpiredItems();
    if (!m_open)
        return OOB_CONNECTION_LOST;
    if (itemsInUse() >= OOB_MAX_REQUESTS)
        return OOB_TOO_MANY_REQUESTS;
    m_items.push_back(&item);
    write();
    return OOB_QUEUED;
}

void OobConnection::cancel(OobItem& item)
{
    std::lock_guard lock(m_mutex);
    if (item.status != OOB_PENDING)
        return;
    finish(item, OOB_TIMED_OUT);
}

void OobConnection::close()
{
    if (!isOwnedByProcess())
        return;  // during the fork, a thread of the parent may have held the mutex, which would then stay locked here
    std::lock_guard lock(m_mutex);
    closeAndFinishItems();
}

bool OobConnection::isReusable()
{
    std::lock_guard lock(m_mutex);
    return m_open && !m_hasTimedOutItem;
}

void OobConnection::writeAndRead(OobPoller& poller)
{
    finishExpiredItems();
    write();
    read(poller);
}

// Sets the status of an item and removes the item from the connection. After that, the owner can delete the item as
// soon as the mutex is unlocked.
void OobConnection::finish(OobItem& item, int status)
{
    std::erase(m_items, &item);
    if (m_writingItem == &item)
        m_writingItem = nullptr;
    if (m_receivingItem == &item) {
        m_receivingItem = nullptr;
        m_isPayloadArriving = false;
        m_bytesToDrop += std::exchange(m_payloadLeft, 0);
    }
    m_hasTimedOutItem |= status == OOB_TIMED_OUT;
    if (status != OOB_OK && item.replyLength)
        *item.replyLength = 0;
    item.status = status;
    item.change.notify_one();
    const std::unique_ptr<OobItem> deletedNow = std::move(item.self);  // if the connection is the owner
}

void OobConnection::finishExpiredItems()
{
    const OobClock::time_point now = OobClock::now();
    const size_t count = m_items.size();
    for (size_t i = count; i-- > 0;)
        if (m_items[i]->deadline <= now)
            finish(*m_items[i], OOB_TIMED_OUT);
    if (m_items.size() < count)
        itemsExpired();
}

void OobConnection::closeAndFinishItems()
{
    if (!m_open)
        return;
    m_open = false;
    shutdown(m_socket.get(), SHUT_RDWR);  // wakes the threads that wait for events of the socket
    while (!m_items.empty()) {
        OobItem& item = *m_items.front();
        finish(item, item.statusWhenLost);
    }
    wipeUnsentBytes();
    connectionLost();
}

// ---- Writing

// Writes the frames of all items, one after the other, until the socket would block.
void OobConnection::write()
{
    while (m_open && writeUnsentBytes()) {
        if (OobItem* item = std::exchange(m_writingItem, nullptr))
            frameWritten(*item);
        const auto next =
            std::find_if(m_items.begin(), m_items.end(), [](OobItem* item) { return !item->isPartlySent; });
        if (next == m_items.end())
            return;
        if (!reserveUnsentBytes(**next))
            finish(**next, OOB_NO_MEMORY);
        else if (!beginFrame(**next))
            return;
    }
}

// Returns the number of bytes that the socket accepted. Returns 0 if the socket would block or the connection is lost.
// If the connection is lost, the thread that reads the socket closes it.
size_t OobConnection::send(iovec* parts, size_t count)
{
    msghdr message{};
    message.msg_iov = parts;
    message.msg_iovlen = count;
    const ssize_t sent = sendmsg(m_socket.get(), &message, MSG_NOSIGNAL);
    if (sent < 0 && errno != EAGAIN)
        handleWriteError(errno);
    return size_t(std::max<ssize_t>(sent, 0));
}

// Decides which status the unfinished items get when the connection is closed. Later errors are ignored, because they
// can be a result of the shutdown() below.
void OobConnection::handleWriteError(int error)
{
    if (std::exchange(m_hasWriteError, true))
        return;
    shutdown(m_socket.get(), SHUT_RDWR);
    if (error == EPIPE || error == ECONNREFUSED) {
        for (OobItem* item : m_items)
            item->statusWhenLost = OOB_REFUSED;
    } else if (error == ECONNRESET && m_writingItem) {
        m_writingItem->statusWhenLost = OOB_RESET;
    }
}

// Writes the rest of the current frame. Returns false if the socket did not accept all of these bytes.
bool OobConnection::writeUnsentBytes()
{
    if (m_unsentBytes.empty())
        return true;
    iovec rest{&m_unsentBytes[m_unsentOffset], m_unsentBytes.size() - m_unsentOffset};
    m_unsentOffset += send(&rest, 1);
    if (m_unsentOffset < m_unsentBytes.size())
        return false;
    wipeUnsentBytes();
    return true;
}

void OobConnection::wipeUnsentBytes()
{
    if (m_unsentBytes.empty())
        return;
    explicit_bzero(m_unsentBytes.data(), m_unsentBytes.size());  // the bytes can contain passwords
    m_unsentBytes.clear();
}

// Allocates memory for the unsent part of a frame, before any byte of the frame is sent. A later failure would leave an
// incomplete frame on the connection. Returns false if there is no memory.
bool OobConnection::reserveUnsentBytes(const OobItem& item)
try {
    m_unsentBytes.reserve(OOB_HEADER_SIZE + item.length);
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

// Sends the beginning of a frame. Copies the bytes that the socket does not accept, because the owner of the item can
// cancel it and release the payload. Returns false if the socket accepted nothing.
bool OobConnection::beginFrame(OobItem& item)
{
    auto header = packFrameHeader({item.length, item.tag});
    iovec parts[] = {{header.data(), header.size()}, {const_cast<uint8_t*>(item.payload), item.length}};
    m_writingItem = &item;
    size_t sent = send(parts, std::size(parts));
    if (sent == 0) {
        m_writingItem = nullptr;
        return false;
    }

    item.isPartlySent = true;
    m_unsentOffset = 0;
    for (const iovec& part : parts) {
        const uint8_t* bytes = static_cast<const uint8_t*>(part.iov_base);
        const size_t sentOfPart = std::min(sent, part.iov_len);
        m_unsentBytes.insert(m_unsentBytes.end(), bytes + sentOfPart, bytes + part.iov_len);
        sent -= sentOfPart;
    }
    return true;
}

// ---- Reading

void OobConnection::read(OobPoller& poller)
{
    constexpr int MAX_READS = 16;  // then the thread must handle the other connections
    const bool wasExpecting = expectsInput();
    for (int reads = 0; m_open; ++reads) {
        processReceived();
        if (wasExpecting && !expectsInput())
            return;
        // The buffer is full if accept() has rejected a frame. Then recv() cannot show whether the peer is still there.
        if (m_received.isFull()) {
            if (isShutDown(m_socket.get()))
                closeAndFinishItems();
            return;
        }
        if (reads == MAX_READS)
            return poller.reportAgain(m_socket.get(), handle);
        const ssize_t count = m_received.read(m_socket.get());
        if (count < 0 && errno == EAGAIN)
            return;
        if (count <= 0)
            closeAndFinishItems();
    }
}

// Processes the bytes in the receive buffer until they are used, or until accept() rejects a frame.
void OobConnection::processReceived()
{
    for (;;) {
        if (m_isPayloadArriving) {
            const size_t taken = m_received.take(m_payloadTarget, m_payloadLeft);
            m_payloadTarget += taken;
            m_payloadLeft -= uint32_t(taken);
            if (m_payloadLeft > 0)
                return;
            m_isPayloadArriving = false;
            payloadArrived();
        }
        m_bytesToDrop -= m_received.take(nullptr, m_bytesToDrop);
        if (m_bytesToDrop > 0)
            return;
        const auto header = m_received.findHeader();
        if (!header || !accept(*header))
            return;
        m_received.take(nullptr, OOB_HEADER_SIZE);
    }
}

void OobConnection::expectPayload(uint8_t* to, uint32_t capacity, uint32_t length)
{
    m_isPayloadArriving = true;
    m_payloadTarget = to;
    m_payloadLeft = std::min(capacity, length);
    dropPayload(length - m_payloadLeft);
}
