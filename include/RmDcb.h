/**
 * @file
 * Data centre bridging (DCB) on the ports of converged adapters: LLDP, DCBX, priority flow control, priority groups,
 * applications and congestion notification.
 *
 * The functions manage ports of remote hosts. They do not support ports of this host.
 *
 * Parameters and records that the functions share:
 * - `host` is the address of a remote host (see RmHost.h).
 * - `port` is the WWPN of an FCoE port, or the MAC address of a NIC or iSCSI port, followed by two zero bytes.
 * - The caller allocates all records. No pointer may be null; otherwise the call returns RM_STATUS_ERROR_NULL_BUFFER.
 * - In a bitmap of priorities, bit n stands for priority n.
 * - Fields whose names begin with "spare" are reserved. Set them to 0.
 */
#ifndef RM_DCB_H
#define RM_DCB_H

#include "RmTypes.h"

/* ---- Values and features ---- */

/* A port has several sets of values. A selector names one of them. */
enum RM_CeeSelector {
    CEE_OPERATIONAL = 0,  /* the values that are in force, after negotiation with the link partner */
    CEE_ADMINISTERED = 1, /* the values that are configured on the port */
    CEE_THIRD = 2,        /* the values of the link partner; they exist only for congestion notification */
};

enum RM_CeeFeatureId { CEE_PFC = 0, CEE_PRIORITY_GROUPS = 1, CEE_APPLICATIONS = 2, CEE_QCN = 3 };

typedef struct RM_CEE_FEATURE {
    uint32_t nFeatureId; /* a value of RM_CeeFeatureId */
    uint32_t bEnabled;
    uint32_t bWilling;   /* 1 if the port accepts the configuration of the link partner */
    uint32_t bAdvertise; /* 1 if the port advertises the feature to the link partner */
    uint32_t bError;     /* 1 if the negotiation has failed; only in operational values */
    uint32_t bSync;      /* 1 if the port and the link partner agree; only in operational values */
} RM_CEE_FEATURE;

/* ---- LLDP and DCBX ---- */

/* Each field is 1 if the port uses or sends the item, otherwise 0. */
typedef struct RM_CEE_LLDP {
    uint32_t TxState; /* sending of LLDP messages */
    uint32_t RxState; /* receiving of LLDP messages */
    uint32_t PortDescriptionTLV;
    uint32_t SystemDescriptionTLV;
    uint32_t SystemNameTLV;
    uint32_t SystemCapabilitiesTLV;
    uint32_t spare[4];
} RM_CEE_LLDP;

typedef struct RM_CEE_DCBX {
    uint32_t DCBXState;        /* 0 for disabled, 1 for enabled, CEE_NO_DCB if the port does not support DCB */
    uint32_t OperatingVersion; /* read only */
    uint32_t MaxVersion;       /* read only */
    uint32_t DCBXMode;         /* 0 for CIN, 1 for CEE */
    uint32_t spare[2];
} RM_CEE_DCBX;

#define CEE_NO_DCB 0xFFFFFFFFu

/**
 * Reads what a port sends and receives by LLDP.
 *
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_GetLldp(HBA_NAME host, HBA_NAME port, RM_CEE_LLDP* lldp);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetLldp(HBA_NAME port, RM_CEE_LLDP* lldp);

/**
 * Changes what a port sends and receives by LLDP.
 *
 * @return RM_STATUS_OK if the port has the new settings;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is invalid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_SetLldp(HBA_NAME host, HBA_NAME port, const RM_CEE_LLDP* lldp);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetLldp(HBA_NAME port, const RM_CEE_LLDP* lldp);

/**
 * Reads whether DCBX is enabled on a port, and in which mode and version it runs.
 *
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_GetDcbxPortVars(HBA_NAME host, HBA_NAME port, RM_CEE_DCBX* dcbx);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetDcbxPortVars(HBA_NAME port, RM_CEE_DCBX* dcbx);

/**
 * Enables or disables DCBX on a port, and sets its mode.
 *
 * @return RM_STATUS_OK if the port has the new settings;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is invalid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_SetDcbxPortVars(HBA_NAME host, HBA_NAME port, const RM_CEE_DCBX* dcbx);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetDcbxPortVars(HBA_NAME port, const RM_CEE_DCBX* dcbx);

/* ---- Priority flow control (PFC) ---- */

typedef struct RM_CEE_PFC {
    uint32_t PriorityBitMap; /* the priorities with flow control */
    RM_CEE_FEATURE feature;
    uint32_t spare[8];
} RM_CEE_PFC;

