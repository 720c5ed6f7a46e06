// Requests and replies of the agent, as bytes on the network.
//
// The agent deliberately does not use the library's code for messages. Otherwise no test would find a mistake in this
// code.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "RmTypes.h"

namespace agent {

using Bytes = std::vector<uint8_t>;

uint32_t readNumberAt(const Bytes& bytes, size_t position);  // bytes after the end count as 0
void storeNumber(Bytes& bytes, size_t position, uint32_t value);
void storeBytes(Bytes& bytes, size_t position, const void* from, size_t count);

// Describes `count` numbers of `width` bytes each in a record. Their offsets differ by `stride` bytes.
struct NumberFields {
    size_t offset;
    size_t width;
    size_t count = 1;
    size_t stride = width;
};
void convertByteOrder(void* record, const std::vector<NumberFields>& numbers);  // between this host and the network

// Converts a status to the single byte that some replies have for a status. Returns 1 if the status does not fit.
inline uint8_t statusByte(RM_STATUS status)
{
    return status > UINT8_MAX ? 1 : uint8_t(status);
}

// Sizes of the two kinds of headers. Requests and replies of secure management have the long header, which also
// contains security data.
inline constexpr uint32_t PLAIN_HEADER_SIZE = 104, LONG_HEADER_SIZE = 240;

// A request that the agent has received. Each `offset` counts from the start of the payload, which follows the header.
class Request {
public:
    explicit Request(Bytes message) : m_message(std::move(message)) {}

    uint16_t opcode() const { return uint16_t(readNumberAt(m_message, 8) >> 16); }
    bool hasLongHeader() const { return m_message.size() > 6 && m_message[0] == 3 && m_message[6] & 0x04; }
    size_t headerSize() const { return hasLongHeader() ? LONG_HEADER_SIZE : PLAIN_HEADER_SIZE; }

    uint32_t number(size_t offset) const { return readNumberAt(m_message, headerSize() + offset); }
    uint32_t numberLe(size_t offset) const { return __builtin_bswap32(number(offset)); }  // little-endian
    uint16_t halfWord(size_t offset) const { return uint16_t(number(offset) >> 16); }
    uint8_t byte(size_t offset) const { return uint8_t(number(offset) >> 24); }
    HBA_NAME name(size_t offset) const;
    std::string text(size_t offset, size_t width = SIZE_MAX) const;  // ends at the first NUL or after `width` bytes
    Bytes bytesFrom(size_t offset) const;
    Bytes zeroPaddedBytes(size_t offset, size_t size) const;  // bytes after the end of the message are 0

    const Bytes& message() const { return m_message; }

private:
    Bytes m_message;
};

// The header of a refusal contains the reason, the explanation and the vendor byte. With the reason VENDOR_SPECIFIC,
// the explanation or the vendor byte contains the real reason.
inline constexpr uint8_t VENDOR_SPECIFIC = 0xFF;
inline constexpr uint8_t MORE_DATA = 22;  // the caller's list is too small

inline constexpr uint32_t MAX_REPLY_SIZE = 9216;  // including the header
inline constexpr uint32_t MAX_PAYLOAD_SIZE = MAX_REPLY_SIZE - PLAIN_HEADER_SIZE;

// The reply to a request: either an "accept" or a "refusal". A new reply is an accept without data. No program may rely
// on the header fields that the library does not read.
class Reply {
public:
    explicit Reply(const Request& request);

    void writeNumber(size_t offset, uint32_t value) { storeNumber(m_message, m_headerSize + offset, value); }
    void writeNumberLe(size_t offset, uint32_t value) { writeNumber(offset, __builtin_bswap32(value)); }
    void writeNumberOfWidth(size_t offset, uint64_t value, size_t width);
    void writeText(size_t offset, const std::string& value, size_t width);  // always ends with a NUL
    void writeZeros(size_t offset, size_t count) { writeBytes(offset, Bytes(count).data(), count); }
    // Writes the number of entries of a list. With the order "surplus" (see Orders.h), this number is too large, to
    // check that the library does not trust it.
    void writeCount(size_t offset, uint32_t value);
    void writeBytes(size_t offset, const void* from, size_t count)
    {
        storeBytes(m_message, m_headerSize + offset, from, count);
    }

    // Accepts the request, even if the status is a failure. The vendor byte of the header contains the status.
    void acceptAndReportStatus(RM_STATUS status) { writeMessageWord(12, uint8_t(status)); }
    void refuse(uint8_t reason, uint8_t explanation = 0, uint8_t vendor = 0);
    // Refuses the request. Writes the status to both places from which the library can read it: the vendor byte, and
    // the word at byte 112 of the message.
    void refuseWith(RM_STATUS status);
    // Refuses the request with this status, unless it is RM_STATUS_OK. Returns whether the request was refused.
    bool refuseOnFailure(RM_STATUS status)
    {
        if (status)
            refuseWith(status);
        return status;
    }
    // Like refuseOnFailure(), but writes the status only to the vendor byte of the header.
    bool refuseWithStatusByteOnFailure(RM_STATUS status)
    {
        if (status)
            refuse(VENDOR_SPECIFIC, 0, statusByte(status));
        return status;
    }
    // Writes a word at a position that counts from the start of the message, not of the payload.
    void writeMessageWord(size_t position, uint32_t value) { storeNumber(m_message, position, value); }

    const Bytes& message() const { return m_message; }

private:
    size_t m_headerSize;
    Bytes m_message;
};

}  // namespace agent
