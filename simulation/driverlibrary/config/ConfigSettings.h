// Settings of an SLI-4 port. Configuration commands change them, and other mailbox commands report them: 0x0B the names
// from the fabric, the topology and the forced speed; 0x95 the error correction and the trunks.
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

// Features that not all SLI-4 adapters support.
struct Abilities {
    bool fibreChannel;  // error correction, D_Port, names assigned by the fabric, topology, forced speed
    bool objects;       // flash objects
    bool nvmeBoot;
    bool trunks;  // trunks, and registers of the error correction
};
const Abilities& abilitiesOf(const Port& port);

inline constexpr uint16_t SPEED_AUTO = 0xFFFF;

// The scenario sets the first values of four members with the settings "boot", "fec", "topology" and "forced-speed".
struct PortSettings {
    uint8_t filled;       // 0 until portSettingsOf() has set the first values
    uint8_t bootEnabled;  // boot BIOS
    uint8_t fec;          // forward error correction
    uint8_t fabricWwpn;   // port name assigned by the fabric
    uint8_t fabricBoot;   // boot target assigned by the fabric
    uint8_t topology;     // byte 10 of mailbox command 0x0B: 0x80 valid, 0x40 failover, bits 4 and 5 the topology
    uint8_t dynamicDPort;
    uint16_t forcedSpeed;  // 0 if not supported, or SPEED_AUTO, or the code of a speed
};
PortSettings& portSettingsOf(const Port& port);

// A trunk consists of several links of an adapter that work as one link.
struct Trunks {
    uint8_t linkCount;  // links of the adapter: 4, or 2 with the setting "links = 2"; 0 if it does not support trunks
    uint8_t configuredMode;  // after the next restart: 0 no trunks, 1 trunks of two links, 2 one trunk of four links
    uint8_t linkMask;        // current links of this port's trunk, in bits 0 to 3
};
Trunks trunksOf(const Port& port);
// Returns the links as the port reports them: the links of its trunk in bits 4 to 7, and those that are up in bits 0
// to 3.
uint8_t trunkLinkBits(const Port& port, const Trunks& trunks);

// Switches the beacon of a port on or off. If seconds is not 0, the beacon goes off again after this time. Only one
// port of an adapter can have its beacon on: returns false if the beacon of another port is already on.
bool setBeacon(const Port& port, bool on, uint32_t seconds = 0);
bool isBeaconOn(const Port& port);

}  // namespace sim
