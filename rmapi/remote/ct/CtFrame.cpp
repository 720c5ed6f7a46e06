#include "rmapi/remote/ct/CtFrame.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/Log.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/remote/ct/CtCommand.h"

CtExchange::CtExchange(uint16_t opcode, uint32_t requestSize, uint32_t replySize, uint8_t type, const char* callerName)
    : m_requestSize(requestSize),
      m_replyCapacity(replySize),
      m_headerSize(getCtHeaderSize(type)),
      m_callerName(callerName),
      m_writer(nullptr, 0)
{
    if (m_callerName)
        trace(TRACE_ENTRY, "%s:", m_callerName);
    // If there is no memory, m_request stays null. Then send() returns RM_STATUS_ERROR_BUFFER_ALLOC.
    if (CT_Prep(&m_request, &m_reply, requestSize, replySize, type) != RM_STATUS_OK)
        return;
    uint8_t* message = reinterpret_cast<uint8_t*>(m_request);
    storeLe(message + offsetof(CtPreamble, command), opcode);
    // The payload has the rest of the request. This size must not become negative if requestSize is smaller than the
    // header.
    m_writer = ByteWriter(message + m_headerSize, std::max(requestSize, m_headerSize) - m_headerSize);
    // Agents expect this mark. Requests of all other types go to the fabric.
    if (type == CT_GS3 || type == CT_GS4)
        getPayloadWriterAt(0).u32be(CT_REQUEST_MARK);
}

CtExchange::~CtExchange()
{
    if (m_request) {
        // The request and the reply can contain passwords.
        explicit_bzero(m_request, m_requestSize);
        explicit_bzero(m_reply, m_replyCapacity);
    }
    CT_Cleanup(m_request, m_reply);
}

// Returns the size of a reply that contains this much data after its header, but never more than CT_REPLY_SIZE.
uint32_t CtExchange::getReplySizeForData(uint32_t dataSize)
{
    return std::min(dataSize, CT_REPLY_SIZE - CT_GS3_REPLY_DATA) + CT_GS3_REPLY_DATA;
}

// Writes the fields that most payloads begin with: a parameter, the port and the host.
void CtExchange::writePortAndHost(HBA_NAME host, HBA_NAME port, uint32_t parameter)
{
    constexpr uint32_t PARAMETER = 4;  // offset in the payload; the port and the host follow
    ByteWriter& head = getPayloadWriterAt(PARAMETER);
    head.u32be(parameter);
    head.raw(port);
    head.raw(host);
}

// Returns a writer for the payload. The next field that the caller writes begins at this offset.
ByteWriter& CtExchange::getPayloadWriterAt(uint32_t offset)
{
    m_writer.seek(offset);
    return m_writer;
}

void CtExchange::addHeaderOptions(uint8_t bits)
{
    if (m_request)
        reinterpret_cast<uint8_t*>(m_request)[offsetof(CtPreamble, options)] |= bits;
}

RM_STATUS CtExchange::send(HBA_NAME host, HBA_NAME port, uint32_t timeoutSeconds)
{
    if (!m_request)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    if (!m_writer.ok())
        return RM_STATUS_ERROR_INVALID_ARG;
    if (m_callerName)
        trace(TRACE_REMOTE, "\n%s: Before call IssueMgmtCmd: rSize=%08x", m_callerName, m_replyCapacity);
    m_replyLength = m_replyCapacity;
    const RM_STATUS status = sendCtCommand({.host = host,
                                            .port = port,
                                            .request = reinterpret_cast<uint8_t*>(m_request),
                                            .requestSize = m_requestSize,
                                            .hostOrderPayloadWords = 0,
                                            .reply = reinterpret_cast<uint8_t*>(m_reply),
                                            .replySize = &m_replyLength,
                                            .timeoutSeconds = timeoutSeconds});
    if (m_callerName)
        trace(TRACE_REMOTE, "%s: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x", m_callerName, status,
              m_replyLength);
    return status;
}

CtPreamble CtExchange::replyPreamble() const
{
    return parseCtPreamble(m_reply);
}

// Returns RM_STATUS_OK for an accepted request, and otherwise errorCode. For CT_NO_ERROR_CODE, the reason in the header
// decides which error is returned.
RM_STATUS CtExchange::getErrorIfRejected(RM_STATUS errorCode) const
{
    if (isAccepted())
        return RM_STATUS_OK;
    if (errorCode != CT_NO_ERROR_CODE)
        return errorCode;
    return reason() == CT_REASON_UNKNOWN_COMMAND ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR;
}

// Returns RM_STATUS_OK if the agent accepted the request. Otherwise, returns the vendor byte of the reply, or
// RM_STATUS_ERROR if this byte contains no error code.
RM_STATUS CtExchange::getStatusFromVendorByte() const
{
    const bool hasErrorCode = reason() == CT_REASON_VENDOR && vendorByte() != 0;
    return getErrorIfRejected(hasErrorCode ? vendorByte() : RM_STATUS_ERROR);
}

// Returns RM_STATUS_OK if the agent accepted the request, and otherwise the status word of the reply. If the reply has
// no status word, returns RM_STATUS_ERROR or RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS CtExchange::getStatusFromStatusWord() const
{
    constexpr uint32_t STATUS_POSITION = 112;  // in bytes from the beginning of the reply
    RM_STATUS errorCode = CT_NO_ERROR_CODE;
    if (reason() == CT_REASON_VENDOR)                        // for all other reasons, the reply has no status word
        errorCode = readReplyFrom(STATUS_POSITION).u32be();  // 0, which is CT_NO_ERROR_CODE, if the reply is too short
    return getErrorIfRejected(errorCode);
}

ByteReader CtExchange::readReplyFrom(uint32_t position) const
{
    // If the position is after the end of the reply, the reader must be empty.
    ByteReader reader(m_reply, position <= receivedLength() ? receivedLength() : 0);
    reader.seek(position);
    return reader;
}

RM_STATUS CtExchange::readNumber(uint32_t position, uint32_t* value) const
{
    ByteReader reader = readReplyFrom(position);
    const uint32_t number = reader.u32be();
    if (!reader.ok())
        return RM_STATUS_ERROR_BAD_DATA;
    *value = number;
    return RM_STATUS_OK;
}

RM_STATUS CtExchange::copyReplyData(uint32_t position, void* buffer, uint32_t* size) const
{
    if (replyLength() <= position)
        return RM_STATUS_ERROR_BAD_DATA;
    const uint32_t capacity = *size;
    *size = replyLength() - position;
    if (*size > capacity)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    const uint8_t* data = readReplyFrom(position).take(*size);
    if (!data)
        return RM_STATUS_ERROR_BAD_DATA;
    memcpy(buffer, data, *size);
    return RM_STATUS_OK;
}
