/* FCoE functions of converged adapters and the forwarders between Ethernet and Fibre Channel (FCF) that they use. */
#ifndef RM_FCOE_H
#define RM_FCOE_H

#include "RmTypes.h"

/* What the port uses to find its forwarders. */
typedef struct RM_FCOE_FIP_PARAMS {
    uint8_t version; /* 1 */
    uint8_t spare[3];
    uint8_t FCMap[3];
    uint8_t VLanValid;
    uint16_t VLanId;
    uint8_t spare2[2];
} RM_FCOE_FIP_PARAMS;

static_assert(sizeof(RM_FCOE_FIP_PARAMS) == 12 && offsetof(RM_FCOE_FIP_PARAMS, VLanId) == 8, "travels between hosts");

enum RM_FcfConnectFlag { FCF_CONNECT_FABRIC_NAME = 0x08, FCF_CONNECT_SWITCH_NAME = 0x10 };

/* Where a port logs in; a name of eight 0xFF bytes means any. */
typedef struct RM_FCF_CONNECT_ENTRY {
    uint32_t flags; /* RM_FcfConnectFlag: the names that are given */
    uint16_t vlan_id;
    uint8_t spare[2];
    HBA_NAME fabric_name;
    HBA_NAME switch_name;
    uint8_t spare2[4];
} RM_FCF_CONNECT_ENTRY;

typedef struct RM_FCF_CONNECT_LIST {
    uint8_t version; /* 1 */
    uint8_t numberOfEntries;
    uint8_t maxNumOfEntries;
    uint8_t spare;
    RM_FCF_CONNECT_ENTRY entries[];
} RM_FCF_CONNECT_LIST;

/* A forwarder that the port has discovered. */
typedef struct RM_FCF_ENTRY {
    HBA_NAME fabric_name;
    HBA_NAME switch_name;
    uint8_t Mac[6];
    uint16_t State;
    uint8_t data[512]; /* as the driver reports it */
    uint8_t FCMap[3];
    uint8_t spare;
    uint32_t LKA_Period; /* between signs of life */
    uint8_t spare2[2];
    uint16_t Priority;
    uint8_t spare3[4];
} RM_FCF_ENTRY;

typedef struct RM_FCF_LIST {
    uint32_t count; /* in: room; out: entries */
    uint32_t ActiveFCFs;
    RM_FCF_ENTRY entries[];
} RM_FCF_LIST;

static_assert(sizeof(RM_FCF_CONNECT_ENTRY) == 28 && offsetof(RM_FCF_CONNECT_LIST, entries) == 4,
              "travels between hosts");
static_assert(sizeof(RM_FCF_ENTRY) == 552 && offsetof(RM_FCF_ENTRY, Priority) == 546, "travels between hosts");

/* ---- Calls. The records are the caller's. 186: no record. ---- */

RM_API RM_STATUS RM_CNA_FCOE_GetFIPParams(HBA_NAME host, HBA_NAME port, RM_FCOE_FIP_PARAMS* params);
RM_API RM_STATUS RM_CNA_FCOE_SetFIPParams(HBA_NAME host, HBA_NAME port, const RM_FCOE_FIP_PARAMS* params);
/* The list has room for one entry, which is always written; its count is at most 1. */
RM_API RM_STATUS RM_CNA_FCOE_GetFCFConnectList(HBA_NAME host, HBA_NAME port, RM_FCF_CONNECT_LIST* list);
/* A port of this host keeps the first entry. 350: a list without entries for another host. */
RM_API RM_STATUS RM_CNA_FCOE_SetFCFConnectList(HBA_NAME host, HBA_NAME port, const RM_FCF_CONNECT_LIST* list);
/* With too little room the count says what is needed; the status then is 12 on this host, 7 from another one. */
RM_API RM_STATUS RM_CNA_FCOE_GetFcfList(HBA_NAME host, HBA_NAME port, RM_FCF_LIST* list);

/* ---- The same for ports of this host ---- */

RM_API RM_STATUS LRM_CNA_FCOE_GetFIPParams(HBA_NAME port, RM_FCOE_FIP_PARAMS* params);
RM_API RM_STATUS LRM_CNA_FCOE_SetFIPParams(HBA_NAME port, const RM_FCOE_FIP_PARAMS* params);
RM_API RM_STATUS LRM_CNA_FCOE_GetFCFConnectList(HBA_NAME port, RM_FCF_CONNECT_LIST* list);
RM_API RM_STATUS LRM_CNA_FCOE_SetFCFConnectList(HBA_NAME port, const RM_FCF_CONNECT_LIST* list);
RM_API RM_STATUS LRM_CNA_FCOE_GetFcfList(HBA_NAME port, RM_FCF_LIST* list);

#endif
