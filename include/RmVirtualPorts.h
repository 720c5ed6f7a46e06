/**
 * @file
 * Virtual ports (NPIV): further WWPNs with which a Fibre Channel port logs in to its fabric.
 *
 * The fabric treats a virtual port like a port of its own. So a virtual machine, for example, can have its own WWPN and
 * its own disks. Virtual ports exist only in the driver: the library does not create them again after a restart of the
 * host.
 *
 * The LUNs of a virtual port can have priority over others (see RM_SetOASLunState()). Virtual ports have no statistics
 * of their own. For the virtual functions of a network adapter, see RmCna.h.
 *
 * # How to move a virtual port to another port
 *
 * If its LUNs have priority, first take the priority away, because the driver can keep it for a later virtual port with
 * this WWPN. Then delete the virtual port with RM_VPDelete(). When RM_VPList() no longer lists it, create it on the
 * other port with the same names, and set the priority again.
 *
 * If the old port has no link, RM_VPDelete() fails, and taking the priority away can fail, too. The old virtual port
 * would log in again as soon as the link returns, and both virtual ports could lose their disks. So first unplug the
 * cable of the old port, or take the port out of service:
 * 1. Call RM_SetPortEnabled(). Its description says what to do if the port is enabled for booting.
 * 2. Call RM_ResetHBA(). Without this reset, the link can still return.
 * 3. Check that the attribute PortState is FC_PORT_HELD_DOWN. If it is not, unplug the cable.
 *
 * Then create the virtual port on the other port. Do not plug in the cable or enable the old port until its host has
 * restarted, because only the restart removes the old virtual port.
 */
#ifndef RM_VIRTUAL_PORTS_H
#define RM_VIRTUAL_PORTS_H

#include "RmCna.h"
#include "RmStorage.h"
#include "RmTypes.h"

/* Status codes that only the functions of this header return. RM_StatusString() has no texts for them. */
#define RM_STATUS_ERROR_VPORT_VERSION 129u /* the record has an unknown version */
#define RM_STATUS_ERROR_VPORT_FAILED 241u  /* the virtual port exists, but has not logged in to the fabric */

/* What a port needs before it can have a new virtual port. A bit is 1 if the port has it. */
enum RM_VportReadiness {
    VPORT_READY_ENABLED = 0x1,           /* virtual ports are enabled in the driver */
    VPORT_READY_SLI3 = 0x2,              /* the interface between driver and adapter (SLI) allows virtual ports */
    VPORT_READY_SUPPORTED = 0x4,         /* the adapter supports virtual ports */
    VPORT_READY_ADAPTER_RESOURCES = 0x8, /* the adapter has resources for another virtual port */
    VPORT_READY_LINK_UP = 0x10,          /* the port has a link */
    VPORT_READY_FABRIC = 0x20,           /* the port is connected to a fabric */
    VPORT_READY_FABRIC_SUPPORTS = 0x40,  /* the fabric supports virtual ports */
    VPORT_READY_FABRIC_RESOURCES = 0x80, /* the fabric has resources for another virtual port */
};

#define RM_VPORT_VERSION 3     /* the version of RM_VPORT_ATTRIBUTES that this header declares */
#define RM_VPORT_NAME_SIZE 100 /* the name of a new virtual port on a remote host is cut to this size, with its NUL */

/* A virtual port: a further WWPN with which a port has logged in to its fabric. Ignore the fields whose names begin
 * with "driver": their meaning is not documented. */
#pragma pack(push, 4)
typedef struct RM_VPORT_ATTRIBUTES {
    /* Set it to RM_VPORT_VERSION before a call. The call replaces it by the version that the driver supports. */
    uint8_t version;
    uint8_t driverBytes[3];
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    char name[256];
    uint32_t reserved1;
    uint32_t fcId; /* Fibre Channel address */
    /* 1 or 2: the virtual port has logged in to the fabric. 3 to 6: the login has failed. 7: the login is still
     * running. 0: the driver has not reported a state yet. If the link is lost later, `state` may not change: check
     * VPORT_READY_LINK_UP in `readiness`, too. */
    uint8_t state;
    uint8_t driverByte;
    uint8_t flags; /* flags of the driver, whose meaning is not documented; only from version 3 on */
    uint8_t driverByte2;
    uint64_t driverValue;
    uint32_t reserved2;
    uint64_t driverValue2; /* only from version 2 on */
    uint32_t readiness;    /* only from version 2 on; bits of RM_VportReadiness */
    uint8_t reserved3[32];
} RM_VPORT_ATTRIBUTES;
#pragma pack(pop)

static_assert(sizeof(RM_VPORT_ATTRIBUTES) == 344 && offsetof(RM_VPORT_ATTRIBUTES, fcId) == 280 &&
                  offsetof(RM_VPORT_ATTRIBUTES, driverValue2) == 300 && offsetof(RM_VPORT_ATTRIBUTES, readiness) == 308,
              "travels between hosts");

