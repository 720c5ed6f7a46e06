/**
 * @file
 * Data centre bridging (DCB) on the ports of converged adapters of remote hosts.
 *
 * DCB lets storage and other traffic share an Ethernet link. These functions do not support ports of this host, because
 * the management service for converged adapters does not exist on this platform.
 *
 * # Terms
 *
 * - The link partner is the port at the other end of the cable, usually that of a switch.
 * - LLDP is the protocol by which a port and its link partner describe themselves to each other.
 * - DCBX uses LLDP to exchange the DCB settings of both ends. A port that is "willing" uses the settings of its link
 *   partner, and not those that are configured on the port.
 * - Each frame has a priority from 0 to 7. Bit n of a bitmap of priorities stands for priority n.
 * - Priority flow control (PFC) stops the traffic of single priorities before frames are lost. FCoE needs it.
 * - A priority group is a set of priorities with a guaranteed share of the bandwidth.
 * - An application is a protocol, for example FCoE or iSCSI, with the priorities that its frames have.
 * - Congestion notification (QCN) lets switches ask a port to send less.
 *
 * # Parameters and records
 *
 * - `host` is the address of a remote host (see RmHost.h).
 * - `port` is the WWPN of an FCoE port, or the MAC address of a NIC or iSCSI port, as RM_GetAllNodeAddr() lists it.
 *   Ports that share a physical port (see CnaHbaAttr559 in RmAttributes.h) also share their DCB settings: a change for
 *   one of them replaces the settings of all.
 * - The caller allocates all records. A function that changes settings sends the whole record. To change only some of
 *   its fields, read the record first.
 * - Fields whose names begin with "spare" are reserved. Set them to 0.
 *
 * # Common failures
 *
 * - RM_STATUS_ERROR_MAL: the remote adapter has refused the request.
 * - RM_STATUS_ERROR_NULL_BUFFER: a pointer is null.
 * - The failures that RmHost.h explains.
 */
#ifndef RM_DCB_H
#define RM_DCB_H

#include "RmTypes.h"

/* ---- Values and features ---- */

/* A port has several sets of values for each feature. A selector names one of them. */
enum RM_CeeSelector {
    CEE_OPERATIONAL = 0,  /* the values that are in force, after negotiation with the link partner */
    CEE_ADMINISTERED = 1, /* the values that are configured on the port */
    CEE_THIRD = 2,        /* the values of the link partner; they exist only for congestion notification */
};

/* The features that a port negotiates by DCBX. */
enum RM_CeeFeatureId { CEE_PFC = 0, CEE_PRIORITY_GROUPS = 1, CEE_APPLICATIONS = 2, CEE_QCN = 3 };

/* The state of one feature of DCB. Each flag is 0 or 1. A change of priority flow control, priority groups or
 * applications can set `bWilling` to 1, whatever value you pass. */
typedef struct RM_CEE_FEATURE {
    uint32_t nFeatureId; /* a value of RM_CeeFeatureId */
    uint32_t bEnabled;
    uint32_t bWilling;   /* 1 if the port accepts the configuration of the link partner */
    uint32_t bAdvertise; /* 1 if the port advertises the feature to the link partner */
    uint32_t bError;     /* 1 if the negotiation has failed; valid only in operational values */
    uint32_t bSync;      /* 1 if the port and the link partner agree; valid only in operational values */
} RM_CEE_FEATURE;

/* ---- LLDP and DCBX ---- */

/* The LLDP settings of a port. Each field is 1 for yes or 0 for no. The fields that end in "TLV" say which descriptions
 * the messages of the port contain. */
typedef struct RM_CEE_LLDP {
    uint32_t TxState; /* sending of LLDP messages */
    uint32_t RxState; /* receiving of LLDP messages */
    uint32_t PortDescriptionTLV;
    uint32_t SystemDescriptionTLV;
    uint32_t SystemNameTLV;
    uint32_t SystemCapabilitiesTLV;
    uint32_t spare[4];
} RM_CEE_LLDP;

