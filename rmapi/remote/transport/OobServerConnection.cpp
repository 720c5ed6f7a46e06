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
    if (itemsInUse() >= OOB_MAX_REQUESTS - 1)  // one stays for a response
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
    if (m_dismissed && OobClock::now() >= m_lastUse + GRACE)
        closeAndFinishItems();
    if (!m_open && !m_isInCallback)  // the callback may still use the handle
        return State::CLOSED;
    return m_requests.empty() ? State::NO_REQUEST : State::HAS_REQUEST;
}

void OobServerConnection::reportRequest(OobServerCallback callback)
{
    constexpr int MAX_CALLS = 3;
    constexpr uint32_t PAUSE = 20000;  // microseconds, longer each time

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

// What the socket does not take at once stays with the connection: the callback waits for no station.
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
    auto first = m_dismissed ? m_lastUse + GRACE : OobClock::time_point::max();
    for (const OobItem* response : m_items)
        first = std::min(first, response->deadline);
    return first;
}

// A request that came only in part, or was never answered, keeps the place for some time: stations give up after a
// minute.
bool OobServerConnection::isIdle() const
{
    constexpr auto LONGEST_WAIT = 2min;
    const bool waits = m_incoming.payload || m_unanswered > 0;
    return m_open && m_items.empty() && m_requests.empty() && !m_isInCallback &&
           (!waits || OobClock::now() > m_lastUse + LONGEST_WAIT);
}

OobClock::time_point OobServerConnection::getIdleStart()
{
    std::lock_guard lock(m_mutex);
    return isIdle() ? m_lastUse : OobClock::time_point::max();
}

// By halves: a station whose next request is just on its way reads an end, connects anew and sends it again. After a
// close at once it would read a reset, and tell its caller that the agent does not answer.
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
