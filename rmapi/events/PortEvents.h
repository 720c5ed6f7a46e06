// Reports events of adapter ports to registered callbacks: link changes of NIC ports, and dumps, temperature and RSCNs
// of Fibre Channel ports. A callback runs on the thread that has detected the event, and may register and unregister
// callbacks.
#pragma once

#include <vector>

#include "RmPortEvents.h"

// These functions are described in RmPortEvents.h. Their callers have already checked the pointers.
RM_STATUS RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port, const CNA_PortEventType_s* type,
                                       void** handle);
RM_STATUS UnRegisterForAdapterPortEvents(void* handle);
void stopPortEvents();  // ends all registrations, and the threads that report events

// ---- Functions for the sources of events

// Identifies a registration with the driver library. Registrations for link events have none: their id is 0.
struct DriverEventId {
    int board;
    uint32_t id;
};
// Registers with the driver library. Returns the same status codes as RegisterForAdapterPortEvents.
RM_STATUS RegisterForFCEvents(const HBA_NAME& port, CNA_PortEventType_s type, DriverEventId& id);

// Converts the payload of an RSCN in network byte order. It consists of a word with the command and the lengths, and
// one word for each event.
std::vector<_RSCN_EVENT> Convert_RSCN_Payload(const void* payload, uint32_t size);

bool isRegisteredForLinkEvents(const HBA_NAME& port);
bool hasLinkEventRegistrations();
// Calls the callback that is registered for this port and type of event, if there is one.
void notifyPortEvent(const HBA_NAME& port, CNA_PortEventType_s type, void* data, uint32_t length);
void notifyPortEvent(const HBA_NAME& port, CNA_PortEventType_s type, PortEventKind kind, const char* text);
