// Requests for the data center bridging (DCB) settings of remote ports. RmDcb.h describes the arguments and status
// codes.
#pragma once

#include "RmDcb.h"

RM_API RM_STATUS RRM_CNA_GetLldp(HBA_NAME host, HBA_NAME port, RM_CEE_LLDP* lldp);
RM_API RM_STATUS RRM_CNA_SetLldp(HBA_NAME host, HBA_NAME port, const RM_CEE_LLDP* lldp);
RM_API RM_STATUS RRM_CNA_GetDcbxPortVars(HBA_NAME host, HBA_NAME port, RM_CEE_DCBX* dcbx);
RM_API RM_STATUS RRM_CNA_SetDcbxPortVars(HBA_NAME host, HBA_NAME port, const RM_CEE_DCBX* dcbx);
RM_API RM_STATUS RRM_CNA_GetPFC(HBA_NAME host, HBA_NAME port, RM_CEE_PFC* pfc, uint8_t selector);
RM_API RM_STATUS RRM_CNA_SetPFC(HBA_NAME host, HBA_NAME port, const RM_CEE_PFC* pfc);
RM_API RM_STATUS RRM_CNA_GetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, uint32_t* bitmaps, uint8_t selector);
// `bitmaps` has nine elements. The first eight are for the priority groups 0 to 7, and the last one is for group 15.
RM_API RM_STATUS RRM_CNA_SetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps);
RM_API RM_STATUS RRM_CNA_GetPGBandwidth(HBA_NAME host, HBA_NAME port, uint32_t* shares, uint8_t selector);
RM_API RM_STATUS RRM_CNA_SetPGBandwidth(HBA_NAME host, HBA_NAME port, const uint32_t* shares);
RM_API RM_STATUS RRM_CNA_GetPGSetting(HBA_NAME host, HBA_NAME port, RM_CEE_PG_SETTINGS* groups, uint8_t selector);
RM_API RM_STATUS RRM_CNA_SetPGSetting(HBA_NAME host, HBA_NAME port, const RM_CEE_PG_SETTINGS* groups);
RM_API RM_STATUS RRM_CNA_GetTLV(HBA_NAME host, HBA_NAME port, RM_CEE_APP_TLV* tlv, uint8_t selector);
RM_API RM_STATUS RRM_CNA_SetTLV(HBA_NAME host, HBA_NAME port, const RM_CEE_APP_TLV* tlv);
RM_API RM_STATUS RRM_CNA_GetCEE_Params(HBA_NAME host, HBA_NAME port, RM_CEE_PARAMS* params);
RM_API RM_STATUS RRM_CNA_SetCEE_Params(HBA_NAME host, HBA_NAME port, const RM_CEE_PARAMS* params);
RM_API RM_STATUS RRM_CNA_GetQCN_Params(HBA_NAME host, HBA_NAME port, RM_QCN_PARAMS* params);
RM_API RM_STATUS RRM_CNA_SetQCN_Params(HBA_NAME host, HBA_NAME port, const RM_QCN_SETTING* administered);
