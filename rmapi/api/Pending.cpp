// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "LrmApi.h"
#include "RmApi.h"

#define WEAK __attribute__((weak))

// RmApi.h
WEAK RM_STATUS RM_GetVersion(uint32_t, char*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_Revision(uint32_t*, uint32_t*, char*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetAdapterType(uint32_t, char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetKdlLibVer(char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_DizaVersion(char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetAppInstallDirA(char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetAppInstallDirW(wchar_t*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetAllVersions(HBA_NAME, char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetReportHostCount(uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_IsDovovePort(const uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_IsDovoveNodeName(HBA_NAME, HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetBoardNumber(HBA_NAME, HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK uint32_t RM_GetNumberOfLocalAdapters()
{
    return 0;
}
WEAK RM_STATUS RM_GetAllLocalHBAInstances(uint32_t*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetLocalHBAInfo(RM_LocalPort*, HBA_info*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetLocalHBAInfoV2(RM_LocalPort*, HBA_info_v2*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetLocalHBAInfoV3(RM_LocalPort*, HBA_info_v3*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetLocalHBAInfoV4(RM_LocalPort*, HBA_info_v4*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetLocalAdapterInfo(RM_LocalPort*, HBA_info*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetDiscoveredAdapterInfo(const RM_DiscoveredPort*, HBA_info*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetDiscoveredAdapterInfoV2(const RM_DiscoveredPort*, HBA_info_v2*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetDiscoveredAdapterInfoV3(const RM_DiscoveredPort*, HBA_info_v3*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetDiscoveredAdapterInfoV4(const RM_DiscoveredPort*, HBA_info_v4*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetDiscoveredPortInfo(const RM_DiscoveredPort*, void*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetAllDiscoveredPortsInfo(void*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_CloseAdapter()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK void* RM_GetAttributeValue(const void*, uint32_t, uint16_t*, uint32_t*)
{
    return 0;
}
WEAK RM_STATUS RM_GetServerAttributes(HBA_NAME, HBA_NAME, RM_AttributeBlock*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetPortAttributes(HBA_NAME, HBA_NAME, RM_AttributeBlock*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetPortStatistics(HBA_NAME, HBA_NAME, RM_AttributeBlock*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetDiscoveryAttributes(HBA_NAME, HBA_NAME, RM_AttributeBlock*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_SetHBAAttributes(HBA_NAME, HBA_NAME, const RM_AttributeBlock*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_SetPortAttributes(HBA_NAME, HBA_NAME, const RM_AttributeBlock*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_SetServerAttributes(HBA_NAME, HBA_NAME, const RM_AttributeBlock*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetHBAAttributes2(HBA_NAME, RM_AttributeBlock*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetPortAttributes2(HBA_NAME, RM_AttributeBlock*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetPortStatistics2(HBA_NAME, RM_AttributeBlock*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_ResetPortStatistics(HBA_NAME, HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_Clear10GBaseTCounter(HBA_NAME, HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetDriverType(HBA_NAME, HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CreateSoftwareResource()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetWWNCapability(HBA_NAME, HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_ReadWWN(HBA_NAME, HBA_NAME, uint32_t, HBA_NAME*, HBA_NAME*, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_ChangeWWN(HBA_NAME, HBA_NAME, HBA_NAME, HBA_NAME, uint32_t, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_RestoreWWN(HBA_NAME, HBA_NAME, uint32_t, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetHBAFeature(HBA_NAME, HBA_NAME, uint32_t, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetHBAFeatureList(HBA_NAME, HBA_NAME, uint32_t, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetSymbolicNodeName(HBA_NAME, HBA_NAME, char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_GetAllNodeAddr(HBA_NAME, RM_NodeAddrList*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// LrmApi.h
WEAK RM_STATUS LRM_GetServerAttributes(HBA_NAME, RM_AttributeBlock*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetPortAttributes(HBA_NAME, RM_AttributeBlock*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetPortStatistics(HBA_NAME, RM_AttributeBlock*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetDiscoveryAttributes(HBA_NAME, RM_AttributeBlock*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetAllVersions(char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_ResetPortStatistics(HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_Clear10GBaseTCounter(HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetDriverType(HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetWWNCapability(HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_ReadWWN(HBA_NAME, uint32_t, HBA_NAME*, HBA_NAME*, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_ChangeWWN(HBA_NAME, HBA_NAME, HBA_NAME, uint32_t, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_RestoreWWN(HBA_NAME, uint32_t, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetHBAFeature(HBA_NAME, uint32_t, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetHBAFeatureList(HBA_NAME, uint32_t, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetBoardNumber(HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetAllNodeAddr(HBA_NAME, RM_NodeAddrList*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetBindingSupport(HBA_NAME, int, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetAllFCTargetPorts(HBA_NAME, void*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_VPList(HBA_NAME, RM_VPORT_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_VPListTargets(HBA_NAME, HBA_NAME, RM_VPORT_TARGET_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_GetVirtualFunctionList(HBA_NAME, RM_VF_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
