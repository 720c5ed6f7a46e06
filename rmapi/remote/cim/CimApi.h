// Functions for CIM hosts: remote hosts that are managed through a CIM server (see RmCim.h).
//
// This management is not supported on Linux. Only the table of CIM hosts, at the end of this file, works.
#pragma once

#include "RmCim.h"
#include "RmHost.h"

// clang-format off
// These functions always return RM_STATUS_ERROR_NOT_SUPPORTED.
#define CIM_CALLS(X) \
    X(CIM_CEEUpgradeFirmware) \
    X(CIM_CNA_FCOE_GetFCFConnectList) \
    X(CIM_CNA_FCOE_GetFCFList) \
    X(CIM_CNA_FCOE_GetFIPParams) \
    X(CIM_CNA_FCOE_SetFCFConnectList) \
    X(CIM_CNA_FCOE_SetFIPParams) \
    X(CIM_CNA_GetCEE_Params) \
    X(CIM_CNA_GetDcbxPortVars) \
    X(CIM_CNA_GetLldp) \
    X(CIM_CNA_GetPFC) \
    X(CIM_CNA_GetPGBandwidth) \
    X(CIM_CNA_GetPGPriorityBitmaps) \
    X(CIM_CNA_GetPGSetting) \
    X(CIM_CNA_GetTLV) \
    X(CIM_CNA_SetCEE_Params) \
    X(CIM_CNA_SetDcbxPortVars) \
    X(CIM_CNA_SetLldp) \
    X(CIM_CNA_SetPFC) \
    X(CIM_CNA_SetPGBandwidth) \
    X(CIM_CNA_SetPGPriorityBitmaps) \
    X(CIM_CNA_SetPGPriorityBitmapsExt) \
    X(CIM_CNA_SetPGSetting) \
    X(CIM_CNA_SetTLV) \
    X(CIM_CancelDiagTest) \
    X(CIM_ChangeAdapterPersonality) \
    X(CIM_ChangeWWN) \
    X(CIM_DeleteAuthConfigObject) \
    X(CIM_DeleteAuthenticationConfigV2) \
    X(CIM_DeleteDumpFiles) \
    X(CIM_DiagDPortTest) \
    X(CIM_DiagEchoTestV2) \
    X(CIM_DiagGetBeaconState) \
    X(CIM_DiagGetLoadListParams) \
    X(CIM_DiagGetResults) \
    X(CIM_DiagGetResultsDPort) \
    X(CIM_DiagLoopBackTest) \
    X(CIM_DiagReadPCIRegistersV2) \
    X(CIM_DiagRunPOST) \
    X(CIM_DiagSetBeaconState) \
    X(CIM_DiagSetBeaconStateV2) \
    X(CIM_DiagTrunkedLoopBackTest) \
    X(CIM_GenerateCoreDump) \
    X(CIM_GenerateDump) \
    X(CIM_GenerateEfdDump) \
    X(CIM_GetAdapterPersonalityInfo) \
    X(CIM_GetAdapterPortConfig) \
    X(CIM_GetAllNodeAddr) \
    X(CIM_GetAllVersions) \
    X(CIM_GetAuthenticationConfigV2) \
    X(CIM_GetAuthenticationSecret) \
    X(CIM_GetAuthenticationState) \
    X(CIM_GetBootBiosState) \
    X(CIM_GetBootParamsEFI) \
    X(CIM_GetBootParamsEFI_V2) \
    X(CIM_GetBootParamsOB) \
    X(CIM_GetBootParamsX86) \
    X(CIM_GetChannelMgmtCNAInfo) \
    X(CIM_GetChannelMgmtPortInfo) \
    X(CIM_GetDriverParameters) \
    X(CIM_GetDriverType) \
    X(CIM_GetDumpDirectory) \
    X(CIM_GetDumpFile) \
    X(CIM_GetDumpFileNames) \
    X(CIM_GetDumpRetentionCount) \
    X(CIM_GetFcpTargetMapping) \
    X(CIM_GetFwParams) \
    X(CIM_GetHBAAttributes) \
    X(CIM_GetLunAttributes) \
    X(CIM_GetLunList) \
    X(CIM_GetZozoviParams) \
    X(CIM_GetOASLunList) \
    X(CIM_GetOASLunListV2) \
    X(CIM_GetPortAttributes) \
    X(CIM_GetPortLinkReConfigInfo) \
    X(CIM_GetPortStatistics) \
    X(CIM_GetPriorityLevelList) \
    X(CIM_GetQos) \
    X(CIM_GetSffData) \
    X(CIM_GetSystemAttributes) \
    X(CIM_GetTargetInfo) \
    X(CIM_GetTrunkInfo) \
    X(CIM_GetTrunkedSffData) \
    X(CIM_GetVPD) \
    X(CIM_GetVPDV2) \
    X(CIM_GetVirtualFunctionList) \
    X(CIM_GetVirtualFunctionProperties) \
    X(CIM_GetWWNCapability) \
    X(CIM_Get_BC_EventLogConfigDataAll) \
    X(CIM_InitiateAuthentication) \
    X(CIM_IsServerRunning) \
    X(CIM_ListDeadNicPorts) \
    X(CIM_ListProfiles) \
    X(CIM_ProviderRefresh) \
    X(CIM_ReadWWN) \
    X(CIM_ResetHBA) \
    X(CIM_RestoreWWN) \
    X(CIM_RetrieveFATDump) \
    X(CIM_SCSIInquiry) \
    X(CIM_ScsiReportLUNs) \
    X(CIM_SetAdapterAttribute) \
    X(CIM_SetAdapterPortConfig) \
    X(CIM_SetAdapterPortConfigDefaults) \
    X(CIM_SetAriFuncs) \
    X(CIM_SetAuthenticationConfigV2) \
    X(CIM_SetAuthenticationSecret) \
    X(CIM_SetBootBiosState) \
    X(CIM_SetBootParamsEFI) \
    X(CIM_SetBootParamsEFI_V2) \
    X(CIM_SetBootParamsOB) \
    X(CIM_SetBootParamsX86) \
    X(CIM_SetChannelMgmtCNAInfo) \
    X(CIM_SetChannelMgmtPortInfo) \
    X(CIM_SetDebugTraces) \
    X(CIM_SetDriverParam) \
    X(CIM_SetDumpDirectory) \
    X(CIM_SetDumpRetentionCount) \
    X(CIM_SetFwParam) \
    X(CIM_SetZozoviParam) \
    X(CIM_SetNetbootMethod) \
    X(CIM_SetOASLunInfo) \
    X(CIM_SetOASLunState) \
    X(CIM_SetPhyPortSpeedSettings) \
    X(CIM_SetPortEnabled) \
    X(CIM_SetPortLinkReConfigInfo) \
    X(CIM_SetTrunkMode) \
    X(CIM_SetVNTagConfigInfo) \
    X(CIM_Set_BC_DefaultLoggingConfig) \
    X(CIM_Set_BC_EventLogConfigDataModule) \
    X(CIM_Set_BC_EventLogTraceLevel) \
    X(CIM_UpgradeFirmware) \
    X(CIM_VPGetAttributes) \
    X(CIM_VPList) \
    X(CIM_VPListTargets) \
    X(CIM_VerifyFirmwareA) \
    X(CIM_VpSCSIInquiry) \
    X(CIM_VpScsiReadCapacity) \
    X(CIM_VpScsiReportLUNs)