/* Whether and how a port negotiates its DCB settings with its link partner. DCBX is the protocol for this. */
typedef struct RM_CEE_DCBX {
    uint32_t DCBXState;        /* 0 for disabled, 1 for enabled */
    uint32_t OperatingVersion; /* the version of DCBX that the port uses; read only */
    uint32_t MaxVersion;       /* the highest version that the port supports; read only */
    uint32_t DCBXMode;         /* the variant of DCBX: 0 for CIN, 1 for CEE */
    uint32_t spare[2];
} RM_CEE_DCBX;

/* The value of DCBXState for a port without DCB. The functions return RM_STATUS_ERROR_NO_DCB for such a port. */
#define CEE_NO_DCB 0xFFFFFFFFu

/**
 * Reads the LLDP settings of a port of a remote host: whether the port sends and receives LLDP messages, and what its
 * own messages contain. LLDP is the protocol by which the port and its link partner, usually a switch, describe
 * themselves to each other.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param lldp Receives the settings. No field needs a value before the call.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_GetLldp(HBA_NAME host, HBA_NAME port, RM_CEE_LLDP* lldp);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetLldp(HBA_NAME port, RM_CEE_LLDP* lldp);

/**
 * Changes the LLDP settings of a port of a remote host: whether the port sends and receives LLDP messages, with which
 * link partners describe themselves to each other, and what its own messages contain.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param lldp The record must contain all settings. So read it with RM_CNA_GetLldp(), and change it. Each field is 1
 *        for yes or 0 for no: `TxState` and `RxState` switch sending and receiving on, and the fields whose names end
 *        in "TLV" select what the messages contain.
 * @return RM_STATUS_OK if the port has the new settings;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is not valid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_SetLldp(HBA_NAME host, HBA_NAME port, const RM_CEE_LLDP* lldp);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetLldp(HBA_NAME port, const RM_CEE_LLDP* lldp);

/**
 * Reads whether DCBX is enabled on a port of a remote host, and which mode and version the port uses. DCBX is the
 * protocol by which the port and its link partner, usually a switch, agree on their settings for data centre bridging
 * (DCB).
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param dcbx Receives the settings. No field needs a value before the call.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_GetDcbxPortVars(HBA_NAME host, HBA_NAME port, RM_CEE_DCBX* dcbx);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetDcbxPortVars(HBA_NAME port, RM_CEE_DCBX* dcbx);

/**
 * Enables or disables DCBX on a port of a remote host, and sets its mode. DCBX is the protocol by which the port and
 * its link partner, usually a switch, agree on their settings for data centre bridging (DCB).
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param dcbx The new settings. Read the record with RM_CNA_GetDcbxPortVars() first, and change only these fields:
 *        `DCBXState` is 1 to enable DCBX, and 0 to disable it. `DCBXMode` is the variant of DCBX: 0 for CIN, 1 for CEE.
 * @return RM_STATUS_OK if the port has the new settings;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is not valid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_SetDcbxPortVars(HBA_NAME host, HBA_NAME port, const RM_CEE_DCBX* dcbx);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetDcbxPortVars(HBA_NAME port, const RM_CEE_DCBX* dcbx);

/* ---- Priority flow control (PFC) ---- */

/* The priorities of a port whose traffic the link partner can pause before frames are lost. */
typedef struct RM_CEE_PFC {
    uint32_t PriorityBitMap; /* the priorities with flow control: bit n stands for priority n */
    RM_CEE_FEATURE feature;
    uint32_t spare[8];
} RM_CEE_PFC;

