// The envelope of an SLI-4 configuration command: a mailbox (0x9B) that carries a request with a header of its own, and
// the answer in its place.
//
//     ConfigMailbox mailbox({.subsystem = 1, .opcode = 0x43, .length = 4});
//     mailbox.payload()[0] = setting;
//     if (mailbox.issue(board) != 0 || mailbox.responseStatus() != 0) ...
#pragma once

#include <algorithm>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"

struct ConfigRequest {
    uint8_t subsystem;
    uint8_t opcode;
    uint8_t version = 0;
    uint32_t length = 0;    // of the payload
    uint32_t areaSize = 232;    // what the mailbox announces for header and payload, at most LARGEST_AREA
    bool isOutsideMailbox = false;  // they follow the mailbox instead of standing in it
};

class ConfigMailbox {
public:
    static constexpr size_t HEADER_SIZE = 16;
    static constexpr size_t EMBEDDED_HEADER_OFFSET = 24;
    static constexpr size_t DATA_AREA_OFFSET = sizeof(SliMailbox);  // what an embedded request brings or gets besides
    static constexpr size_t MAX_AREA_SIZE = 3000;

    // size: of the whole buffer, when an embedded request or its answer reaches beyond the mailbox.
    explicit ConfigMailbox(const ConfigRequest& request, size_t size = sizeof(SliMailbox))
        : m_headerOffset(request.isOutsideMailbox ? DATA_AREA_OFFSET : EMBEDDED_HEADER_OFFSET),
          m_size(std::max(sizeof(SliMailbox), request.isOutsideMailbox ? DATA_AREA_OFFSET + request.areaSize : size))
    {
        constexpr uint8_t EMBEDDED = 0x01, ONE_SCATTER_ENTRY = 0x08;
        m_bytes[1] = MBX_SLI_CONFIG;
        m_bytes[4] = request.isOutsideMailbox ? ONE_SCATTER_ENTRY : EMBEDDED;
        storeLe(m_bytes + 8, request.areaSize);
        if (request.isOutsideMailbox)
            storeLe(m_bytes + 32, request.areaSize);  // the driver library fills in the address
        header()[0] = request.opcode;
        header()[1] = request.subsystem;
        storeLe(header() + 8, request.length);
        header()[12] = request.version;
    }

    uint8_t* header() { return m_bytes + m_headerOffset; }
    uint8_t* payload() { return header() + HEADER_SIZE; }

    // The driver library's result. It tries again by itself; delay in ms.
    int issue(int board, uint32_t delay = 100)
    {
        const int result = KDL_IssueMboxWithRetryV2(board, m_bytes, static_cast<uint32_t>((m_size + 3) / 4), 1, delay);
        recordCommandResult(result, status());
        return result;
    }

    uint16_t status() const { return loadLe<uint16_t>(m_bytes + 2); }
    uint8_t responseStatus() const { return m_bytes[m_headerOffset + 4]; }
    uint8_t additionalStatus() const { return m_bytes[m_headerOffset + 5]; }
    uint32_t responseLength() const { return loadLe<uint32_t>(m_bytes + m_headerOffset + 8); }
    uint32_t fullResponseLength() const { return loadLe<uint32_t>(m_bytes + m_headerOffset + 12); }  // had there been room

    // The answer's payload: all that there is room for, or as much as the adapter says that it sent.
    ByteReader responseBuffer() const { return {m_bytes + m_headerOffset + HEADER_SIZE, payloadCapacity()}; }
    ByteReader receivedResponse() const
    {
        return {m_bytes + m_headerOffset + HEADER_SIZE, std::min<size_t>(payloadCapacity(), responseLength())};
    }

    // Another mailbox of the same form and size.
    bool hasSameContent(const ConfigMailbox& other) const
    {
        return memcmp(m_bytes + m_headerOffset, other.m_bytes + m_headerOffset, m_size - m_headerOffset) == 0;
    }

private:
    size_t payloadCapacity() const { return m_size - m_headerOffset - HEADER_SIZE; }

    uint8_t m_bytes[DATA_AREA_OFFSET + MAX_AREA_SIZE] = {};
    size_t m_headerOffset;
    size_t m_size;
};