/**
 * Reads the priorities of a port that have flow control.
 *
 * @param selector A value of RM_CeeSelector. It has no effect, because the remote host chooses which set of values it
 *        returns. To read a certain set, use RM_CNA_GetCEE_Params().
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_PARAM_VALUE if `selector` is above CEE_THIRD;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_GetPFC(HBA_NAME host, HBA_NAME port, RM_CEE_PFC* pfc, uint8_t selector);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetPFC(HBA_NAME port, RM_CEE_PFC* pfc, uint8_t selector);

/**
 * Configures the priorities of a port that have flow control.
 *
 * @return RM_STATUS_OK if the port has the new settings;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is invalid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_SetPFC(HBA_NAME host, HBA_NAME port, const RM_CEE_PFC* pfc);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetPFC(HBA_NAME port, const RM_CEE_PFC* pfc);

/* ---- Priority groups. Each of the groups 0 to 7 has priorities and a share of the bandwidth. Group 15 has priorities,
 * but no bandwidth limit. ---- */

#define CEE_PRIORITY_GROUP_COUNT 8

typedef struct RM_CEE_PG_SETTINGS {
    RM_CEE_FEATURE feature;
    uint32_t spare[4];
    uint32_t Bandwidth[CEE_PRIORITY_GROUP_COUNT];          /* the share of each group, in percent */
    uint32_t PriorityMembership[CEE_PRIORITY_GROUP_COUNT]; /* the priorities of each group, as a bitmap */
    uint32_t NumPGSupported;                               /* read only */
    uint32_t PG15PriorityMembership;                       /* the priorities of group 15, as a bitmap */
    uint32_t spare2[3];
} RM_CEE_PG_SETTINGS;

/**
 * Reads the priorities of each priority group of a port.
 *
 * @param bitmaps Receives 8 bitmaps of priorities, for the groups 0 to 7.
 * @param selector CEE_OPERATIONAL or CEE_ADMINISTERED.
 * @return RM_STATUS_OK if the bitmaps have been read;
 *         RM_STATUS_ERROR_PARAM_VALUE if `selector` has another value;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_GetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, uint32_t* bitmaps, uint8_t selector);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetPGPriorityBitmaps(HBA_NAME port, uint32_t* bitmaps, uint8_t selector);

/**
 * Configures the priorities of each priority group of a port.
 *
 * The call removes all priorities from group 15. To give this group priorities, use RM_CNA_SetPGPriorityBitmapsExt().
 *
 * @param bitmaps 8 bitmaps of priorities, for the groups 0 to 7.
 * @return RM_STATUS_OK if the port has the new groups;
 *         RM_STATUS_ERROR_MAL if the adapter refuses the groups, for example because a priority is in two of them;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_SetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetPGPriorityBitmaps(HBA_NAME port, const uint32_t* bitmaps);

/**
 * Like RM_CNA_SetPGPriorityBitmaps(), but also sets the priorities of group 15.
 *
 * @param bitmaps 9 bitmaps of priorities: 8 for the groups 0 to 7, then one for group 15.
 */
