#include "simulation/testagent/Message.h"

#include <algorithm>

#include "simulation/testagent/Orders.h"

namespace agent {

// Fills the bytes of a reply that have no defined value.
static constexpr uint8_t UNDEFINED_BYTE = 0xA5;

static constexpr uint16_t REJECT = 0x8001;
static constexpr uint16_t ACCEPT = 0x8002;
static constexpr uint32_t MAXIMUM_SIZE = 0x4000;  // the value of the field after REJECT or ACCEPT

// Positions in the header of a message. The word at REASON_POSITION contains the reason, the explanation and the vendor
// byte of a refusal.
static constexpr size_t REVISION_POSITION = 0, OPTIONS_POSITION = 6, COMMAND_POSITION = 8, REASON_POSITION = 12,
                        TRANSACTION_POSITION = 20;
// Position of the status of a refusal. The status is in the payload after a plain header, and otherwise in the long
// header.
static constexpr size_t STATUS_POSITION = 112;

// Values of the fields at REVISION_POSITION and OPTIONS_POSITION, for the two kinds of headers. In the options, bit
// 0x04 says that the header contains security data.
static constexpr uint8_t PLAIN_REVISION = 2, LONG_REVISION = 3, PLAIN_OPTIONS = 0x20, LONG_OPTIONS = 0x24;

uint32_t readNumberAt(const Bytes& bytes, size_t position)
{
    uint32_t value = 0;
    for (size_t i = position; i < position + 4; ++i)
        value = value << 8 | (i < bytes.size() ? bytes[i] : 0);  // big-endian; bytes after the end count as 0
    return value;
}

void storeNumber(Bytes& bytes, size_t position, uint32_t value)
{
    const uint8_t parts[] = {uint8_t(value >> 24), uint8_t(value >> 16), uint8_t(value >> 8), uint8_t(value)};
    storeBytes(bytes, position, parts, sizeof parts);
}

void storeBytes(Bytes& bytes, size_t position, const void* from, size_t count)
{
    if (bytes.size() < position + count)
        bytes.resize(position + count, UNDEFINED_BYTE);
    std::copy_n(static_cast<const uint8_t*>(from), count, bytes.begin() + ptrdiff_t(position));
}

void convertByteOrder(void* record, const std::vector<NumberFields>& numbers)
{
    for (const NumberFields& each : numbers) {
        for (size_t i = 0; i < each.count; ++i) {
            uint8_t* number = static_cast<uint8_t*>(record) + each.offset + i * each.stride;
            std::reverse(number, number + each.width);
        }
    }
}

HBA_NAME Request::name(size_t offset) const
{
    HBA_NAME name{};
    const Bytes from = bytesFrom(offset);
    std::copy_n(from.begin(), std::min(from.size(), sizeof name), name.wwn);
    return name;
}

std::string Request::text(size_t offset, size_t width) const
{
    const Bytes field = bytesFrom(offset);
    const auto end = field.begin() + ptrdiff_t(std::min(width, field.size()));
    return {field.begin(), std::find(field.begin(), end, 0)};
}

Bytes Request::bytesFrom(size_t offset) const
{
    const size_t from = std::min(headerSize() + offset, m_message.size());
    return {m_message.begin() + ptrdiff_t(from), m_message.end()};
}

Bytes Request::zeroPaddedBytes(size_t offset, size_t size) const
{
    Bytes bytes = bytesFrom(offset);
    bytes.resize(size);
    return bytes;
}

Reply::Reply(const Request& request) : m_headerSize(request.headerSize())
{
    const bool isLong = request.hasLongHeader();
    // Each reply has a payload of at least this size, even if no handler writes anything into it.
    const size_t minPayloadSize = isLong ? 8 : 4;
    m_message.resize(m_headerSize + minPayloadSize, UNDEFINED_BYTE);
    m_message[REVISION_POSITION] = isLong ? LONG_REVISION : PLAIN_REVISION;
    m_message[OPTIONS_POSITION] = isLong ? LONG_OPTIONS : PLAIN_OPTIONS;
    writeMessageWord(COMMAND_POSITION, uint32_t(ACCEPT) << 16 | MAXIMUM_SIZE);
    writeMessageWord(REASON_POSITION, 0);
    writeMessageWord(TRANSACTION_POSITION, readNumberAt(request.message(), TRANSACTION_POSITION));
}

void Reply::writeNumberOfWidth(size_t offset, uint64_t value, size_t width)
{
    uint8_t parts[sizeof value];
    for (size_t i = 0; i < width; ++i)
        parts[i] = uint8_t(value >> 8 * (width - 1 - i));
    writeBytes(offset, parts, width);
}

void Reply::writeText(size_t offset, const std::string& value, size_t width)
{
    writeZeros(offset, width);
    writeBytes(offset, value.data(), std::min(value.size(), width - 1));
}

void Reply::writeCount(size_t offset, uint32_t value)
{
    // extraCount is normally 0. With the order "surplus", a test makes the agent report too many entries.
    writeNumber(offset, value + getTestOrders().extraCount);
}

void Reply::refuse(uint8_t reason, uint8_t explanation, uint8_t vendor)
{
    writeMessageWord(COMMAND_POSITION, uint32_t(REJECT) << 16 | MAXIMUM_SIZE);
    writeMessageWord(REASON_POSITION, uint32_t(reason) << 16 | uint32_t(explanation) << 8 | vendor);
    // Only the long header contains a status.
    if (m_headerSize > STATUS_POSITION)
        writeMessageWord(STATUS_POSITION, 0);
}

void Reply::refuseWith(RM_STATUS status)
{
    refuse(VENDOR_SPECIFIC, 0, uint8_t(status));
    writeMessageWord(STATUS_POSITION, status);
}

}  // namespace agent
