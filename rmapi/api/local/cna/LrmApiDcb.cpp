// Functions for data center bridging (DCB) on local converged adapters.
//
// The parameter `selector` says which values a function reads: CEE_OPERATIONAL selects the values that are in force,
// and CEE_ADMINISTERED those that are configured.
#include "RmDcb.h"
#include "common/Log.h"
#include "rmapi/cna/dcb/Dcb.h"

// Returns RM_STATUS_ERROR_NO_DCB if the port reports that it does not support DCB. Otherwise calls `call`, even if the
// support of DCB could not be checked: the caller then receives the status of `call`.
template <typename Call, typename... Arguments>
static RM_STATUS callIfDcbIsSupported(Call call, HBA_NAME port, Arguments... arguments)
{
    RM_CEE_DCBX dcbx{};
    if (RIZ_CNA_GetDcbxPortVars(port, &dcbx) == RM_STATUS_ERROR_NO_DCB)
        return RM_STATUS_ERROR_NO_DCB;
    return call(port, arguments...);
}

// Like callIfDcbIsSupported(), but `call` expects a record that it can change. The caller's record is constant, so
// `call` receives a copy of this record.
template <typename Record>
static RM_STATUS callWithRecordCopyIfDcbIsSupported(RM_STATUS (*call)(HBA_NAME, Record*), HBA_NAME port,
                                                    const Record* record)
{
    Record copy = record ? *record : Record{};
    return callIfDcbIsSupported(call, port, record ? &copy : nullptr);
}

RM_STATUS LRM_CNA_GetLldp(HBA_NAME port, RM_CEE_LLDP* lldp)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_GetLldp, port, lldp);
}

RM_STATUS LRM_CNA_SetLldp(HBA_NAME port, const RM_CEE_LLDP* lldp)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_SetLldp, port, lldp);
}

// Reads whether DCBX is enabled on a port, and its mode and version.
RM_STATUS LRM_CNA_GetDcbxPortVars(HBA_NAME port, RM_CEE_DCBX* dcbx)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return RIZ_CNA_GetDcbxPortVars(port, dcbx);
}

// Enables or disables DCBX on a port, and sets its mode.
RM_STATUS LRM_CNA_SetDcbxPortVars(HBA_NAME port, const RM_CEE_DCBX* dcbx)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_SetDcbxPortVars, port, dcbx);
}

// Reads the priorities that have flow control (PFC). `selector` is CEE_OPERATIONAL or CEE_ADMINISTERED.
RM_STATUS LRM_CNA_GetPFC(HBA_NAME port, RM_CEE_PFC* pfc, uint8_t selector)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_GetPFC, port, pfc, selector);
}

RM_STATUS LRM_CNA_SetPFC(HBA_NAME port, const RM_CEE_PFC* pfc)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_SetPFC, port, pfc);
}

// Reads one bitmap of priorities for each of the priority groups (PG) 0 to 7. `selector` is CEE_OPERATIONAL or
// CEE_ADMINISTERED.
RM_STATUS LRM_CNA_GetPGPriorityBitmaps(HBA_NAME port, uint32_t* bitmaps, uint8_t selector)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_GetPGPriorityBitmaps, port, bitmaps, selector);
}

// Sets the priorities of the priority groups (PG) 0 to 7.
RM_STATUS LRM_CNA_SetPGPriorityBitmaps(HBA_NAME port, const uint32_t* bitmaps)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_SetPGPriorityBitmaps, port, bitmaps);
}

RM_STATUS LRM_CNA_SetPGPriorityBitmapsExt(HBA_NAME port, const uint32_t* bitmaps)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_SetPGPriorityBitmapsExt, port, bitmaps);
}

// Reads the share of the bandwidth of each priority group (PG), in percent. `selector` is CEE_OPERATIONAL or
// CEE_ADMINISTERED.
RM_STATUS LRM_CNA_GetPGBandwidth(HBA_NAME port, uint32_t* shares, uint8_t selector)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_GetPGBandwidth, port, shares, selector);
}

// Sets the share of the bandwidth of each priority group (PG), in percent.
RM_STATUS LRM_CNA_SetPGBandwidth(HBA_NAME port, const uint32_t* shares)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_SetPGBandwidth, port, shares);
}

// Reads the priorities and the bandwidth of all priority groups (PG). `selector` is CEE_OPERATIONAL or
// CEE_ADMINISTERED.
RM_STATUS LRM_CNA_GetPGSetting(HBA_NAME port, RM_CEE_PG_SETTINGS* groups, uint8_t selector)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_GetPGSetting, port, groups, selector);
}

// Sets the priorities and the bandwidth of all priority groups (PG).
RM_STATUS LRM_CNA_SetPGSetting(HBA_NAME port, const RM_CEE_PG_SETTINGS* groups)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_SetPGSetting, port, groups);
}

// Reads the applications of a port: protocols such as FCoE, with their priorities. Ports exchange this list in a data
// element (TLV) of DCBX. `selector` is CEE_OPERATIONAL or CEE_ADMINISTERED.
RM_STATUS LRM_CNA_GetTLV(HBA_NAME port, RM_CEE_APP_TLV* tlv, uint8_t selector)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_GetTLV, port, tlv, selector);
}

// Replaces the applications of a port: protocols such as FCoE, with their priorities.
RM_STATUS LRM_CNA_SetTLV(HBA_NAME port, const RM_CEE_APP_TLV* tlv)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    // A copy is necessary, because RIZ_CNA_SetTLV() writes to the record.
    return callWithRecordCopyIfDcbIsSupported(RIZ_CNA_SetTLV, port, tlv);
}

// Reads all DCB settings of a port except those for congestion notification.
RM_STATUS LRM_CNA_GetCEE_Params(HBA_NAME port, RM_CEE_PARAMS* params)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_GetCEEParams, port, params);
}

// Changes all DCB settings of a port except those for congestion notification.
RM_STATUS LRM_CNA_SetCEE_Params(HBA_NAME port, const RM_CEE_PARAMS* params)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    // A copy is necessary, because RIZ_CNA_SetCEEParams() writes to the record.
    return callWithRecordCopyIfDcbIsSupported(RIZ_CNA_SetCEEParams, port, params);
}

RM_STATUS LRM_CNA_GetQCN_Params(HBA_NAME port, RM_QCN_PARAMS* params)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_GetQCNParams, port, params);
}

// Changes the settings for congestion notification.
RM_STATUS LRM_CNA_SetQCN_Params(HBA_NAME port, const RM_QCN_SETTING* administered)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return callIfDcbIsSupported(RIZ_CNA_SetQCNParams, port, administered);
}
