// Events of adapter ports for clients that registered: link changes of NIC ports, dumps, temperature and RSCNs of FC
// ports. A callback runs on the thread that noticed the event and may unregister itself.
#pragma once

#include "RmTypes.h"

enum CNA_PortEventType_s : uint32_t {
    PORT_EVENT_LINK = 0,
    PORT_EVENT_DUMP = 3,
    PORT_EVENT_TEMPERATURE = 4,
    PORT_EVENT_RSCN = 5,
};

// Data of all events but RSCNs.
struct PortEventRecord {
    HBA_NAME port;
    uint32_t kind;  // 1 connected, 2 disconnected, 3 dump, 4 temperature
    uint32_t reserved;
    char text[128];
};
static_assert(sizeof(PortEventRecord) == 144);

struct _RSCN_EVENT {
    uint8_t domain;
    uint8_t area;
    uint8_t port;
    uint8_t addressFormat;
    uint32_t qualifier;
};
static_assert(sizeof(_RSCN_EVENT) == 8);

using PortEventCallback = void (*)(HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length);

// 0 with a handle that never repeats; 2, 3, 440 to 443.
RM_STATUS RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port, const CNA_PortEventType_s* type,
                                       void** handle);
// No call reaches the client after this returned. 0, 1 for an unknown handle, or the driver library's status.
RM_STATUS UnRegisterForAdapterPortEvents(void* handle);

// Called by the link monitor.
bool isRegisteredForLinkEvents(const HBA_NAME& port);
void deliverLinkEvent(const HBA_NAME& port, bool up);
