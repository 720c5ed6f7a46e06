#include "rmapi/remote/ct/Request.h"

#include <algorithm>

// Writes a line to the trace. Does nothing if the format is null (see RequestTrace).
template <typename... Numbers>
void Request::traceLine(uint32_t traceFlags, const char* format, Numbers... numbers) const
{
    if (format)
        trace(traceFlags, format, m_traceName, numbers...);
}

Request::Request(const RequestFormat& format, HBA_NAME host, HBA_NAME port, const char* callerName)
    : m_format(format),
      m_host(host),
      m_port(port),
      m_traceName(callerName),
      m_exchange(format.opcode, format.size, format.replyCapacity, format.style.type, nullptr)
{
    // The first trace line always contains the name of the calling function. The other lines contain the name that the
    // format defines, if there is one.
    traceLine(TRACE_ENTRY, format.style.traceFormats.entry);
    if (format.traceName)
        m_traceName = format.traceName;
    markFailedUnless(host.wwn[0] == HOST_OUT_OF_BAND, format.style.otherHostStatus);
    markFailedIfNull(m_exchange.request(), RM_STATUS_ERROR_BUFFER_ALLOC);
    if (format.nameOffsets.port != NO_OFFSET)
        writeName(format.nameOffsets.port, port);
    if (format.nameOffsets.host != NO_OFFSET)
        writeName(format.nameOffsets.host, host);
}

Request& Request::markFailedUnless(bool condition, RM_STATUS failureStatus)
{
    if (m_status == RM_STATUS_OK && !condition)
        m_status = failureStatus;
    return *this;
}

// ---- Fields

Request& Request::writeBytes(uint32_t offset, const void* from, size_t size)
{
    markFailedIfNull(from);
    if (m_status != RM_STATUS_OK)
        return *this;
    ByteWriter& payload = m_exchange.getPayloadWriterAt(offset);
    payload.bytes(from, size);
    return markFailedUnless(payload.ok());
}

Request& Request::writeWords(uint32_t offset, const void* from, size_t count)
{
    markFailedIfNull(from);
    if (m_status != RM_STATUS_OK)
        return *this;
    ByteWriter& payload = m_exchange.getPayloadWriterAt(offset);
    // The words of the caller are in host order.
    for (size_t i = 0; i < count && payload.ok(); ++i)
        payload.u32be(loadLe<uint32_t>(static_cast<const uint8_t*>(from) + i * sizeof(uint32_t)));
    return markFailedUnless(payload.ok());
}

Request& Request::writeText(uint32_t offset, const char* text, size_t width)
{
    markFailedIfNull(text);
    if (m_status != RM_STATUS_OK)
        return *this;
    ByteWriter& payload = m_exchange.getPayloadWriterAt(offset);
    payload.text({text, strnlen(text, width)}, width);
    return markFailedUnless(payload.ok());
}

// ---- Exchange

RM_STATUS Request::sendAndEvaluateReply()
{
    const RequestTrace& lines = m_format.style.traceFormats;
    traceLine(lines.traceFlags, lines.before, m_format.replyCapacity);
    const RM_STATUS status = m_exchange.send(m_host, m_port, m_format.timeoutSeconds);
    traceLine(lines.traceFlags, lines.after, status, m_exchange.replyLength());
    m_hasReply = status == RM_STATUS_OK;
    if (m_hasReply)
        return getAndTraceReplyStatus();
    // RequestStyle can define one status for all requests without a reply. Otherwise, return why no reply arrived.
    return m_format.style.noReplyStatus != RM_STATUS_OK ? m_format.style.noReplyStatus : status;
}

// Finds the status of the request in its reply, and writes the trace lines about the result.
RM_STATUS Request::getAndTraceReplyStatus() const
{
    const RequestTrace& lines = m_format.style.traceFormats;
    if (m_exchange.isAccepted())
        traceLine(TRACE_DETAIL, lines.accepted, m_exchange.replyLength());
    // The rule is a function that reads the status from the right field of the reply (see ReplyRules.h).
    const RM_STATUS status = m_format.style.rule(m_exchange);
    if (status == RM_STATUS_OK)
        traceLine(lines.traceFlags, lines.succeeded);
    else  // some styles have a trace line of their own for commands that the agent does not support
        traceLine(lines.traceFlags, lines.unknownCommand && isUnknownCommand() ? lines.unknownCommand : lines.failed,
                  status);
    return status;
}