/**
 * Reads which priorities of a port of a remote host have flow control. The traffic of such a priority can be paused
 * before frames are lost.
 *
 * Better call RM_CNA_GetCEE_Params(), which returns both the values in force and the configured values. This call
 * returns only one of the two sets, and does not say which.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param pfc Receives the settings. Bit n of `PriorityBitMap` is set if priority n has flow control.
 * @param selector Has no effect. Always pass CEE_OPERATIONAL.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_PARAM_VALUE if `selector` is not valid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_GetPFC(HBA_NAME host, HBA_NAME port, RM_CEE_PFC* pfc, uint8_t selector);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetPFC(HBA_NAME port, RM_CEE_PFC* pfc, uint8_t selector);

/**
 * Sets which priorities of a port of a remote host have flow control. The traffic of such a priority can be paused
 * before frames are lost.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param pfc The new settings. Read the present settings with RM_CNA_GetCEE_Params(), change the record
 *        `pfcAdministered`, and pass this record.
 * @return RM_STATUS_OK if the settings are stored. The port may use those of its link partner instead (see `bWilling`);
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is not valid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_SetPFC(HBA_NAME host, HBA_NAME port, const RM_CEE_PFC* pfc);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetPFC(HBA_NAME port, const RM_CEE_PFC* pfc);

/* ---- Priority groups ---- */

#define CEE_PRIORITY_GROUP_COUNT 8

/* The priority groups of a port. Each of the groups 0 to 7 has priorities and a share of the bandwidth. Group 15 has
 * priorities, but no bandwidth limit. */
typedef struct RM_CEE_PG_SETTINGS {
    RM_CEE_FEATURE feature;
    uint32_t spare[4];
    uint32_t Bandwidth[CEE_PRIORITY_GROUP_COUNT];          /* the share of each group, in percent */
    uint32_t PriorityMembership[CEE_PRIORITY_GROUP_COUNT]; /* the priorities of each group, as a bitmap */
    uint32_t NumPGSupported;                               /* how many groups the port supports; read only */
    uint32_t PG15PriorityMembership;                       /* for group 15; ignored without FEATURE_UNLIMITED_GROUP */
    uint32_t spare2[3];
} RM_CEE_PG_SETTINGS;

