#include "platform/kdl/Regions.h"

#include <sstream>

#include "platform/kdl/ConfigVpd.h"
#include "platform/kdl/NameOrder.h"
#include "platform/kdl/Programs.h"

namespace sim {
namespace {

enum class Place : uint8_t { Ready, Missing, Erased };

struct RegionRecord {
    uint8_t filled;
    Place places[REGION_COUNT];
};

std::string blobOf(uint32_t region)
{
    return "region/" + std::to_string(region);
}

void fill(const Port& port, uint32_t region, const void* content, size_t size)
{
    port.writeBlob(blobOf(region), content, size);
}

// What the factory wrote. A scenario lists regions without a place: "missing-regions = 8 9".
RegionRecord& recordOf(const Port& port)
{
    RegionRecord& record = port.record<RegionRecord>("regions");
    if (record.filled)
        return record;
    uint8_t address[8];
    turnName(port, port->factoryWwpn, address);
    fill(port, port->sliMode < 4 ? REGION_ADDRESS : REGION_ADDRESS_SLI4, address, sizeof address);
    if (port->sliMode < 4) {
        const WakeUpRecord wakeUp = factoryWakeUp(port);
        fill(port, REGION_WAKE_UP, &wakeUp, sizeof wakeUp);
    }
    std::vector<uint8_t> vpd = vpdOf(port);
    if (!vpd.empty()) {
        // Some adapters hand these bytes out as numbers of 32 bits.
        vpd.resize((vpd.size() + 3) & ~size_t{3});
        for (size_t i = 0; port.setting("vpd-order") == "words" && i < vpd.size(); i += 4)
            storeBe(&vpd[i], loadLe<uint32_t>(&vpd[i]));
        fill(port, REGION_VPD, vpd.data(), vpd.size());
    }
    std::istringstream missing(port.setting("missing-regions"));
    for (uint32_t region; missing >> region;) {
        if (region < REGION_COUNT)
            record.places[region] = Place::Missing;
    }
    record.filled = 1;
    return record;
}

}  // namespace

RegionResult readRegion(const Port& port, uint32_t region, std::vector<uint8_t>& content)
{
    if (region >= REGION_COUNT)
        return RegionResult::Unsupported;
    if (recordOf(port).places[region] != Place::Ready)
        return RegionResult::Missing;
    if (region != REGION_NAMES)
        return port.readBlob(blobOf(region), content) ? RegionResult::Ok : RegionResult::Empty;
    content.resize(sizeof(NvParameters));
    storeParameters(port, flashNames(port), content.data());
    return RegionResult::Ok;
}

RegionResult writeRegion(const Port& port, uint32_t region, const void* content, size_t size)
{
    if (region >= REGION_COUNT || size > REGION_SIZE)
        return RegionResult::Unsupported;
    if (recordOf(port).places[region] != Place::Ready)
        return RegionResult::Missing;
    if (region != REGION_NAMES) {
        fill(port, region, content, size);
        return RegionResult::Ok;
    }
    uint8_t parameters[sizeof(NvParameters)];
    storeParameters(port, flashNames(port), parameters);
    memcpy(parameters, content, std::min(size, sizeof parameters));
    writeFlashNames(port, loadParameters(port, parameters));
    return RegionResult::Ok;
}

void eraseRegion(const Port& port, uint32_t region)
{
    if (region >= REGION_COUNT)
        return;
    recordOf(port).places[region] = Place::Erased;
    port.removeBlob(blobOf(region));
}

RegionResult createRegion(const Port& port, uint32_t region)
{
    if (region >= REGION_COUNT)
        return RegionResult::Unsupported;
    Place& place = recordOf(port).places[region];
    if (place == Place::Missing)
        return RegionResult::Missing;
    place = Place::Ready;
    port.removeBlob(blobOf(region));
    return RegionResult::Ok;
}

}  // namespace sim
