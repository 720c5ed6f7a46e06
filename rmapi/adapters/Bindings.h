// Targets of a local port and their persistent bindings.
#pragma once

#include "RmStorage.h"
#include "rmapi/adapters/HbaApi.h"

RM_STATUS GetCurrentBindingSupport(HBA_NAME port, HBA_HANDLE handle, uint32_t* flags);
RM_STATUS GetLinuxBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t* flags);
RM_STATUS SetLinuxBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t flags);
RM_STATUS GetRangeValue(HBA_NAME port, HBA_HANDLE handle, RM_BindingRange* range);
RM_STATUS GetCurrentPersistentBindings(HBA_NAME port, HBA_HANDLE handle, RM_BindingList* list);
RM_STATUS GetUnixCurPersistentBindings(int board, RM_BindingList* list);
RM_STATUS SetPersistentBindingsImmediate(HBA_NAME port, RM_BindingList* list);
RM_STATUS SetUnixPbindingsImmediate(HBA_NAME port, HBA_HANDLE handle, RM_BindingList* list);

// The kinds are bits, NODES_ALL being 1 | 2, so that a filter can test each one separately.
enum NodeKind { NODES_FCP = 1, NODES_NVME = 2, NODES_ALL = 3 };
// Looks only at the low byte of the kind. The list is filtered by kind only if the port is known
// to support NVMe; otherwise it comes from GetAllNodeInfo as it is.
RM_STATUS GetAllNodeInfoV2(HBA_NAME port, HBA_HANDLE handle, int kind, RM_NodeInfo* list);
// Works only where the driver keeps the bindings; other driver types get an error status.
RM_STATUS GetAllNodeInfo(HBA_NAME port, HBA_HANDLE handle, RM_NodeInfo* list);
RM_STATUS GetSolarisAllNodeInfo(HBA_NAME port, int board, RM_NodeInfo* list);
// On entry the count in the list is its room, on success the number of matching targets. If they
// do not fit, the list is filled as far as it goes and the count says how many there are.
RM_STATUS GetAllTgtNodes(HBA_NAME port, HBA_HANDLE handle, int kind, RM_NodeInfo* list);
void SetNodeState(uint32_t driverFlags, uint32_t* nodeState);
// The size is in bytes, not entries. Both lists may be the same; the result is 1.
int SwapBindingData(RM_NodeInfoEntry* destination, const RM_NodeInfoEntry* source, uint32_t size);

RM_STATUS Riz_GetBindingCapability(HBA_HANDLE handle, HBA_NAME port, uint32_t* capability);
RM_STATUS Riz_GetPersistentBindingV2(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding);
RM_STATUS Riz_SetPersistentBindingV2(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding);
RM_STATUS Riz_RemovePersistentBinding(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding);
RM_STATUS Riz_RemoveAllPersistentBindings(HBA_HANDLE handle, HBA_NAME port);
RM_STATUS Riz_GetBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t* flags);
RM_STATUS Riz_SetBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t flags);
RM_STATUS AutoPBState(uint32_t* state);
RM_STATUS AutoPBConfigure(uint32_t configuration);
RM_STATUS RIZ_GetAllFCTargetPorts(HBA_NAME port, void* list);
