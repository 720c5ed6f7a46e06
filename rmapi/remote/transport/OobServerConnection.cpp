#include "rmapi/remote/transport/OobServerConnection.h"

#include <algorithm>

#include "common/Settings.h"

using namespace std::chrono_literals;

size_t OobServerConnection::itemsInUse() const
{
    return m_items.size() + m_requests.size() + (m_incoming.payload ? 1 : 0) + (m_isInCallback ? 1 : 0);
}

bool OobServerConnection::accept(const OobFrameHeader& header)
{
    if (header.length > OOB_MAX_SERVER_PAYLOAD || m_dismissed) {
        dropPayload(header.length);
        return true;
    }
    if (itemsInUse() >= OOB_MAX_REQUESTS - 1)  // keeps one item free, so that a response can always be sent
        return false;
    m_incoming.payload = allocateOobBytes(header.length);
    if (!m_incoming.payload)
        return false;
    m_incoming.length = header.length;
    m_incoming.tag = header.tag;
    m_lastUse = OobClock::now();
    expectPayload(m_incoming.payload.get(), header.length, header.length);
    return true;
}

void OobServerConnection::payloadArrived()
{
    if (m_dismissed)
        return;
    m_lastUse = OobClock::now();
    m_requests.push_back(std::move(m_incoming));
}

void OobServerConnection::frameWritten(OobItem& item)
{
    m_lastUse = OobClock::now();
    finish(item, OOB_OK);
}

void OobServerConnection::connectionLost()
{
    m_incoming.payload.reset();
    m_requests.clear();
}

OobServerConnection::State OobServerConnection::handleSocketEvent(OobPoller& poller)
{
    std::lock_guard lock(m_mutex);
    writeAndRead(poller);
    if (m_dismissed && OobClock::now() >= m_lastUse + DISMISSAL_TIME)
        closeAndFinishItems();
    if (!m_open && !m_isInCallback)  // the callback may still use the handle
        return State::CLOSED;
    return m_requests.empty() ? State::NO_REQUEST : State::HAS_REQUEST;
}

void OobServerConnection::reportRequest(OobServerCallback callback)
{
    constexpr int MAX_CALLS = 3;
    constexpr uint32_t PAUSE = 20000;  // in microseconds; the second pause is twice as long

    std::unique_lock lock(m_mutex);
    if (m_requests.empty())
        return;
    const Request request = std::move(m_requests.front());
    m_requests.pop_front();
    m_isInCallback = true;
    ++m_unanswered;
    lock.unlock();

    for (int calls = 1; callback(request.payload.get(), request.length, request.tag, handle) == OOB_NO_MEMORY;
         ++calls) {
        if (calls == MAX_CALLS)
            break;
        riz_usleep(PAUSE * calls);
    }

    lock.lock();
    m_isInCallback = false;
}

// The callback of the server must not wait for a slow client. So the connection keeps the part of the response that the
// socket does not accept at once.
int OobServerConnection::sendResponse(std::unique_ptr<OobItem> response)
{
    OobItem& item = *response;
    if (const int status = submit(item); status != OOB_QUEUED)
        return status;
    std::lock_guard lock(m_mutex);
    m_unanswered -= m_unanswered > 0;
    if (m_hasWriteError)
        closeAndFinishItems();
    if (item.status == OOB_PENDING && !item.isPartlySent && !item.copyPayload())
        finish(item, OOB_NO_MEMORY);
    if (item.status != OOB_PENDING)
        return item.status;
    item.self = std::move(response);
    return OOB_PENDING;
}

OobClock::time_point OobServerConnection::deadline()
{
    std::lock_guard lock(m_mutex);
    auto first = m_dismissed ? m_lastUse + DISMISSAL_TIME : OobClock::time_point::max();
    for (const OobItem* response : m_items)
        first = std::min(first, response->deadline);
    return first;
}

// Returns true if no request and no response is unfinished. An incomplete request, or a request without a response,
// counts only for two minutes, because clients give up after one minute.
bool OobServerConnection::isIdle() const
{
    constexpr auto LONGEST_WAIT = 2min;
    const bool hasUnfinishedRequest = m_incoming.payload || m_unanswered > 0;
    return m_open && m_items.empty() && m_requests.empty() && !m_isInCallback &&
           (!hasUnfinishedRequest || OobClock::now() > m_lastUse + LONGEST_WAIT);
}

OobClock::time_point OobServerConnection::getIdleStart()
{
    std::lock_guard lock(m_mutex);
    return isIdle() ? m_lastUse : OobClock::time_point::max();
}

// Closes only the direction from the server to the client. The client could be sending its next request at this moment.
// Then it notices the end of the connection, connects again and repeats the request. If the server closed both
// directions at once, the client would get a reset, and report that the agent does not respond.
bool OobServerConnection::dismissIfIdle()
{
    std::lock_guard lock(m_mutex);
    if (!isIdle())
        return false;
    m_dismissed = true;
    m_lastUse = OobClock::now();
    shutDownOutput(m_socket.get());
    return true;
}

bool OobServerConnection::isDismissed()
{
    std::lock_guard lock(m_mutex);
    return m_dismissed;
}
