// Ranges of IPv4 addresses. An address is a number with its first octet in the highest byte.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct HostRangeEntry {
    // The first and the last address of the range. If the first is greater than the last, the range is empty.
    uint32_t rangeStartAddr, rangeEndAddr;
};

// Formats an address, such as "10.0.0.1".
std::string ipAddrToString(uint32_t address);

// Returns the addresses of several ranges, one after the other.
class HostRangeCursor {
public:
    explicit HostRangeCursor(std::vector<HostRangeEntry> ranges = {});

    uint32_t totalAddrs() const;  // returns the number of addresses, including those that getNextHostRangeAddr() skips
    // Returns the next address, or nothing after the last one. Skips addresses that end in 255, because these are
    // usually broadcast addresses. But the first address of a range is always returned.
    std::optional<uint32_t> getNextHostRangeAddr();
    void tracePosition() const;

private:
    void moveToStartOfRange(size_t index);

    std::vector<HostRangeEntry> m_ranges;
    size_t m_currentRangeIndex = 0;
    uint64_t m_currentAddrInRange = 0;  // 64 bits, because the number after 255.255.255.255 needs more than 32
};
