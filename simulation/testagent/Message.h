// Requests and replies of the agent, as bytes on the wire.
//
// Numbers are put together and taken apart here, byte by byte, and headers are written out: nothing of how the product
// packs a message is used, or a mistake in it would cancel out.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "RmTypes.h"

namespace agent {

using Bytes = std::vector<uint8_t>;

uint32_t numberAt(const Bytes& bytes, size_t position);  // what lies behind the end reads as zero
void putNumber(Bytes& bytes, size_t position, uint32_t value);
void putBytes(Bytes& bytes, size_t position, const void* from, size_t count);

// Numbers of one width in a record: so many, each so many bytes behind the last.
struct NumberFields {
    size_t offset;
    size_t width;
    size_t count = 1;
    size_t stride = width;
};
void convertByteOrder(void* record, const std::vector<NumberFields>& numbers);  // between memory and wire

// A status where it has one byte: what does not fit is 1.
inline uint8_t statusByte(RM_STATUS status)
{
    return status > UINT8_MAX ? 1 : uint8_t(status);
}

// Offsets count from the begin of the payload, behind the header.
class Request {
public:
    explicit Request(Bytes message) : m_message(std::move(message)) {}

    uint16_t opcode() const { return uint16_t(numberAt(m_message, 8) >> 16); }
    bool hasLongHeader() const { return m_message.size() > 6 && m_message[0] == 3 && m_message[6] & 0x04; }
    size_t headerSize() const { return hasLongHeader() ? 240 : 104; }

    uint32_t number(size_t offset) const { return numberAt(m_message, headerSize() + offset); }
    uint32_t numberLe(size_t offset) const { return __builtin_bswap32(number(offset)); }  // least byte first
    uint16_t halfWord(size_t offset) const { return uint16_t(number(offset) >> 16); }
    uint8_t byte(size_t offset) const { return uint8_t(number(offset) >> 24); }
    HBA_NAME name(size_t offset) const;
    std::string text(size_t offset, size_t width = SIZE_MAX) const;  // ends at its NUL, or with its field
    Bytes bytesFrom(size_t offset) const;
    Bytes paddedBytes(size_t offset, size_t size) const;  // filled up with zeros

    const Bytes& message() const { return m_message; }

private:
    Bytes m_message;
};

// A reason to refuse, which the vendor byte or the explanation tells.
inline constexpr uint8_t VENDOR_SPECIFIC = 0xFF;
inline constexpr uint8_t MORE_DATA = 22;  // another: the list needs more room

inline constexpr uint32_t MAX_REPLY_SIZE = 9216;  // with its header

// An accept without data, until a handler makes more of it: only the fields that others read. What lies between them is
// rubbish, and behind the last there is nothing.
class Reply {
public:
    explicit Reply(const Request& request);

    void number(size_t offset, uint32_t value) { putNumber(m_message, m_headerSize + offset, value); }
    void numberLe(size_t offset, uint32_t value) { number(offset, __builtin_bswap32(value)); }
    void numberOfWidth(size_t offset, uint64_t value, size_t width);
    void text(size_t offset, const std::string& value, size_t width);  // cut so that it ends in a NUL
    void zeros(size_t offset, size_t count) { bytes(offset, Bytes(count).data(), count); }
    void count(size_t offset, uint32_t value);  // of entries; a test can make it too large
    void bytes(size_t offset, const void* from, size_t count)
    {
        putBytes(m_message, m_headerSize + offset, from, count);
    }

    void acceptWith(RM_STATUS status) { wordAt(12, uint8_t(status)); }  // in the vendor byte
    void refuse(uint8_t reason, uint8_t explanation = 0, uint8_t vendor = 0);
    // With a status where the builders of requests look for it: in the vendor byte, and in the word at byte 112.
    void refuseWith(RM_STATUS status);
    // The same for a status that is not 0, and then true.
    bool refuseOnFailure(RM_STATUS status)
    {
        if (status)
            refuseWith(status);
        return status;
    }
    // And with the vendor byte alone.
    bool refuseInByteOnFailure(RM_STATUS status)
    {
        if (status)
            refuse(VENDOR_SPECIFIC, 0, statusByte(status));
        return status;
    }
    void wordAt(size_t position, uint32_t value) { putNumber(m_message, position, value); }  // of the whole reply

    const Bytes& message() const { return m_message; }

private:
    size_t m_headerSize;
    Bytes m_message;
};

}  // namespace agent
