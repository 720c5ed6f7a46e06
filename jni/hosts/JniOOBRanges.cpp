#include "jni/hosts/JniOOBRanges.h"

#include "jni/support/JniSupport.h"

std::string ipAddrToString(uint32_t address)
{
    const auto formatOctet = [=](int shift) { return std::to_string(address >> shift & 0xFF); };
    return formatOctet(24) + "." + formatOctet(16) + "." + formatOctet(8) + "." + formatOctet(0);
}

HostRangeCursor::HostRangeCursor(std::vector<HostRangeEntry> ranges) : m_ranges(std::move(ranges))
{
    moveToStartOfRange(0);
}

void HostRangeCursor::moveToStartOfRange(size_t index)
{
    m_currentRangeIndex = index;
    if (index < m_ranges.size())
        m_currentAddrInRange = m_ranges[index].rangeStartAddr;
}

uint32_t HostRangeCursor::totalAddrs() const
{
    uint32_t total = 0;
    for (const auto& [start, end] : m_ranges)
        total += start <= end ? end - start + 1 : 0;
    return total;
}

std::optional<uint32_t> HostRangeCursor::getNextHostRangeAddr()
{
    for (; m_currentRangeIndex < m_ranges.size(); moveToStartOfRange(m_currentRangeIndex + 1)) {
        const HostRangeEntry& range = m_ranges[m_currentRangeIndex];
        jniTrace("hostRangeEntry->rangeStartAddr: %d\n", range.rangeStartAddr);
        jniTrace("hostRangeEntry->rangeEndAddr: %d\n", range.rangeEndAddr);
        if (m_currentAddrInRange > range.rangeEndAddr)
            continue;
        const auto address = uint32_t(m_currentAddrInRange);
        ++m_currentAddrInRange;
        // If the following address ends in 255, skip it, because it is usually a broadcast address. The first address
        // of a range follows no other address, so it is never skipped.
        constexpr uint8_t BROADCAST = 0xFF;
        if (uint8_t(m_currentAddrInRange) == BROADCAST)
            ++m_currentAddrInRange;
        return address;
    }
    return std::nullopt;
}

void HostRangeCursor::tracePosition() const
{
    jniTrace("currentRangeIndex: %d\n", int(m_currentRangeIndex));
    jniTrace("rangeCount: %d\n", int(m_ranges.size()));
    jniTrace("currentAddrInRange: %d\n", int(m_currentAddrInRange));
}
