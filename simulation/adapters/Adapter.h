// The state that all ports of a simulated adapter share.
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

// Returns the first port of the adapter. Lock this port to use the state that all ports of the adapter share. Any other
// port must be locked before the first port, to avoid a deadlock.
Port& firstPortOfAdapter(const Port& port);
std::vector<Port*> portsOfAdapter(const Port& port);

struct SharedState {
    char flashFirmware[64];  // the version that runs after the next restart; empty if the next restart changes nothing
    bool needsReboot;        // the new firmware starts only when the host reboots, not when the adapter restarts
    uint8_t trunkMode;       // as configured: 0 for no trunks, 1 for trunks of two links, 2 for one trunk of four links
    uint8_t activeTrunkMode;
    int32_t beacon;        // index of the port whose beacon is on, plus 1; 0 if all beacons are off
    uint64_t beaconEndNs;  // time at which the beacon ends, see steadyTimeNs(); 0 if the beacon stays on
};
SharedState& getSharedAdapterState(const Port& port);

// Describes the next start of an SLI-3 port. The simulated driver library updates this record whenever the flash
// changes.
struct NextStart {
    bool isPending;  // true from the change of the flash until the port has started
    bool comesUp;    // false if the flash is incomplete, so that the adapter cannot start
    char firmwareVersion[64];
    char optionRomVersion[64];
};
NextStart& getFirmwareForNextStart(const Port& port);

// The speeds to which a user has set the link of a port, in Gbit/s. 0 means that the port chooses its highest speed.
struct ForcedSpeed {
    uint32_t configured;
    uint32_t active;  // the value of `configured` at the last restart
};
ForcedSpeed& getForcedSpeed(const Port& port);

}  // namespace sim
