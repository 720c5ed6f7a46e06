// Reports events of adapter ports to registered callbacks. A callback runs on the thread that has detected the event.
// It may register and unregister callbacks.
#pragma once

#include <vector>

#include "RmPortEvents.h"

// These functions are described in RmPortEvents.h. Their callers have already checked the pointers.
RM_STATUS RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port, const CNA_PortEventType_s* type,
                                       void** handle);
RM_STATUS UnRegisterForAdapterPortEvents(void* handle);
void removeAllPortEventRegistrations();  // ends all registrations, and the threads that report events

// ---- Functions for the link monitor and the driver events, which report to the registered callbacks

// Identifies a registration with the driver library. The id is 0 for link events, because they do not come from the
// driver library.
struct DriverEventId {
    int board;
    uint32_t id;
};
// Registers a handler for events of this type with the driver library. Returns the same status
// codes as RegisterForAdapterPortEvents().
RM_STATUS RegisterForFCEvents(const HBA_NAME& port, CNA_PortEventType_s type, DriverEventId& id);

// Converts the payload of an RSCN, which is in network byte order. The first word contains the command and the lengths.
// Each further word describes one changed part of the fabric.
std::vector<_RSCN_EVENT> Convert_RSCN_Payload(const void* payload, uint32_t size);

bool isRegisteredForLinkEvents(const HBA_NAME& port);
bool hasLinkEventRegistrations();
// Calls the callback that is registered for this port and type of event, if there is one.
void notifyPortEvent(const HBA_NAME& port, CNA_PortEventType_s type, void* data, uint32_t length);
void notifyPortEvent(const HBA_NAME& port, CNA_PortEventType_s type, PortEventKind kind, const char* text);
