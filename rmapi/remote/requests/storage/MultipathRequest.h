// The common parts of the requests to the multipath driver of a remote host. These requests contain neither a port nor
// a host. The byte order of all 32-bit words of their records is converted, even if a word contains text.
#pragma once

#include "rmapi/remote/ct/Request.h"

constexpr uint32_t TRACE_MULTIPATH = TRACE_CT_MEDIUM | TRACE_CT_WHOLE;
constexpr RM_STATUS MPL_BUFFER_TOO_SMALL = RM_STATUS_ERROR_NOT_SUPPORTED;

struct MultipathRow {
    RequestRow request;
    uint32_t minReplyLength, maxReplyLength;  // in bytes, for accepted requests
    uint32_t statusOffset;                    // where the reply contains the status of the driver, or NO_OFFSET
};

enum MultipathTimeout : uint32_t { QUICK = 4, SLOW = 60 };  // in seconds

// Describes a request whose reply can be shorter than its capacity. `name` is the name of the request in the log.
constexpr MultipathRow makeRowWithMaxReply(const char* name, uint16_t opcode, uint32_t size, uint32_t replyCapacity,
                                           MultipathTimeout timeout, uint32_t statusOffset = NO_OFFSET)
{
    constexpr RequestStyle STYLE = {.noReplyStatus = RM_STATUS_ERROR,
                                    .traceFormats = {.entry = nullptr,
                                                     .bits = TRACE_MULTIPATH,
                                                     .after = nullptr,
                                                     .badLength = "\n%s: error: bad response size=%08x"}};
    return {
        {STYLE, opcode, size, replyCapacity, {NO_OFFSET, NO_OFFSET}, timeout, name}, 0, replyCapacity, statusOffset};
}

// Describes a request whose reply always fills its whole capacity.
constexpr MultipathRow makeRowWithExactReply(const char* name, uint16_t opcode, uint32_t size, uint32_t replyCapacity,
                                             MultipathTimeout timeout, uint32_t statusOffset = NO_OFFSET)
{
    MultipathRow row = makeRowWithMaxReply(name, opcode, size, replyCapacity, timeout, statusOffset);
    row.minReplyLength = replyCapacity;
    return row;
}

// A request to a multipath driver. All sizes are in bytes, and are multiples of 4.
class MultipathRequest : public Request {
public:
    MultipathRequest(const MultipathRow& row, const HBA_NAME& host, const HBA_NAME& port)
        : Request(row.request, host, port),
          m_minReplyLength(row.minReplyLength),
          m_maxReplyLength(row.maxReplyLength),
          m_statusOffset(row.statusOffset)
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

    // Sends the request, and checks the length of the reply. Returns RM_STATUS_ERROR_BAD_DATA for a wrong length.
    RM_STATUS sendAndCheckRowLength() { return sendAndCheckLength(m_minReplyLength, m_maxReplyLength); }
    // Like sendAndCheckRowLength(), but also returns the status of the driver if the reply contains one.
    RM_STATUS sendAndReadStatus()
    {
        return sendAndCheckRowLength() || m_statusOffset == NO_OFFSET ? status() : readStatus(m_statusOffset);
    }

    // Sends the request, checks the reply and its status, and copies words from this offset of the reply.
    RM_STATUS sendAndRead(uint32_t offset, void* to, size_t size)
    {
        require(to);
        return sendAndReadStatus() ? status() : readWords(offset, to, size / sizeof(uint32_t));
    }
    template <typename Record>
    RM_STATUS sendAndRead(uint32_t offset, Record* to)
    {
        return sendAndRead(offset, to, sizeof *to);
    }

private:
    const uint32_t m_minReplyLength, m_maxReplyLength, m_statusOffset;
};
