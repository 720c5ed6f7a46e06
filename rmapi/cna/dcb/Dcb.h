// Reads and changes the data centre bridging (DCB) settings of local converged ports. Unless a comment says something
// else, the functions return
// - RM_STATUS_ERROR_NULL_BUFFER if the record is null;
// - RM_STATUS_ERROR_WWN_FORMAT if there is no such port;
// - RM_STATUS_ERROR_NOT_SUPPORTED if the port does not belong to a converged adapter;
// - otherwise the status of the management service, which also checks the values.
//
// A failed write is not rolled back. It can leave a port without priority groups or applications.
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
// Returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if `function` does not belong to a converged adapter.
RM_API RM_STATUS RIZ_CNA_GetTags(HBA_NAME function, uint32_t* adapterTag, uint32_t* functionTag, uint32_t* initiatorTag,
                                 uint32_t* initiatorIndex);

RM_API RM_STATUS RIZ_CNA_GetLldp(HBA_NAME port, CeeLldp* lldp);
RM_API RM_STATUS RIZ_CNA_SetLldp(HBA_NAME port, const CeeLldp* lldp);
// Returns RM_STATUS_ERROR_NO_DCB if the port does not support DCB.
RM_API RM_STATUS RIZ_CNA_GetDcbxPortVars(HBA_NAME port, CeeDcbx* dcbx);
// If `dcbx->DCBXState` is 1 (enabled), also enables the negotiation of priority groups and applications.
RM_API RM_STATUS RIZ_CNA_SetDcbxPortVars(HBA_NAME port, const CeeDcbx* dcbx);

// `selector` is a value of RM_CeeSelector. Only RIZ_CNA_GetQCNSetting() supports CEE_THIRD, the values of the link
// partner. For an unsupported selector, the functions return RM_STATUS_ERROR_INVALID_ARG or
// RM_STATUS_ERROR_PARAM_VALUE, and RIZ_CNA_GetPFC() also clears `pfc`.
RM_API RM_STATUS RIZ_CNA_GetPFC(HBA_NAME port, CnaCeePFC* pfc, uint8_t selector);
// Writes `pfc->PriorityBitMap`. Also sets the three flags enabled, willing and advertise of the port to the value of
// `pfc->feature.bEnabled`.
RM_API RM_STATUS RIZ_CNA_SetPFC(HBA_NAME port, const CnaCeePFC* pfc);

// The next functions take an array with one number for each of the eight priority groups. For
// RIZ_CNA_SetPGPriorityBitmapsExt(), the array has a ninth number for group 15.
RM_API RM_STATUS RIZ_CNA_GetPGPriorityBitmaps(HBA_NAME port, uint32_t* bitmaps, uint8_t selector);
RM_API RM_STATUS RIZ_CNA_SetPGPriorityBitmaps(HBA_NAME port, const uint32_t* bitmaps);
RM_API RM_STATUS RIZ_CNA_SetPGPriorityBitmapsExt(HBA_NAME port, const uint32_t* bitmaps);
RM_API RM_STATUS RIZ_CNA_GetPGBandwidth(HBA_NAME port, uint32_t* shares, uint8_t selector);
RM_API RM_STATUS RIZ_CNA_SetPGBandwidth(HBA_NAME port, const uint32_t* shares);
RM_API RM_STATUS RIZ_CNA_GetPGSetting(HBA_NAME port, CnaCeePgSettings* groups, uint8_t selector);
// Writes the groups. Also sets the flags enabled, willing and advertise of the port to 1.
RM_API RM_STATUS RIZ_CNA_SetPGSetting(HBA_NAME port, const CnaCeePgSettings* groups);

RM_API RM_STATUS RIZ_CNA_GetTLV(HBA_NAME port, CeeTlv* tlv, uint8_t selector);
// Replaces all applications of the port, and sets its flags enabled, willing and advertise to 1. Both versions of RoCE
// always get the same priorities: the entry for version 2 in `tlv` receives those of version 1.
RM_API RM_STATUS RIZ_CNA_SetTLV(HBA_NAME port, CeeTlv* tlv);

// The next three functions continue after a failure, and return the last one. But RIZ_CNA_GetCEEParams() stops if the
// port does not support DCB.
RM_API RM_STATUS RIZ_CNA_GetCEEParams(HBA_NAME port, CeeParams* params);
RM_API RM_STATUS RIZ_CNA_SetCEEParams(HBA_NAME port, CeeParams* params);
RM_API RM_STATUS RIZ_CNA_GetQCNParams(HBA_NAME port, CnaQCNParams* params);

RM_API RM_STATUS RIZ_CNA_GetQCNSetting(HBA_NAME port, CnaQCNConfiguration* qcn, uint8_t selector);
// Changes only the flags. The other members of `qcn` are not used.
RM_API RM_STATUS RIZ_CNA_SetQCNSetting(HBA_NAME port, const CnaQCNConfiguration* qcn);
// Like RIZ_CNA_SetQCNSetting(), but returns RM_STATUS_ERROR_INVALID_ARG if `qcn` is null.
RM_API RM_STATUS RIZ_CNA_SetQCNParams(HBA_NAME port, const CnaQCNConfiguration* qcn);

// The next two functions fill a record with the recommended settings for the applications of the port. They do not
// change the port.
RM_API RM_STATUS GetCeeDefaultParams(HBA_NAME port, CeeParams* params);
// Returns RM_STATUS_ERROR_INVALID_ARG if `params` is null.
RM_API RM_STATUS GetQCNDefaultParams(HBA_NAME port, CnaQCNParams* params);
