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
    Factory,    // The factory has created the region. It has its first content until a program writes to it.
    NotErased,  // The region does not exist. Its part of the flash must be erased before it can be created.
    Erased,     // The region does not exist, and createConfigRegion() can create it.
    Created,    // createConfigRegion() has created the region.
};

struct RegionRecord {
    RegionState states[REGION_COUNT];
};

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
            return RegionState::NotErased;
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
        // The region contains the IEEE address of the port, in the form of a port name. SLI-4 adapters store 0 as its
        // first byte, which the management library corrects.
        constexpr uint8_t NAME_WITH_IEEE_ADDRESS = 0x10;
        uint8_t name[sizeof port->factoryWwpn];
        memcpy(name, port->factoryWwpn, sizeof name);
        name[0] = isBelowSli4 ? NAME_WITH_IEEE_ADDRESS : 0;
        std::vector<uint8_t> content(sizeof name);
        convertNameByteOrder(port, name, content.data());
        return content;
    }
    return {};
}

}  // namespace

RegionResult readConfigRegion(const Port& port, uint32_t region, std::vector<uint8_t>& content)
{
    if (region >= REGION_COUNT)
        return RegionResult::Unsupported;
    if (!doesRegionExist(port, region))
        return RegionResult::Missing;
    if (region == REGION_NAMES) {
        if (!hasPortNamesInFlash(port))
            return RegionResult::Empty;
        content.resize(sizeof(NvParameters));
        encodeNvParameters(port, readNvParametersFromFlash(port), content.data());
        return RegionResult::Ok;
    }
    if (port.readBlob(getRegionBlobName(region), content))
        return RegionResult::Ok;
    if (getRegionState(port, region) == RegionState::Factory)
        content = createFactoryContent(port, region);
    return content.empty() ? RegionResult::Empty : RegionResult::Ok;
}

RegionResult writeConfigRegion(const Port& port, uint32_t region, const void* content, size_t size)
{
    if (region >= REGION_COUNT || size > REGION_SIZE)
        return RegionResult::Unsupported;
    if (!doesRegionExist(port, region))
        return RegionResult::Missing;
    if (region != REGION_NAMES) {
        // The wake-up record says which programs the adapter loads at its next start. If this record changes, the
        // destructor of `change` determines these programs again.
        std::optional<FlashChange> change;
        if (region == REGION_WAKE_UP && port->sliMode < 4)
            change.emplace(port);
        port.writeBlob(getRegionBlobName(region), content, size);
        return RegionResult::Ok;
    }
    // If `content` is too short for all parameters, the missing parameters keep their values.
    uint8_t parameters[sizeof(NvParameters)];
    encodeNvParameters(port, readNvParametersFromFlash(port), parameters);
    memcpy(parameters, content, std::min(size, sizeof parameters));
    writeNvParametersToFlash(port, decodeNvParameters(port, parameters));
    return RegionResult::Ok;
}

void eraseConfigRegion(const Port& port, uint32_t region)
{
    if (region < REGION_COUNT)
        removeContentAndSetState(port, region, RegionState::Erased);  // createConfigRegion() can create it again
}

RegionResult createConfigRegion(const Port& port, uint32_t region)
{
    if (region >= REGION_COUNT)
        return RegionResult::Unsupported;
    // A region can only be created in an erased part of the flash.
    if (getRegionState(port, region) == RegionState::NotErased)
        return RegionResult::Missing;
    // If the region already exists, only its content is deleted.
    removeContentAndSetState(port, region, RegionState::Created);
    return RegionResult::Ok;
}

}  // namespace sim