RM_API RM_STATUS RM_CNA_SetPGPriorityBitmapsExt(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetPGPriorityBitmapsExt(HBA_NAME port, const uint32_t* bitmaps);

/**
 * Reads the share of the bandwidth that each priority group of a port has.
 *
 * @param shares Receives 8 shares in percent, for the groups 0 to 7.
 * @param selector A value of RM_CeeSelector. It has no effect, because the remote host chooses which set of values it
 *        returns. To read a certain set, use RM_CNA_GetCEE_Params().
 * @return RM_STATUS_OK if the shares have been read;
 *         RM_STATUS_ERROR_PARAM_VALUE if `selector` is above CEE_THIRD;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_GetPGBandwidth(HBA_NAME host, HBA_NAME port, uint32_t* shares, uint8_t selector);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetPGBandwidth(HBA_NAME port, uint32_t* shares, uint8_t selector);

/**
 * Configures the share of the bandwidth that each priority group of a port has.
 *
 * @param shares 8 shares in percent, for the groups 0 to 7. Together they must not be above 100.
 * @return RM_STATUS_OK if the port has the new shares;
 *         RM_STATUS_ERROR_MAL if the adapter refuses the shares;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_SetPGBandwidth(HBA_NAME host, HBA_NAME port, const uint32_t* shares);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetPGBandwidth(HBA_NAME port, const uint32_t* shares);

/**
 * Reads all settings of the priority groups of a port.
 *
 * @param selector A value of RM_CeeSelector. It has no effect, because the remote host chooses which set of values it
 *        returns. To read a certain set, use RM_CNA_GetCEE_Params().
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_PARAM_VALUE if `selector` is above CEE_THIRD;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_GetPGSetting(HBA_NAME host, HBA_NAME port, RM_CEE_PG_SETTINGS* groups, uint8_t selector);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetPGSetting(HBA_NAME port, RM_CEE_PG_SETTINGS* groups, uint8_t selector);

/**
 * Configures all settings of the priority groups of a port.
 *
 * A remote host accepts this change without a login, even under secure management.
 *
 * @return RM_STATUS_OK if the port has the new settings;
 *         RM_STATUS_ERROR_MAL if the adapter refuses the groups, for example because a priority is in two of them or
 *         because the shares are above 100 percent together;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_SetPGSetting(HBA_NAME host, HBA_NAME port, const RM_CEE_PG_SETTINGS* groups);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetPGSetting(HBA_NAME port, const RM_CEE_PG_SETTINGS* groups);

/* ---- Applications ---- */

/* The priorities of an application. */
typedef struct RM_CEE_APP_ENTRY {
    uint32_t ProtocolSelector; /* says what ProtocolID is: 0 for an Ethertype, 1 for a TCP or UDP port */
    uint32_t ProtocolID;       /* 0 marks the end of the list */
    uint32_t OUI;
    uint32_t PriorityBitMap;
} RM_CEE_APP_ENTRY;

typedef struct RM_CEE_APP_TLV {
    RM_CEE_FEATURE feature;
    uint32_t spare[4];
    RM_CEE_APP_ENTRY entries[15];
    uint32_t spare2[4];
} RM_CEE_APP_TLV;

/**
 * Reads the applications of a port and their priorities.
 *
 * @param selector CEE_OPERATIONAL or CEE_ADMINISTERED.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_PARAM_VALUE if `selector` has another value;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_GetTLV(HBA_NAME host, HBA_NAME port, RM_CEE_APP_TLV* tlv, uint8_t selector);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetTLV(HBA_NAME port, RM_CEE_APP_TLV* tlv, uint8_t selector);

/**
 * Replaces the applications of a port and their priorities.
 *
 * @return RM_STATUS_OK if the port has the new applications;
 *         RM_STATUS_ERROR_PARAM_VALUE or RM_STATUS_ERROR_MAL if a value is invalid;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_SetTLV(HBA_NAME host, HBA_NAME port, const RM_CEE_APP_TLV* tlv);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetTLV(HBA_NAME port, const RM_CEE_APP_TLV* tlv);

/* ---- All settings above together ---- */

/* Names that end in "Third" are reserved. */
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
 * Reads all DCB settings of a port except those for congestion notification.
 *
 * @param params Set `defaults` before the call: 0 reads the present settings, 1 reads the default settings of the port.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_GetCEE_Params(HBA_NAME host, HBA_NAME port, RM_CEE_PARAMS* params);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetCEE_Params(HBA_NAME port, RM_CEE_PARAMS* params);

/**
 * Configures all DCB settings of a port except those for congestion notification.
 *
 * After a failure, the port may have some of the new settings.
 *
 * @param params The port takes `lldp`, `dcbx` and the records whose names end in "Administered".
 * @return RM_STATUS_OK if the port has the new settings;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is invalid;
 *         RM_STATUS_ERROR_MAL if the adapter refuses the priority groups. See RM_CNA_SetPGSetting();
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_SetCEE_Params(HBA_NAME host, HBA_NAME port, const RM_CEE_PARAMS* params);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetCEE_Params(HBA_NAME port, const RM_CEE_PARAMS* params);

/* ---- Congestion notification (QCN) ---- */

typedef struct RM_QCN_SETTING {
    uint32_t spare;
    RM_CEE_FEATURE feature;
    uint32_t spare2[4];
    uint32_t CNPVBitMap;  /* the priorities with congestion notification */
    uint32_t ReadyBitMap; /* the priorities that are ready for congestion notification; read only */
    uint32_t spare3[4];
} RM_QCN_SETTING;

typedef struct RM_QCN_PARAMS {
    uint32_t version; /* 1 */
    RM_QCN_SETTING administered;
    RM_QCN_SETTING third; /* the settings of the link partner */
    RM_QCN_SETTING operational;
    uint32_t defaults; /* has no effect */
    uint32_t spare[4];
} RM_QCN_PARAMS;

static_assert(sizeof(RM_QCN_SETTING) == 68 && sizeof(RM_QCN_PARAMS) == 228, "travels between hosts");

/**
 * Reads the settings for congestion notification of a port and of its link partner.
 *
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_MAL if the port does not support congestion notification;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_GetQCN_Params(HBA_NAME host, HBA_NAME port, RM_QCN_PARAMS* params);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetQCN_Params(HBA_NAME port, RM_QCN_PARAMS* params);

/**
 * Configures congestion notification on a port.
 *
 * A remote host accepts this change without a login, even under secure management.
 *
 * @return RM_STATUS_OK if the port has the new settings;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is invalid;
 *         RM_STATUS_ERROR_MAL if the port does not support congestion notification;
 *         RM_STATUS_ERROR_NO_DCB if the port does not support DCB;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_SetQCN_Params(HBA_NAME host, HBA_NAME port, const RM_QCN_SETTING* administered);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_SetQCN_Params(HBA_NAME port, const RM_QCN_SETTING* administered);

#endif
