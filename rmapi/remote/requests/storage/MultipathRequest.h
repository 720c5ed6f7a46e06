// What the requests to a multipath driver have in common. They name neither port nor host, and each word of their
// records is turned round on the way, whatever it holds.
#pragma once

#include "rmapi/remote/ct/Request.h"

constexpr uint32_t TRACE_MULTIPATH = TRACE_CT_MEDIUM | TRACE_CT_WHOLE;
constexpr RM_STATUS MPL_BUFFER_TOO_SMALL = RM_STATUS_ERROR_NOT_SUPPORTED;

struct MultipathRow {
    RequestRow request;
    uint32_t minReplyLength, maxReplyLength;  // bytes of an accept
    uint32_t status;       // where it has the driver's
};

enum MultipathTimeout : uint32_t { QUICK = 4, SLOW = 60 };

// name: in the log.
constexpr MultipathRow rowWithMaxReply(const char* name, uint16_t opcode, uint32_t size, uint32_t replyCapacity, MultipathTimeout timeout,
                              uint32_t status = NO_OFFSET)
{
    constexpr RequestStyle STYLE = {.noReplyStatus = RM_STATUS_ERROR,
                                    .traceFormats = {.entry = nullptr,
                                              .bits = TRACE_MULTIPATH,
                                              .after = nullptr,
                                              .badLength = "\n%s: error: bad response size=%08x"}};
    return {{STYLE, opcode, size, replyCapacity, {NO_OFFSET, NO_OFFSET}, timeout, name}, 0, replyCapacity, status};
}

constexpr MultipathRow rowWithExactReply(const char* name, uint16_t opcode, uint32_t size, uint32_t replyCapacity,
                               MultipathTimeout timeout, uint32_t status = NO_OFFSET)
{
    MultipathRow row = rowWithMaxReply(name, opcode, size, replyCapacity, timeout, status);
    row.minReplyLength = replyCapacity;
    return row;
}

// Sizes are in bytes, of whole words.
class MultipathRequest : public Request {
public:
    MultipathRequest(const MultipathRow& row, const HBA_NAME& host, const HBA_NAME& port)
        : Request(row.request, host, port), m_minReplyLength(row.minReplyLength), m_maxReplyLength(row.maxReplyLength), m_statusOffset(row.status)
    {
    }

    MultipathRequest& writeWords(uint32_t offset, const void* from, size_t size)
    {
        words(offset, from, size / sizeof(uint32_t));
        return *this;
    }
    template <typename Record>
    MultipathRequest& writeWords(uint32_t offset, const Record* from)
    {
        return writeWords(offset, from, sizeof *from);
    }

    // Sends, and holds the reply against the size of its row.
    RM_STATUS sendAndCheckRowLength() { return sendAndCheckLength(m_minReplyLength, m_maxReplyLength); }
    // The same, and then the driver's status, where the row has one.
    RM_STATUS sendAndReadStatus() { return sendAndCheckRowLength() || m_statusOffset == NO_OFFSET ? status() : readStatus(m_statusOffset); }

    // Performs, and reads from the reply.
    RM_STATUS get(uint32_t offset, void* to, size_t size)
    {
        require(to);
        return sendAndReadStatus() ? status() : readWords(offset, to, size / sizeof(uint32_t));
    }
    template <typename Record>
    RM_STATUS get(uint32_t offset, Record* to)
    {
        return get(offset, to, sizeof *to);
    }

private:
    const uint32_t m_minReplyLength, m_maxReplyLength, m_statusOffset;
};
