/**
 * @file
 * FCoE ports, and the forwarders through which they reach the Fibre Channel network. These functions support ports of
 * this host and of remote hosts.
 *
 * # Terms
 *
 * - FCoE carries Fibre Channel over Ethernet.
 * - A forwarder (FCF) connects Ethernet with the Fibre Channel network. It is usually a part of a switch. An FCoE port
 *   reaches its disks through a forwarder.
 * - FIP is the protocol by which a port finds forwarders and logs in to one of them.
 * - The connect list of a port names the Fibre Channel network (fabric) and the switch at which the port may log in.
 *   Without it, the port chooses among all forwarders.
 *
 * # Parameters
 *
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of an FCoE port. If this host has a port with this WWPN, the function uses that port, even if
 *   `host` is a remote host.
 * - The caller allocates all records. Fields whose names begin with "spare" are reserved. Set them to 0.
 *
 * # Common failures
 *
 * All failures that RmHost.h explains, and:
 * - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED: the port is not an FCoE port.
 * - RM_STATUS_ERROR_NULL_BUFFER: a pointer is null.
 * - RM_STATUS_ERROR_WWN_FORMAT: an LRM function has not found the port on this host.
 * - Any other code: the driver cannot carry out the request. The code is then one of the driver, and RmStatus.h does
 *   not explain it.
 */
#ifndef RM_FCOE_H
#define RM_FCOE_H

#include "RmTypes.h"

/* ---- FIP settings ---- */

/* The settings with which a port searches for forwarders. */
typedef struct RM_FCOE_FIP_PARAMS {
    uint8_t version; /* always 1, also in a record that you fill in yourself */
    uint8_t spare[3];
    uint8_t FCMap[3];  /* FC-MAP, the first half of the port's MAC address for FCoE, most significant byte first */
    uint8_t VLanValid; /* 1 if VLanId contains a VLAN, otherwise 0 */
    uint16_t VLanId;   /* the VLAN for FCoE, 1 to 4094; the functions do not check it */
    uint8_t spare2[2];
} RM_FCOE_FIP_PARAMS;

static_assert(sizeof(RM_FCOE_FIP_PARAMS) == 12 && offsetof(RM_FCOE_FIP_PARAMS, VLanId) == 8, "travels between hosts");

/**
 * Reads the settings with which an FCoE port searches for forwarders. Forwarders connect the port to the Fibre Channel
 * network.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the FCoE port.
 * @param params Receives the settings: the VLAN, and the FC-MAP, which is the first half of the port's MAC address for
 *        FCoE. The values before the call have no effect.
 * @return RM_STATUS_OK if the record has been filled;
 *         or a common failure (see RmFcoe.h).
 */
RM_API RM_STATUS RM_CNA_FCOE_GetFIPParams(HBA_NAME host, HBA_NAME port, RM_FCOE_FIP_PARAMS* params);

/** Reads the settings with which an FCoE port of this host searches for forwarders, like RM_CNA_FCOE_GetFIPParams(). */
RM_API RM_STATUS LRM_CNA_FCOE_GetFIPParams(HBA_NAME port, RM_FCOE_FIP_PARAMS* params);

/**
 * Changes the settings with which an FCoE port searches for forwarders. Forwarders connect the port to the Fibre
 * Channel network.
 *
 * The port may have to find a forwarder again. Until then, the disks behind it cannot be reached.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the FCoE port.
 * @param params The record must contain all settings. So read it with RM_CNA_FCOE_GetFIPParams(), and change it:
 *        - `VLanValid`: 1 if the port has to use the VLAN `VLanId`, or 0 if no VLAN is set. If the connect list of the
 *          port contains a VLAN, change it there, too (see RM_CNA_FCOE_SetFCFConnectList()).
 *        - `FCMap`: the FC-MAP, which is the first half of the port's MAC address for FCoE. It is usually 0x0E, 0xFC,
 *          0x00.
 * @return RM_STATUS_OK if the port has the new settings;
 *         or a common failure (see RmFcoe.h).
 */
RM_API RM_STATUS RM_CNA_FCOE_SetFIPParams(HBA_NAME host, HBA_NAME port, const RM_FCOE_FIP_PARAMS* params);

/**
 * Changes the settings with which an FCoE port of this host searches for forwarders, like RM_CNA_FCOE_SetFIPParams().
 */
RM_API RM_STATUS LRM_CNA_FCOE_SetFIPParams(HBA_NAME port, const RM_FCOE_FIP_PARAMS* params);

/* ---- Connect list ---- */

/* Flags of RM_FCF_CONNECT_ENTRY. Each says that the port may log in only at the fabric or at the switch that the entry
 * names. */
enum RM_FcfConnectFlag { FCF_CONNECT_FABRIC_NAME = 0x08, FCF_CONNECT_SWITCH_NAME = 0x10 };

/* An entry of a connect list: the fabric and the switch at which an FCoE port may log in. */
typedef struct RM_FCF_CONNECT_ENTRY {
    uint32_t flags; /* RM_FcfConnectFlag, 0x20 if vlan_id contains a VLAN, and bits that you can ignore */
    uint16_t vlan_id;
    uint8_t spare[2];
    HBA_NAME fabric_name; /* eight bytes 0xFF stand for any fabric */
    HBA_NAME switch_name; /* eight bytes 0xFF stand for any switch */
    uint8_t spare2[4];
} RM_FCF_CONNECT_ENTRY;

/* The connect list of an FCoE port: the fabric and the switch at which the port may log in. */
typedef struct RM_FCF_CONNECT_LIST {
    uint8_t version;         /* always 1, also in a list that you fill in yourself */
    uint8_t numberOfEntries; /* 0 or 1: the functions support only one entry */
    uint8_t maxNumOfEntries; /* how many entries the port supports */
    uint8_t spare;
    RM_FCF_CONNECT_ENTRY entries[];
} RM_FCF_CONNECT_LIST;

