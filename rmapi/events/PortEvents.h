// Events of adapter ports for clients that registered: link changes of NIC ports, dumps, temperature and RSCNs of FC
// ports. A callback runs on the thread that noticed the event, and may register and unregister.
#pragma once

#include <vector>

#include "RmPortEvents.h"

// As the calls of RmPortEvents.h say; null pointers are theirs to refuse.
RM_STATUS RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port, const CNA_PortEventType_s* type,
                                       void** handle);
RM_STATUS UnRegisterForAdapterPortEvents(void* handle);
void stopPortEvents();  // ends all registrations, and with them the threads that bring events

// ---- Between the registrations and the sources of events

// What the driver library calls a registration with it. Link events have none.
struct DriverEventId {
    int board;
    uint32_t id;
};
// 0, or a status of RegisterForAdapterPortEvents.
RM_STATUS RegisterForFCEvents(const HBA_NAME& port, CNA_PortEventType_s type, DriverEventId& id);

// The pages of an RSCN as it came over the wire: a word of command and lengths, then a word for each page.
std::vector<_RSCN_EVENT> Convert_RSCN_Payload(const void* payload, uint32_t size);

bool isRegisteredForLinkEvents(const HBA_NAME& port);
bool hasLinkEventRegistrations();
// Calls the client that is registered for such events of the port, if there is one.
void notifyPortEvent(const HBA_NAME& port, CNA_PortEventType_s type, void* data, uint32_t length);
void notifyPortEvent(const HBA_NAME& port, CNA_PortEventType_s type, PortEventKind kind, const char* text);
