/* Masks and priorities of the LUNs of a target. A list's count is its room on the way in; with 7 it tells what is
 * needed. 186 without a list, 4 for another null pointer. */
#ifndef RM_LUNS_H
#define RM_LUNS_H

#include "RmTypes.h"

/* ---- Masks. Only other hosts have them: 2 for this one. What selectors and scopes mean is their agent's matter. ----
 */

typedef struct RM_LunEntry {
    uint8_t fcpLun[8];
    uint16_t maskState;
    uint8_t reserved;
    uint8_t flags; /* 0: masked */
} RM_LunEntry;

typedef struct RM_LUN_LIST {
    uint32_t count;
    uint32_t reserved; /* bit 0: LUN 0 can be masked */
    RM_LunEntry entries[];
} RM_LUN_LIST;

static_assert(sizeof(RM_LunEntry) == 12 && offsetof(RM_LUN_LIST, entries) == 8, "travels between hosts");

/* Operations. Only those that mask a target or an adapter do without a number of LUNs. */
#define RM_MASKFLAG_UNMASK_LUN 0x00000001u
#define RM_MASKFLAG_MASK_LUN 0x80000001u
#define RM_MASKFLAG_UNMASK_TARGET 0x00000002u
#define RM_MASKFLAG_MASK_TARGET 0x80000002u
#define RM_MASKFLAG_UNMASK_HBA 0x00000004u
#define RM_MASKFLAG_MASK_HBA 0x80000004u

/* selector: 0 or 1. A list without room gives 7 and stays as it is; 188: it did not arrive whole. */
RM_API RM_STATUS RM_GetLunList(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector, RM_LUN_LIST* list);
/* 21 for an unknown operation, and for LUNs beyond 254. */
RM_API RM_STATUS RM_SetLunMask(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t scope, uint32_t firstLun,
                               uint32_t count, uint32_t operation);
RM_API RM_STATUS RM_GetLunUnMaskByHba(HBA_NAME host, HBA_NAME port, uint32_t selector, int32_t* unmasked);
RM_API RM_STATUS RM_GetLunUnMaskByTarget(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector,
                                         int32_t* unmasked);
RM_API RM_STATUS RM_RescanLuns(HBA_NAME host, HBA_NAME port, HBA_NAME target);

/* ---- Priorities (OAS): the LUNs that the driver serves first ----
 *
 * The initiator is the port or one of its virtual ports. 251 when the driver does not offer priorities, 23 when they
 * are switched off, 22 and 27 for an unknown initiator and target. */

enum OasList { OAS_CURRENT = 0, OAS_CONFIGURED = 1 };
enum OasOption { OAS_DRIVER_ONLY = 0, OAS_CONFIGURATION_ONLY = 1, OAS_BOTH = 2 };

/* The entries of version 1 are not aligned. */
#pragma pack(push, 1)
typedef struct RM_OAS_LUN_ENTRY {
    uint8_t fcpLun[8];
    uint64_t lun;
    uint8_t driverByte;
    uint8_t state; /* 0: off */
    uint8_t reserved[18];
} RM_OAS_LUN_ENTRY;

typedef struct RM_OAS_LUN_LIST {
    uint32_t count;
    RM_OAS_LUN_ENTRY entries[];
} RM_OAS_LUN_LIST;
#pragma pack(pop)

typedef struct RM_OAS_LUN_ENTRY_V2 {
    uint8_t fcpLun[8];
    uint64_t lun;
    uint8_t driverByte;
    uint8_t state;
    uint8_t priority;
    uint8_t reserved[5];
} RM_OAS_LUN_ENTRY_V2;

typedef struct RM_OAS_LUN_LIST_V2 {
    uint8_t version; /* 1 */
    uint8_t reserved[3];
    uint32_t count;
    RM_OAS_LUN_ENTRY_V2 entries[];
} RM_OAS_LUN_LIST_V2;

typedef struct RM_OAS_LUN_INFO {
    uint8_t version; /* 1 */
    uint8_t priority;
    uint8_t reserved[2];
    uint32_t lun; /* OAS_ALL_LUNS: every LUN of the target */
    uint32_t state;
} RM_OAS_LUN_INFO;

#define OAS_ALL_LUNS 0xFFFFFFFFu

static_assert(sizeof(RM_OAS_LUN_ENTRY) == 36 && offsetof(RM_OAS_LUN_LIST, entries) == 4, "a caller's format");
static_assert(sizeof(RM_OAS_LUN_ENTRY_V2) == 24 && offsetof(RM_OAS_LUN_LIST_V2, entries) == 8, "a caller's format");
static_assert(sizeof(RM_OAS_LUN_INFO) == 12, "a caller's format");

/* selector: an OasList. */
RM_API RM_STATUS RM_GetOASLunList(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                                  RM_OAS_LUN_LIST* list);
RM_API RM_STATUS RM_GetOASLunListV2(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target,
                                    uint32_t selector, RM_OAS_LUN_LIST_V2* list);
/* option: an OasOption. When the second of two changes fails, the first is taken back. All LUNs together can only be
 * switched off, else 4. */
RM_API RM_STATUS RM_SetOASLunState(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun,
                                   uint32_t state, uint32_t option);
RM_API RM_STATUS RM_SetOASLunInfo(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t option,
                                  const RM_OAS_LUN_INFO* info);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_GetLunList(HBA_NAME port, HBA_NAME target, uint32_t selector, RM_LUN_LIST* list);
RM_API RM_STATUS LRM_SetLunMask(HBA_NAME port, HBA_NAME target, uint32_t scope, uint32_t firstLun, uint32_t count,
                                uint32_t operation);
RM_API RM_STATUS LRM_GetLunUnMaskByHba(HBA_NAME port, uint32_t selector, int32_t* unmasked);
RM_API RM_STATUS LRM_GetLunUnMaskByTarget(HBA_NAME port, HBA_NAME target, uint32_t selector, int32_t* unmasked);
RM_API RM_STATUS LRM_RescanLuns(HBA_NAME port, HBA_NAME target);
RM_API RM_STATUS LRM_GetOASLunList(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                                   RM_OAS_LUN_LIST* list);
RM_API RM_STATUS LRM_GetOASLunListV2(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                                     RM_OAS_LUN_LIST_V2* list);
RM_API RM_STATUS LRM_SetOASLunState(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun, uint32_t state,
                                    uint32_t option);
RM_API RM_STATUS LRM_SetOASLunInfo(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t option,
                                   const RM_OAS_LUN_INFO* info);

#endif
