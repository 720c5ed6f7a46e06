// Data centre bridging of this host's converged ports, in the records of the API.
//
// 186: no record; 5: no such port; 2: the model of converged adapters does not know it; else the service's status.
// Values are the service's to check. Nothing is taken back: a write that fails halfway can leave a port without groups
// or applications.
#pragma once

#include "RmDcb.h"

using CeeLldp = RM_CEE_LLDP;
using CeeDcbx = RM_CEE_DCBX;
using CnaCeePFC = RM_CEE_PFC;
using CnaCeePgSettings = RM_CEE_PG_SETTINGS;
using CeeTlvEntry = RM_CEE_APP_ENTRY;
using CeeTlv = RM_CEE_APP_TLV;
using CeeParams = RM_CEE_PARAMS;
using CnaQCNConfiguration = RM_QCN_SETTING;
using CnaQCNParams = RM_QCN_PARAMS;

RM_API RM_STATUS RIZ_CNA_GetPortDiscoConfigTags(HBA_NAME function, uint32_t* adapter, uint32_t* port);
// 251: it is no converged function.
RM_API RM_STATUS RIZ_CNA_GetTags(HBA_NAME function, uint32_t* adapter, uint32_t* physical, uint32_t* logical,
                                 uint32_t* index);

RM_API RM_STATUS RIZ_CNA_GetLldp(HBA_NAME port, CeeLldp* lldp);
RM_API RM_STATUS RIZ_CNA_SetLldp(HBA_NAME port, const CeeLldp* lldp);
RM_API RM_STATUS RIZ_CNA_GetDcbxPortVars(HBA_NAME port, CeeDcbx* dcbx);  // 222: its state is not known
// Switching it on also has groups and applications negotiated.
RM_API RM_STATUS RIZ_CNA_SetDcbxPortVars(HBA_NAME port, const CeeDcbx* dcbx);

// selector: RM_CeeSelector. One that a call does not serve is 4 or 21.
RM_API RM_STATUS RIZ_CNA_GetPFC(HBA_NAME port, CnaCeePFC* pfc, uint8_t selector);
RM_API RM_STATUS RIZ_CNA_SetPFC(HBA_NAME port, const CnaCeePFC* pfc);  // bEnabled stands for all three flags

// A word for each of the eight groups; the extended form has a ninth, for group 15.
RM_API RM_STATUS RIZ_CNA_GetPGPriorityBitmaps(HBA_NAME port, uint32_t* bitmaps, uint8_t selector);
RM_API RM_STATUS RIZ_CNA_SetPGPriorityBitmaps(HBA_NAME port, const uint32_t* bitmaps);
RM_API RM_STATUS RIZ_CNA_SetPGPriorityBitmapsExt(HBA_NAME port, const uint32_t* bitmaps);
RM_API RM_STATUS RIZ_CNA_GetPGBandwidth(HBA_NAME port, uint32_t* shares, uint8_t selector);
RM_API RM_STATUS RIZ_CNA_SetPGBandwidth(HBA_NAME port, const uint32_t* shares);
RM_API RM_STATUS RIZ_CNA_GetPGSetting(HBA_NAME port, CnaCeePgSettings* groups, uint8_t selector);
RM_API RM_STATUS RIZ_CNA_SetPGSetting(HBA_NAME port, const CnaCeePgSettings* groups);  // sets all three flags

RM_API RM_STATUS RIZ_CNA_GetTLV(HBA_NAME port, CeeTlv* tlv, uint8_t selector);
// Replaces all, and sets the three flags. The second version of RoCE gets the priorities of the first, in the record
// too.
RM_API RM_STATUS RIZ_CNA_SetTLV(HBA_NAME port, CeeTlv* tlv);

// These go on after a failure, and give the last one.
RM_API RM_STATUS RIZ_CNA_GetCEEParams(HBA_NAME port, CeeParams* params);
RM_API RM_STATUS RIZ_CNA_SetCEEParams(HBA_NAME port, CeeParams* params);
RM_API RM_STATUS RIZ_CNA_GetQCNParams(HBA_NAME port, CnaQCNParams* params);

RM_API RM_STATUS RIZ_CNA_GetQCNSetting(HBA_NAME port, CnaQCNConfiguration* qcn, uint8_t selector);
RM_API RM_STATUS RIZ_CNA_SetQCNSetting(HBA_NAME port, const CnaQCNConfiguration* qcn);  // its flags
RM_API RM_STATUS RIZ_CNA_SetQCNParams(HBA_NAME port, const CnaQCNConfiguration* qcn);   // the same; 4 without a record

// What suits the applications that are configured on the port.
RM_API RM_STATUS GetCeeDefaultParams(HBA_NAME port, CeeParams* params);
RM_API RM_STATUS GetQCNDefaultParams(HBA_NAME port, CnaQCNParams* params);  // 4 without a record
