#include "simulation/driverlibrary/mailbox/Regions.h"

#include <algorithm>
#include <optional>
#include <sstream>

#include "simulation/driverlibrary/config/ConfigVpd.h"
#include "simulation/driverlibrary/mailbox/Flash.h"
#include "simulation/driverlibrary/mailbox/NameOrder.h"

namespace sim {
namespace {

enum class RegionState : uint8_t {
    Factory,  // The factory has created the region. It has its first content until a program writes to it.
    Missing,  // The region does not exist. Its part of the flash must be erased before it can be created.
    Erased,   // The region does not exist, and createRegion() can create it.
    Created,  // createRegion() has created the region.
};

struct RegionRecord {
    RegionState states[REGION_COUNT];
};

// Returns the name of the blob that stores the content of a region.
std::string getRegionBlobName(uint32_t region)
{
    return "region/" + std::to_string(region);
}

// Returns the state of a region. The scenario can list regions that the factory has not created, for example with
// "missing-regions = 8 9".
RegionState getRegionState(const Port& port, uint32_t region)
{
    const RegionState state = port.record<RegionRecord>("regions").states[region];
    if (state != RegionState::Factory)
        return state;
    std::istringstream missingRegions(port.setting("missing-regions"));
    for (uint32_t missingRegion; missingRegions >> missingRegion;) {
        if (missingRegion == region)
            return RegionState::Missing;
    }
    return state;
}

void removeContentAndSetState(const Port& port, uint32_t region, RegionState state)
{
    port.record<RegionRecord>("regions").states[region] = state;
    port.removeBlob(getRegionBlobName(region));
}

bool doesRegionExist(const Port& port, uint32_t region)
{
    const RegionState state = getRegionState(port, region);
    return state == RegionState::Factory || state == RegionState::Created;
}

std::vector<uint8_t> createVpdRegion(const Port& port)
{
    std::vector<uint8_t> vpd = makeVpd(port);
    const size_t sizeInWholeWords = (vpd.size() + 3) & ~size_t{3};
    vpd.resize(sizeInWholeWords);
    // Some real adapters store the bytes of each word in reverse order. The setting "vpd-order = words" simulates such
    // an adapter.
    if (port.setting("vpd-order") == "words") {
        for (size_t i = 0; i < vpd.size(); i += 4)
            storeBe(&vpd[i], loadLe<uint32_t>(&vpd[i]));
    }
    return vpd;
}

// Creates the content that the factory has written to a region. Returns an empty vector if the factory has not written
// to the region.
std::vector<uint8_t> createFactoryContent(const Port& port, uint32_t region)
{
    const bool isBelowSli4 = port->sliMode < 4;
    if (region == REGION_VPD)
        return createVpdRegion(port);
    if (region == REGION_WAKE_UP && isBelowSli4) {
        const WakeUpRecord wakeUp = getFactoryWakeUpRecord(port);
        const auto* bytes = reinterpret_cast<const uint8_t*>(&wakeUp);
        return {bytes, bytes + sizeof wakeUp};
    }
    if (region == (isBelowSli4 ? REGION_ADDRESS : REGION_ADDRESS_SLI4)) {
        // The region contains the port name that the factory has assigned. But in SLI-4 adapters, the first byte is 0,
        // and programs replace it by 0x10.
        uint8_t name[sizeof port->factoryWwpn];
        memcpy(name, port->factoryWwpn, sizeof name);
        name[0] = isBelowSli4 ? 0x10 : 0;
        std::vector<uint8_t> content(sizeof name);
        convertNameByteOrder(port, name, content.data());
        return content;
    }
    return {};
}

}  // namespace

RegionResult readRegion(const Port& port, uint32_t region, std::vector<uint8_t>& content)
{
    if (region >= REGION_COUNT)
        return RegionResult::Unsupported;
    if (!doesRegionExist(port, region))
        return RegionResult::Missing;
    if (region == REGION_NAMES) {
        if (!hasFlashNames(port))
            return RegionResult::Empty;
        content.resize(sizeof(NvParameters));
        storeNvParameters(port, readFlashNames(port), content.data());
        return RegionResult::Ok;
    }
    if (port.readBlob(getRegionBlobName(region), content))
        return RegionResult::Ok;
    if (getRegionState(port, region) == RegionState::Factory)
        content = createFactoryContent(port, region);
    return content.empty() ? RegionResult::Empty : RegionResult::Ok;
}

RegionResult writeRegion(const Port& port, uint32_t region, const void* content, size_t size)
{
    if (region >= REGION_COUNT || size > REGION_SIZE)
        return RegionResult::Unsupported;
    if (!doesRegionExist(port, region))
        return RegionResult::Missing;
    if (region != REGION_NAMES) {
        // The wake-up record selects the programs of the next start. FlashChange determines them again.
        std::optional<FlashChange> change;
        if (region == REGION_WAKE_UP && port->sliMode < 4)
            change.emplace(port);
        port.writeBlob(getRegionBlobName(region), content, size);
        return RegionResult::Ok;
    }
    // If the new content is shorter than this region, the other parameters keep their values.
    uint8_t parameters[sizeof(NvParameters)];
    storeNvParameters(port, readFlashNames(port), parameters);
    memcpy(parameters, content, std::min(size, sizeof parameters));
    writeFlashNames(port, loadNvParameters(port, parameters));
    return RegionResult::Ok;
}

void eraseRegion(const Port& port, uint32_t region)
{
    if (region < REGION_COUNT)
        removeContentAndSetState(port, region, RegionState::Erased);  // createRegion() can create it again
}

RegionResult createRegion(const Port& port, uint32_t region)
{
    if (region >= REGION_COUNT)
        return RegionResult::Unsupported;
    // A region can be created only after its part of the flash was erased. Then its state is RegionState::Erased.
    if (getRegionState(port, region) == RegionState::Missing)
        return RegionResult::Missing;
    removeContentAndSetState(port, region, RegionState::Created);
    return RegionResult::Ok;
}

}  // namespace sim
