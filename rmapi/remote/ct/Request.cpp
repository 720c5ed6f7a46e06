#include "rmapi/remote/ct/Request.h"

#include <algorithm>

template <typename... Numbers>
void Request::traceLine(uint32_t bits, const char* format, Numbers... numbers) const
{
    if (format)
        trace(bits, format, m_traceName, numbers...);
}

Request::Request(const RequestRow& row, HBA_NAME host, HBA_NAME port, const char* callerName)
    : m_row(row),
      m_host(host),
      m_port(port),
      m_traceName(callerName),
      m_exchange(row.opcode, row.size, row.replyCapacity, row.style.type, nullptr)
{
    traceLine(TRACE_ENTRY, row.style.traceFormats.entry);
    if (row.traceName)
        m_traceName = row.traceName;
    require(host.wwn[0] == HOST_OUT_OF_BAND, row.style.otherHostStatus);
    require(m_exchange.request(), RM_STATUS_ERROR_BUFFER_ALLOC);
    if (row.nameOffsets.port != NO_OFFSET)
        name(row.nameOffsets.port, port);
    if (row.nameOffsets.host != NO_OFFSET)
        name(row.nameOffsets.host, host);
}

Request& Request::require(bool condition, RM_STATUS failureStatus)
{
    if (m_status == RM_STATUS_OK && !condition)
        m_status = failureStatus;
    return *this;
}

// ---- Fields

Request& Request::bytes(uint32_t offset, const void* from, size_t size)
{
    if (require(from).status())
        return *this;
    ByteWriter& payload = m_exchange.payload(offset);
    payload.bytes(from, size);
    return require(payload.ok());
}

Request& Request::words(uint32_t offset, const void* from, size_t count)
{
    if (require(from).status())
        return *this;
    ByteWriter& payload = m_exchange.payload(offset);
    for (size_t i = 0; i < count && payload.ok(); ++i)
        payload.u32be(loadLe<uint32_t>(static_cast<const uint8_t*>(from) + i * sizeof(uint32_t)));
    return require(payload.ok());
}

Request& Request::text(uint32_t offset, const char* text, size_t width)
{
    if (require(text).status())
        return *this;
    ByteWriter& payload = m_exchange.payload(offset);
    payload.text({text, strnlen(text, width)}, width);
    return require(payload.ok());
}

// ---- Exchange

RM_STATUS Request::issue()
{
    const RequestTrace& lines = m_row.style.traceFormats;
    traceLine(lines.bits, lines.before, m_row.replyCapacity);
    const RM_STATUS failed = m_exchange.issue(m_host, m_port, m_row.timeoutSeconds);
    traceLine(lines.bits, lines.after, failed, m_exchange.replyLength());
    m_hasReply = failed == RM_STATUS_OK;
    if (m_hasReply)
        return evaluateReply();
    return m_row.style.noReplyStatus ? m_row.style.noReplyStatus : failed;
}

RM_STATUS Request::evaluateReply() const
{
    const RequestTrace& lines = m_row.style.traceFormats;
    if (m_exchange.isAccepted())
        traceLine(TRACE_DETAIL, lines.accepted, m_exchange.replyLength());
    const RM_STATUS status = m_row.style.rule(m_exchange);
    if (status == RM_STATUS_OK)
        traceLine(lines.bits, lines.succeeded);
    else
        traceLine(lines.bits, lines.unknown && isUnknownCommand() ? lines.unknown : lines.failed, status);
    return status;
}

RM_STATUS Request::send()
{
    if (m_status == RM_STATUS_OK && !m_sent) {
        m_sent = true;
        m_status = issue();
    }
    return m_status;
}

RM_STATUS Request::sendAndCheckLength(uint32_t minLength, uint32_t maxLength)
{
    if (send() == RM_STATUS_OK && (m_exchange.replyLength() < minLength || m_exchange.replyLength() > maxLength)) {
        traceLine(m_row.style.traceFormats.bits, m_row.style.traceFormats.badLength, m_exchange.replyLength());
        m_status = RM_STATUS_ERROR_BAD_DATA;
    }
    return m_status;
}

// ---- Reply

bool Request::isUnknownCommand() const
{
    return m_hasReply && !m_exchange.isAccepted() && m_exchange.reason() == CT_REASON_UNKNOWN_COMMAND;
}

ByteReader Request::replyAt(uint32_t offset) const
{
    if (!m_hasReply || offset > m_exchange.receivedLength())
        return m_exchange.reply(UINT32_MAX);
    return m_exchange.reply(m_exchange.headerSize() + offset);
}

const uint8_t* Request::take(uint32_t offset, size_t size)
{
    if (send() != RM_STATUS_OK)
        return nullptr;
    const uint8_t* wire = replyAt(offset).take(size);
    require(wire, RM_STATUS_ERROR_BAD_DATA);
    return wire;
}

RM_STATUS Request::readBytes(uint32_t offset, void* to, size_t size)
{
    if (const uint8_t* wire = require(to).take(offset, size))
        memcpy(to, wire, size);
    return m_status;
}

RM_STATUS Request::readWords(uint32_t offset, void* to, size_t count)
{
    const size_t size = std::min(count, SIZE_MAX / sizeof(uint32_t)) * sizeof(uint32_t);
    const uint8_t* wire = require(to).take(offset, size);
    for (size_t at = 0; wire && at < size; at += sizeof(uint32_t))
        storeLe(static_cast<uint8_t*>(to) + at, loadBe<uint32_t>(wire + at));
    return m_status;
}

RM_STATUS Request::readStatus(uint32_t offset)
{
    RM_STATUS told = RM_STATUS_OK;
    readWord(offset, &told);
    return require(told == RM_STATUS_OK, told).status();
}

// count: the room, and afterwards what the list tells.
const uint8_t* Request::findReplyList(const ListOffsets& places, size_t entrySize, uint32_t& count)
{
    if (send() == RM_STATUS_ERROR_MORE_DATA && m_hasReply && places.neededCount != NO_OFFSET) {
        ByteReader reply = replyAt(places.neededCount);
        const uint32_t needed = reply.u32be();
        if (reply.ok())
            count = needed;
        else
            m_status = RM_STATUS_ERROR_BAD_DATA;
    }
    uint32_t told = 0;
    if (readWord(places.count, &told) != RM_STATUS_OK)
        return nullptr;
    if (told > count) {
        count = told;
        m_status = places.tooSmallStatus;
        return nullptr;
    }
    // An empty list may end with its count.
    require(told <= m_exchange.receivedLength() / entrySize, RM_STATUS_ERROR_BAD_DATA);
    const uint8_t* wire = take(told ? places.entries : places.count, told * entrySize);
    if (wire)
        count = told;
    return wire;
}
