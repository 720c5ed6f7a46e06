#include "simulation/driverlibrary/config/ConfigSettings.h"

#include <mutex>

#include "simulation/adapters/Adapter.h"
#include "simulation/adapters/Restart.h"

namespace sim {
namespace {

constexpr Abilities ONLY_OBJECTS{.objects = true};
constexpr Abilities FC_AND_OBJECTS{.fibreChannel = true, .objects = true};
constexpr Abilities ALL_EXCEPT_TRUNKS{.fibreChannel = true, .objects = true, .nvmeBoot = true};
constexpr Abilities ALL{.fibreChannel = true, .objects = true, .nvmeBoot = true, .trunks = true};
constexpr Abilities NONE{};

struct Family {
    uint16_t deviceId;
    Abilities abilities;
};
constexpr Family FAMILIES[] = {
    {0xE200, FC_AND_OBJECTS},
    {0xE208, FC_AND_OBJECTS},
    {0xE260, ONLY_OBJECTS},
    {0xE268, ONLY_OBJECTS},
    {0xE300, ALL_EXCEPT_TRUNKS},
    {0xF400, ALL},
    {0xF500, ALL},
};

constexpr uint8_t TOPOLOGY_POINT_TO_POINT = 0x80 | 1 << 4;

// Returns the number by which SharedState::beacon identifies the port whose beacon is on.
int32_t getBeaconIdOfPort(const Port& port)
{
    return port.index() + 1;
}

// Returns the number of the port whose beacon is on (see getBeaconIdOfPort()), or 0. Switches the beacon off if its
// time has ended. Lock the adapter first.
int32_t getPortWithActiveBeacon(SharedState& adapter)
{
    if (adapter.beaconEndNs && adapter.beaconEndNs <= steadyTimeNs())
        adapter.beacon = 0;
    return adapter.beacon;
}

}  // namespace

const Abilities& getAbilities(const Port& port)
{
    for (const Family& family : FAMILIES) {
        if (family.deviceId == port->deviceId)
            return family.abilities;
    }
    return NONE;
}

PortSettings& getPortSettings(const Port& port)
{
    PortSettings& settings = port.record<PortSettings>("settings");
    // The first call reads the initial settings from the scenario.
    if (settings.filled)
        return settings;
    const bool fibreChannel = getAbilities(port).fibreChannel;
    settings.bootEnabled = port.getNumericSetting("boot", 1) != 0;
    settings.fec = port.getNumericSetting("fec", fibreChannel) != 0;
    settings.topology =
        static_cast<uint8_t>(port.getNumericSetting("topology", fibreChannel ? TOPOLOGY_POINT_TO_POINT : 0));
    settings.forcedSpeed = static_cast<uint16_t>(port.getNumericSetting("forced-speed", fibreChannel ? SPEED_AUTO : 0));
    settings.filled = 1;
    return settings;
}

Trunks getTrunks(const Port& port)
{
    if (!getAbilities(port).trunks)
        return {};
    const Port& adapter = firstPortOfAdapter(port);
    std::lock_guard lock(adapter);
    const SharedState& state = getSharedAdapterState(adapter);
    // The links of the first two ports in each trunk mode: no trunks, two trunks of two links, or one trunk of four
    // links. Other ports have no trunks.
    constexpr uint8_t MASKS[3][2] = {{0, 0}, {0x3, 0xC}, {0xF, 0}};
    const uint8_t linkCount = static_cast<uint8_t>(port.getNumericSetting("links", 4));
    const uint8_t existingLinks = static_cast<uint8_t>((1 << linkCount) - 1);
    uint8_t mask = port->portNumber < 2 ? MASKS[state.activeTrunkMode][port->portNumber] : 0;
    mask &= existingLinks;
    return {linkCount, state.trunkMode, mask};
}

uint8_t getTrunkLinkBits(const Port& port, const Trunks& trunks)
{
    // The upper half of the byte says which links belong to the trunk, and the lower half which of them are up.
    const int linksThatAreUp = port->link == LinkState::Up ? trunks.linkMask : 0;
    return static_cast<uint8_t>(trunks.linkMask << 4 | linksThatAreUp);
}

bool setBeacon(const Port& port, bool on, uint32_t seconds)
{
    const Port& adapter = firstPortOfAdapter(port);
    std::lock_guard lock(adapter);
    SharedState& state = getSharedAdapterState(adapter);
    constexpr uint64_t NS_PER_SECOND = 1'000'000'000;
    // Both numbers identify a port, see getBeaconIdOfPort(). activeBeacon is 0 if all beacons are off.
    const int32_t thisBeacon = getBeaconIdOfPort(port);
    const int32_t activeBeacon = getPortWithActiveBeacon(state);
    // While the beacon of another port is on, this beacon cannot be switched on. It is already off, so switching it off
    // succeeds.
    if (activeBeacon && activeBeacon != thisBeacon)
        return !on;
    state.beacon = on ? thisBeacon : 0;
    state.beaconEndNs = on && seconds ? steadyTimeNs() + seconds * NS_PER_SECOND : 0;
    return true;
}

bool isBeaconOn(const Port& port)
{
    const Port& adapter = firstPortOfAdapter(port);
    std::lock_guard lock(adapter);
    return getPortWithActiveBeacon(getSharedAdapterState(adapter)) == getBeaconIdOfPort(port);
}

}  // namespace sim
