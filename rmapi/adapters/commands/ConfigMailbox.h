// Builds configuration commands of SLI-4 adapters, which are sent inside the mailbox command MBX_SLI_CONFIG. The reply
// overwrites the request.
//
//     ConfigMailbox mailbox({.subsystem = 1, .opcode = 0x43, .length = 4});
//     mailbox.payload()[0] = setting;
//     if (mailbox.send(board) != KDL_OK || mailbox.responseStatus() != 0) ...
#pragma once

#include <algorithm>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"

struct ConfigRequest {
    uint8_t subsystem;
    uint8_t opcode;
    uint8_t version = 0;
    uint32_t length = 0;            // of the payload, in bytes
    uint32_t areaSize = 232;        // of header and payload together, at most ConfigMailbox::MAX_AREA_SIZE
    bool isOutsideMailbox = false;  // header and payload follow after the mailbox, and are not inside it
};

class ConfigMailbox {
public:
    static constexpr size_t HEADER_SIZE = 16;
    static constexpr size_t EMBEDDED_HEADER_OFFSET = 24;
    // The area after the mailbox. It contains additional data of an embedded request, or the whole request if the
    // request is outside the mailbox.
    static constexpr size_t DATA_AREA_OFFSET = sizeof(SliMailbox);
    static constexpr size_t MAX_AREA_SIZE = 3000;

    // "size" is the number of bytes to send, including the mailbox. It matters only for an embedded request with
    // additional data after the mailbox.
    explicit ConfigMailbox(const ConfigRequest& request, size_t size = sizeof(SliMailbox))
        : m_headerOffset(request.isOutsideMailbox ? DATA_AREA_OFFSET : EMBEDDED_HEADER_OFFSET),
          m_size(std::max(sizeof(SliMailbox), request.isOutsideMailbox ? DATA_AREA_OFFSET + request.areaSize : size))
    {
        constexpr uint8_t EMBEDDED = 0x01, ONE_SCATTER_ENTRY = 0x08;
        // Offsets in the mailbox
        constexpr size_t COMMAND = 1, REQUEST_FORM = 4, AREA_SIZE = 8, SCATTER_ENTRY_LENGTH = 32;
        // Offsets in the header
        constexpr size_t OPCODE = 0, SUBSYSTEM = 1, LENGTH = 8, VERSION = 12;
        m_bytes[COMMAND] = MBX_SLI_CONFIG;
        m_bytes[REQUEST_FORM] = request.isOutsideMailbox ? ONE_SCATTER_ENTRY : EMBEDDED;
        storeLe(m_bytes + AREA_SIZE, request.areaSize);
        if (request.isOutsideMailbox)
            storeLe(m_bytes + SCATTER_ENTRY_LENGTH, request.areaSize);  // the driver library adds the area's address
        header()[OPCODE] = request.opcode;
        header()[SUBSYSTEM] = request.subsystem;
        storeLe(header() + LENGTH, request.length);
        header()[VERSION] = request.version;
    }

    uint8_t* header() { return m_bytes + m_headerOffset; }
    uint8_t* payload() { return header() + HEADER_SIZE; }

    // Sends the command and returns the result of the driver library. The driver library tries a second time if the
    // adapter is busy, after this delay in milliseconds.
    int send(int board, uint32_t delay = 100)
    {
        constexpr uint32_t RETRIES = 1;
        const auto words = static_cast<uint32_t>((m_size + 3) / 4);
        const int result = KDL_IssueMboxWithRetryV2(board, m_bytes, words, RETRIES, delay);
        updateReasonForNoReplyToLastCommand(result, status());
        return result;
    }

    uint16_t status() const { return loadLe<uint16_t>(m_bytes + 2); }
    uint8_t responseStatus() const { return m_bytes[m_headerOffset + 4]; }
    uint8_t additionalStatus() const { return m_bytes[m_headerOffset + 5]; }
    uint32_t responseLength() const { return loadLe<uint32_t>(m_bytes + m_headerOffset + 8); }
    // Returns the length that the response would have if the buffer were large enough.
    uint32_t fullResponseLength() const { return loadLe<uint32_t>(m_bytes + m_headerOffset + 12); }

    // These functions return a reader for the payload of the response: for the whole buffer, or only for the bytes that
    // the adapter has written.
    ByteReader responseBuffer() const { return {m_bytes + m_headerOffset + HEADER_SIZE, payloadCapacity()}; }
    ByteReader receivedResponse() const
    {
        return {m_bytes + m_headerOffset + HEADER_SIZE, std::min<size_t>(payloadCapacity(), responseLength())};
    }

    // Compares headers and payloads. Both mailboxes must have been created with the same request and the same size.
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
