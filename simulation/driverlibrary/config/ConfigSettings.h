// What configuration commands set on an SLI-4 port, for the other commands that report it: mailbox 0x0B (fabric names,
// topology, forced speed), 0x95 (error correction, trunks), 0x2A (beacon).
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

// What the SLI-4 families offer beyond the commands that all of them answer.
struct Abilities {
    bool fibreChannel;  // error correction, D_Port, fabric-assigned names, topology, forced speed
    bool objects;       // flash objects
    bool nvmeBoot;
    bool trunks;  // and registers of the error correction
};
const Abilities& abilitiesOf(const Port& port);

inline constexpr uint16_t SPEED_AUTO = 0xFFFF;

// At first as the scenario says: "boot", "fec", "topology", "forced-speed", each as the field below.
struct PortSettings {
    uint8_t filled;
    uint8_t bootEnabled;  // boot BIOS
    uint8_t fec;          // forward error correction
    uint8_t fabricWwpn;   // port name assigned by the fabric
    uint8_t fabricBoot;   // boot target assigned by the fabric
    uint8_t topology;     // as byte 10 of mailbox 0x0B: 0x80 valid, 0x40 TF, bits 4-5 PT
    uint8_t dynamicDPort;
    uint16_t forcedSpeed;  // 0 not offered, SPEED_AUTO, or a speed code
};
PortSettings& portSettingsOf(const Port& port);

// Trunks: links of an adapter that work as one. The scenario can give it two of them: "links = 2".
struct Trunks {
    uint8_t linkCount;       // of the adapter: 2 or 4; 0 when it cannot trunk
    uint8_t configuredMode;  // mode: 0 none, 1 trunks of two links, 2 one of four; comes into force with a restart
    uint8_t linkMask;        // the links, bits 0 to 3, that this port's trunk has now
};
Trunks trunksOf(const Port& port);
// As the port reports them: bits 4 to 7 the links of its trunk, bits 0 to 3 those of them that are up.
uint8_t trunkLinkBits(const Port& port, const Trunks& trunks);

// The beacon shines on one port of an adapter at a time: false when another one has it. Seconds 0: until switched off.
bool setBeacon(const Port& port, bool on, uint32_t seconds = 0);
bool isBeaconOn(const Port& port);

}  // namespace sim