/**
 * Creates a virtual port, which is a further WWPN with which a port logs in to its fabric.
 *
 * The call waits for this login, usually at most 31 seconds (the driver parameter nodev-tmo plus one second).
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param attributes Before the call, set `version` to RM_VPORT_VERSION, and `wwpn` and `wwnn` to the names of the new
 *        virtual port. No other physical or virtual port of the fabric may have this WWPN, or both can lose their
 *        disks. The driver does not notice every such port, not even on the same host. If you have no names, call
 *        RM_VPAutoGenCreate() instead. After the call, the record describes the virtual port.
 * @param name A text for users that describes the virtual port, at most 99 characters. It can be empty, but not null.
 * @return RM_STATUS_OK if the virtual port has logged in. But if `state` in the record is 0, the driver has not yet
 *         reported the result: read the state again later, with RM_VPGetAttributes();
 *         RM_STATUS_ERROR_VPORT_FAILED if the virtual port exists, but has not logged in. Delete it with RM_VPDelete()
 *         if you do not need it;
 *         RM_STATUS_ERROR_VPORT_EXISTS if the driver reports that the fabric already has a port with this WWPN;
 *         RM_STATUS_ERROR_VIRTUAL_WWPN if the driver does not accept the names;
 *         RM_STATUS_ERROR_NPIV_DISABLED, RM_STATUS_ERROR_VPORT_LINK_DOWN or another code if the port cannot have a new
 *         virtual port now. RM_VPReadyStatus() reads the reason;
 *         RM_STATUS_ERROR_OOB_TIMEOUT if a remote host has not replied within 30 seconds;
 *         or a common failure (see RmHost.h). The virtual port can exist after a failure: check with RM_VPList() before
 *         you create it on another port.
 */
RM_API RM_STATUS RM_VPCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);

/**
 * Creates a virtual port on a port of this host, like RM_VPCreate().
 *
 * @param attributes Before the call, set `version` to RM_VPORT_VERSION, and `wwpn` and `wwnn` to the names of the new
 *        virtual port. After the call, the record describes the virtual port.
 * @param name A text for users that describes the virtual port, at most 99 characters. It can be empty, but not null.
 */
RM_API RM_STATUS LRM_VPCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);

/**
 * Creates a virtual port like RM_VPCreate(), but generates its WWPN and its WWNN.
 *
 * The WWNN is the factory WWNN of the port. The WWPN consists of this WWNN and a number from 1 to 255. The adapter
 * stores which number the next virtual port gets. RM_VPDelete() does not release a number. After a reset of the numbers
 * (see `name`), the call can generate a WWPN that another host or a stopped virtual machine still needs.
 *
 * If the call fails, or if the program is killed during the call, a new virtual port can exist nevertheless. Do not use
 * it, because a later call can generate the same WWPN again.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param attributes Before the call, set only `version` to RM_VPORT_VERSION. After the call, the record describes the
 *        virtual port, with its new names.
 * @param name A text for users that describes the virtual port, at most 99 characters. It can be empty, but not null.
 *        Three texts are commands, and create no virtual port: "***RESET***" and "***reset***" set the next number to
 *        1, and "***READONLY***" does nothing. The call then returns RM_STATUS_ERROR.
 * @return RM_STATUS_OK if the virtual port has logged in to the fabric. But if `state` in the record is 0, the driver
 *         has not yet reported the result: read the state again later, with RM_VPGetAttributes();
 *         RM_STATUS_ERROR_VPORT_FAILED if the virtual port exists, but has not logged in. Delete it with RM_VPDelete()
 *         if you do not need it. For a remote host, only RM_VPList() shows its names;
 *         RM_STATUS_ERROR_AUTOGEN_VPORTS_FULL if all 255 numbers have been used. Pass "***RESET***" as `name` to begin
 *         with 1 again, and then repeat the call;
 *         RM_STATUS_ERROR_READ_AUTOGEN_REGION or RM_STATUS_ERROR_WRITE_AUTOGEN_REGION if the adapter could not read or
 *         store the next number;
 *         or another failure of RM_VPCreate().
 */
RM_API RM_STATUS RM_VPAutoGenCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);

/**
 * Creates a virtual port on a port of this host, and generates its names, like RM_VPAutoGenCreate().
 *
 * @param attributes Before the call, set only `version` to RM_VPORT_VERSION. After the call, the record describes the
 *        virtual port, with its new names.
 * @param name A text for users that describes the virtual port, at most 99 characters. It can be empty, but not null.
 */
RM_API RM_STATUS LRM_VPAutoGenCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);

