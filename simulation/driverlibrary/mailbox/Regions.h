// Configuration regions: numbered areas of an adapter's flash.
#pragma once

#include <cstdint>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

enum Region : uint32_t {
    REGION_NAMES = 0,  // non-volatile parameters: the names of the port
    REGION_WAKE_UP = 4,
    REGION_VPD = 14,
    REGION_ADDRESS = 16,       // factory's port name, on adapters below SLI-4
    REGION_ADDRESS_SLI4 = 32,  // factory's port name, on later adapters
};
inline constexpr uint32_t REGION_COUNT = 64;
inline constexpr uint32_t REGION_SIZE = 4096;  // in bytes

enum class RegionResult {
    Ok,
    Empty,        // the region was never written
    Missing,      // the region does not exist; eraseRegion() and then createRegion() create it
    Unsupported,  // there is no region with this number, or the content is too large
};

RegionResult readRegion(const Port& port, uint32_t region, std::vector<uint8_t>& content);
RegionResult writeRegion(const Port& port, uint32_t region, const void* content, size_t size);
void eraseRegion(const Port& port, uint32_t region);
RegionResult createRegion(const Port& port, uint32_t region);

}  // namespace sim
