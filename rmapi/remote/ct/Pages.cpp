#include "rmapi/remote/ct/Pages.h"

#include <cstdio>
#include <string>

#include "RmHost.h"
#include "common/HexText.h"
#include "common/HostAddress.h"
#include "common/Log.h"
#include "rmapi/remote/transport/AddressTable.h"

constexpr uint32_t REQUEST_SIZE = 136;
constexpr uint32_t FLAGS_OFFSET = 4;  // in the payload of a request

// Positions in a reply, in bytes from the beginning of its header. REPLY_DATA is the position of the number of entries
// in the first reply, and of the entries in all other replies.
constexpr uint32_t REPLY_FLAGS = 108, REPLY_DATA = 120;

namespace {

class PageReader {
public:
    PageReader(const PagedListFormat& format, const PageRequest& request, const char* callerName)
        : m_format(format), m_request(request), m_requestName(format.traceName ? format.traceName : callerName)
    {
    }

    RM_STATUS readCount(uint32_t& count) const;
    RM_STATUS readEntries(const CallerList& list);

private:
    RM_STATUS readCountFromReply(const CtExchange& exchange, uint32_t& count) const;
    void writeListPageRequest(CtExchange& exchange, uint32_t index) const;
    // unreadSize is the size of all entries that have not been read yet.
    RM_STATUS sendAndCheckListPage(CtExchange& exchange, uint32_t entrySize, size_t unreadSize) const;
    RM_STATUS checkListPageSize(uint32_t replySize, uint32_t entrySize, size_t unreadSize) const;
    template <typename... Numbers>
    RM_STATUS logAndRejectCountReply(const char* problem, Numbers... numbers) const;
    template <typename... Numbers>
    RM_STATUS logAndRejectListPage(const char* problem, Numbers... numbers) const;

    const PagedListFormat& m_format;
    const PageRequest& m_request;
    // The name of the request in the log. Some formats define this name. For all others, it is the name of the function
    // that reads the list.
    const char* const m_requestName;
    int m_page = 0;  // number of the current page; the first page has the number 1
};

}  // namespace

// ---- Log replies with a wrong length

// Returns the IP address of the host as text. Returns an empty text if the host was removed from the address table.
static std::string formatHostAddress(const HBA_NAME& host)
{
    char text[40];
    RM_IP_INFO address;
    return findIpAddress(host, &address) == RM_STATUS_OK ? CRM_IPtoStrA(&address, text) : "";
}

// Logs what is wrong with the reply to the request for the number of entries. Always returns RM_STATUS_ERROR_BAD_DATA.
template <typename... Numbers>
RM_STATUS PageReader::logAndRejectCountReply(const char* problem, Numbers... numbers) const
{
    const std::string host = formatHostAddress(m_request.host);
    if (!m_format.logsBadReplies || host.empty())
        return RM_STATUS_ERROR_BAD_DATA;
    char text[128];
    snprintf(text, sizeof text, problem, numbers...);
    LogMessage2(LogFp, "%s: ", m_requestName);
    LogMessage2(LogFp, "initreq - %s for host %s", text, host.c_str());
    return RM_STATUS_ERROR_BAD_DATA;
}

// Logs what is wrong with a page. Always returns RM_STATUS_ERROR_BAD_DATA.
template <typename... Numbers>
RM_STATUS PageReader::logAndRejectListPage(const char* problem, Numbers... numbers) const
{
    if (!m_format.logsBadReplies)
        return RM_STATUS_ERROR_BAD_DATA;
    char text[128];
    snprintf(text, sizeof text, problem, numbers...);
    const uint8_t* host = m_request.host.wwn;
    LogMessage2(LogFp, "%s: ", m_requestName);
    LogMessage2(LogFp, "Loop# %d: %s for host %d.%d.%d.%d, adapter %s", m_page, text, host[4], host[5], host[6],
                host[7], formatWwn(m_request.port).c_str());
    return RM_STATUS_ERROR_BAD_DATA;
}

// ---- Read the number of entries

// Reads from the agent how many entries the list has.
RM_STATUS PageReader::readCount(uint32_t& count) const
{
    constexpr uint32_t REQUEST_SIZE_V2 = 140, NAMES_OFFSET = 16, NAMES_OFFSET_V2 = 20;
    // If the caller selects a kind of targets, the agent expects version 2, with another opcode and an unused word
    // before the names. The selected kind is only sent in the requests for pages.
    const bool isV2 = m_request.targetKind.has_value();
    CtExchange exchange(isV2 ? m_format.countOpcodeV2 : m_format.opcode, isV2 ? REQUEST_SIZE_V2 : REQUEST_SIZE,
                        CT_REPLY_SIZE, CT_GS3, m_requestName);
    exchange.getPayloadWriterAt(FLAGS_OFFSET).u32be(m_request.flags);
    ByteWriter& payload = exchange.getPayloadWriterAt(isV2 ? NAMES_OFFSET_V2 : NAMES_OFFSET);
    payload.raw(m_request.port);
    payload.raw(m_request.host);
    if (const RM_STATUS failed = exchange.send(m_request.host, m_request.port))
        return failed;
    if (const RM_STATUS refused = m_format.getCountReplyStatus(exchange))
        return refused;
    return readCountFromReply(exchange, count);
}

