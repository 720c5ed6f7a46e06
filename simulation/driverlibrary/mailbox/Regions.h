// The configuration regions, which are numbered areas in the flash of an adapter.
#pragma once

#include <cstdint>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

enum Region : uint32_t {
    REGION_NAMES = 0,  // the names of the port, see NvParameters
    REGION_WAKE_UP = 4,
    REGION_VPD = 14,
    REGION_ADDRESS = 16,       // the port name that the factory has assigned, in adapters below SLI-4
    REGION_ADDRESS_SLI4 = 32,  // the port name that the factory has assigned, in SLI-4 adapters
};
inline constexpr uint32_t REGION_COUNT = 64;
inline constexpr uint32_t REGION_SIZE = 4096;  // in bytes

enum class RegionResult {
    Ok,
    Empty,        // nothing was written to the region
    Missing,      // the region does not exist; it can be created only after its part of the flash was erased
    Unsupported,  // the number of the region is too large, or the new content is larger than a region
};

RegionResult readConfigRegion(const Port& port, uint32_t region, std::vector<uint8_t>& content);
RegionResult writeConfigRegion(const Port& port, uint32_t region, const void* content, size_t size);
void eraseConfigRegion(const Port& port, uint32_t region);  // afterwards the region does not exist, and can be created
RegionResult createConfigRegion(const Port& port, uint32_t region);

}  // namespace sim
