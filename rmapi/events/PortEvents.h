// Events of adapter ports for clients that registered: link changes of NIC ports, dumps, temperature and RSCNs of FC
// ports. A callback runs on the thread that noticed the event, and may register and unregister.
#pragma once

#include <vector>

#include "RmTypes.h"

enum CNA_PortEventType_s : uint32_t {
    PORT_EVENT_LINK = 0,
    PORT_EVENT_DUMP = 3,
    PORT_EVENT_TEMPERATURE = 4,
    PORT_EVENT_RSCN = 5,
};

enum PortEventKind : uint32_t {
    PORT_CONNECTED = 1,
    PORT_DISCONNECTED = 2,
    PORT_DUMPED = 3,
    PORT_TEMPERATURE = 4,
};

// Data of all events but RSCNs.
struct PortEventRecord {
    HBA_NAME port;
    PortEventKind kind;
    uint32_t reserved;
    char text[128];
};
static_assert(sizeof(PortEventRecord) == 144);

// An RSCN comes as an array of these.
struct _RSCN_EVENT {
    uint8_t domain;
    uint8_t area;
    uint8_t port;
    uint8_t addressFormat;
    uint32_t qualifier;
};
static_assert(sizeof(_RSCN_EVENT) == 8);

// Results of a registration that have no text in RmStatus.h.
enum PortEventStatus : RM_STATUS {
    PORT_EVENT_REGISTERED_ALREADY = 440,
    PORT_EVENT_INVALID = 441,  // no callback, or no such type
    PORT_EVENT_NO_LINK_MONITOR = 442,
    PORT_EVENT_REFUSED_BY_DRIVER = 443,
};

using PortEventCallback = void (*)(HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length);

// 0 with a handle that never repeats; 2 when the port has no such events, 3 for no local port, or a PortEventStatus.
RM_STATUS RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port, const CNA_PortEventType_s* type,
                                       void** handle);
// 0, 1 for an unknown handle, or the driver library's status; the registration then stays.
// After 0 the callback is not called any more and has returned from earlier calls, but for one that this is called
// from. (When a callback unregisters another one that is itself unregistering something, neither waits for the other.)
RM_STATUS UnRegisterForAdapterPortEvents(void* handle);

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
bool isAnyoneRegisteredForLinkEvents();
// Calls the client that is registered for such events of the port, if there is one.
void deliverPortEvent(const HBA_NAME& port, CNA_PortEventType_s type, void* data, uint32_t length);
void deliverPortEvent(const HBA_NAME& port, CNA_PortEventType_s type, PortEventKind kind, const char* text);
