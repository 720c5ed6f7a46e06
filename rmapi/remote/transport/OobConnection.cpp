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
        return;  // a thread of the parent may have held the lock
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

// The owner may delete the item as soon as he gets the lock.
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
    const std::unique_ptr<OobItem> leftToUs = std::move(item.self);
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
    shutdown(m_socket.get(), SHUT_RDWR);  // wakes who waits for the socket
    while (!m_items.empty()) {
        OobItem& item = *m_items.front();
        finish(item, item.statusWhenLost);
    }
    wipeUnsentBytes();
    connectionLost();
}

// ---- Writing

void OobConnection::write()
{
    while (m_open && writeUnsentBytes()) {
        if (OobItem* item = std::exchange(m_writingItem, nullptr))
            frameWritten(*item);
        const auto next = std::find_if(m_items.begin(), m_items.end(), [](OobItem* item) { return !item->isPartlySent; });
        if (next == m_items.end())
            return;
        if (!reserveUnsentBytes(**next))
            finish(**next, OOB_NO_MEMORY);
        else if (!beginFrame(**next))
            return;
    }
}

// Bytes that the socket took; 0 when it would block or the connection is lost. That is found again by who reads: the
// end of the socket wakes him.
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

// A broken pipe is told to all, a reset to the one whose frame met it. Only the first failure is the peer's doing.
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

// False when the socket would block.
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
    explicit_bzero(m_unsentBytes.data(), m_unsentBytes.size());  // it may have been a secret
    m_unsentBytes.clear();
}

// Before its first byte goes out: a frame once begun must come to its end.
bool OobConnection::reserveUnsentBytes(const OobItem& item)
try {
    m_unsentBytes.reserve(OOB_HEADER_SIZE + item.length);
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

// The payload is its owner's, who may withdraw it: what does not go at once is copied.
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
        const size_t gone = std::min(sent, part.iov_len);
        m_unsentBytes.insert(m_unsentBytes.end(), bytes + gone, bytes + part.iov_len);
        sent -= gone;
    }
    return true;
}

// ---- Reading

void OobConnection::read(OobPoller& poller)
{
    constexpr int MAX_READS = 16;  // then the other connections have their turn
    const bool wasExpecting = expectsInput();
    for (int reads = 0; m_open; ++reads) {
        processReceived();
        if (wasExpecting && !expectsInput())
            return;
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
