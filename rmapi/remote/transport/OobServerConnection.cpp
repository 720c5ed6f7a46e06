#include "rmapi/remote/transport/OobServerConnection.h"

#include <algorithm>

#include "common/Settings.h"

using namespace std::chrono_literals;

size_t OobServerConnection::countUnfinishedMessages() const
{
    // The request that the callback is handling is no longer in m_requests, but it is not finished either.
    return m_messages.size() + m_requests.size() + (m_incoming.payload ? 1 : 0) + (m_isInCallback ? 1 : 0);
}

// Prepares to receive or to discard the payload of a frame. Returns false if this is not possible yet. Then the frame
// stays in the receive buffer.
bool OobServerConnection::acceptFrame(const OobFrameHeader& header)
{
    if (header.length > OOB_MAX_SERVER_PAYLOAD || m_isClosing) {
        discardPayload(header.length);
        return true;
    }
    // The limit is for requests and responses together. So accept one request less, and leave space for a response.
    if (countUnfinishedMessages() >= OOB_MAX_REQUESTS - 1)
        return false;
    m_incoming.payload = allocateOobBytes(header.length);
    if (!m_incoming.payload)
        return false;
    m_incoming.length = header.length;
    m_incoming.tag = header.tag;
    m_lastUse = OobClock::now();
    const uint32_t capacity = header.length;
    startReceivingPayload(m_incoming.payload.get(), capacity, header.length);
    return true;
}

// Called when the request m_incoming is complete. Adds this request to those that wait for the callback.
void OobServerConnection::handleReceivedPayload()
{
    if (m_isClosing)
        return;  // the client sends the request again on a new connection
    m_lastUse = OobClock::now();
    m_requests.push_back(std::move(m_incoming));
}

// Called when all bytes of a response were sent. Then the response is finished.
void OobServerConnection::handleSentMessage(OobMessage& message)
{
    m_lastUse = OobClock::now();
    finish(message, OOB_OK);
}

// Called when the connection was closed. Releases the requests that the callback has not received yet.
void OobServerConnection::handleClosedConnection()
{
    m_incoming.payload.reset();
    m_requests.clear();
}

// Writes and reads until the socket would block. Returns the new state of the connection.
OobServerConnection::State OobServerConnection::handleSocketEvent(OobPoller& poller)
{
    std::lock_guard lock(m_mutex);
    writeAndReadSocket(poller);
    if (m_isClosing && OobClock::now() >= m_lastUse + CLOSING_TIME)
        closeAndFailMessages();
    // While the callback runs, it may still use the handle. So the server must not remove the connection yet.
    if (!m_open && !m_isInCallback)
        return State::CLOSED;
    return m_requests.empty() ? State::NO_REQUEST : State::HAS_REQUEST;
}

// Passes the oldest request to the callback.
void OobServerConnection::reportOldestRequest(OobServerCallback callback)
{
    constexpr int MAX_CALLS = 3;
    constexpr uint32_t FIRST_PAUSE = 20000;  // in microseconds; the second pause is twice as long

    std::unique_lock lock(m_mutex);
    if (m_requests.empty())
        return;
    const Request request = std::move(m_requests.front());
    m_requests.pop_front();
    m_isInCallback = true;
    ++m_unanswered;
    lock.unlock();

    // The callback returns OOB_NO_MEMORY if it cannot handle the request at the moment. After the last attempt, the
    // request stays without a response, and the client gets a time-out.
    for (int calls = 1; calls <= MAX_CALLS; ++calls) {
        const int status = callback(request.payload.get(), request.length, request.tag, handle);
        if (status != OOB_NO_MEMORY || calls == MAX_CALLS)
            break;
        riz_usleep(FIRST_PAUSE * calls);
    }

    lock.lock();
    m_isInCallback = false;
}

// The server handles no other request while its callback calls this function. So do not wait for a slow client: the
// connection copies the rest of the response, and sends it later.
int OobServerConnection::sendResponse(std::unique_ptr<OobMessage> response)
{
    OobMessage& message = *response;
    // This status only says whether the connection has accepted the response. message.status says whether the response
    // is finished: it is OOB_PENDING until the socket has accepted all bytes.
    if (const int status = sendOrQueue(message); status != OOB_QUEUED)
        return status;
    std::lock_guard lock(m_mutex);
    if (m_unanswered > 0)
        --m_unanswered;
    if (m_hasWriteError)
        closeAndFailMessages();
    // The caller can release the payload when this function returns. If sending has started, the connection has copied
    // the rest of the response (see startWritingFrame()). Otherwise, copy the whole payload now.
    if (message.status == OOB_PENDING && !message.hasStartedSending && !message.copyPayload())
        finish(message, OOB_NO_MEMORY);
    if (message.status != OOB_PENDING)
        return message.status;
    // The rest of the response is sent later. Until then, the response owns itself, and finish() deletes it.
    message.self = std::move(response);
    return OOB_PENDING;
}

// Returns the time at which the first response times out, or at which this connection must be completely closed.
// Returns OobClock::time_point::max() if there is no such time.
OobClock::time_point OobServerConnection::getNextDeadline()
{
    std::lock_guard lock(m_mutex);
    auto first = m_isClosing ? m_lastUse + CLOSING_TIME : OobClock::time_point::max();
    for (const OobMessage* response : m_messages)
        first = std::min(first, response->deadline);
    return first;
}

// Returns true if the connection has no unfinished request and no unfinished response. An unfinished request is ignored
// after two minutes, because clients wait only one minute.
bool OobServerConnection::isIdle() const
{
    constexpr auto LONGEST_WAIT = 2min;
    const bool hasUnfinishedRequest = m_incoming.payload || m_unanswered > 0;
    return m_open && m_messages.empty() && m_requests.empty() && !m_isInCallback &&
           (!hasUnfinishedRequest || OobClock::now() > m_lastUse + LONGEST_WAIT);
}

// Returns the time of the last message if the connection is idle, and OobClock::time_point::max() if it is not.
OobClock::time_point OobServerConnection::getIdleStart()
{
    std::lock_guard lock(m_mutex);
    return isIdle() ? m_lastUse : OobClock::time_point::max();
}

// Closes only the direction to the client, which may just be sending its next request. Then the client connects again,
// and repeats the request. After a complete close, it would report that the agent does not respond.
bool OobServerConnection::startClosingIfIdle()
{
    std::lock_guard lock(m_mutex);
    if (!isIdle())
        return false;
    m_isClosing = true;
    m_lastUse = OobClock::now();
    shutDownOutput(m_socket.get());
    return true;
}

bool OobServerConnection::isClosing()
{
    std::lock_guard lock(m_mutex);
    return m_isClosing;
}