/**
 * Reads the connect list of an FCoE port: the fabric and the switch at which the port may log in.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the FCoE port.
 * @param list Must have memory for one entry. The values before the call have no effect. The port may log in at every
 *        fabric and switch if `numberOfEntries` is 0 after the call, or if both names are eight bytes of 0xFF.
 * @return RM_STATUS_OK if the list has been read;
 *         or a common failure (see RmFcoe.h).
 */
RM_API RM_STATUS RM_CNA_FCOE_GetFCFConnectList(HBA_NAME host, HBA_NAME port, RM_FCF_CONNECT_LIST* list);

/**
 * Reads the fabric and the switch at which an FCoE port of this host may log in, like RM_CNA_FCOE_GetFCFConnectList().
 */
RM_API RM_STATUS LRM_CNA_FCOE_GetFCFConnectList(HBA_NAME port, RM_FCF_CONNECT_LIST* list);

/**
 * Replaces the connect list of an FCoE port: the fabric and the switch at which the port may log in.
 *
 * The port may have to find a forwarder again. Until then, the disks behind it cannot be reached.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the FCoE port.
 * @param list Set `version` and `numberOfEntries` to 1, and fill in the entry. RM_CNA_FCOE_GetFcfList() lists the names
 *        of fabrics and switches. Set a name that you do not need to eight bytes of 0xFF. To allow every fabric and
 *        switch again, do this with both names, and set `flags` to 0. Otherwise, `flags` is a combination of these
 *        numbers:
 *        - FCF_CONNECT_FABRIC_NAME if `fabric_name` is the name of a fabric.
 *        - FCF_CONNECT_SWITCH_NAME if `switch_name` is the name of a switch.
 *        - 0x20, a flag without a name: the port may log in only through the VLAN `vlan_id`.
 * @return RM_STATUS_OK if the port has the new list;
 *         RM_STATUS_ERROR_NO_FCF_ENTRY if the port belongs to a remote host and `numberOfEntries` is 0;
 *         or a common failure (see RmFcoe.h).
 */
RM_API RM_STATUS RM_CNA_FCOE_SetFCFConnectList(HBA_NAME host, HBA_NAME port, const RM_FCF_CONNECT_LIST* list);

/**
 * Sets the fabric and the switch at which an FCoE port of this host may log in, like RM_CNA_FCOE_SetFCFConnectList().
 *
 * @param list Replaces the old list. Set `version` and `numberOfEntries` to 1, and fill in the entry. Eight bytes of
 *        0xFF stand for any fabric or any switch.
 */
RM_API RM_STATUS LRM_CNA_FCOE_SetFCFConnectList(HBA_NAME port, const RM_FCF_CONNECT_LIST* list);

/* ---- Forwarders that a port has found ---- */

/* A forwarder (FCF) that an FCoE port has found. It connects the port to the Fibre Channel network. */
typedef struct RM_FCF_ENTRY {
    HBA_NAME fabric_name;
    HBA_NAME switch_name;
    uint8_t Mac[6];
    uint16_t State;    /* a number of the driver; its values are not documented */
    uint8_t data[512]; /* further data of the driver; their format is not documented, so ignore them */
    uint8_t FCMap[3];  /* FC-MAP, the first half of the MAC addresses for FCoE; most significant byte first */
    uint8_t spare;
    uint32_t LKA_Period; /* time between two keep-alive messages; the driver does not document the unit */
    uint8_t spare2[2];
    uint16_t Priority; /* as the forwarder advertises it; ports prefer lower values */
    uint8_t spare3[4];
} RM_FCF_ENTRY;

/* The forwarders that an FCoE port has found. */
typedef struct RM_FCF_LIST {
    uint32_t count;      /* before a call the capacity of `entries`, after it the number of forwarders */
    uint32_t ActiveFCFs; /* number of forwarders that the port uses */
    RM_FCF_ENTRY entries[];
} RM_FCF_LIST;

static_assert(sizeof(RM_FCF_CONNECT_ENTRY) == 28 && offsetof(RM_FCF_CONNECT_LIST, entries) == 4,
              "travels between hosts");
static_assert(sizeof(RM_FCF_ENTRY) == 552 && offsetof(RM_FCF_ENTRY, Priority) == 546, "travels between hosts");

/**
 * Lists the forwarders that an FCoE port has found. Forwarders connect the port to the Fibre Channel network.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the FCoE port.
 * @param list Receives the forwarders. Before the call, set `count` to the capacity, for example 8. The list then needs
 *        sizeof(RM_FCF_LIST) + `count` * sizeof(RM_FCF_ENTRY) bytes. After the call, `count` is the number of
 *        forwarders.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small for a remote port. `count` is then the capacity that is
 *         needed;
 *         RM_STATUS_ERROR_LIBKDL if the driver has not returned the forwarders of a port of this host. If `count` is
 *         now larger than before the call, the list was too small: repeat the call with this capacity;
 *         RM_STATUS_ERROR_LINK_DOWN if the port has no link;
 *         or a common failure (see RmFcoe.h).
 */
RM_API RM_STATUS RM_CNA_FCOE_GetFcfList(HBA_NAME host, HBA_NAME port, RM_FCF_LIST* list);

/**
 * Lists the forwarders that an FCoE port of this host has found, like RM_CNA_FCOE_GetFcfList().
 *
 * @param list Receives the forwarders. Before the call, set `count` to the number of entries for which the list has
 *        memory.
 */
RM_API RM_STATUS LRM_CNA_FCOE_GetFcfList(HBA_NAME port, RM_FCF_LIST* list);

#endif
