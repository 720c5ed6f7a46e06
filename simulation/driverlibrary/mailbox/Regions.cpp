#include "simulation/driverlibrary/mailbox/Regions.h"

#include <algorithm>
#include <optional>
#include <sstream>

#include "simulation/driverlibrary/config/ConfigVpd.h"
#include "simulation/driverlibrary/mailbox/Flash.h"
#include "simulation/driverlibrary/mailbox/NameOrder.h"

namespace sim {
namespace {

// Says whether a region has a place in flash.
enum class Place : uint8_t {
    Factory,  // the region exists since the adapter was made; it has the factory's contents until a program writes it
    Missing,
    Erased,  // the region does not exist, but its sector is erased, so that createRegion() can create it
    Blank,   // createRegion() has created the region
};

struct RegionRecord {
    Place places[REGION_COUNT];
};

std::string blobNameOf(uint32_t region)
{
    return "region/" + std::to_string(region);
}

// Returns whether the region has a place in flash. In the scenario, "missing-regions = 8 9" lists regions that do not
// exist at first.
Place placeOf(const Port& port, uint32_t region)
{
    const Place place = port.record<RegionRecord>("regions").places[region];
    std::istringstream missing(port.setting("missing-regions"));
    for (uint32_t each; place == Place::Factory && missing >> each;) {
        if (each == region)
            return Place::Missing;
    }
    return place;
}

void setPlace(const Port& port, uint32_t region, Place place)
{
    port.record<RegionRecord>("regions").places[region] = place;
    port.removeBlob(blobNameOf(region));
}

bool hasPlace(const Port& port, uint32_t region)
{
    const Place place = placeOf(port, region);
    return place == Place::Factory || place == Place::Blank;
}

std::vector<uint8_t> vpdRegion(const Port& port)
{
    std::vector<uint8_t> vpd = vpdOf(port);
    vpd.resize((vpd.size() + 3) & ~size_t{3});
    // With the setting "vpd-order = words", the adapter reverses the bytes of each word, as some real adapters do.
    for (size_t i = 0; port.setting("vpd-order") == "words" && i < vpd.size(); i += 4)
        storeBe(&vpd[i], loadLe<uint32_t>(&vpd[i]));
    return vpd;
}

// Returns the contents of a region as the factory has written them. Returns nothing if the factory does not use the
// region.
std::vector<uint8_t> factoryContent(const Port& port, uint32_t region)
{
    const bool isBelowSli4 = port->sliMode < 4;
    if (region == REGION_VPD)
        return vpdRegion(port);
    if (region == REGION_WAKE_UP && isBelowSli4) {
        const WakeUpRecord wakeUp = factoryWakeUpOf(port);
        const auto* bytes = reinterpret_cast<const uint8_t*>(&wakeUp);
        return {bytes, bytes + sizeof wakeUp};
    }
    if (region == (isBelowSli4 ? REGION_ADDRESS : REGION_ADDRESS_SLI4)) {
        // The region holds the factory's port name with a different first byte.
        uint8_t address[sizeof port->factoryWwpn];
        memcpy(address, port->factoryWwpn, sizeof address);
        address[0] = isBelowSli4 ? 0x10 : 0;
        std::vector<uint8_t> stored(sizeof address);
        convertNameOrder(port, address, stored.data());
        return stored;
    }
    return {};
}

}  // namespace

RegionResult readRegion(const Port& port, uint32_t region, std::vector<uint8_t>& content)
{
    if (region >= REGION_COUNT)
        return RegionResult::Unsupported;
    if (!hasPlace(port, region))
        return RegionResult::Missing;
    if (region == REGION_NAMES) {
        if (!hasFlashNames(port))
            return RegionResult::Empty;
        content.resize(sizeof(NvParameters));
        storeNvParameters(port, flashNames(port), content.data());
        return RegionResult::Ok;
    }
    if (port.readBlob(blobNameOf(region), content))
        return RegionResult::Ok;
    if (placeOf(port, region) == Place::Factory)
        content = factoryContent(port, region);
    return content.empty() ? RegionResult::Empty : RegionResult::Ok;
}

RegionResult writeRegion(const Port& port, uint32_t region, const void* content, size_t size)
{
    if (region >= REGION_COUNT || size > REGION_SIZE)
        return RegionResult::Unsupported;
    if (!hasPlace(port, region))
        return RegionResult::Missing;
    if (region != REGION_NAMES) {
        std::optional<FlashChange> change;
        if (region == REGION_WAKE_UP && port->sliMode < 4)
            change.emplace(port);
        port.writeBlob(blobNameOf(region), content, size);
        return RegionResult::Ok;
    }
    uint8_t parameters[sizeof(NvParameters)];
    storeNvParameters(port, flashNames(port), parameters);
    memcpy(parameters, content, std::min(size, sizeof parameters));
    writeFlashNames(port, loadNvParameters(port, parameters));
    return RegionResult::Ok;
}

void eraseRegion(const Port& port, uint32_t region)
{
    if (region < REGION_COUNT)
        setPlace(port, region, Place::Erased);
}

RegionResult createRegion(const Port& port, uint32_t region)
{
    if (region >= REGION_COUNT)
        return RegionResult::Unsupported;
    if (placeOf(port, region) == Place::Missing)
        return RegionResult::Missing;
    setPlace(port, region, Place::Blank);
    return RegionResult::Ok;
}

}  // namespace sim
