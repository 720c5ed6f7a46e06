/**
 * @file
 * Events of the adapter ports of this host. NIC ports report link changes. Fibre Channel ports report dumps,
 * temperature changes and RSCNs (changes in the fabric).
 */
#ifndef RM_PORT_EVENTS_H
#define RM_PORT_EVENTS_H

#include "RmTypes.h"

/* The type of an event. */
typedef uint32_t CNA_PortEventType_s;
enum {
    PORT_EVENT_LINK = 0, /* only for NIC ports, which have no other events */
    PORT_EVENT_DUMP = 3,
    PORT_EVENT_TEMPERATURE = 4,
    PORT_EVENT_RSCN = 5,
};

/* What has happened. */
typedef uint32_t PortEventKind;
enum {
    PORT_CONNECTED = 1,
    PORT_DISCONNECTED = 2,
    PORT_DUMPED = 3,
    PORT_TEMPERATURE = 4,
};

/* The data of an event of any type except PORT_EVENT_RSCN. */
typedef struct PortEventRecord {
    HBA_NAME port;
    PortEventKind kind;
    uint32_t reserved;
    char text[128];
} PortEventRecord;

/* The data of a PORT_EVENT_RSCN event is an array of these records, one for each address that has changed. */
typedef struct _RSCN_EVENT {
    uint8_t domain;
    uint8_t area;
    uint8_t port;
    uint8_t addressFormat;
    uint32_t qualifier;
} _RSCN_EVENT;

static_assert(sizeof(PortEventRecord) == 144 && sizeof(_RSCN_EVENT) == 8, "a caller's format");

/* Status codes of a registration that have no text in RmStatus.h. */
enum PortEventStatus {
    PORT_EVENT_REGISTERED_ALREADY = 440,
    PORT_EVENT_INVALID = 441, /* the callback is null, or the type is unknown */
    PORT_EVENT_NO_LINK_MONITOR = 442,
    PORT_EVENT_REFUSED_BY_DRIVER = 443,
};

/**
 * A function that the library calls for each event.
 *
 * The library calls it on the thread that has detected the event. The function may register and unregister callbacks.
 *
 * @param data A PortEventRecord, or for PORT_EVENT_RSCN an array of _RSCN_EVENT. The library owns the data, which is
 *        valid until the function returns.
 * @param length The size of the data in bytes.
 */
typedef void (*PortEventCallback)(HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length);

/**
 * Registers a callback for one type of event of a port of this host.
 *
 * Only one callback can be registered for the same port and type. A child process after fork() does not have the
 * registrations of its parent.
 *
 * @param type Points to the type of event.
 * @param handle Receives a handle for RM_UnRegisterForAdapterPortEvents().
 * @return RM_STATUS_OK if the callback has been registered;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port does not have events of this type;
 *         RM_STATUS_ERROR_INVALID_HANDLE if this host does not have the port;
 *         RM_STATUS_ERROR_INVALID_ARG if `type` or `handle` is null;
 *         PORT_EVENT_REGISTERED_ALREADY if a callback is already registered for this port and type;
 *         PORT_EVENT_INVALID if `callback` is null, or if the type is unknown;
 *         PORT_EVENT_NO_LINK_MONITOR if the library cannot observe the links of NIC ports;
 *         PORT_EVENT_REFUSED_BY_DRIVER if the driver refuses the registration.
 */
RM_API RM_STATUS RM_RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port,
                                                 const CNA_PortEventType_s* type, void** handle);

/** Like RM_RegisterForAdapterPortEvents(). */
RM_API RM_STATUS LRM_RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port,
                                                  const CNA_PortEventType_s* type, void** handle);

/**
 * Ends a registration, and waits until no call of the callback is running any more.
 *
 * A callback may end its own registration. The function then does not wait for this call. If two callbacks end
 * registrations at the same time, neither waits for the other.
 *
 * @param handle The handle of the registration.
 * @return RM_STATUS_OK if the registration has ended. The library does not call the callback again;
 *         RM_STATUS_ERROR if the handle is unknown;
 *         otherwise the result of the driver library, which has refused the request. The registration continues.
 */
RM_API RM_STATUS RM_UnRegisterForAdapterPortEvents(void* handle);

/** Like RM_UnRegisterForAdapterPortEvents(). */
RM_API RM_STATUS LRM_UnRegisterForAdapterPortEvents(void* handle);

#endif
