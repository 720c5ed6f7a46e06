/* Data centre bridging on the ports of converged adapters. "Spare" words are 0 and stay as they are. */
#ifndef RM_DCB_H
#define RM_DCB_H

#include "RmTypes.h"

/* Which of a port's values a reading call returns. */
enum RM_CeeSelector {
    CEE_OPERATIONAL = 0,  /* in force after negotiation with the link partner */
    CEE_ADMINISTERED = 1, /* configured on the port */
    CEE_THIRD = 2,        /* congestion notification alone has such values */
};

enum RM_CeeFeatureId { CEE_PFC = 0, CEE_PRIORITY_GROUPS = 1, CEE_APPLICATIONS = 2, CEE_QCN = 3 };

typedef struct RM_CEE_FEATURE {
    uint32_t nFeatureId; /* RM_CeeFeatureId */
    uint32_t bEnabled;
    uint32_t bWilling; /* to take over the link partner's configuration */
    uint32_t bAdvertise;
    uint32_t bError; /* of the negotiation; this and the next for operational values only */
    uint32_t bSync;
} RM_CEE_FEATURE;

/* What the port transmits by LLDP. */
typedef struct RM_CEE_LLDP {
    uint32_t TxState;
    uint32_t RxState;
    uint32_t PortDescriptionTLV;
    uint32_t SystemDescriptionTLV;
    uint32_t SystemNameTLV;
    uint32_t SystemCapabilitiesTLV;
    uint32_t spare[4];
} RM_CEE_LLDP;

typedef struct RM_CEE_DCBX {
    uint32_t DCBXState; /* CEE_NO_DCB: the port has none */
    uint32_t OperatingVersion;
    uint32_t MaxVersion;
    uint32_t DCBXMode;
    uint32_t spare[2];
} RM_CEE_DCBX;

#define CEE_NO_DCB 0xFFFFFFFFu

/* Flow control by priority. In bitmaps of priorities bit n stands for priority n. */
typedef struct RM_CEE_PFC {
    uint32_t PriorityBitMap;
    RM_CEE_FEATURE feature;
    uint32_t spare[8];
} RM_CEE_PFC;

#define CEE_PRIORITY_GROUP_COUNT 8

typedef struct RM_CEE_PG_SETTINGS {
    RM_CEE_FEATURE feature;
    uint32_t spare[4];
    uint32_t Bandwidth[CEE_PRIORITY_GROUP_COUNT]; /* percent */
    uint32_t PriorityMembership[CEE_PRIORITY_GROUP_COUNT];
    uint32_t NumPGSupported;
    uint32_t PG15PriorityMembership; /* of the group without a limit */
    uint32_t spare2[3];
} RM_CEE_PG_SETTINGS;

typedef struct RM_CEE_APP_ENTRY {
    uint32_t ProtocolSelector; /* 0 Ethertype, 1 TCP or UDP port */
    uint32_t ProtocolID;       /* 0 ends the list */
    uint32_t OUI;
    uint32_t PriorityBitMap;
} RM_CEE_APP_ENTRY;

typedef struct RM_CEE_APP_TLV {
    RM_CEE_FEATURE feature;
    uint32_t spare[4];
    RM_CEE_APP_ENTRY entries[15];
    uint32_t spare2[4];
} RM_CEE_APP_TLV;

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
    uint32_t defaults; /* 1: asks for the port's default settings */
    uint32_t spare[3];
} RM_CEE_PARAMS;

static_assert(sizeof(RM_CEE_LLDP) == 40 && sizeof(RM_CEE_DCBX) == 24 && sizeof(RM_CEE_PFC) == 60,
              "travels between hosts");
static_assert(sizeof(RM_CEE_PG_SETTINGS) == 124 && sizeof(RM_CEE_APP_TLV) == 296, "travels between hosts");
static_assert(sizeof(RM_CEE_PARAMS) == 1520 && offsetof(RM_CEE_PARAMS, defaults) == 1504, "travels between hosts");

/* Congestion notification. */
typedef struct RM_QCN_SETTING {
    uint32_t spare;
    RM_CEE_FEATURE feature;
    uint32_t spare2[4];
    uint32_t CNPVBitMap;  /* priorities with congestion notification */
    uint32_t ReadyBitMap; /* priorities that are ready for it */
    uint32_t spare3[4];
} RM_QCN_SETTING;

typedef struct RM_QCN_PARAMS {
    uint32_t version; /* 1 */
    RM_QCN_SETTING administered;
    RM_QCN_SETTING third;
    RM_QCN_SETTING operational;
    uint32_t defaults; /* 1: asks for the port's default settings */
    uint32_t spare[4];
} RM_QCN_PARAMS;

static_assert(sizeof(RM_QCN_SETTING) == 68 && sizeof(RM_QCN_PARAMS) == 228, "travels between hosts");

/* ---- Calls. The records are the caller's. 21: no such selector, 186: no record, 222: the port has no DCB.
 *
 * To another host RM_CNA_GetPFC, RM_CNA_GetPGBandwidth and RM_CNA_GetPGSetting carry no selector: its agent decides
 * which values they get. RM_CNA_GetCEE_Params tells the administered and the operational ones apart on any host. ----
 */

