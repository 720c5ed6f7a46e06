#include "rmapi/remote/transport/OobTable.h"

OobRequest::OobRequest() = default;

OobRequest::~OobRequest()
{
    cancel();
}

int OobRequest::send(uint32_t handle, const void* request, uint32_t length, void* reply, uint32_t* replyLength,
                     uint32_t timeoutSeconds)
{
    std::shared_ptr<OobConnection> connection;
    if (const int status = findClientConnection(handle, connection); status != OOB_OK)
        return status;
    cancel();
    m_connection = std::move(connection);
    m_message.reset(new OobMessage{.tag = 0,  // sendOrQueue() chooses the tag
                                   .payload = static_cast<const uint8_t*>(request),
                                   .length = length,
                                   .deadline = OobClock::now() + std::chrono::seconds(timeoutSeconds),
                                   .reply = static_cast<uint8_t*>(reply),
                                   .replyCapacity = *replyLength,
                                   .replyLength = replyLength});
    // A forked child must not use the connections of its parent.
    const int status =
        m_connection->isOwnedByThisProcess() ? m_connection->sendOrQueue(*m_message) : OOB_CONNECTION_LOST;
    if (status != OOB_QUEUED)
        m_message.reset();
    return status;
}

// Waits for the reply. Returns OOB_FAILED if no request was sent.
int OobRequest::wait()
{
    return m_message ? m_connection->wait(*m_message) : OOB_FAILED;
}

void OobRequest::cancel()
{
    if (m_message)
        m_connection->cancelMessage(*m_message);
}
