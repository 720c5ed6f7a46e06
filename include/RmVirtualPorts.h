/* Virtual ports (NPIV): further names under which a Fibre Channel port logs in to its fabric. Virtual functions are
 * those of RmCna.h.
 *
 * All calls: 3 for an unknown port, 186 for a null pointer, 251 or 128 when the port has no virtual ports, 126 for an
 * unknown virtual port. */
#ifndef RM_VIRTUAL_PORTS_H
#define RM_VIRTUAL_PORTS_H

#include "RmCna.h"
#include "RmStorage.h"
#include "RmTypes.h"

/* Statuses that only these calls give. They have no text. */
#define RM_STATUS_ERROR_VPORT_VERSION 129u
#define RM_STATUS_ERROR_VPORT_FAILED 241u

/* What a new virtual port needs. */
enum RM_VportReadiness {
    VPORT_READY_ENABLED = 0x1, /* in the driver */
    VPORT_READY_SLI3 = 0x2,
    VPORT_READY_SUPPORTED = 0x4, /* by the adapter */
    VPORT_READY_ADAPTER_RESOURCES = 0x8,
    VPORT_READY_LINK_UP = 0x10,
    VPORT_READY_FABRIC = 0x20,
    VPORT_READY_FABRIC_SUPPORTS = 0x40,
    VPORT_READY_FABRIC_RESOURCES = 0x80,
};

#define RM_VPORT_VERSION 3
#define RM_VPORT_NAME_SIZE 100 /* of a new port's name on its way to another host */

/* What the members named "driver..." mean is the driver's matter. */
#pragma pack(push, 4)
typedef struct RM_VPORT_ATTRIBUTES {
    uint8_t version; /* 1 to 3, else 129; afterwards the driver's */
    uint8_t driverBytes[3];
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    char name[256];
    uint32_t reserved1;
    uint32_t fcId;
    uint8_t state; /* 0 and 7: it is logging in; 3 to 7 after its creation: it has failed */
    uint8_t driverByte;
    uint8_t flags; /* from version 3 on */
    uint8_t driverByte2;
    uint64_t driverValue;
    uint32_t reserved2;
    uint64_t driverValue2; /* from version 2 on */
    uint32_t readiness;    /* likewise: RM_VportReadiness */
    uint8_t reserved3[32];
} RM_VPORT_ATTRIBUTES;
#pragma pack(pop)

static_assert(sizeof(RM_VPORT_ATTRIBUTES) == 344 && offsetof(RM_VPORT_ATTRIBUTES, fcId) == 280 &&
                  offsetof(RM_VPORT_ATTRIBUTES, driverValue2) == 300 && offsetof(RM_VPORT_ATTRIBUTES, readiness) == 308,
              "travels between hosts");

/* Creates the port with the two names of the record, waits until it has logged in, and describes it in the record.
 * 237: the fabric has that name already; 100 to 105 and 212: what the readiness lacks; 241: the port is there, but has
 * failed. */
RM_API RM_STATUS RM_VPCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
/* The same with the next names that the adapter generates; those that the fabric has already are skipped. 234: all 255
 * are used up; 232, 233: the adapter's counter cannot be read or written, and no port was made; 64: it is busy.
 * Three names make no port and give 1: "***RESET***" and "***reset***" let the counter begin anew, "***READONLY***"
 * only reads it. */
RM_API RM_STATUS RM_VPAutoGenCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
RM_API RM_STATUS RM_VPAutoGenGetNext(HBA_NAME host, HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn);
/* 99: other software has made it. */
RM_API RM_STATUS RM_VPDelete(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort);
/* 7: the list has too little room, its count says what it needs. Not all agents of other hosts tell this of targets: a
 * list that comes back full may lack some. */
RM_API RM_STATUS RM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list);
RM_API RM_STATUS RM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);
/* The caller sets the version. */
RM_API RM_STATUS RM_VPGetAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort,
                                    RM_VPORT_ATTRIBUTES* attributes);
/* readiness: RM_VportReadiness; supported: 1 with VPORT_READY_SUPPORTED, else 0. */
RM_API RM_STATUS RM_VPReadyStatus(HBA_NAME host, HBA_NAME port, uint32_t* readiness, int32_t* supported);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_VPCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
RM_API RM_STATUS LRM_VPAutoGenCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
RM_API RM_STATUS LRM_VPAutoGenGetNext(HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn);
RM_API RM_STATUS LRM_VPDelete(HBA_NAME port, HBA_NAME virtualPort);
RM_API RM_STATUS LRM_VPList(HBA_NAME port, RM_VPORT_LIST* list);
RM_API RM_STATUS LRM_VPListTargets(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);
RM_API RM_STATUS LRM_VPGetAttributes(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_ATTRIBUTES* attributes);
RM_API RM_STATUS LRM_VPReadyStatus(HBA_NAME port, uint32_t* readiness, int32_t* supported);

#endif