RM_API RM_STATUS RM_CNA_GetLldp(HBA_NAME host, HBA_NAME port, RM_CEE_LLDP* lldp);
RM_API RM_STATUS RM_CNA_SetLldp(HBA_NAME host, HBA_NAME port, const RM_CEE_LLDP* lldp);
RM_API RM_STATUS RM_CNA_GetDcbxPortVars(HBA_NAME host, HBA_NAME port, RM_CEE_DCBX* dcbx);
RM_API RM_STATUS RM_CNA_SetDcbxPortVars(HBA_NAME host, HBA_NAME port, const RM_CEE_DCBX* dcbx);
RM_API RM_STATUS RM_CNA_GetPFC(HBA_NAME host, HBA_NAME port, RM_CEE_PFC* pfc, uint8_t selector);
RM_API RM_STATUS RM_CNA_SetPFC(HBA_NAME host, HBA_NAME port, const RM_CEE_PFC* pfc);

/* A word for each of the eight groups: its priorities, or its share in percent. The extended form has a ninth word, the
 * priorities of group 15. */
RM_API RM_STATUS RM_CNA_GetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, uint32_t* bitmaps, uint8_t selector);
RM_API RM_STATUS RM_CNA_SetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps);
RM_API RM_STATUS RM_CNA_SetPGPriorityBitmapsExt(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps);
RM_API RM_STATUS RM_CNA_GetPGBandwidth(HBA_NAME host, HBA_NAME port, uint32_t* shares, uint8_t selector);
RM_API RM_STATUS RM_CNA_SetPGBandwidth(HBA_NAME host, HBA_NAME port, const uint32_t* shares);
RM_API RM_STATUS RM_CNA_GetPGSetting(HBA_NAME host, HBA_NAME port, RM_CEE_PG_SETTINGS* groups, uint8_t selector);
RM_API RM_STATUS RM_CNA_SetPGSetting(HBA_NAME host, HBA_NAME port, const RM_CEE_PG_SETTINGS* groups);
RM_API RM_STATUS RM_CNA_GetTLV(HBA_NAME host, HBA_NAME port, RM_CEE_APP_TLV* tlv, uint8_t selector);
RM_API RM_STATUS RM_CNA_SetTLV(HBA_NAME host, HBA_NAME port, const RM_CEE_APP_TLV* tlv);

/* All of the above at once. The read looks at "defaults"; the write takes the administered values. */
RM_API RM_STATUS RM_CNA_GetCEE_Params(HBA_NAME host, HBA_NAME port, RM_CEE_PARAMS* params);
RM_API RM_STATUS RM_CNA_SetCEE_Params(HBA_NAME host, HBA_NAME port, const RM_CEE_PARAMS* params);
/* "defaults" counts on this host only. */
RM_API RM_STATUS RM_CNA_GetQCN_Params(HBA_NAME host, HBA_NAME port, RM_QCN_PARAMS* params);
RM_API RM_STATUS RM_CNA_SetQCN_Params(HBA_NAME host, HBA_NAME port, const RM_QCN_SETTING* administered);

/* ---- The same for ports of this host ---- */

RM_API RM_STATUS LRM_CNA_GetLldp(HBA_NAME port, RM_CEE_LLDP* lldp);
RM_API RM_STATUS LRM_CNA_SetLldp(HBA_NAME port, const RM_CEE_LLDP* lldp);
RM_API RM_STATUS LRM_CNA_GetDcbxPortVars(HBA_NAME port, RM_CEE_DCBX* dcbx);
RM_API RM_STATUS LRM_CNA_SetDcbxPortVars(HBA_NAME port, const RM_CEE_DCBX* dcbx);
RM_API RM_STATUS LRM_CNA_GetPFC(HBA_NAME port, RM_CEE_PFC* pfc, uint8_t selector);
RM_API RM_STATUS LRM_CNA_SetPFC(HBA_NAME port, const RM_CEE_PFC* pfc);
RM_API RM_STATUS LRM_CNA_GetPGPriorityBitmaps(HBA_NAME port, uint32_t* bitmaps, uint8_t selector);
RM_API RM_STATUS LRM_CNA_SetPGPriorityBitmaps(HBA_NAME port, const uint32_t* bitmaps);
RM_API RM_STATUS LRM_CNA_SetPGPriorityBitmapsExt(HBA_NAME port, const uint32_t* bitmaps);
RM_API RM_STATUS LRM_CNA_GetPGBandwidth(HBA_NAME port, uint32_t* shares, uint8_t selector);
RM_API RM_STATUS LRM_CNA_SetPGBandwidth(HBA_NAME port, const uint32_t* shares);
RM_API RM_STATUS LRM_CNA_GetPGSetting(HBA_NAME port, RM_CEE_PG_SETTINGS* groups, uint8_t selector);
RM_API RM_STATUS LRM_CNA_SetPGSetting(HBA_NAME port, const RM_CEE_PG_SETTINGS* groups);
RM_API RM_STATUS LRM_CNA_GetTLV(HBA_NAME port, RM_CEE_APP_TLV* tlv, uint8_t selector);
RM_API RM_STATUS LRM_CNA_SetTLV(HBA_NAME port, const RM_CEE_APP_TLV* tlv);
RM_API RM_STATUS LRM_CNA_GetCEE_Params(HBA_NAME port, RM_CEE_PARAMS* params);
RM_API RM_STATUS LRM_CNA_SetCEE_Params(HBA_NAME port, const RM_CEE_PARAMS* params);
RM_API RM_STATUS LRM_CNA_GetQCN_Params(HBA_NAME port, RM_QCN_PARAMS* params);
RM_API RM_STATUS LRM_CNA_SetQCN_Params(HBA_NAME port, const RM_QCN_SETTING* administered);

#endif
