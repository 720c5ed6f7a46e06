// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "RmCna.h"

#define NOT_BUILT(name, ...)                          \
    __attribute__((weak)) RM_STATUS name(__VA_ARGS__) \
    {                                                 \
        return RM_STATUS_ERROR_NOT_SUPPORTED;         \
    }

// RmDcb.h
NOT_BUILT(LRM_CNA_GetLldp, HBA_NAME, RM_CEE_LLDP*)
NOT_BUILT(LRM_CNA_SetLldp, HBA_NAME, const RM_CEE_LLDP*)
NOT_BUILT(LRM_CNA_GetDcbxPortVars, HBA_NAME, RM_CEE_DCBX*)
NOT_BUILT(LRM_CNA_SetDcbxPortVars, HBA_NAME, const RM_CEE_DCBX*)
NOT_BUILT(LRM_CNA_GetPFC, HBA_NAME, RM_CEE_PFC*, uint8_t)
NOT_BUILT(LRM_CNA_SetPFC, HBA_NAME, const RM_CEE_PFC*)
NOT_BUILT(LRM_CNA_GetPGPriorityBitmaps, HBA_NAME, uint32_t*, uint8_t)
NOT_BUILT(LRM_CNA_SetPGPriorityBitmaps, HBA_NAME, const uint32_t*)
NOT_BUILT(LRM_CNA_SetPGPriorityBitmapsExt, HBA_NAME, const uint32_t*)
NOT_BUILT(LRM_CNA_GetPGBandwidth, HBA_NAME, uint32_t*, uint8_t)
NOT_BUILT(LRM_CNA_SetPGBandwidth, HBA_NAME, const uint32_t*)
NOT_BUILT(LRM_CNA_GetPGSetting, HBA_NAME, RM_CEE_PG_SETTINGS*, uint8_t)
NOT_BUILT(LRM_CNA_SetPGSetting, HBA_NAME, const RM_CEE_PG_SETTINGS*)
NOT_BUILT(LRM_CNA_GetTLV, HBA_NAME, RM_CEE_APP_TLV*, uint8_t)
NOT_BUILT(LRM_CNA_SetTLV, HBA_NAME, const RM_CEE_APP_TLV*)
NOT_BUILT(LRM_CNA_GetCEE_Params, HBA_NAME, RM_CEE_PARAMS*)
NOT_BUILT(LRM_CNA_SetCEE_Params, HBA_NAME, const RM_CEE_PARAMS*)
NOT_BUILT(LRM_CNA_GetQCN_Params, HBA_NAME, RM_QCN_PARAMS*)
NOT_BUILT(LRM_CNA_SetQCN_Params, HBA_NAME, const RM_QCN_SETTING*)

// RmFcoe.h
NOT_BUILT(LRM_CNA_FCOE_GetFIPParams, HBA_NAME, RM_FCOE_FIP_PARAMS*)
NOT_BUILT(LRM_CNA_FCOE_SetFIPParams, HBA_NAME, const RM_FCOE_FIP_PARAMS*)
NOT_BUILT(LRM_CNA_FCOE_GetFCFConnectList, HBA_NAME, RM_FCF_CONNECT_LIST*)
NOT_BUILT(LRM_CNA_FCOE_SetFCFConnectList, HBA_NAME, const RM_FCF_CONNECT_LIST*)
NOT_BUILT(LRM_CNA_FCOE_GetFcfList, HBA_NAME, RM_FCF_LIST*)

// RmChannels.h
NOT_BUILT(LRM_GetChannelMgmtCNAInfo, HBA_NAME, RM_CHANNEL_CNA_INFO*)
NOT_BUILT(LRM_SetChannelMgmtCNAInfo, HBA_NAME, const RM_CHANNEL_CNA_INFO*)
NOT_BUILT(LRM_GetChannelMgmtPortInfo, HBA_NAME, RM_CHANNEL_PORT_INFO*)
NOT_BUILT(LRM_SetChannelMgmtPortInfo, HBA_NAME, const RM_CHANNEL_PORT_INFO*)

// RmProfiles.h
NOT_BUILT(LRM_GetAdapterPortConfig, HBA_NAME, RM_ADAPTER_CONFIG_INFO*)
NOT_BUILT(LRM_SetAdapterPortConfig, HBA_NAME, RM_ADAPTER_CONFIG_INFO*)
NOT_BUILT(LRM_SetAdapterPortConfigDefaults, HBA_NAME)
NOT_BUILT(LRM_SetAriFuncs, HBA_NAME, int32_t)
NOT_BUILT(LRM_GetPortLinkReConfigInfo, HBA_NAME, RM_LINK_RECONFIG_INFO*)
NOT_BUILT(LRM_SetPortLinkReConfigInfo, HBA_NAME, uint32_t, uint8_t)
NOT_BUILT(LRM_ListProfiles, HBA_NAME, RM_PROFILE_LIST*)
NOT_BUILT(LRM_SetPortProtocols, HBA_NAME, const RM_PORT_PROTOCOLS*, uint32_t)
NOT_BUILT(LRM_GetAdapterPersonalityInfo, HBA_NAME, RM_PersonalityInfo*)
NOT_BUILT(LRM_ChangeAdapterPersonality, HBA_NAME, const char*)

// RmCna.h
NOT_BUILT(LRM_CNA_GetEventLog, HBA_NAME, _RM_CNA_EVENT_LOG*)
NOT_BUILT(LRM_CNA_ClearEventLog, HBA_NAME)
NOT_BUILT(LRM_SetPhyPortSpeedSettings, HBA_NAME, const char*, RM_PHY_SPEED_MODE, int32_t)
NOT_BUILT(LRM_GetPortState, HBA_NAME, RM_AttributeBlock*, int32_t)
NOT_BUILT(LRM_EraseAdapterConfig, HBA_NAME, int32_t, uint32_t)
NOT_BUILT(LRM_GetVirtualFunctionProperties, HBA_NAME, HBA_NAME, RM_VF_PROPERTIES*)