RM_STATUS Request::send()
{
    if (m_status == RM_STATUS_OK && !m_sent) {
        m_sent = true;
        m_status = sendAndEvaluateReply();
    }
    return m_status;
}

RM_STATUS Request::sendAndCheckReplyLength(uint32_t minLength, uint32_t maxLength)
{
    if (send() == RM_STATUS_OK && (m_exchange.replyLength() < minLength || m_exchange.replyLength() > maxLength)) {
        const RequestTrace& lines = m_format.style.traceFormats;
        traceLine(lines.traceFlags, lines.badLength, m_exchange.replyLength());
        m_status = RM_STATUS_ERROR_BAD_DATA;
    }
    return m_status;
}

// ---- Reply

bool Request::isUnknownCommand() const
{
    return m_hasReply && !m_exchange.isAccepted() && m_exchange.reason() == CT_REASON_UNKNOWN_COMMAND;
}

// Returns a reader for the payload of the reply, from this offset on. The reader is empty if there is no reply.
ByteReader Request::readReplyPayloadFrom(uint32_t offset) const
{
    constexpr uint32_t AFTER_END = UINT32_MAX;  // readReplyFrom() returns an empty reader for this position
    // The comparison only prevents an overflow of the addition below. readReplyFrom() checks the exact position.
    if (!m_hasReply || offset > m_exchange.receivedLength())
        return m_exchange.readReplyFrom(AFTER_END);
    return m_exchange.readReplyFrom(m_exchange.headerSize() + offset);
}

const uint8_t* Request::findReplyBytes(uint32_t offset, size_t size)
{
    if (send() != RM_STATUS_OK)
        return nullptr;
    const uint8_t* wire = readReplyPayloadFrom(offset).take(size);
    markFailedIfNull(wire, RM_STATUS_ERROR_BAD_DATA);
    return wire;
}

RM_STATUS Request::readBytes(uint32_t offset, void* to, size_t size)
{
    // If `to` is null, mark the request as failed. Then findReplyBytes() sends nothing, and returns null.
    markFailedIfNull(to);
    if (const uint8_t* wire = findReplyBytes(offset, size))
        memcpy(to, wire, size);
    return m_status;
}

RM_STATUS Request::readWords(uint32_t offset, void* to, size_t count)
{
    // The limit prevents an overflow of the multiplication.
    const size_t size = std::min(count, SIZE_MAX / sizeof(uint32_t)) * sizeof(uint32_t);
    markFailedIfNull(to);
    const uint8_t* wire = findReplyBytes(offset, size);
    // storeLe() copies each word in host order, because all supported hosts are little-endian.
    for (size_t at = 0; wire && at < size; at += sizeof(uint32_t))
        storeLe(static_cast<uint8_t*>(to) + at, loadBe<uint32_t>(wire + at));
    return m_status;
}

RM_STATUS Request::readStatus(uint32_t offset)
{
    RM_STATUS reportedStatus = RM_STATUS_OK;
    if (readWord(offset, &reportedStatus) == RM_STATUS_OK)
        m_status = reportedStatus;
    return m_status;
}

const uint8_t* Request::findReplyList(const ListOffsets& offsets, size_t entrySize, uint32_t& count)
{
    // If the caller's list is too small, some agents send only the number of entries, at another offset. Then
    // readWord() below does nothing, because the request has failed.
    if (send() == RM_STATUS_ERROR_MORE_DATA && m_hasReply && offsets.neededCount != NO_OFFSET) {
        ByteReader reply = readReplyPayloadFrom(offsets.neededCount);
        const uint32_t neededCount = reply.u32be();
        if (reply.ok())
            count = neededCount;
        else
            m_status = RM_STATUS_ERROR_BAD_DATA;
    }
    uint32_t replyCount = 0;
    if (readWord(offsets.count, &replyCount) != RM_STATUS_OK)
        return nullptr;
    if (replyCount > count) {
        count = replyCount;
        m_status = offsets.tooSmallStatus;
        return nullptr;
    }
    // Check the count before the multiplication below, which could overflow.
    markFailedUnless(replyCount <= m_exchange.receivedLength() / entrySize, RM_STATUS_ERROR_BAD_DATA);
    // A reply without entries can end directly after the count. Then findReplyBytes() would fail for the offset of the
    // entries.
    const uint32_t firstEntry = replyCount ? offsets.entries : offsets.count;
    const uint8_t* wire = findReplyBytes(firstEntry, replyCount * entrySize);
    if (wire)
        count = replyCount;
    return wire;
}