/**
 * Reads which priorities belong to each priority group of a port of a remote host. A priority group has a guaranteed
 * share of the bandwidth.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param bitmaps Receives 8 bitmaps of priorities, for the groups 0 to 7. Bit n of a bitmap stands for priority n.
 * @param selector CEE_OPERATIONAL for the values that are in force, CEE_ADMINISTERED for those that are configured.
 * @return RM_STATUS_OK if the bitmaps have been read;
 *         RM_STATUS_ERROR_PARAM_VALUE if `selector` is not valid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_GetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, uint32_t* bitmaps, uint8_t selector);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetPGPriorityBitmaps(HBA_NAME port, uint32_t* bitmaps, uint8_t selector);

/**
 * Sets which priorities belong to each priority group of a port of a remote host. A priority group has a guaranteed
 * share of the bandwidth.
 *
 * The call removes all priorities from group 15, a special group without a bandwidth limit. So put its priorities into
 * other groups. To keep priorities in group 15, use RM_CNA_SetPGPriorityBitmapsExt().
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param bitmaps 8 bitmaps of priorities, for the groups 0 to 7. Bit n of a bitmap stands for priority n. Put each
 *        priority into exactly one group.
 * @return RM_STATUS_OK if the groups are stored. The port may use those of its link partner instead (see `bWilling`);
 *         RM_STATUS_ERROR_MAL if the adapter refuses the groups, for example because a priority is in two of them. The
 *         port may then have lost its old groups;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_SetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetPGPriorityBitmaps(HBA_NAME port, const uint32_t* bitmaps);

/**
 * Sets which priorities belong to each priority group of a port of a remote host, including group 15. The groups 0 to 7
 * have a guaranteed share of the bandwidth. Group 15 has no bandwidth limit. Use it only if the port has the capability
 * FEATURE_UNLIMITED_GROUP (see RM_GetHBAFeature()). Otherwise its priorities are lost, although the call succeeds.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param bitmaps 9 bitmaps of priorities: 8 for the groups 0 to 7, then one for group 15. Bit n of a bitmap stands for
 *        priority n. Put each priority into exactly one group.
 * @return RM_STATUS_OK if the groups are stored. The port may use those of its link partner instead (see `bWilling`);
 *         RM_STATUS_ERROR_MAL if the adapter refuses the groups, for example because a priority is in two of them. The
 *         port may then have lost its old groups;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_SetPGPriorityBitmapsExt(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetPGPriorityBitmapsExt(HBA_NAME port, const uint32_t* bitmaps);

/**
 * Reads the share of the bandwidth that each priority group of a port of a remote host has. A priority group is a set
 * of Ethernet priorities.
 *
 * Better call RM_CNA_GetCEE_Params(), which returns both the values in force and the configured values. This call
 * returns only one of the two sets, and does not say which.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param shares Receives 8 shares in percent, for the groups 0 to 7.
 * @param selector Has no effect. Always pass CEE_OPERATIONAL.
 * @return RM_STATUS_OK if the shares have been read;
 *         RM_STATUS_ERROR_PARAM_VALUE if `selector` is not valid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_GetPGBandwidth(HBA_NAME host, HBA_NAME port, uint32_t* shares, uint8_t selector);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetPGBandwidth(HBA_NAME port, uint32_t* shares, uint8_t selector);

/**
 * Sets the share of the bandwidth that each priority group of a port of a remote host has. A priority group is a set of
 * Ethernet priorities.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param shares 8 shares in percent, for the groups 0 to 7. Their sum must not be above 100.
 * @return RM_STATUS_OK if the shares are stored. The port may use those of its link partner instead (see `bWilling`);
 *         RM_STATUS_ERROR_MAL if the adapter refuses the shares. All shares may then be 0;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_SetPGBandwidth(HBA_NAME host, HBA_NAME port, const uint32_t* shares);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetPGBandwidth(HBA_NAME port, const uint32_t* shares);

/**
 * Reads the priorities and the bandwidth of all priority groups of a port of a remote host. A priority group is a set
 * of Ethernet priorities with a guaranteed share of the bandwidth.
 *
 * Better call RM_CNA_GetCEE_Params(), which returns both the values in force and the configured values. This call
 * returns only one of the two sets, and does not say which.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param groups Receives the settings of all groups.
 * @param selector Has no effect. Always pass CEE_OPERATIONAL.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_PARAM_VALUE if `selector` is not valid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_GetPGSetting(HBA_NAME host, HBA_NAME port, RM_CEE_PG_SETTINGS* groups, uint8_t selector);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetPGSetting(HBA_NAME port, RM_CEE_PG_SETTINGS* groups, uint8_t selector);

/**
 * Sets the priorities and the bandwidth of all priority groups of a port of a remote host. A priority group is a set of
 * Ethernet priorities with a guaranteed share of the bandwidth.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param groups The new settings. Read the present settings with RM_CNA_GetCEE_Params(), change the record
 *        `pgAdministered`, and pass this record. `PriorityMembership` contains a bitmap for each group, in which bit n
 *        stands for priority n, and `Bandwidth` its share in percent. Both are 0 for a group that is not used.
 * @return RM_STATUS_OK if the settings are stored. The port may use those of its link partner instead (see `bWilling`);
 *         RM_STATUS_ERROR_MAL if the adapter refuses the groups, for example because a priority is in two of them, or
 *         because the sum of the shares is above 100 percent. The port may then have lost its old groups;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_SetPGSetting(HBA_NAME host, HBA_NAME port, const RM_CEE_PG_SETTINGS* groups);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetPGSetting(HBA_NAME port, const RM_CEE_PG_SETTINGS* groups);

/* ---- Applications ---- */

/* An application, which is a protocol such as FCoE or iSCSI, and the priorities that its frames have. */
typedef struct RM_CEE_APP_ENTRY {
    uint32_t ProtocolSelector; /* says what ProtocolID is: 0 for an Ethertype, 1 for a TCP or UDP port */
    uint32_t ProtocolID;       /* for example 0x8906 for FCoE, 3260 for iSCSI; 0 marks the end of the list */
    uint32_t OUI;              /* identifies the organization that has defined the entry */
    uint32_t PriorityBitMap;   /* bit n stands for priority n */
} RM_CEE_APP_ENTRY;