// clang-format on

#define CIM_DECLARE(name) RM_API RM_STATUS name(...);
CIM_CALLS(CIM_DECLARE)
#undef CIM_DECLARE

// RM_GetHBAFeature() and RM_GetHBAFeatureList() call these functions, which return RM_STATUS_OK without changing the
// caller's variables.
RM_API RM_STATUS CIM_GetHbaFeature(...);
RM_API RM_STATUS CIM_GetHbaFeatureList(...);

// ---- The table of CIM hosts
//
// RmCim.h describes these functions with the prefix RM_. They are thread-safe. They return RM_STATUS_ERROR for a null
// pointer, an unknown host or a missing table.
RM_STATUS InitCimLookupTable();
RM_STATUS DeleteCimLookupTable();
RM_STATUS ClearCimLookupTable();
// Adds a host to the table, removes it, or replaces its credentials. The operation is an RM_CimOperation.
RM_STATUS HandleCimHostEntry(const CIMCredentials* credentials, uint32_t operation);
RM_STATUS GetCimHostEntry(const char* address, CIMCredentials* credentials);
RM_STATUS GetCimCount(uint32_t* count);
RM_STATUS GetCimEntries(uint32_t count, CIMCredentials** credentials);
// Finds a host by its 8-byte address (see RmHost.h). The address must contain the IPv4 address of the host.
RM_STATUS GetCimHostEntryByProxyAddr(HBA_NAME host, CIMCredentials* credentials);
// Finds a host by its IP address. Returns RM_STATUS_ERROR if info.flags does not contain RM_IP_CIM.
RM_STATUS GetCimHostEntryByIpAddr(CIMCredentials* credentials, RM_IP_INFO info);
// Finds a host by its 8-byte address, which contains an IPv4 address or an id (see AddressTable.h). Returns
// RM_STATUS_ERROR_HOST_UNREACHABLE for an unknown id.
RM_STATUS GetHostCredentials(HBA_NAME host, CIMCredentials* credentials);
