// Stores the events from the cached list of ports (see hbalist.h) until the front end reads them. Each client of the
// front end has its own event queue. "Disc" in names stands for discovery.
//
// The functions of this file must not call the cached list, to avoid a deadlock. They lock the queues, and the list
// holds its own lock while HbaListCB() locks the queues.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "hbalist.h"

// An event, with copies of all records that belong to it. Several queues can share an event, so it never changes.
struct DiscoveryEvent {
    struct VirtualPort {
        discovery_vport_info info;
        std::vector<RM_NodeInfoEntry> targets;
    };

    bool hasPort() const { return type != HBALIST_DIRECTED_DONE && type != HBALIST_ON_DEMAND_CYCLE_DONE; }
    // Returns true if the port is a function of a converged adapter, and has this type. `kind` is an RM_FunctionFlag.
    bool isCnaFunction(uint32_t kind) const
    {
        return port.specialFeatures & FUNCTION_CNA && port.specialFeatures & kind;
    }

    uint32_t type;  // an HbaListEvent
    hba_discovery_info_V3 port{};
    std::vector<RM_NodeInfoEntry> targets;
    discovery_iscsi_names iscsiNames{};      // only for iSCSI functions; otherwise empty
    std::vector<HBA_NAME> virtualFunctions;  // only for NIC functions
    std::vector<VirtualPort> virtualPorts;   // for all ports except NIC functions
};
using DiscoveryEventPtr = std::shared_ptr<const DiscoveryEvent>;

// ---- Event queues. The front end identifies a queue by its number. An invalid number is treated like a queue that is
// not in use.

constexpr int EVENT_QUEUE_COUNT = 20;

// Resets all queues when this library is loaded: no queue is in use, and each will receive only events of local ports.
void resetEventQueues();
// Releases all queues and discards their events when this library is unloaded. Call HBAList_TerminateEnum() before.
// Otherwise the cached list of ports could still report events.
void releaseAllEventQueues();

// Reserves the first free queue, and returns its number. Returns EVENT_QUEUE_COUNT if all queues are in use.
int reserveEventQueue();
// The next two functions return false if the queue is not in use.
bool releaseEventQueue(int queue);
bool setLocalPortsOnly(int queue, bool isLocalOnly);

// ---- Events

// True while the front end does not want any events. No event is stored or returned then.
extern std::atomic<bool> terminating;

void HbaListCB(uint32_t type, hbalist_entry_info_v5* record, void* userData);  // callback for HBAList_EnumHbasV5()
bool hasDiscoveryEvent(int queue);
DiscoveryEventPtr getNextDiscEvent(int queue);  // removes and returns the oldest event; null if there is none
