// Configuration regions: numbered areas of an adapter's flash.
#pragma once

#include <cstdint>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

enum Region : uint32_t {
    REGION_NAMES = 0,  // the non-volatile parameters
    REGION_WAKE_UP = 4,
    REGION_VPD = 14,
    REGION_ADDRESS = 16,  // the factory's port name below SLI-4
    REGION_ADDRESS_SLI4 = 32,
};
inline constexpr uint32_t REGION_COUNT = 64;
inline constexpr uint32_t REGION_SIZE = 4096;  // of its place in flash

enum class RegionResult {
    Ok,
    Empty,    // never written
    Missing,  // has no place in flash until one is made: erase(), then create()
    Unsupported,
};

RegionResult readRegion(const Port& port, uint32_t region, std::vector<uint8_t>& content);
RegionResult writeRegion(const Port& port, uint32_t region, const void* content, size_t size);
void eraseRegion(const Port& port, uint32_t region);
RegionResult createRegion(const Port& port, uint32_t region);

}  // namespace sim