/**
 * Reads the WWPN and the WWNN that RM_VPAutoGenCreate() would use next. The WWPN contains a number from 1 to 255, which
 * the adapter stores. The WWNN is always the same. The call does not check whether the fabric already has the WWPN.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @return RM_STATUS_OK if the names have been read;
 *         RM_STATUS_ERROR_AUTOGEN_VPORTS_FULL if all 255 numbers have been used. To begin with 1 again, call
 *         RM_VPAutoGenCreate() with the `name` "***RESET***";
 *         RM_STATUS_ERROR_READ_AUTOGEN_REGION if the adapter could not read the next number;
 *         RM_STATUS_ERROR_WRITE_AUTOGEN_REGION if the adapter had no number yet, and could not store the first one;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support virtual ports;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_VPAutoGenGetNext(HBA_NAME host, HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn);

/** Reads the names that LRM_VPAutoGenCreate() would use next, like RM_VPAutoGenGetNext(). */
RM_API RM_STATUS LRM_VPAutoGenGetNext(HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn);

/**
 * Deletes a virtual port, which is a further WWPN of a port. Stop using its disks before the call, because the host can
 * no longer reach them through this port.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param virtualPort WWPN of the virtual port, as RM_VPList() lists it.
 * @return RM_STATUS_OK if the virtual port has been deleted;
 *         RM_STATUS_ERROR_VIRTUAL_WWPN if the port does not have this virtual port;
 *         RM_STATUS_ERROR_FOREIGN_VPORT if other software has created the virtual port, and so must delete it;
 *         RM_STATUS_ERROR_VPORT_LINK_DOWN if the port has no link (see "How to move a virtual port to another port");
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_HBA_WITHOUT_VPORTS if the port does not support
 *         virtual ports;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_VPDelete(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort);

/** Deletes a virtual port of a port of this host, like RM_VPDelete(). */
RM_API RM_STATUS LRM_VPDelete(HBA_NAME port, HBA_NAME virtualPort);

/**
 * Lists the virtual ports of a port. They are further WWPNs with which the port has logged in to its fabric.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param list Receives the virtual ports. Before the call, set `count` to the capacity. After the call, it is the
 *        number of virtual ports.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_HBA_WITHOUT_VPORTS if the port does not support
 *         virtual ports;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list);

/** Lists the virtual ports of a port of this host, like RM_VPList(). */
RM_API RM_STATUS LRM_VPList(HBA_NAME port, RM_VPORT_LIST* list);

/**
 * Lists the LUNs that a virtual port has found. A virtual port is a further WWPN of a port.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param virtualPort WWPN of the virtual port, as RM_VPList() lists it.
 * @param list Receives the LUNs. Before the call, set `count` to the capacity. After the call, it is the number of
 *        LUNs.
 * @return RM_STATUS_OK if the LUNs have been listed. But some remote hosts do not report that a list is too small. So
 *         if the list is full, repeat the call with a larger one;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then a sufficient capacity;
 *         RM_STATUS_ERROR_VIRTUAL_WWPN if the port does not have this virtual port;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_HBA_WITHOUT_VPORTS if the port does not support
 *         virtual ports;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);

/** Lists the LUNs that a virtual port of this host has found, like RM_VPListTargets(). */
RM_API RM_STATUS LRM_VPListTargets(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);

/**
 * Reads the names, the state and other attributes of a virtual port, which is a further WWPN of a port.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param virtualPort WWPN of the virtual port, as RM_VPList() lists it.
 * @param attributes Receives the attributes. Set `version` to RM_VPORT_VERSION before the call.
 * @return RM_STATUS_OK if the attributes have been read;
 *         RM_STATUS_ERROR_VIRTUAL_WWPN if the port does not have this virtual port;
 *         RM_STATUS_ERROR_VPORT_VERSION if `version` is unknown;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_HBA_WITHOUT_VPORTS if the port does not support
 *         virtual ports;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_VPGetAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort,
                                    RM_VPORT_ATTRIBUTES* attributes);

/**
 * Reads the names, the state and other attributes of a virtual port of this host, like RM_VPGetAttributes().
 *
 * @param virtualPort WWPN of the virtual port, as LRM_VPList() lists it.
 * @param attributes Receives the attributes. Set `version` to RM_VPORT_VERSION before the call.
 */
RM_API RM_STATUS LRM_VPGetAttributes(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_ATTRIBUTES* attributes);

/**
 * Reads whether a port can have a new virtual port now, and what it lacks if it cannot. A virtual port is a further
 * WWPN of a port.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param readiness Receives the eight bits of RM_VportReadiness. If all eight are 1, RM_VPCreate() can create a virtual
 *        port. Each bit that is 0 stands for something that the port lacks.
 * @param supported Receives 1 if the adapter supports virtual ports, or else 0.
 * @return RM_STATUS_OK if the port has been checked. If the driver has not replied, the call also returns this code,
 *         and both results are 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_VPReadyStatus(HBA_NAME host, HBA_NAME port, uint32_t* readiness, int32_t* supported);

/** Reads whether a port of this host can have a new virtual port now, like RM_VPReadyStatus(). */
RM_API RM_STATUS LRM_VPReadyStatus(HBA_NAME port, uint32_t* readiness, int32_t* supported);

#endif
