/* Persistent bindings: they tie a target to its SCSI number, so that its disks stay where they are.
 *
 * Common statuses: 251 for a port that maps no targets, 5 for one that does not open, 4 for a null pointer. */
#ifndef RM_BINDINGS_H
#define RM_BINDINGS_H

#include "RmStorage.h"

/* ---- What a port can bind, and how ---- */

/* Bits of binding support and binding capability. */
enum RM_BindingSupport {
    BIND_TO_D_ID = 0x1,
    BIND_TO_WWPN = 0x2,
    BIND_TO_WWNN = 0x4,
    BIND_AUTOMAP = 0x1000,
    BIND_CONFIGURED = 0x2000,
    BIND_TO_AL_PA = 0x4000,
};

typedef struct RM_BindingRange {
    uint32_t minBus;
    uint32_t maxBus;
    uint32_t minTarget;
    uint32_t maxTarget;
    uint32_t minLun;
    uint32_t maxLun;
    uint32_t extra;
} RM_BindingRange;

static_assert(sizeof(RM_BindingRange) == 28, "travels between hosts");

enum RM_BindingSource { BINDINGS_CONFIGURED = 0, BINDINGS_CURRENT = 1 /* as the driver works now */ };

RM_API RM_STATUS RM_GetBindingCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability); /* HBA_BIND_CAPABILITY */
/* Bits of RM_BindingSupport. This host cannot tell the configured ones: 2. -1 for a CIM host. */
RM_API RM_STATUS RM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support);
/* For the driver's next start: at most one method, else 4, with or without BIND_AUTOMAP. */
RM_API RM_STATUS RM_SetBindingSupport(HBA_NAME host, HBA_NAME port, uint32_t support);
RM_API RM_STATUS RM_GetRangeValue(HBA_NAME host, HBA_NAME port, RM_BindingRange* range);
/* Automatic binding, which this host does not offer: its state is 4, and a change gives 2. */
RM_API RM_STATUS RM_AutoPBState(HBA_NAME host, HBA_NAME port, int32_t* state);
RM_API RM_STATUS RM_AutoPBConfigure(HBA_NAME host, HBA_NAME port, uint32_t value);

/* ---- Bindings. 186 without a list. ---- */

/* An entry's Type (RM_NodeType) tells which of d_id, wwpn and wwnn names the target; its nodeState is its status. */
typedef RM_NodeInfo RM_BindingList;

/* Bits of a mode. */
#define BIND_STORED 0x1u /* from the driver's next start on */
#define BIND_NOW 0x2u

/* 7 with the count that is needed. None for a CIM host or an unknown source. */
RM_API RM_STATUS RM_GetPersistentBinding(HBA_NAME host, HBA_NAME port, int source, RM_BindingList* list);
/* 0 does not mean that every entry was taken: look at their statuses, 224 to 228 or one of the HBA API. 228: they were
 * not stored, or with BIND_NOW alone not applied. Another host takes at most 114 entries, else 4. */
RM_API RM_STATUS RM_SetPersistentBinding(HBA_NAME host, HBA_NAME port, uint32_t mode, RM_BindingList* list);
/* Both remove stored bindings; the running driver keeps its own. After 0 each entry has its status. */
RM_API RM_STATUS RM_RemovePersistentBinding(HBA_NAME host, HBA_NAME port, RM_BindingList* list);
RM_API RM_STATUS RM_RemoveAllPersistentBindings(HBA_NAME host, HBA_NAME port);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_GetBindingCapability(HBA_NAME port, uint32_t* capability);
RM_API RM_STATUS LRM_GetBindingSupport(HBA_NAME port, int source, int32_t* support);
RM_API RM_STATUS LRM_SetBindingSupport(HBA_NAME port, uint32_t support);
RM_API RM_STATUS LRM_GetRangeValue(HBA_NAME port, RM_BindingRange* range);
RM_API RM_STATUS LRM_AutoPBState(HBA_NAME port, int32_t* state);
RM_API RM_STATUS LRM_AutoPBConfigure(HBA_NAME port, uint32_t value);
RM_API RM_STATUS LRM_GetPersistentBinding(HBA_NAME port, int source, RM_BindingList* list);
RM_API RM_STATUS LRM_SetPersistentBinding(HBA_NAME port, uint32_t mode, RM_BindingList* list);
RM_API RM_STATUS LRM_RemovePersistentBinding(HBA_NAME port, RM_BindingList* list);
RM_API RM_STATUS LRM_RemoveAllPersistentBindings(HBA_NAME port);

#endif
