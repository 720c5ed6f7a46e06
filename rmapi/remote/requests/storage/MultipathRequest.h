// The common parts of the requests to the multipath driver of a remote host. Records are converted as 32-bit words. So
// the bytes of texts are also reversed in each word.
#pragma once

#include "rmapi/remote/ct/Request.h"

constexpr uint32_t TRACE_MULTIPATH = TRACE_CT_MEDIUM | TRACE_CT_WHOLE;
// The multipath driver uses this status in place of RM_STATUS_ERROR_BUFFER_TOO_SMALL (see RmMultipath.h).
constexpr RM_STATUS MPL_BUFFER_TOO_SMALL = RM_STATUS_ERROR_NOT_SUPPORTED;

// The format of a request to a multipath driver, and of its reply.
struct MultipathFormat {
    RequestFormat request;
    uint32_t minReplyLength, maxReplyLength;  // in bytes, if the agent accepts the request
    uint32_t statusOffset;  // offset of the driver's status in the reply, or NO_OFFSET if the reply has no such status
};

enum MultipathTimeout : uint32_t { QUICK = 4, SLOW = 60 };  // in seconds

// Returns the format of a request whose reply can have any length up to replyCapacity. `name` is the name of the
// request in the log.
constexpr MultipathFormat makeFormatWithMaxReply(const char* name, uint16_t opcode, uint32_t size,
                                                 uint32_t replyCapacity, MultipathTimeout timeout,
                                                 uint32_t statusOffset = NO_OFFSET)
{
    constexpr RequestStyle STYLE = {.noReplyStatus = RM_STATUS_ERROR,
                                    .traceFormats = {.entry = nullptr,
                                                     .traceFlags = TRACE_MULTIPATH,
                                                     .after = nullptr,
                                                     .badLength = "\n%s: error: bad response size=%08x"}};
    return {
        {STYLE, opcode, size, replyCapacity, {NO_OFFSET, NO_OFFSET}, timeout, name}, 0, replyCapacity, statusOffset};
}

// Returns the format of a request whose reply always has the length replyCapacity.
constexpr MultipathFormat makeFormatWithExactReply(const char* name, uint16_t opcode, uint32_t size,
                                                   uint32_t replyCapacity, MultipathTimeout timeout,
                                                   uint32_t statusOffset = NO_OFFSET)
{
    MultipathFormat format = makeFormatWithMaxReply(name, opcode, size, replyCapacity, timeout, statusOffset);
    format.minReplyLength = replyCapacity;
    return format;
}

// A request to a multipath driver. Each `size` is in bytes and must be a multiple of 4. The first function that needs
// the reply sends the request.
class MultipathRequest : public Request {
public:
    MultipathRequest(const MultipathFormat& format, const HBA_NAME& host, const HBA_NAME& port)
        : Request(format.request, host, port),
          m_minReplyLength(format.minReplyLength),
          m_maxReplyLength(format.maxReplyLength),
          m_statusOffset(format.statusOffset)
    {
    }

    // Writes a record as a sequence of 32-bit words, whose bytes are reversed.
    MultipathRequest& writeRecordAsWords(uint32_t offset, const void* from, size_t size)
    {
        writeWords(offset, from, size / sizeof(uint32_t));
        return *this;
    }
    template <typename Record>
    MultipathRequest& writeRecordAsWords(uint32_t offset, const Record* from)
    {
        return writeRecordAsWords(offset, from, sizeof *from);
    }

    // Sends the request. Returns RM_STATUS_ERROR_BAD_DATA if the length of the reply is outside the limits in
    // MultipathFormat.
    RM_STATUS sendAndCheckReplyLength() { return Request::sendAndCheckReplyLength(m_minReplyLength, m_maxReplyLength); }
    // Like sendAndCheckReplyLength(), but also returns the status of the driver if the reply contains one.
    RM_STATUS sendAndReadStatus()
    {
        return sendAndCheckReplyLength() || m_statusOffset == NO_OFFSET ? status() : readStatus(m_statusOffset);
    }
    // Call these functions if the reply has already arrived. They do the same as the two functions above, but their
    // names say that nothing is sent.
    RM_STATUS checkReplyLength() { return sendAndCheckReplyLength(); }
    RM_STATUS readDriverStatus() { return sendAndReadStatus(); }

    // Calls sendAndReadStatus(). If the status is RM_STATUS_OK, copies `size` bytes from this offset of the reply.
    RM_STATUS readReply(uint32_t offset, void* to, size_t size)
    {
        markFailedIfNull(to);
        return sendAndReadStatus() ? status() : readWords(offset, to, size / sizeof(uint32_t));
    }
    template <typename Record>
    RM_STATUS readReply(uint32_t offset, Record* to)
    {
        return readReply(offset, to, sizeof *to);
    }

private:
    const uint32_t m_minReplyLength, m_maxReplyLength, m_statusOffset;
};
