// What the ports of a simulated adapter share.
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

// The adapter of a port, as its first port. What the ports share is kept there, under that port's lock: the lock of
// another port may be held while the first one's is taken, never the other way round.
Port& firstPortOfAdapter(const Port& port);
std::vector<Port*> portsOfAdapter(const Port& port);

struct SharedState {
    char flashFirmware[64];  // version that runs after the next restart; empty: the same
    bool needsReboot;        // a restart is not enough for it
    uint8_t trunkMode;       // configured: 0 no trunks, 1 of two links, 2 one of four
    uint8_t activeTrunkMode;
    int32_t beacon;        // index + 1 of the port whose beacon shines
    uint64_t beaconEndNs;  // CLOCK_MONOTONIC; 0: until it is switched off
};
SharedState& sharedStateOf(const Port& port);

// What becomes of a port below SLI-4 at its next start. The driver library works it out whenever the flash changes.
struct NextStart {
    bool isPending;  // until the port has started
    bool comesUp;
    char firmwareVersion[64];
    char optionRomVersion[64];
};
NextStart& nextStartOf(const Port& port);

}  // namespace sim
