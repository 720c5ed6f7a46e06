#include "simulation/driverlibrary/config/ConfigSettings.h"

#include <mutex>

#include "simulation/adapters/Adapter.h"
#include "simulation/adapters/Restart.h"

namespace sim {
namespace {

struct Family {
    uint16_t deviceId;
    Abilities abilities;  // fibreChannel, objects, nvmeBoot, trunks
};

constexpr Family FAMILIES[] = {
    {0xE200, {true, true, false, false}},  {0xE208, {true, true, false, false}}, {0xE260, {false, true, false, false}},
    {0xE268, {false, true, false, false}}, {0xE300, {true, true, true, false}},  {0xF400, {true, true, true, true}},
    {0xF500, {true, true, true, true}},
};
constexpr Abilities NONE{};

constexpr uint8_t TOPOLOGY_POINT_TO_POINT = 0x80 | 1 << 4;

// Returns the index + 1 of the port whose beacon is on. Returns 0 if no beacon is on. The caller holds the adapter's
// lock.
int32_t findBeaconPort(SharedState& adapter)
{
    if (adapter.beaconEndNs && adapter.beaconEndNs <= steadyTimeNs())
        adapter.beacon = 0;
    return adapter.beacon;
}

}  // namespace

const Abilities& abilitiesOf(const Port& port)
{
    for (const Family& family : FAMILIES) {
        if (family.deviceId == port->deviceId)
            return family.abilities;
    }
    return NONE;
}

PortSettings& portSettingsOf(const Port& port)
{
    PortSettings& settings = port.record<PortSettings>("settings");
    if (settings.filled)
        return settings;
    const bool fibreChannel = abilitiesOf(port).fibreChannel;
    settings.bootEnabled = port.settingNumber("boot", 1) != 0;
    settings.fec = port.settingNumber("fec", fibreChannel) != 0;
    settings.topology =
        static_cast<uint8_t>(port.settingNumber("topology", fibreChannel ? TOPOLOGY_POINT_TO_POINT : 0));
    settings.forcedSpeed = static_cast<uint16_t>(port.settingNumber("forced-speed", fibreChannel ? SPEED_AUTO : 0));
    settings.filled = 1;
    return settings;
}

Trunks trunksOf(const Port& port)
{
    if (!abilitiesOf(port).trunks)
        return {};
    const Port& adapter = firstPortOfAdapter(port);
    std::lock_guard lock(adapter);
    const SharedState& state = sharedStateOf(adapter);
    // The links of each port by trunk mode. In mode 1, the first two ports have a trunk of two links each. In mode 2,
    // the first port has a trunk of four links.
    constexpr uint8_t MASKS[3][2] = {{0, 0}, {0x3, 0xC}, {0xF, 0}};
    const uint8_t links = static_cast<uint8_t>(port.settingNumber("links", 4));
    uint8_t mask = port->portNumber < 2 ? MASKS[state.activeTrunkMode][port->portNumber] : 0;
    mask &= static_cast<uint8_t>((1 << links) - 1);
    return {links, state.trunkMode, mask};
}

uint8_t trunkLinkBits(const Port& port, const Trunks& trunks)
{
    const int up = port->link == LinkState::Up ? trunks.linkMask : 0;
    return static_cast<uint8_t>(trunks.linkMask << 4 | up);
}

bool setBeacon(const Port& port, bool on, uint32_t seconds)
{
    const Port& adapter = firstPortOfAdapter(port);
    std::lock_guard lock(adapter);
    SharedState& state = sharedStateOf(adapter);
    const int32_t self = port.index() + 1;
    const int32_t holder = findBeaconPort(state);
    if (holder && holder != self)
        return !on;
    state.beacon = on ? self : 0;
    state.beaconEndNs = on && seconds ? steadyTimeNs() + seconds * uint64_t{1'000'000'000} : 0;
    return true;
}

bool isBeaconOn(const Port& port)
{
    const Port& adapter = firstPortOfAdapter(port);
    std::lock_guard lock(adapter);
    return findBeaconPort(sharedStateOf(adapter)) == port.index() + 1;
}

}  // namespace sim
