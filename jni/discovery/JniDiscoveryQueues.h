// The events of the cached adapter list, kept in a slot for each client of the front end until it polls them.
//
// The list calls back with its own lock held, so that lock comes before the queues'. Nothing here calls the list, or
// Java. A number outside the slots is that of a slot which is not in use.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "hbalist.h"

// A report with copies of all that it points to. The slots share it, and nobody changes it.
struct DiscEvent {
    struct VirtualPort {
        discovery_vport_info info;
        std::vector<RM_NodeInfoEntry> targets;
    };

    bool hasPort() const { return type != HBALIST_DIRECTED_DONE && type != HBALIST_ON_DEMAND_CYCLE_DONE; }
    bool isCnaFunction(uint32_t kind) const  // of a converged adapter; kind: an RM_FunctionFlag
    {
        return port.specialFeatures & FUNCTION_CNA && port.specialFeatures & kind;
    }

    uint32_t type;  // an HbaListEvent
    hba_discovery_info_V3 port{};
    std::vector<RM_NodeInfoEntry> targets;
    discovery_iscsi_names iscsiNames{};      // empty when the list has none
    std::vector<HBA_NAME> virtualFunctions;  // of a NIC function
    std::vector<VirtualPort> virtualPorts;   // of all others
};
using DiscEventPtr = std::shared_ptr<const DiscEvent>;

// ---- Slots

constexpr int DISC_EVENT_SLOTS = 20;

// For the bridge's load: no slot is in use, each is for local ports only, and all are empty.
void openDiscEventQueues();
// For its unload, when the list calls back no more: no slot is in use or for local ports only, and all are empty.
void closeDiscEventQueues();

int reserveDiscEventSlot();  // the first that is free; DISC_EVENT_SLOTS when there is none
// False when the slot is not in use.
bool releaseDiscEventSlot(int slot);
bool setShowLocalHBAsOnly(int slot, bool isLocalOnly);

// ---- Events

extern std::atomic<bool> terminating;  // the front end wants to hear no more: nothing is queued or handed out

void HbaListCB(uint32_t type, hbalist_entry_info_v5* record, void* userData);  // the list's callback
bool isDiscEventWaiting(int slot);
DiscEventPtr getNextDiscEvent(int slot);  // the oldest, or null
