#include "rmapi/remote/transport/OobConnection.h"

#include <sys/socket.h>
#include <sys/uio.h>

#include <cerrno>
#include <new>

bool OobItem::keepPayload()
{
    copy = makeOobBytes(length);
    if (!copy)
        return false;
    std::copy_n(payload, length, copy.get());
    payload = copy.get();
    return true;
}

int OobConnection::submit(OobItem& item)
{
    if (item.deadline <= OobClock::now())
        return OOB_DEADLINE;
    std::lock_guard lock(m_mutex);
    expire();
    if (!m_open)
        return OOB_LOST;
    if (itemsInUse() >= OOB_MAX_REQUESTS)
        return OOB_NO_ITEM;
    m_items.push_back(&item);
    write();
    return OOB_QUEUED;
}

void OobConnection::withdraw(OobItem& item)
{
    std::lock_guard lock(m_mutex);
    if (item.status != OOB_PENDING)
        return;
    finish(item, OOB_DEADLINE);
}

void OobConnection::close()
{
    if (!isOurs())
        return;  // a thread of the parent may have held the lock
    std::lock_guard lock(m_mutex);
    lose();
}

bool OobConnection::isReusable()
{
    std::lock_guard lock(m_mutex);
    return m_open && !m_overdue;
}

void OobConnection::progress(OobPoller& poller)
{
    expire();
    write();
    read(poller);
}

// The owner may delete the item as soon as he gets the lock.
void OobConnection::finish(OobItem& item, int status)
{
    std::erase(m_items, &item);
    if (m_writing == &item)
        m_writing = nullptr;
    if (m_receiver == &item) {
        m_receiver = nullptr;
        m_arriving = false;
        m_surplus += std::exchange(m_left, 0);
    }
    m_overdue |= status == OOB_DEADLINE;
    if (status != OOB_OK && item.replyLength)
        *item.replyLength = 0;
    item.status = status;
    item.change.notify_one();
    const std::unique_ptr<OobItem> leftToUs = std::move(item.self);
}

void OobConnection::expire()
{
    const OobClock::time_point now = OobClock::now();
    const size_t count = m_items.size();
    for (size_t i = count; i-- > 0;)
        if (m_items[i]->deadline <= now)
            finish(*m_items[i], OOB_DEADLINE);
    if (m_items.size() < count)
        expired();
}

void OobConnection::lose()
{
    if (!m_open)
        return;
    m_open = false;
    shutdown(m_socket.get(), SHUT_RDWR);  // wakes who waits for the socket
    while (!m_items.empty()) {
        OobItem& item = *m_items.front();
        finish(item, item.statusWhenLost);
    }
    dropRest();
    lost();
}

// ---- Writing

void OobConnection::write()
{
    while (m_open && writeRest()) {
        if (OobItem* item = std::exchange(m_writing, nullptr))
            frameWritten(*item);
        const auto next = std::find_if(m_items.begin(), m_items.end(), [](OobItem* item) { return !item->begun; });
        if (next == m_items.end())
            return;
        if (!makeRoomForRest(**next))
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
        writeFailed(errno);
    return size_t(std::max<ssize_t>(sent, 0));
}

// A broken pipe is told to all, a reset to the one whose frame met it. Only the first failure is the peer's doing.
void OobConnection::writeFailed(int error)
{
    if (std::exchange(m_broken, true))
        return;
    shutdown(m_socket.get(), SHUT_RDWR);
    if (error == EPIPE || error == ECONNREFUSED) {
        for (OobItem* item : m_items)
            item->statusWhenLost = OOB_REFUSED;
    } else if (error == ECONNRESET && m_writing) {
        m_writing->statusWhenLost = OOB_RESET;
    }
}

// False when the socket would block.
bool OobConnection::writeRest()
{
    if (m_rest.empty())
        return true;
    iovec rest{&m_rest[m_restSent], m_rest.size() - m_restSent};
    m_restSent += send(&rest, 1);
    if (m_restSent < m_rest.size())
        return false;
    dropRest();
    return true;
}

void OobConnection::dropRest()
{
    if (m_rest.empty())
        return;
    explicit_bzero(m_rest.data(), m_rest.size());  // it may have been a secret
    m_rest.clear();
}

// Before its first byte goes out: a frame once begun must come to its end.
bool OobConnection::makeRoomForRest(const OobItem& item)
try {
    m_rest.reserve(OOB_HEADER_SIZE + item.length);
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

// The payload is its owner's, who may withdraw it: what does not go at once is copied.
bool OobConnection::beginFrame(OobItem& item)
{
    auto header = packFrameHeader({item.length, item.tag});
    iovec parts[] = {{header.data(), header.size()}, {const_cast<uint8_t*>(item.payload), item.length}};
    m_writing = &item;
    size_t sent = send(parts, std::size(parts));
    if (sent == 0) {
        m_writing = nullptr;
        return false;
    }

    item.begun = true;
    m_restSent = 0;
    for (const iovec& part : parts) {
        const uint8_t* bytes = static_cast<const uint8_t*>(part.iov_base);
        const size_t gone = std::min(sent, part.iov_len);
        m_rest.insert(m_rest.end(), bytes + gone, bytes + part.iov_len);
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
        useReceived();
        if (wasExpecting && !expectsInput())
            return;
        if (m_received.full()) {
            if (isOver(m_socket.get()))
                lose();
            return;
        }
        if (reads == MAX_READS)
            return poller.tellAgain(m_socket.get(), handle);
        const ssize_t count = m_received.read(m_socket.get());
        if (count < 0 && errno == EAGAIN)
            return;
        if (count <= 0)
            lose();
    }
}

void OobConnection::useReceived()
{
    for (;;) {
        if (m_arriving) {
            const size_t taken = m_received.take(m_to, m_left);
            m_to += taken;
            m_left -= uint32_t(taken);
            if (m_left > 0)
                return;
            m_arriving = false;
            payloadArrived();
        }
        m_surplus -= m_received.take(nullptr, m_surplus);
        if (m_surplus > 0)
            return;
        const auto header = m_received.findHeader();
        if (!header || !accept(*header))
            return;
        m_received.take(nullptr, OOB_HEADER_SIZE);
    }
}

void OobConnection::expectPayload(uint8_t* to, uint32_t room, uint32_t length)
{
    m_arriving = true;
    m_to = to;
    m_left = std::min(room, length);
    dropPayload(length - m_left);
}
