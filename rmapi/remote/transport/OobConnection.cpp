#include "rmapi/remote/transport/OobConnection.h"

#include <sys/socket.h>
#include <sys/uio.h>

#include <cerrno>
#include <new>

bool OobMessage::copyPayload()
{
    payloadCopy = allocateOobBytes(length);
    if (!payloadCopy)
        return false;
    std::copy_n(payload, length, payloadCopy.get());
    payload = payloadCopy.get();
    return true;
}

int OobConnection::sendOrQueue(OobMessage& message)
{
    if (message.deadline <= OobClock::now())
        return OOB_TIMED_OUT;
    std::lock_guard lock(m_mutex);
    finishExpiredMessages();
    if (!m_open)
        return OOB_CONNECTION_LOST;
    if (countUnfinishedMessages() >= OOB_MAX_REQUESTS)
        return OOB_TOO_MANY_REQUESTS;
    m_messages.push_back(&message);
    write();  // sends as many bytes as the socket accepts
    return OOB_QUEUED;
}

void OobConnection::cancelMessage(OobMessage& message)
{
    std::lock_guard lock(m_mutex);
    if (message.status != OOB_PENDING)
        return;
    // The reply can still arrive later, as after a time-out. With this status, allowsNewRequests() returns false from
    // now on.
    finish(message, OOB_TIMED_OUT);
}

void OobConnection::close()
{
    if (!isOwnedByThisProcess())
        return;  // in a forked child, the mutex stays locked forever if a thread of the parent held it during the fork
    std::lock_guard lock(m_mutex);
    closeAndFailMessages();
}

bool OobConnection::allowsNewRequests()
{
    std::lock_guard lock(m_mutex);
    return m_open && !m_hasTimedOutMessage;
}

void OobConnection::writeAndReadSocket(OobPoller& poller)
{
    finishExpiredMessages();
    write();
    read(poller);
}

void OobConnection::finish(OobMessage& message, int status)
{
    std::erase(m_messages, &message);
    if (m_writingMessage == &message)
        m_writingMessage = nullptr;
    // The owner of a finished request can release the buffer for the reply. So if a part of the reply has not arrived
    // yet, this part must be discarded.
    if (m_requestWithArrivingReply == &message) {
        m_requestWithArrivingReply = nullptr;
        m_isPayloadArriving = false;
        m_bytesToDiscard += std::exchange(m_payloadLeft, 0);
    }
    m_hasTimedOutMessage |= status == OOB_TIMED_OUT;
    if (status != OOB_OK && message.replyLength)
        *message.replyLength = 0;
    message.status = status;
    message.change.notify_one();
    // A response that could not be sent at once owns itself. This local pointer deletes it at the end of the function.
    const std::unique_ptr<OobMessage> deletedAtEnd = std::move(message.self);
}

void OobConnection::finishExpiredMessages()
{
    const OobClock::time_point now = OobClock::now();
    const size_t count = m_messages.size();
    // finish() removes the message from the list, so begin with the last message.
    for (size_t i = count; i-- > 0;)
        if (m_messages[i]->deadline <= now)
            finish(*m_messages[i], OOB_TIMED_OUT);
    if (m_messages.size() < count)
        handleExpiredMessages();  // closes a connection of the server; does nothing on the client
}

void OobConnection::closeAndFailMessages()
{
    if (!m_open)
        return;
    m_open = false;
    shutdown(m_socket.get(), SHUT_RDWR);  // wakes the threads that wait for events of the socket
    while (!m_messages.empty()) {
        OobMessage& message = *m_messages.front();
        finish(message, message.statusWhenLost);  // removes the message from m_messages
    }
    wipeUnsentBytes();
    handleClosedConnection();
}

// ---- Writing

// Writes the frames of all messages, one after the other, until the socket would block.
void OobConnection::write()
{
    while (m_open && writeUnsentBytes()) {
        if (OobMessage* message = std::exchange(m_writingMessage, nullptr))
            handleSentMessage(*message);
        // The previous frame is completely written. Write the frame of the next message.
        const auto next = std::find_if(m_messages.begin(), m_messages.end(),
                                       [](OobMessage* message) { return !message->hasStartedSending; });
        if (next == m_messages.end())
            return;
        if (!reserveSpaceForUnsentBytes(**next))
            finish(**next, OOB_NO_MEMORY);
        else if (!startWritingFrame(**next))
            return;
    }
}