/* The protocols to which a port assigns priorities, such as FCoE or iSCSI. The list ends at the first entry whose
 * `ProtocolID` is 0, or after 15 entries. */
typedef struct RM_CEE_APP_TLV {
    RM_CEE_FEATURE feature;
    uint32_t spare[4];
    RM_CEE_APP_ENTRY entries[15];
    uint32_t spare2[4];
} RM_CEE_APP_TLV;

/**
 * Reads the applications of a port of a remote host. An application is a protocol, for example FCoE or iSCSI, with the
 * priorities that its frames have.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param tlv Receives the applications. The list ends at the first entry whose `ProtocolID` is 0.
 * @param selector CEE_OPERATIONAL for the values that are in force, CEE_ADMINISTERED for those that are configured.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_PARAM_VALUE if `selector` is not valid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_GetTLV(HBA_NAME host, HBA_NAME port, RM_CEE_APP_TLV* tlv, uint8_t selector);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetTLV(HBA_NAME port, RM_CEE_APP_TLV* tlv, uint8_t selector);

/**
 * Replaces the applications of a port of a remote host, and of all ports that share its physical port. Applications are
 * protocols, for example FCoE or iSCSI, with their priorities. After a failure, some of them may be lost.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param tlv The new list of applications. The record must contain all settings. So read it with RM_CNA_GetTLV() and
 *        the selector CEE_ADMINISTERED, and change it. The `ProtocolID` of an entry is an Ethertype if
 *        `ProtocolSelector` is 0, and a TCP or UDP port if it is 1. Bit n of `PriorityBitMap` stands for priority n.
 *        The list ends at the first entry whose `ProtocolID` is 0.
 * @return RM_STATUS_OK if the list is stored. The port may use that of its link partner instead (see `bWilling`);
 *         RM_STATUS_ERROR_PARAM_VALUE or RM_STATUS_ERROR_MAL if a value is not valid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_SetTLV(HBA_NAME host, HBA_NAME port, const RM_CEE_APP_TLV* tlv);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetTLV(HBA_NAME port, const RM_CEE_APP_TLV* tlv);

/* ---- All settings above together ---- */

/* All DCB settings of a port except those for congestion notification. The records whose names end in "Operational" and
 * "Administered" contain the sets that RM_CeeSelector describes. Those that end in "Third" are reserved. */
typedef struct RM_CEE_PARAMS {
    RM_CEE_LLDP lldp;
    RM_CEE_DCBX dcbx;
    RM_CEE_PFC pfcAdministered;
    RM_CEE_PFC pfcThird;
    RM_CEE_PFC pfcOperational;
    RM_CEE_PG_SETTINGS pgOperational;
    RM_CEE_PG_SETTINGS pgThird;
    RM_CEE_PG_SETTINGS pgAdministered;
    RM_CEE_APP_TLV tlvOperational;
    RM_CEE_APP_TLV tlvThird;
    RM_CEE_APP_TLV tlvAdministered;
    uint32_t defaults; /* see RM_CNA_GetCEE_Params() */
    uint32_t spare[3];
} RM_CEE_PARAMS;

static_assert(sizeof(RM_CEE_LLDP) == 40 && sizeof(RM_CEE_DCBX) == 24 && sizeof(RM_CEE_PFC) == 60,
              "travels between hosts");
static_assert(sizeof(RM_CEE_PG_SETTINGS) == 124 && sizeof(RM_CEE_APP_TLV) == 296, "travels between hosts");
static_assert(sizeof(RM_CEE_PARAMS) == 1520 && offsetof(RM_CEE_PARAMS, defaults) == 1504, "travels between hosts");

