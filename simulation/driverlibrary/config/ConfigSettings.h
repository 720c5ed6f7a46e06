// Settings of an SLI-4 port. Configuration commands change them. The mailbox commands 0x0B and 0x95 report them.
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

// Features that not all SLI-4 adapters support.
struct Abilities {
    bool fibreChannel;  // error correction, D_Port, names assigned by the fabric, topology, forced speed
    bool objects;       // named files in the flash
    bool nvmeBoot;
    bool trunks;  // trunks, and also the registers that count the errors found by the error correction
};
const Abilities& getAbilities(const Port& port);

inline constexpr uint16_t SPEED_AUTO = 0xFFFF;

// The scenario can set the first values with "boot", "fec", "topology" and "forced-speed".
struct PortSettings {
    uint8_t filled;             // 0 until getPortSettings() has set the first values
    uint8_t bootEnabled;        // 1 if the boot BIOS is enabled
    uint8_t fec;                // 1 if the forward error correction is enabled
    uint8_t fabricAssignsWwpn;  // 1 if the fabric assigns the port name
    uint8_t fabricAssignsBootTarget;
    // The topology, in the format of mailbox command 0x0B: 0 if the port has no such setting, otherwise the sum of:
    // - 0x80, which marks a valid byte
    // - 0x10 for a point-to-point connection, or 0x20 for a loop
    // - 0x40 if the port may also use the other topology
    uint8_t topology;
    uint8_t dynamicDPort;  // 1 if the switch controls the D_Port tests of the port
    uint16_t forcedSpeed;  // the code of a speed, or SPEED_AUTO; 0 if the port does not support a forced speed
};
PortSettings& getPortSettings(const Port& port);

// A trunk consists of several links of an adapter that work as one port.
struct Trunks {
    uint8_t linkCount;       // number of links of the adapter (setting "links"); 0 if it does not support trunks
    uint8_t configuredMode;  // SharedState::trunkMode
    uint8_t linkMask;        // a bit for each link that now belongs to the trunk of this port, in bits 0 to 3
};
Trunks getTrunks(const Port& port);
// Returns the byte that describes the trunk of the port: bits 4 to 7 are the links of the trunk, and bits 0 to 3 those
// that are up.
uint8_t getTrunkLinkBits(const Port& port, const Trunks& trunks);

// Switches the beacon of a port on or off. If `seconds` is not 0, the beacon goes off again after this time. Returns
// false if the adapter already has another beacon on.
bool setBeacon(const Port& port, bool on, uint32_t seconds = 0);
bool isBeaconOn(const Port& port);

}  // namespace sim