// Returns the number of bytes that the socket accepted, or 0 if the socket would block or the connection is lost. The
// thread that reads the socket closes a lost connection.
size_t OobConnection::send(iovec* parts, size_t count)
{
    msghdr message{};
    message.msg_iov = parts;
    message.msg_iovlen = count;
    const ssize_t sent = sendmsg(m_socket.get(), &message, MSG_NOSIGNAL);
    if (sent < 0 && errno != EAGAIN)
        shutDownAfterWriteError(errno);
    return size_t(std::max<ssize_t>(sent, 0));
}

// Ends the connection, and decides which status its unfinished messages will get. Ignores all errors after the first
// one, because they can be a result of the shutdown() below.
void OobConnection::shutDownAfterWriteError(int error)
{
    if (std::exchange(m_hasWriteError, true))
        return;
    shutdown(m_socket.get(), SHUT_RDWR);
    if (error == EPIPE || error == ECONNREFUSED) {
        // The peer has ended the connection regularly. All messages get the same status as if no agent were running on
        // the remote host.
        for (OobMessage* message : m_messages)
            message->statusWhenLost = OOB_REFUSED;
    } else if (error == ECONNRESET && m_writingMessage) {
        // The peer has reset the connection while this message was being written. All other messages keep the status
        // OOB_CONNECTION_LOST.
        m_writingMessage->statusWhenLost = OOB_RESET;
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

// Allocates memory for the bytes that the socket may not accept at once. Call this function before the first byte is
// sent. After a later failure, the peer would receive an incomplete frame.
bool OobConnection::reserveSpaceForUnsentBytes(const OobMessage& message)
try {
    m_unsentBytes.reserve(OOB_HEADER_SIZE + message.length);
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

// Sends a frame, and copies the bytes that the socket does not accept, because the owner can cancel the message and
// release its payload. Returns false if the socket accepted nothing.
bool OobConnection::startWritingFrame(OobMessage& message)
{
    auto header = packFrameHeader({message.length, message.tag});
    iovec parts[] = {{header.data(), header.size()}, {const_cast<uint8_t*>(message.payload), message.length}};
    m_writingMessage = &message;
    size_t sent = send(parts, std::size(parts));
    if (sent == 0) {
        m_writingMessage = nullptr;
        return false;
    }

    message.hasStartedSending = true;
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
    constexpr int MAX_READS = 16;  // limited, so that the thread also handles its other connections
    // After the last expected reply, this function does not call recv() again, which saves time. If no reply was
    // expected, recv() finds out whether the agent has closed the connection.
    const bool wasExpectingInput = expectsInput();
    for (int reads = 0; m_open; ++reads) {
        parseReceivedFrames();
        if (wasExpectingInput && !expectsInput())
            return;
        // The buffer can be full of frames that the connection cannot accept yet. Then only isSocketShutDown() can
        // notice that the connection is lost.
        if (m_received.isFull()) {
            if (isSocketShutDown(m_socket.get()))
                closeAndFailMessages();
            return;
        }
        if (reads == MAX_READS)
            return poller.reportEventsAgain(m_socket.get(), handle);
        const ssize_t count = m_received.read(m_socket.get());
        if (count < 0 && errno == EAGAIN)
            return;
        if (count <= 0)
            closeAndFailMessages();
    }
}

// Processes the bytes in the receive buffer, until a frame is incomplete or acceptFrame() returns false. A frame that
// was not accepted stays in the buffer until the next call.
void OobConnection::parseReceivedFrames()
{
    for (;;) {
        if (m_isPayloadArriving) {
            const size_t taken = m_received.take(m_payloadTarget, m_payloadLeft);
            m_payloadTarget += taken;
            m_payloadLeft -= uint32_t(taken);
            if (m_payloadLeft > 0)
                return;
            m_isPayloadArriving = false;
            handleReceivedPayload();
        }
        m_bytesToDiscard -= m_received.take(nullptr, m_bytesToDiscard);
        if (m_bytesToDiscard > 0)
            return;
        const auto header = m_received.findHeader();
        if (!header || !acceptFrame(*header))
            return;
        m_received.take(nullptr, OOB_HEADER_SIZE);
    }
}

void OobConnection::startReceivingPayload(uint8_t* to, uint32_t capacity, uint32_t length)
{
    m_isPayloadArriving = true;
    m_payloadTarget = to;
    m_payloadLeft = std::min(capacity, length);
    m_bytesToDiscard = length - m_payloadLeft;  // the end of the payload, if it does not fit into the buffer
}
