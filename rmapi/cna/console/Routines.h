// The routines that carry out the console commands. The Get routines print settings, or nothing if a setting cannot be
// read. The Set routines change one setting.
//
// These parameters have the same meaning in all routines:
// - `tag` is the tag of a node.
// - `selector` is the index of an entry, or -1 for all entries.
// - `name` is the setting to change. The Get routines print "*" after such a name.
#pragma once

#include "rmapi/cna/channels/MalProfiles.h"
#include "rmapi/cna/dcb/MalDcb.h"
#include "rmapi/cna/iscsi/MalTargets.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/mal/MalDiag.h"
#include "rmapi/cna/mal/MalLogging.h"

// The next two functions print an address without a line break.
void MALTST_PrintMacAddress(const uint8_t address[6]);
void MALTST_PrintIpAddress(const uint8_t address[4]);

// ---- Lists of nodes; controllers, ports, functions and channels

RM_STATUS MALTST_EnumerateBandcores();
RM_STATUS MALTST_EnumerateHba(int32_t tag, int kind);
RM_STATUS MALTST_EnumerateTargets(int32_t tag);
RM_STATUS MALTST_EnumerateSendTargetPortals(int32_t tag);
RM_STATUS MALTST_EnumerateTargetSubGroup(int32_t tag, int part);
RM_STATUS MALTST_EnumerateExtFatModules(int32_t tag);
RM_STATUS MALTST_EnumerateChannels(int32_t tag);
RM_STATUS MALTST_GetBandcoreProp(int32_t tag);
RM_STATUS MALTST_GetEventLog(int32_t tag, int32_t selector);
RM_STATUS MALTST_GetAdapterPersonalityInfo(int32_t tag);
RM_STATUS MALTST_ChangeAdapterPersonality(int32_t tag, const char* name);
RM_STATUS MALTST_GetPortPhyProp(int32_t tag);
RM_STATUS MALTST_SetPortPhyProp(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_GetiSCSIPhyProp(int32_t tag);
RM_STATUS MALTST_SetiSCSIPhyProp(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_GetNicPhyProp(int32_t tag);
RM_STATUS MALTST_SetNicPhyProp(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_CM_GetChannelMgmtCnaInfo(int32_t tag);
RM_STATUS MALTST_CM_GetChannelMgmtChannelInfo(int32_t tag);
RM_STATUS MALTST_CM_GetChannelMgmtPortInfo(int32_t tag);
RM_STATUS MALTST_CM_SetChannelMgmtCnaInfo(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_CM_SetChannelMgmtChannelInfo(int32_t tag, const char* name, const char* value);  // not supported

// ---- iSCSI

RM_STATUS MALTST_SetiSCSILoginOpt(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_SetSTPLoginOpt(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_SetTargetLoginOpt(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_SetiSCSIAuthOpt(int32_t tag, const char* method, const char* items);
RM_STATUS MALTST_SetSTPAuthOpt(int32_t tag, const char* method, const char* items);
RM_STATUS MALTST_SetTargetAuthOpt(int32_t tag, const char* method, const char* items);
RM_STATUS MALTST_GetiSCSILogProp(int32_t tag);
RM_STATUS MALTST_SetiSCSILogProp(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_GetiSCSIStats(int32_t tag);
RM_STATUS MALTST_GetSTP(int32_t tag, int32_t selector);
RM_STATUS MALTST_AddSTP(int32_t tag, const char* address, const char* port);
RM_STATUS MALTST_GetSTPProp(int32_t tag);
RM_STATUS MALTST_AddTarget(int32_t tag, const char* name, const char* address, int32_t port);
RM_STATUS MALTST_GetTargetProp(int32_t tag);
RM_STATUS MALTST_SetTargetProp(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_TargetLogin(int32_t tag, const char* address, int32_t port, const char* name, int32_t value);
RM_STATUS MALTST_GetSessionProp(int32_t tag);
RM_STATUS MALTST_GetLunProp(int32_t tag);

// ---- The network of an iSCSI function

RM_STATUS MALTST_GetTcpIpConfig(int32_t tag);
RM_STATUS MALTST_SetTcpIpConfig(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_GetiSCSINicConfig(int32_t tag);
RM_STATUS MALTST_Ping(int32_t tag, const char* text);
RM_STATUS MALTST_GetArpTable(int32_t tag, int32_t selector);
RM_STATUS MALTST_AddArpTableEntry(int32_t tag, const char* address, const char* mac);
RM_STATUS MALTST_GetRouteTable(int32_t tag, int32_t selector);
RM_STATUS MALTST_AddRouteTableEntry(int32_t tag, const char* destination, const char* mask, const char* gateway);
RM_STATUS MALTST_GetiSNSProperties(int32_t tag);
RM_STATUS MALTST_AddiSNSServer(int32_t tag, const char* address, const char* port);

// ---- Data centre bridging

RM_STATUS MALTST_GetLldpProp(int32_t tag);
RM_STATUS MALTST_SetLldpProp(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_GetDcbxProp(int32_t tag);
RM_STATUS MALTST_SetDcbxProp(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_GetPfcProp(int32_t tag);
RM_STATUS MALTST_SetPfcProp(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_GetPGProp(int32_t tag, int32_t selector);
RM_STATUS MALTST_SetPGProp(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_SetPGPriorities(int32_t tag, uint32_t group, const char* value);
RM_STATUS MALTST_SetPGBandwidths(int32_t tag, uint32_t group, const char* value);
RM_STATUS MALTST_GetAppTlvControlBits(int32_t tag);
RM_STATUS MALTST_SetAppTlvControlBit(int32_t tag, const char* name, const char* value);
RM_STATUS MALTST_GetAppTlv(int32_t tag, int32_t selector);
RM_STATUS MALTST_AddAppTlv(int32_t tag, int32_t selector, int32_t protocol, int32_t priorities, int32_t oui);

// ---- Logging and 10GBASE-T

RM_STATUS MALTST_GetExtFatData(int32_t tag);
RM_STATUS MALTST_SetExtFatModule(int32_t tag, const char* mode, uint32_t level, uint32_t ports, uint32_t functions);
RM_STATUS MALTST_10GBaseT_GetAttributes(int32_t tag);
RM_STATUS MALTST_10GBaseT_GetStatistics(int32_t tag);
RM_STATUS MALTST_10GBaseT_GetSelfTestResult(int32_t tag);
RM_STATUS MALTST_10GBaseT_GetTDRTestResult(int32_t tag);

// ---- Routines that only call an operation of the management service, and print nothing

inline auto* const MALTST_ClearEventLog = MAL_ClearEventLog;
inline auto* const MALTST_DownloadFW = MAL_UpgradeFlash;
inline auto* const MALTST_GetFatData = MAL_GetFatData;
inline auto* const MALTST_ClearFatData = MAL_ClearFatData;
inline auto* const MALTST_EnterLoopbackMode = MAL_EnterLoopbackMode;
inline auto* const MALTST_ExitLoopbackMode = MAL_ExitLoopbackMode;
inline auto* const MALTST_DelSTP = MAL_DelSendTargetPortal;
inline auto* const MALTST_DelTarget = MAL_DelTarget;
inline auto* const MALTST_RefreshTargets = MAL_RefreshTargets;
inline auto* const MALTST_DiscoverTargets = MAL_DiscoverTargets;
inline auto* const MALTST_TargetLogout = MAL_TargetLogout;
inline auto* const MALTST_RescanLuns = MAL_RescanLuns;
inline auto* const MALTST_SetiSCSIBoot = MAL_SetSession_iSCSIBoot;
inline auto* const MALTST_DelAppTlv = MAL_DelAppTlv;
inline auto* const MALTST_EraseConfiguration = MAL_EraseConfiguration;
inline auto* const MALTST_DeliSNSServer = MAL_DeleteiSNSServer;
inline auto* const MALTST_SetiSNSState = MAL_SetiSNSState;
inline auto* const MALTST_DiscoveriSNSServers = MAL_DiscoveriSNSServers;
inline auto* const MALTST_DelArpTableEntry = MAL_DeleteArpTableEntry;
inline auto* const MALTST_DelRouteTableEntry = MAL_DeleteRouteTableEntry;
inline auto* const MALTST_EnableLoggingAllModules = MAL_EnableLoggingOnAllModules;
inline auto* const MALTST_DisableLoggingAllModules = MAL_DisableLoggingOnAllModules;
inline auto* const MALTST_SetDefaultLoggingConfig = MAL_SetDefaultLoggingConfig;
inline auto* const MALTST_RetrieveArmLog = MAL_RetrieveArmLog;
inline auto* const MALTST_RetrieveCoreDump = MAL_RetrieveCoreDump;
inline auto* const MALTST_10GBaseT_SetCableNVP = MAL_10GBaseT_SetCableNVP;
inline auto* const MALTST_10GBaseT_RunMDIOSelfTest = MAL_10GBaseT_SelfTest;
inline auto* const MALTST_10GBaseT_RunTDRTest = MAL_10GBaseT_RunTDR;
inline auto* const MALTST_SetMaxFunctionNumber = MAL_SetMaxFunctionNumber;
