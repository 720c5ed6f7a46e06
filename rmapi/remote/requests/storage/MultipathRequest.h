// What the requests to a multipath driver have in common. They name neither port nor host, and each word of their
// records is turned round on the way, whatever it holds.
#pragma once

#include "rmapi/remote/ct/Request.h"

constexpr uint32_t TRACE_MULTIPATH = TRACE_CT_MEDIUM | TRACE_CT_WHOLE;
constexpr RM_STATUS MPL_TOO_LITTLE_ROOM = RM_STATUS_ERROR_NOT_SUPPORTED;

struct MultipathRow {
    RequestRow request;
    uint32_t least, most;  // bytes of an accept
    uint32_t status;       // where it has the driver's
};

enum MultipathTimeout : uint32_t { QUICK = 4, SLOW = 60 };

// name: in the log.
constexpr MultipathRow atMost(const char* name, uint16_t opcode, uint32_t size, uint32_t room, MultipathTimeout timeout,
                              uint32_t status = NOWHERE)
{
    constexpr RequestStyle STYLE = {.noReply = RM_STATUS_ERROR,
                                    .lines = {.entry = nullptr,
                                              .bits = TRACE_MULTIPATH,
                                              .after = nullptr,
                                              .badLength = "\n%s: error: bad response size=%08x"}};
    return {{STYLE, opcode, size, room, {NOWHERE, NOWHERE}, timeout, name}, 0, room, status};
}

constexpr MultipathRow exactly(const char* name, uint16_t opcode, uint32_t size, uint32_t room,
                               MultipathTimeout timeout, uint32_t status = NOWHERE)
{
    MultipathRow row = atMost(name, opcode, size, room, timeout, status);
    row.least = room;
    return row;
}

// Sizes are in bytes, of whole words.
class MultipathRequest : public Request {
public:
    MultipathRequest(const MultipathRow& row, const HBA_NAME& host, const HBA_NAME& port)
        : Request(row.request, host, port), m_least(row.least), m_most(row.most), m_statusOffset(row.status)
    {
    }

    MultipathRequest& put(uint32_t offset, const void* from, size_t size)
    {
        words(offset, from, size / sizeof(uint32_t));
        return *this;
    }
    template <typename Record>
    MultipathRequest& put(uint32_t offset, const Record* from)
    {
        return put(offset, from, sizeof *from);
    }

    // Sends, and holds the reply against the size of its row.
    RM_STATUS exchangeWords() { return sendExpecting(m_least, m_most); }
    // The same, and then the driver's status, where the row has one.
    RM_STATUS perform() { return exchangeWords() || m_statusOffset == NOWHERE ? status() : readStatus(m_statusOffset); }

    // Performs, and reads from the reply.
    RM_STATUS get(uint32_t offset, void* to, size_t size)
    {
        require(to);
        return perform() ? status() : readWords(offset, to, size / sizeof(uint32_t));
    }
    template <typename Record>
    RM_STATUS get(uint32_t offset, Record* to)
    {
        return get(offset, to, sizeof *to);
    }

private:
    const uint32_t m_least, m_most, m_statusOffset;
};
