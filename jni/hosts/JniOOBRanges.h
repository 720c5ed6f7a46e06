// Ranges of IPv4 addresses, and the walk through them. An address has its first octet in the highest byte.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct HostRangeEntry {
    uint32_t rangeStartAddr, rangeEndAddr;  // both belong to it; with the start above the end it has no address
};

std::string ipAddrToString(uint32_t address);

class HostRangeCursor {
public:
    explicit HostRangeCursor(std::vector<HostRangeEntry> ranges = {});

    uint32_t totalAddrs() const;  // with those that the walk steps over
    // Addresses that end in 255 are stepped over, unless a range begins with one. Nothing at the end.
    std::optional<uint32_t> getNextHostRangeAddr();
    void trace() const;

private:
    void beginRange(size_t index);

    std::vector<HostRangeEntry> m_ranges;
    size_t m_currentRangeIndex = 0;
    uint64_t m_currentAddrInRange = 0;  // it may pass the last address that there is
};
