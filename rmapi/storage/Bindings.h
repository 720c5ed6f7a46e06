// Functions for the targets of a local port, and for bindings. `handle` is an open handle of the HBA API for the port.
//
// If a list is too small, the functions return RM_STATUS_ERROR_MORE_DATA and set the list's count to the number of
// entries needed. RM_STATUS_ERROR_TARGET_MODE does not occur on this platform, because no port is in target mode.
#pragma once

#include "RmBindings.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"

// ---- Binding methods
//
// The binding method says by what the driver recognises a target again, for example by its port name (WWPN). `flags`
// contains bits of RM_BindingSupport: at most one method, and BIND_AUTOMAP if automatic mapping is enabled.

// Reads the binding method of the running driver. The flags are 0 if the type of driver does not support bindings.
RM_STATUS GetCurrentBindingSupport(HBA_NAME port, HBA_HANDLE handle, uint32_t* flags);
// Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS GetLinuxBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t* flags);
// Writes the method and the setting for automatic mapping to the configuration file, which drivers up to version 7 read
// when they start. If `flags` contains no method, the configured method does not change. Returns:
// - RM_STATUS_ERROR_INVALID_HANDLE if the port is not local
// - RM_STATUS_ERROR_INVALID_ARG for several methods or an unknown one
// - RM_STATUS_ERROR if the file cannot be changed, or lacks one of the settings
RM_STATUS SetLinuxBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t flags);

// ---- Bindings

// Returns the SCSI bus numbers and SCSI target numbers that a binding can use.
RM_STATUS GetRangeValue(HBA_NAME port, HBA_HANDLE handle, RM_BindingRange* range);
// These functions list the persistent bindings of the running driver. To identify the remote port, an entry contains
// either its name or its address, depending on which of them the binding uses.
RM_STATUS GetCurrentPersistentBindings(HBA_NAME port, HBA_HANDLE handle, RM_BindingList* list);
RM_STATUS GetUnixCurPersistentBindings(int board, RM_BindingList* list);
// These functions add bindings to the running driver. The field nodeState of each entry receives the result:
// - RM_STATUS_ERROR_SCSI_ID_BOUND if another remote port has the SCSI target number
// - RM_STATUS_ERROR_BOUND_ELSEWHERE if the remote port has another SCSI target number
// - RM_STATUS_ERROR_BIND_TYPE if the entry's Type is unknown
// - RM_STATUS_ERROR_RESOURCE_ALLOCATION or RM_STATUS_ERROR for other failures
RM_STATUS SetPersistentBindingsImmediate(HBA_NAME port, RM_BindingList* list);
RM_STATUS SetUnixPbindingsImmediate(HBA_NAME port, HBA_HANDLE handle, RM_BindingList* list);

// Each of these functions calls the function of the HBA API that has the prefix "HBA_" instead of "Riz_", and returns
// its HBA_STATUS.
RM_STATUS Riz_GetBindingCapability(HBA_HANDLE handle, HBA_NAME port, uint32_t* capability);
RM_STATUS Riz_GetPersistentBindingV2(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding);
RM_STATUS Riz_SetPersistentBindingV2(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding);
RM_STATUS Riz_RemovePersistentBinding(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding);
RM_STATUS Riz_RemoveAllPersistentBindings(HBA_HANDLE handle, HBA_NAME port);

// These two functions have no effect on this platform. They return RM_STATUS_OK and leave flags unchanged.
RM_STATUS Riz_GetBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t* flags);
RM_STATUS Riz_SetBindingSupport(HBA_HANDLE handle, HBA_NAME port, uint32_t flags);
// Automatic persistent bindings are not supported. AutoPBState sets the state to 4, which means "not supported", and
// AutoPBConfigure returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS AutoPBState(uint32_t* state);
RM_STATUS AutoPBConfigure(uint32_t configuration);

// ---- Targets

enum NodeKind { NODES_FCP = 1, NODES_NVME = 2, NODES_ALL = 3 };
// Lists the port's targets of a NodeKind. If the port does not support NVMe, NODES_FCP and NODES_ALL both list all
// targets, and NODES_NVME returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED.
RM_STATUS GetAllNodeInfoV2(HBA_NAME port, HBA_HANDLE handle, int kind, RM_NodeInfo* list);
// Like GetAllNodeInfoV2, but does not check whether the port supports NVMe.
RM_STATUS GetAllTgtNodes(HBA_NAME port, HBA_HANDLE handle, int kind, RM_NodeInfo* list);
// Lists all targets of the port. Acquires the semaphore of the port for a short time, and returns
// RM_STATUS_ERROR_HBA_BUSY if the semaphore cannot be acquired.
RM_STATUS GetAllNodeInfo(HBA_NAME port, HBA_HANDLE handle, RM_NodeInfo* list);
// Like GetAllNodeInfo, for a caller that has already read the board number and the type of the driver.
RM_STATUS GetSolarisAllNodeInfo(HBA_NAME port, int board, uint32_t driverType, RM_NodeInfo* list);
// Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS RIZ_GetAllFCTargetPorts(HBA_NAME port, void* list);

// Converts the driver's flags of a remote port (KDL_REMOTE_MAPPED and others) to bits of RM_NodeState, and adds these
// bits to nodeState.
void SetNodeState(uint32_t driverFlags, uint32_t* nodeState);