/**
 * Reads all settings of a port of a remote host for data centre bridging (DCB), except those for congestion
 * notification.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param params Receives the settings. Before the call, set `defaults` to one of these numbers:
 *        - 0 reads the present settings.
 *        - 1 reads settings that the remote host recommends for the port. They depend on the protocols in the port's
 *          list of applications, for example FCoE or iSCSI. The port keeps its present settings. The recommended
 *          settings are in `lldp`, `dcbx` and the records whose names end in "Administered". Ignore the other records.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_GetCEE_Params(HBA_NAME host, HBA_NAME port, RM_CEE_PARAMS* params);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetCEE_Params(HBA_NAME port, RM_CEE_PARAMS* params);

/**
 * Changes all settings of a port of a remote host for data centre bridging (DCB), except those for congestion
 * notification. After a failure, the port may have some of the new settings.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param params Read the record with RM_CNA_GetCEE_Params() first, and change the settings in it. The port takes over
 *        `lldp`, `dcbx` and the records whose names end in "Administered".
 * @return RM_STATUS_OK if the settings are stored. The port may use those of its link partner instead (see `bWilling`);
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is not valid;
 *         RM_STATUS_ERROR_MAL if the adapter refuses the priority groups (see RM_CNA_SetPGSetting());
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_SetCEE_Params(HBA_NAME host, HBA_NAME port, const RM_CEE_PARAMS* params);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetCEE_Params(HBA_NAME port, const RM_CEE_PARAMS* params);

/* ---- Congestion notification (QCN) ---- */

/* One set of values for congestion notification. */
typedef struct RM_QCN_SETTING {
    uint32_t spare;
    RM_CEE_FEATURE feature;
    uint32_t spare2[4];
    uint32_t CNPVBitMap;  /* the priorities with congestion notification: bit n stands for priority n */
    uint32_t ReadyBitMap; /* the priorities that are ready for congestion notification; read only */
    uint32_t spare3[4];
} RM_QCN_SETTING;

/* All sets of values for congestion notification (see RM_CeeSelector). */
typedef struct RM_QCN_PARAMS {
    uint32_t version; /* received: 1 */
    RM_QCN_SETTING administered;
    RM_QCN_SETTING third; /* the values of the link partner */
    RM_QCN_SETTING operational;
    uint32_t defaults; /* has no effect */
    uint32_t spare[4];
} RM_QCN_PARAMS;

static_assert(sizeof(RM_QCN_SETTING) == 68 && sizeof(RM_QCN_PARAMS) == 228, "travels between hosts");

/**
 * Reads the settings for congestion notification of a port of a remote host and of its link partner, usually a switch.
 * Congestion notification lets switches ask the port to send less.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param params Receives three sets of settings: `administered` are configured, `operational` are in force, and `third`
 *        are those of the link partner. In each set, `CNPVBitMap` contains the priorities with congestion notification:
 *        bit n stands for priority n.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_MAL if the port does not support congestion notification;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_GetQCN_Params(HBA_NAME host, HBA_NAME port, RM_QCN_PARAMS* params);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetQCN_Params(HBA_NAME port, RM_QCN_PARAMS* params);

/**
 * Changes the settings for congestion notification of a port of a remote host. Congestion notification lets switches
 * ask the port to send less.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param administered The new settings. First read the present settings with RM_CNA_GetQCN_Params(). Change the field
 *        `administered` of the record that you receive, and pass a pointer to this field. You can change:
 *        - `feature.bEnabled`: 1 enables congestion notification, 0 disables it.
 *        - `feature.bWilling`: 1 lets the port take over the settings of its link partner.
 *        - `feature.bAdvertise`: 1 lets the port send its settings to the link partner.
 *        - `CNPVBitMap`: the priorities with congestion notification. Bit n stands for priority n. Some hosts ignore
 *          this bitmap.
 * @return RM_STATUS_OK if the settings are stored. The port may use those of its link partner instead;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is not valid;
 *         RM_STATUS_ERROR_MAL if the port does not support congestion notification;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmDcb.h).
 */
RM_API RM_STATUS RM_CNA_SetQCN_Params(HBA_NAME host, HBA_NAME port, const RM_QCN_SETTING* administered);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetQCN_Params(HBA_NAME port, const RM_QCN_SETTING* administered);

#endif
