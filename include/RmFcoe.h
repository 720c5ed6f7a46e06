/**
 * @file
 * FCoE ports, and the FCoE forwarders (FCF) through which they reach the Fibre Channel network.
 *
 * Parameters and records that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of an FCoE port. A port of this host is found by its WWPN alone, whatever `host` is.
 * - The caller allocates all records. No pointer may be null.
 * - Fields whose names begin with "spare" are reserved. Set them to 0.
 *
 * Common failures of all functions:
 * - RM_STATUS_ERROR_NULL_BUFFER if a pointer is null.
 * - RM_STATUS_ERROR_WWN_FORMAT from an LRM function if this host does not have the port.
 */
#ifndef RM_FCOE_H
#define RM_FCOE_H

#include "RmTypes.h"

/* ---- Settings with which a port searches for forwarders (FIP, the FCoE initialization protocol) ---- */

typedef struct RM_FCOE_FIP_PARAMS {
    uint8_t version; /* 1 */
    uint8_t spare[3];
    uint8_t FCMap[3];  /* the FC-MAP value, most significant byte first */
    uint8_t VLanValid; /* 1 if VLanId is set */
    uint16_t VLanId;
    uint8_t spare2[2];
} RM_FCOE_FIP_PARAMS;

static_assert(sizeof(RM_FCOE_FIP_PARAMS) == 12 && offsetof(RM_FCOE_FIP_PARAMS, VLanId) == 8, "travels between hosts");

/**
 * Reads the settings with which a port searches for forwarders.
 *
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port is not an FCoE port;
 *         another code if the driver cannot read the settings;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_FCOE_GetFIPParams(HBA_NAME host, HBA_NAME port, RM_FCOE_FIP_PARAMS* params);

/** Like RM_CNA_FCOE_GetFIPParams(), for a port of this host. */
RM_API RM_STATUS LRM_CNA_FCOE_GetFIPParams(HBA_NAME port, RM_FCOE_FIP_PARAMS* params);

/**
 * Changes the settings with which a port searches for forwarders.
 *
 * A remote host accepts this change without a login, even under secure management.
 *
 * @return RM_STATUS_OK if the port has the new settings;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port is not an FCoE port;
 *         another code if the driver refuses the settings;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_FCOE_SetFIPParams(HBA_NAME host, HBA_NAME port, const RM_FCOE_FIP_PARAMS* params);

/** Like RM_CNA_FCOE_SetFIPParams(), for a port of this host. */
RM_API RM_STATUS LRM_CNA_FCOE_SetFIPParams(HBA_NAME port, const RM_FCOE_FIP_PARAMS* params);

/* ---- Connect list: the fabric and the switch at which a port may log in ---- */

enum RM_FcfConnectFlag { FCF_CONNECT_FABRIC_NAME = 0x08, FCF_CONNECT_SWITCH_NAME = 0x10 };

typedef struct RM_FCF_CONNECT_ENTRY {
    uint32_t flags; /* a combination of RM_FcfConnectFlag, which says which names are given */
    uint16_t vlan_id;
    uint8_t spare[2];
    HBA_NAME fabric_name; /* eight bytes 0xFF stand for any fabric */
    HBA_NAME switch_name; /* eight bytes 0xFF stand for any switch */
    uint8_t spare2[4];
} RM_FCF_CONNECT_ENTRY;

typedef struct RM_FCF_CONNECT_LIST {
    uint8_t version; /* must be 1 */
    uint8_t numberOfEntries;
    uint8_t maxNumOfEntries; /* how many entries the port can have */
    uint8_t spare;
    RM_FCF_CONNECT_ENTRY entries[];
} RM_FCF_CONNECT_LIST;

/**
 * Reads the connect list of a port.
 *
 * @param list Must have memory for one entry. `numberOfEntries` is 1 after the call if the port has a connect list,
 *        otherwise 0. Its value before the call has no effect.
 * @return RM_STATUS_OK if the list has been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port is not an FCoE port;
 *         another code if the driver cannot read the list;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_FCOE_GetFCFConnectList(HBA_NAME host, HBA_NAME port, RM_FCF_CONNECT_LIST* list);

/** Like RM_CNA_FCOE_GetFCFConnectList(), for a port of this host. */
RM_API RM_STATUS LRM_CNA_FCOE_GetFCFConnectList(HBA_NAME port, RM_FCF_CONNECT_LIST* list);

/**
 * Replaces the connect list of a port.
 *
 * @param list For a port of this host, only the first entry is used, and the library sets its `flags` according to the
 *        names. An empty list lets the port log in everywhere. For a remote port, the caller sets `flags`, and the list
 *        must have at least one entry.
 * @return RM_STATUS_OK if the port has the new list;
 *         RM_STATUS_ERROR_NO_FCF_ENTRY if the port is a remote port and the list is empty;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port is not an FCoE port;
 *         another code if the driver refuses the list;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_FCOE_SetFCFConnectList(HBA_NAME host, HBA_NAME port, const RM_FCF_CONNECT_LIST* list);

/** Like RM_CNA_FCOE_SetFCFConnectList(), for a port of this host. */
RM_API RM_STATUS LRM_CNA_FCOE_SetFCFConnectList(HBA_NAME port, const RM_FCF_CONNECT_LIST* list);

/* ---- Forwarders that a port has found ---- */

typedef struct RM_FCF_ENTRY {
    HBA_NAME fabric_name;
    HBA_NAME switch_name;
    uint8_t Mac[6];
    uint16_t State;    /* as the driver reports it */
    uint8_t data[512]; /* as the driver reports it */
    uint8_t FCMap[3];
    uint8_t spare;
    uint32_t LKA_Period; /* time between two keep-alive messages, as the driver reports it */
    uint8_t spare2[2];
    uint16_t Priority;
    uint8_t spare3[4];
} RM_FCF_ENTRY;

typedef struct RM_FCF_LIST {
    uint32_t count;
    uint32_t ActiveFCFs; /* number of forwarders that the port uses */
    RM_FCF_ENTRY entries[];
} RM_FCF_LIST;

static_assert(sizeof(RM_FCF_CONNECT_ENTRY) == 28 && offsetof(RM_FCF_CONNECT_LIST, entries) == 4,
              "travels between hosts");
static_assert(sizeof(RM_FCF_ENTRY) == 552 && offsetof(RM_FCF_ENTRY, Priority) == 546, "travels between hosts");

/**
 * Lists the forwarders that a port has found.
 *
 * @param list `count` is the capacity before the call, and the number of forwarders after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_LIBKDL (port of this host) or RM_STATUS_ERROR_MORE_DATA (remote port) if the list is too
 *         small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_LIBKDL also if the driver cannot read the list. `count` is then not above the capacity;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port is not an FCoE port;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_FCOE_GetFcfList(HBA_NAME host, HBA_NAME port, RM_FCF_LIST* list);

/** Like RM_CNA_FCOE_GetFcfList(), for a port of this host. */
RM_API RM_STATUS LRM_CNA_FCOE_GetFcfList(HBA_NAME port, RM_FCF_LIST* list);

#endif
