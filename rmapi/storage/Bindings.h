// Targets of a local port and the bindings that keep their SCSI target numbers.
//
// "handle" is an open HBA API adapter of the port. A port in target mode gives 9. Lists that are too short give 7 and
// the number needed in their count.
#pragma once

#include "RmBindings.h"
#include "rmapi/adapters/boards/HbaApi.h"

// ---- How the driver binds targets (RM_BindingSupport): one method, with or without BIND_AUTOMAP

// What the running driver does; no flags for one that binds nothing.
RM_STATUS GetCurrentBindingSupport(HBA_NAME port, HBA_HANDLE handle, uint32_t* flags);
RM_STATUS GetLinuxBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t* flags);  // 2: not offered
// What the driver is to do after its next start: changes its configuration file. Without a method that stays as it is.
// 3 for a port that is not local, 4 for several methods, 1 when the file was not changed or lacks one of the settings.
RM_STATUS SetLinuxBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t flags);

// ---- Bindings

// The SCSI bus and target numbers that a binding may give.
RM_STATUS GetRangeValue(HBA_NAME port, HBA_HANDLE handle, RM_BindingRange* range);
// Those of the running driver. An entry holds the name or address that it binds by; nothing else of the remote port.
RM_STATUS GetCurrentPersistentBindings(HBA_NAME port, HBA_HANDLE handle, RM_BindingList* list);
RM_STATUS GetUnixCurPersistentBindings(int board, RM_BindingList* list);
// Add bindings to the running driver. The result of each is in its nodeState: 0, 224 to 227, or 1 for another failure.
RM_STATUS SetPersistentBindingsImmediate(HBA_NAME port, RM_BindingList* list);
RM_STATUS SetUnixPbindingsImmediate(HBA_NAME port, HBA_HANDLE handle, RM_BindingList* list);

// The calls of the HBA API, with its statuses.
RM_STATUS Riz_GetBindingCapability(HBA_HANDLE handle, HBA_NAME port, uint32_t* capability);
RM_STATUS Riz_GetPersistentBindingV2(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding);
RM_STATUS Riz_SetPersistentBindingV2(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding);
RM_STATUS Riz_RemovePersistentBinding(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding);
RM_STATUS Riz_RemoveAllPersistentBindings(HBA_HANDLE handle, HBA_NAME port);

// Without a meaning on this platform: 0, and nothing is read or changed.
RM_STATUS Riz_GetBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t* flags);
RM_STATUS Riz_SetBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t flags);
// Automatic persistent bindings are not offered: state 4, and 2.
RM_STATUS AutoPBState(uint32_t* state);
RM_STATUS AutoPBConfigure(uint32_t configuration);

// ---- Targets

enum NodeKind { NODES_FCP = 1, NODES_NVME = 2, NODES_ALL = 3 };
// The targets of a kind; 4 for any other kind, 251 for NVMe targets of a port that knows none. A port without NVMe
// lists all its targets whatever the kind.
RM_STATUS GetAllNodeInfoV2(HBA_NAME port, HBA_HANDLE handle, int kind, RM_NodeInfo* list);
RM_STATUS GetAllTgtNodes(HBA_NAME port, HBA_HANDLE handle, int kind, RM_NodeInfo* list);
// All targets. Takes the port's semaphore for a moment: 64 when another holds it.
RM_STATUS GetAllNodeInfo(HBA_NAME port, HBA_HANDLE handle, RM_NodeInfo* list);
RM_STATUS GetSolarisAllNodeInfo(HBA_NAME port, int board, uint32_t driverType, RM_NodeInfo* list);
RM_STATUS RIZ_GetAllFCTargetPorts(HBA_NAME port, void* list);  // 2: not offered

// Adds what the driver's flags of a remote port mean to the state (RM_NodeState).
void SetNodeState(uint32_t driverFlags, uint32_t* nodeState);