// Reads the number of entries from the reply. If the reply has a wrong length, writes this to the log.
RM_STATUS PageReader::readCountFromReply(const CtExchange& exchange, uint32_t& count) const
{
    const uint32_t replySize = exchange.replyLength();
    if (replySize > CT_REPLY_SIZE)
        return logAndRejectCountReply("received data size %d > orig. receive size %d", replySize, CT_REPLY_SIZE);
    if (exchange.readNumber(REPLY_DATA, &count) == RM_STATUS_OK)
        return RM_STATUS_OK;
    // The reply is too short. The text says something else, but texts in the log must not change.
    const uint32_t dataLength = replySize - REPLY_DATA;  // can be negative in the log
    return logAndRejectCountReply("returned data length %d (0x%x) > request length %d", dataLength, dataLength,
                                  CT_REPLY_SIZE);
}

// ---- Read the pages

void PageReader::writeListPageRequest(CtExchange& exchange, uint32_t index) const
{
    constexpr uint32_t IS_PAGE_REQUEST = 1;
    ByteWriter& payload = exchange.getPayloadWriterAt(FLAGS_OFFSET);
    payload.u32be(m_request.flags | IS_PAGE_REQUEST);
    payload.u32be(index);
    payload.u32be(m_request.targetKind.value_or(0));
    // If the caller selects a kind of targets, the agent expects a request of version 2, which has one more word.
    if (!m_request.targetKind) {
        payload.raw(m_request.port);
        payload.raw(m_request.host);
        return;
    }
    payload.u32be(0);  // the additional word, which is unused
    payload.raw(m_request.port);
    // Requests of version 2 end before the end of the host address. So only the first bytes of the address are sent.
    payload.bytes(m_request.host.wwn, payload.remaining());
}

// Checks that the reply contains at least one entry, only whole entries, and not more entries than are still missing in
// the caller's list. All sizes are in bytes.
RM_STATUS PageReader::checkListPageSize(uint32_t replySize, uint32_t entrySize, size_t unreadSize) const
{
    if (replySize > CT_REPLY_SIZE)
        return logAndRejectListPage("returned data length (%d) > request length (%d)", replySize, CT_REPLY_SIZE);
    if (replySize <= REPLY_DATA)
        return logAndRejectListPage("returned data length < 0 (%d)", int(replySize - REPLY_DATA));
    const uint32_t length = replySize - REPLY_DATA;
    if (length > unreadSize)
        return logAndRejectListPage("returned data length (%d) > remaining size (%d)", length, int(unreadSize));
    if (length % entrySize == 0)
        return RM_STATUS_OK;
    if (m_format.brokenEntryText)
        rm_printf("%s", m_format.brokenEntryText);
    return logAndRejectListPage("returned data length (%d) ends within an entry", length);
}

// Sends the request for a page, and checks the reply.
RM_STATUS PageReader::sendAndCheckListPage(CtExchange& exchange, uint32_t entrySize, size_t unreadSize) const
{
    if (const RM_STATUS failed = exchange.send(m_request.host, m_request.port))
        return failed;
    // A reply that is too long has another error code, which checkListPageSize() returns.
    const bool isTooLong = exchange.replyLength() > CT_REPLY_SIZE;
    if (!exchange.isAccepted() && !isTooLong)
        return RM_STATUS_ERROR;
    return checkListPageSize(exchange.replyLength(), entrySize, unreadSize);
}

RM_STATUS PageReader::readEntries(const CallerList& list)
{
    constexpr uint32_t LAST_PAGE_FLAG = 1;
    uint32_t index = 0;  // index of the first entry of the next page
    while (index < list.count) {
        ++m_page;
        uint8_t* const next = static_cast<uint8_t*>(list.entries) + size_t(index) * list.entrySize;
        const size_t unreadSize = size_t(list.count - index) * list.entrySize;
        trace(TRACE_DETAIL, "%s: pAppBuffer=%08lx, nCurrentIndex=%08x, nRemainingSize=%08zx", m_requestName,
              reinterpret_cast<unsigned long>(next), index, unreadSize);
        CtExchange exchange(m_format.opcode, REQUEST_SIZE, CT_REPLY_SIZE, CT_GS3, m_requestName);
        writeListPageRequest(exchange, index);
        if (const RM_STATUS failed = sendAndCheckListPage(exchange, list.entrySize, unreadSize))
            return failed;

        const uint32_t length = exchange.replyLength() - REPLY_DATA;
        list.convert(next, exchange.readReplyFrom(REPLY_DATA).take(length), length);
        index += length / list.entrySize;
        const bool isLastPage =
            m_format.marksLastPage && (exchange.readReplyFrom(REPLY_FLAGS).u32be() & LAST_PAGE_FLAG);
        if (isLastPage && index < list.count)
            return logAndRejectListPage("got last entries flag, but more entries remaining (%d)",
                                        int(list.count - index));
    }
    return RM_STATUS_OK;
}

// ---- Read the whole list

RM_STATUS readPagedListFromAgent(const PagedListFormat& format, const PageRequest& request, const CallerList& list,
                                 const char* callerName)
{
    constexpr uint32_t HEAD_SIZE = sizeof list.count + sizeof list.reserved;  // the caller's record begins with them
    PageReader reader(format, request, callerName);
    const uint32_t capacity = list.count;  // readCount() replaces it with the number of entries
    if (const RM_STATUS failed = reader.readCount(list.count))
        return failed;
    if (capacity < list.count)
        return format.tooSmallStatus;
    trace(TRACE_DETAIL, "%s: nNumEntries=%08x, nTotalSize=%08x, nReqLength=%08x", callerName, list.count,
          list.count * list.entrySize, HEAD_SIZE + capacity * list.entrySize);
    list.reserved = 0;
    return reader.readEntries(list);
}
