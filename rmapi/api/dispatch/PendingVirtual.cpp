// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "RmLunAttributes.h"
#include "RmProductData.h"
#include "RmVirtualMachines.h"
#include "RmVirtualPorts.h"

#define NOT_BUILT(name, ...)                          \
    __attribute__((weak)) RM_STATUS name(__VA_ARGS__) \
    {                                                 \
        return RM_STATUS_ERROR_NOT_SUPPORTED;         \
    }

// RmVirtualPorts.h
NOT_BUILT(RM_VPCreate, HBA_NAME, HBA_NAME, RM_VPORT_ATTRIBUTES*, const char*)
NOT_BUILT(RM_VPAutoGenCreate, HBA_NAME, HBA_NAME, RM_VPORT_ATTRIBUTES*, const char*)
NOT_BUILT(RM_VPAutoGenGetNext, HBA_NAME, HBA_NAME, HBA_NAME*, HBA_NAME*)
NOT_BUILT(RM_VPDelete, HBA_NAME, HBA_NAME, HBA_NAME)
NOT_BUILT(RM_VPGetAttributes, HBA_NAME, HBA_NAME, HBA_NAME, RM_VPORT_ATTRIBUTES*)
NOT_BUILT(RM_VPReadyStatus, HBA_NAME, HBA_NAME, uint32_t*, int32_t*)

// RmLunAttributes.h
NOT_BUILT(RM_GetLunAttributes, HBA_NAME, HBA_NAME, HBA_NAME, uint64_t, RM_AttributeBlock*, uint32_t*)
NOT_BUILT(RM_MountRemoteLun, HBA_NAME, HBA_NAME, uint32_t, uint64_t, uint8_t)

// RmProductData.h
NOT_BUILT(RM_GetVPD, HBA_NAME, HBA_NAME, uint8_t*, uint32_t*)
NOT_BUILT(RM_GetVPDV2, HBA_NAME, HBA_NAME, int32_t, uint8_t*, uint32_t*)

// RmVirtualMachines.h
NOT_BUILT(RM_VMGetHostInfo, HBA_NAME, HBA_NAME, RM_VM_HOST_INFO*)
NOT_BUILT(RM_ListVM, HBA_NAME, HBA_NAME, RM_VM_LIST*)
NOT_BUILT(RM_GetVMInfo, HBA_NAME, HBA_NAME, const wchar_t*, RM_VM_INFO*)
NOT_BUILT(RM_GetVMFromVPort, HBA_NAME, HBA_NAME, const RM_VPORT_KEY*, RM_VM_NAME*)
NOT_BUILT(RM_GetVPortFromVM, HBA_NAME, HBA_NAME, const char*, RM_VPORT_LIST*)
