/* Events of the adapter ports of this host: link changes of NIC ports; dumps, temperature and RSCNs of Fibre Channel
 * ports. A callback runs on the thread that noticed the event, and may register and unregister. */
#ifndef RM_PORT_EVENTS_H
#define RM_PORT_EVENTS_H

#include "RmTypes.h"

typedef uint32_t CNA_PortEventType_s;
enum {
    PORT_EVENT_LINK = 0, /* only of NIC functions, which have no others */
    PORT_EVENT_DUMP = 3,
    PORT_EVENT_TEMPERATURE = 4,
    PORT_EVENT_RSCN = 5,
};

typedef uint32_t PortEventKind;
enum {
    PORT_CONNECTED = 1,
    PORT_DISCONNECTED = 2,
    PORT_DUMPED = 3,
    PORT_TEMPERATURE = 4,
};

/* Data of all events but RSCNs. */
typedef struct PortEventRecord {
    HBA_NAME port;
    PortEventKind kind;
    uint32_t reserved;
    char text[128];
} PortEventRecord;

/* An RSCN comes as an array of these. */
typedef struct _RSCN_EVENT {
    uint8_t domain;
    uint8_t area;
    uint8_t port;
    uint8_t addressFormat;
    uint32_t qualifier;
} _RSCN_EVENT;

static_assert(sizeof(PortEventRecord) == 144 && sizeof(_RSCN_EVENT) == 8, "a caller's format");

/* Results of a registration that have no text in RmStatus.h. */
enum PortEventStatus {
    PORT_EVENT_REGISTERED_ALREADY = 440,
    PORT_EVENT_INVALID = 441, /* no callback, or no such type */
    PORT_EVENT_NO_LINK_MONITOR = 442,
    PORT_EVENT_REFUSED_BY_DRIVER = 443,
};

/* The data are the library's, and last until the callback returns. */
typedef void (*PortEventCallback)(HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length);

/* 0 with a handle that never repeats; 2 when the port has no such events, 3 for no local port, 4 without a type or a
 * place for the handle, or a PortEventStatus. A forked child has none of its parent's registrations. */
RM_API RM_STATUS RM_RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port,
                                                 const CNA_PortEventType_s* type, void** handle);
/* 0, 1 for an unknown handle, or the driver library's status; the registration then stays.
 * After 0 the callback is not called any more and has returned from earlier calls, but for one that this is called
 * from. (When a callback unregisters another one that is itself unregistering something, neither waits for the other.)
 */
RM_API RM_STATUS RM_UnRegisterForAdapterPortEvents(void* handle);

RM_API RM_STATUS LRM_RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port,
                                                  const CNA_PortEventType_s* type, void** handle);
RM_API RM_STATUS LRM_UnRegisterForAdapterPortEvents(void* handle);

#endif
