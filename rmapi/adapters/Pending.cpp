// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/adapters/Bindings.h"
#include "rmapi/adapters/Luns.h"
#include "rmapi/adapters/Nvme.h"

#define WEAK __attribute__((weak))

// Bindings.h
WEAK RM_STATUS GetCurrentBindingSupport(HBA_NAME, HBA_HANDLE, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetLinuxBindingSupport(HBA_HANDLE, HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SetLinuxBindingSupport(HBA_HANDLE, HBA_NAME, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetRangeValue(HBA_NAME, HBA_HANDLE, RM_BindingRange*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetCurrentPersistentBindings(HBA_NAME, HBA_HANDLE, RM_BindingList*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetUnixCurPersistentBindings(int, RM_BindingList*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SetPersistentBindingsImmediate(HBA_NAME, RM_BindingList*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SetUnixPbindingsImmediate(HBA_NAME, HBA_HANDLE, RM_BindingList*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetAllNodeInfoV2(HBA_NAME, HBA_HANDLE, int, RM_NodeInfo*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetAllNodeInfo(HBA_NAME, HBA_HANDLE, RM_NodeInfo*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetSolarisAllNodeInfo(HBA_NAME, int, RM_NodeInfo*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetAllTgtNodes(HBA_NAME, HBA_HANDLE, int, RM_NodeInfo*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK void SetNodeState(uint32_t, uint32_t*) {}
WEAK int SwapBindingData(RM_NodeInfoEntry*, const RM_NodeInfoEntry*, uint32_t)
{
    return 0;
}
WEAK RM_STATUS Riz_GetBindingCapability(HBA_HANDLE, HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Riz_GetPersistentBindingV2(HBA_HANDLE, HBA_NAME, HBA_FCPBINDING2*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Riz_SetPersistentBindingV2(HBA_HANDLE, HBA_NAME, HBA_FCPBINDING2*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Riz_RemovePersistentBinding(HBA_HANDLE, HBA_NAME, HBA_FCPBINDING2*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Riz_RemoveAllPersistentBindings(HBA_HANDLE, HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Riz_GetBindingSupport(HBA_HANDLE, HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Riz_SetBindingSupport(HBA_HANDLE, HBA_NAME, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS AutoPBState(uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS AutoPBConfigure(uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetAllFCTargetPorts(HBA_NAME, void*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Luns.h
WEAK RM_STATUS RIZ_GetOASLunList(HBA_NAME, HBA_NAME, HBA_NAME, int, RM_OAS_LUN_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetOASLunListV2(HBA_NAME, HBA_NAME, HBA_NAME, int, RM_OAS_LUN_LIST_V2*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_SetOASLunState(HBA_NAME, HBA_NAME, HBA_NAME, uint32_t, int, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_SetOASLunInfo(HBA_NAME, HBA_NAME, HBA_NAME, int, const RM_OAS_LUN_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetLunList(HBA_NAME, HBA_NAME, int, RM_LUN_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_SetLunMask(HBA_NAME, HBA_NAME, uint32_t, uint32_t, uint32_t, uint64_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetLunUnMaskByHba(HBA_NAME, int, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetLunUnMaskByTarget(HBA_NAME, HBA_NAME, int, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_RescanLuns(HBA_NAME, HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS buildLunAttributes(HBA_NAME, HBA_NAME, uint64_t, void*, uint32_t*, uint16_t*, uint16_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS getOSDeviceName(HBA_NAME, HBA_NAME, uint64_t, char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS getCachedOsDeviceName(HBA_NAME, HBA_NAME, uint64_t, char*, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int getSysfsTargetOSDeviceName(int, int, int, char*)
{
    return 0;
}
WEAK RM_STATUS GetScsiInquiry(HBA_NAME, HBA_NAME, uint64_t, void*, uint32_t, void*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetVpScsiInquiry(HBA_NAME, HBA_NAME, HBA_NAME, uint64_t, void*, uint32_t, void*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetScsiReadCapacity(HBA_NAME, HBA_NAME, uint64_t, LunCapacity*, uint32_t, void*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetExtScsiReadCapacity(HBA_NAME, HBA_NAME, uint64_t, LunCapacity*, uint32_t, void*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetVpScsiReadCapacity(HBA_NAME, HBA_NAME, HBA_NAME, uint64_t, LunCapacity*, uint32_t, void*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetVpScsiReportLUNs(HBA_NAME, HBA_NAME, HBA_NAME, void*, uint32_t, void*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK void Swap_GLL_RM_LunList(RM_LUN_LIST*, int) {}

// Nvme.h
WEAK RM_STATUS RIZ_GetNVMeSubsystemListLinux(HBA_NAME, HBA_NAME, RM_NvmeSubsystemList*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetNvmeNamespaceListLinux(HBA_NAME, HBA_NAME, RM_NvmeSubsystemNsMap*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetCtrlID(HBA_NAME, uint64_t, HBA_NAME, const char*, uint16_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int getSysfsNvmeTargetOSDeviceName(int, int, HBA_NAME, char*)
{
    return 0;
}
WEAK RM_STATUS RIZ_SetNVMeSubsystemTable(HBA_NAME, uint8_t, uint64_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetNVMeSubsystemList(HBA_NAME, uint64_t, HBA_NAME, RM_NvmeSubsystemList*, uint8_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetNvmeControllerList(HBA_NAME, uint64_t, uint64_t, uint64_t, uint32_t, uint64_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetNvmeNamespaceList(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint64_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetNvmeNamespaceAttributes(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint32_t,
                                              uint64_t, uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetNvmeFeatures(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint64_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetNvmeControllerAttributes(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint64_t, uint32_t,
                                               uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_CreateNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint64_t, uint64_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_DeleteNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_AttachNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint64_t, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_DetachNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint64_t, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetNvmeLogPage(HBA_NAME, uint64_t, uint64_t, uint64_t, uint8_t, uint16_t, uint64_t, uint64_t,
                                  uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RIZ_GetNvmeSubsystemNsMapping(HBA_NAME, uint64_t, uint64_t, uint64_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SendNvmeAdminCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SendNvmeIdentifyCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SendNvmeGetFeatureCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t, uint16_t,
                                         uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SendNvmeNSAttachmentCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SendNvmeGetLogPageCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint8_t, uint16_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SendNvmeNSManagementCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint64_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
