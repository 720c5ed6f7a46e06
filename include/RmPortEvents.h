/**
 * @file
 * Events of the Fibre Channel and FCoE ports of this host. A program registers a callback for each port and type of
 * event:
 * - dumps: the adapter has failed, and holds data for the analysis of the failure;
 * - temperature: the adapter has become too hot, or has cooled down;
 * - RSCNs (registered state change notifications): something has changed in the fabric.
 *
 * For changes of the link, use hbalist.h.
 */
#ifndef RM_PORT_EVENTS_H
#define RM_PORT_EVENTS_H

#include "RmTypes.h"

/* The types of events for which a program can register a callback with RM_RegisterForAdapterPortEvents(). */
typedef uint32_t CNA_PortEventType_s;
enum {
    /* Not supported: only NIC ports have this event, and the library does not find the NIC ports of this host. */
    PORT_EVENT_LINK = 0,
    /* The adapter has failed. Before the library calls the callback, it writes the internal state of the adapter (a
     * dump) into the dump directory, which RM_GetDumpDirectoryA() reads, and prints messages on standard output. The
     * names of the files contain the serial number of the adapter or the WWPN of the port. */
    PORT_EVENT_DUMP = 3,
    /* The adapter has become too hot, or has cooled down. Before the library calls the callback, it writes a text file
     * about the adapter into the dump directory. The name of this file contains the WWPN of the port. */
    PORT_EVENT_TEMPERATURE = 4,
    /* Something has changed in the fabric (registered state change notification). */
    PORT_EVENT_RSCN = 5,
};

/* Says what has happened, in the data of an event. */
typedef uint32_t PortEventKind;
enum {
    PORT_CONNECTED = 1,    /* PORT_EVENT_LINK: the link is up */
    PORT_DISCONNECTED = 2, /* PORT_EVENT_LINK: the link is down */
    PORT_DUMPED = 3,       /* PORT_EVENT_DUMP: the adapter has failed, and its dump has been written */
    PORT_TEMPERATURE = 4,  /* PORT_EVENT_TEMPERATURE: `text` contains CRITICAL, WARNING or NORMAL */
};

/* The data of an event of any type except PORT_EVENT_RSCN. */
typedef struct PortEventRecord {
    HBA_NAME port;
    PortEventKind kind;
    uint32_t reserved;
    char text[128]; /* an English sentence for users */
} PortEventRecord;

/* The data of a PORT_EVENT_RSCN event is an array of these records, one for each changed part of the fabric. The
 * domain, area and port are the three bytes of a Fibre Channel address. */
typedef struct _RSCN_EVENT {
    uint8_t domain;
    uint8_t area;
    uint8_t port;
    uint8_t addressFormat; /* what has changed: 0 this port, 1 the area, 2 the domain, 3 the whole fabric */
    uint32_t qualifier;    /* the event qualifier of the RSCN, 0 to 15 */
} _RSCN_EVENT;

static_assert(sizeof(PortEventRecord) == 144 && sizeof(_RSCN_EVENT) == 8, "a caller's format");

/* Status codes of a registration that have no text in RmStatus.h. */
enum PortEventStatus {
    PORT_EVENT_REGISTERED_ALREADY = 440,
    PORT_EVENT_INVALID = 441,         /* the callback is null, or the type is unknown */
    PORT_EVENT_NO_LINK_MONITOR = 442, /* the library cannot observe the links of NIC ports */
    PORT_EVENT_REFUSED_BY_DRIVER = 443,
};

/**
 * A function that the library calls for each event.
 *
 * The library calls the function on the thread that has detected the event, not on a thread of the program. The
 * function may register and unregister callbacks.
 *
 * @param port The port that reports the event.
 * @param type PORT_EVENT_DUMP, PORT_EVENT_TEMPERATURE or PORT_EVENT_RSCN.
 * @param data A PortEventRecord, or for PORT_EVENT_RSCN an array of _RSCN_EVENT. The library owns the data, which is
 *        valid until the function returns.
 * @param length The size of the data in bytes.
 */
typedef void (*PortEventCallback)(HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length);

/**
 * Registers a callback for one type of event of a port of this host.
 *
 * Only one callback can be registered for the same port and type. Register after daemon() or fork(), not before: a
 * child does not have the registrations of its parent. End each registration before you call RM_ExitLib().
 *
 * @param callback The function that receives the events (see PortEventCallback).
 * @param port WWPN of the port.
 * @param type Points to the type of event: PORT_EVENT_DUMP, PORT_EVENT_TEMPERATURE or PORT_EVENT_RSCN.
 * @param handle Receives a handle for RM_UnRegisterForAdapterPortEvents().
 * @return RM_STATUS_OK if the callback has been registered;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port does not have events of this type;
 *         RM_STATUS_ERROR_INVALID_HANDLE if this host does not have the port;
 *         RM_STATUS_ERROR_INVALID_ARG if `type` or `handle` is null;
 *         PORT_EVENT_REGISTERED_ALREADY if a callback is already registered for this port and type;
 *         PORT_EVENT_INVALID if `callback` is null, or if the type is unknown;
 *         PORT_EVENT_REFUSED_BY_DRIVER if the driver refuses the registration.
 */
RM_API RM_STATUS RM_RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port,
                                                 const CNA_PortEventType_s* type, void** handle);

/**
 * Registers a callback for one type of event of a port. This is the same function as RM_RegisterForAdapterPortEvents().
 */
RM_API RM_STATUS LRM_RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port,
                                                  const CNA_PortEventType_s* type, void** handle);

/**
 * Ends a registration, and waits until no call of the callback is running any more.
 *
 * A callback may end its own registration. The function then does not wait for this callback to return. If two
 * callbacks end registrations at the same time, neither waits for the other.
 *
 * @param handle The handle from RM_RegisterForAdapterPortEvents().
 * @return RM_STATUS_OK if the registration has ended. The library does not call the callback again;
 *         RM_STATUS_ERROR if the handle is unknown;
 *         another code if the driver refuses to end the registration. The registration then continues.
 */
RM_API RM_STATUS RM_UnRegisterForAdapterPortEvents(void* handle);

/** Ends the registration of a callback for events. This is the same function as RM_UnRegisterForAdapterPortEvents(). */
RM_API RM_STATUS LRM_UnRegisterForAdapterPortEvents(void* handle);

#endif
