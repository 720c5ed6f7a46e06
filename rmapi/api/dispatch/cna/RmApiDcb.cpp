// The public functions for data center bridging (DCB). Each function calls its implementation for local ports, for
// remote ports or for CIM hosts (see Dispatch.h).
#include <algorithm>

#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/cna/DcbRequests.h"

// A port has up to three sets of values for each feature. A selector is the number of such a set, and CEE_THIRD is the
// last one (see RM_CeeSelector).
static bool isValidCeeSelector(uint8_t selector)
{
    return selector <= CEE_THIRD;
}

RM_STATUS RM_CNA_GetLldp(HBA_NAME host, HBA_NAME port, RM_CEE_LLDP* lldp)
{
    return Call(host, port, lldp)
        .traceFunctionName()
        .requireNonNull(lldp)
        .runLocalRemoteOrCim(LRM_CNA_GetLldp, RRM_CNA_GetLldp, CIM_CNA_GetLldp);
}

RM_STATUS RM_CNA_SetLldp(HBA_NAME host, HBA_NAME port, const RM_CEE_LLDP* lldp)
{
    return Call(host, port, lldp)
        .traceFunctionName()
        .requireNonNull(lldp)
        .runLocalRemoteOrCim(LRM_CNA_SetLldp, RRM_CNA_SetLldp, CIM_CNA_SetLldp);
}

// Reads whether DCBX is enabled on a port, and its mode.
RM_STATUS RM_CNA_GetDcbxPortVars(HBA_NAME host, HBA_NAME port, RM_CEE_DCBX* dcbx)
{
    return Call(host, port, dcbx)
        .traceFunctionName()
        .requireNonNull(dcbx)
        .runLocalRemoteOrCim(LRM_CNA_GetDcbxPortVars, RRM_CNA_GetDcbxPortVars, CIM_CNA_GetDcbxPortVars);
}

// Enables or disables DCBX on a port, and sets its mode.
RM_STATUS RM_CNA_SetDcbxPortVars(HBA_NAME host, HBA_NAME port, const RM_CEE_DCBX* dcbx)
{
    return Call(host, port, dcbx)
        .traceFunctionName()
        .requireNonNull(dcbx)
        .runLocalRemoteOrCim(LRM_CNA_SetDcbxPortVars, RRM_CNA_SetDcbxPortVars, CIM_CNA_SetDcbxPortVars);
}

// Reads which priorities of a port have flow control (PFC). `selector` has no effect for a remote port.
RM_STATUS RM_CNA_GetPFC(HBA_NAME host, HBA_NAME port, RM_CEE_PFC* pfc, uint8_t selector)
{
    return Call(host, port, pfc, selector)
        .traceFunctionName()
        .require(isValidCeeSelector(selector), RM_STATUS_ERROR_PARAM_VALUE)
        .requireNonNull(pfc)
        .runLocalRemoteOrCim(LRM_CNA_GetPFC, RRM_CNA_GetPFC, CIM_CNA_GetPFC);
}

// Sets which priorities of a port have flow control (PFC).
RM_STATUS RM_CNA_SetPFC(HBA_NAME host, HBA_NAME port, const RM_CEE_PFC* pfc)
{
    return Call(host, port, pfc)
        .traceFunctionName()
        .requireNonNull(pfc)
        .runLocalRemoteOrCim(LRM_CNA_SetPFC, RRM_CNA_SetPFC, CIM_CNA_SetPFC);
}

// Reads which priorities belong to each priority group (PG) of a port.
RM_STATUS RM_CNA_GetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, uint32_t* bitmaps, uint8_t selector)
{
    return Call(host, port, bitmaps, selector)
        .traceFunctionName()
        .require(isValidCeeSelector(selector), RM_STATUS_ERROR_PARAM_VALUE)
        .requireNonNull(bitmaps)
        .runLocalRemoteOrCim(LRM_CNA_GetPGPriorityBitmaps, RRM_CNA_GetPGPriorityBitmaps, CIM_CNA_GetPGPriorityBitmaps);
}

// Sends the bitmaps of the priority groups 0 to 7. The request also contains a bitmap for group 15, which is sent as 0.
// So group 15 loses its priorities.
static RM_STATUS sendPriorityBitmapsAndEmptyGroup15(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps)
{
    uint32_t allBitmaps[CEE_PRIORITY_GROUP_COUNT + 1] = {};
    std::copy_n(bitmaps, CEE_PRIORITY_GROUP_COUNT, allBitmaps);
    return RRM_CNA_SetPGPriorityBitmaps(host, port, allBitmaps);
}

// Sets which priorities belong to each of the priority groups (PG) 0 to 7 of a port.
RM_STATUS RM_CNA_SetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps)
{
    return Call(host, port, bitmaps)
        .traceFunctionName()
        .requireNonNull(bitmaps)
        .runLocalRemoteOrCim(LRM_CNA_SetPGPriorityBitmaps, sendPriorityBitmapsAndEmptyGroup15,
                             CIM_CNA_SetPGPriorityBitmaps);
}

// Like RM_CNA_SetPGPriorityBitmaps(), but `bitmaps` is extended ("Ext") by the priorities of group 15. The request to a
// remote host always contains this group, so both functions use the same RRM_ function.
RM_STATUS RM_CNA_SetPGPriorityBitmapsExt(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps)
{
    return Call(host, port, bitmaps)
        .traceFunctionName()
        .requireNonNull(bitmaps)
        .runLocalRemoteOrCim(LRM_CNA_SetPGPriorityBitmapsExt, RRM_CNA_SetPGPriorityBitmaps,
                             CIM_CNA_SetPGPriorityBitmaps);
}

// Reads the share of the bandwidth that each priority group (PG) of a port has. `selector` has no effect for a remote
// port.
RM_STATUS RM_CNA_GetPGBandwidth(HBA_NAME host, HBA_NAME port, uint32_t* shares, uint8_t selector)
{
    return Call(host, port, shares, selector)
        .traceFunctionName()
        .require(isValidCeeSelector(selector), RM_STATUS_ERROR_PARAM_VALUE)
        .requireNonNull(shares)
        .runLocalRemoteOrCim(LRM_CNA_GetPGBandwidth, RRM_CNA_GetPGBandwidth, CIM_CNA_GetPGBandwidth);
}

// Sets the share of the bandwidth that each priority group (PG) of a port has.
RM_STATUS RM_CNA_SetPGBandwidth(HBA_NAME host, HBA_NAME port, const uint32_t* shares)
{
    return Call(host, port, shares)
        .traceFunctionName()
        .requireNonNull(shares)
        .runLocalRemoteOrCim(LRM_CNA_SetPGBandwidth, RRM_CNA_SetPGBandwidth, CIM_CNA_SetPGBandwidth);
}

// Reads the priorities and the bandwidth of all priority groups (PG) of a port. `selector` has no effect for a remote
// port.
RM_STATUS RM_CNA_GetPGSetting(HBA_NAME host, HBA_NAME port, RM_CEE_PG_SETTINGS* groups, uint8_t selector)
{
    return Call(host, port, groups, selector)
        .traceFunctionName()
        .require(isValidCeeSelector(selector), RM_STATUS_ERROR_PARAM_VALUE)
        .requireNonNull(groups)
        .runLocalRemoteOrCim(LRM_CNA_GetPGSetting, RRM_CNA_GetPGSetting, CIM_CNA_GetPGSetting);
}

// Sets the priorities and the bandwidth of all priority groups (PG) of a port.
RM_STATUS RM_CNA_SetPGSetting(HBA_NAME host, HBA_NAME port, const RM_CEE_PG_SETTINGS* groups)
{
    return Call(host, port, groups)
        .traceFunctionName()
        .requireNonNull(groups)
        .runLocalRemoteOrCim(LRM_CNA_SetPGSetting, RRM_CNA_SetPGSetting, CIM_CNA_SetPGSetting);
}

// Reads which priorities the frames of each application have, for example of FCoE and iSCSI. `selector`
// selects the values that are in force, or those that are configured.
RM_STATUS RM_CNA_GetTLV(HBA_NAME host, HBA_NAME port, RM_CEE_APP_TLV* tlv, uint8_t selector)
{
    return Call(host, port, tlv, selector)
        .traceFunctionName()
        .require(isValidCeeSelector(selector), RM_STATUS_ERROR_PARAM_VALUE)
        .requireNonNull(tlv)
        .runLocalRemoteOrCim(LRM_CNA_GetTLV, RRM_CNA_GetTLV, CIM_CNA_GetTLV);
}

// Sets which priorities the frames of each application have, for example of FCoE and iSCSI.
RM_STATUS RM_CNA_SetTLV(HBA_NAME host, HBA_NAME port, const RM_CEE_APP_TLV* tlv)
{
    return Call(host, port, tlv)
        .traceFunctionName()
        .requireNonNull(tlv)
        .runLocalRemoteOrCim(LRM_CNA_SetTLV, RRM_CNA_SetTLV, CIM_CNA_SetTLV);
}

// Reads all DCB settings of a port except those for congestion notification.
RM_STATUS RM_CNA_GetCEE_Params(HBA_NAME host, HBA_NAME port, RM_CEE_PARAMS* params)
{
    return Call(host, port, params)
        .traceFunctionName()
        .requireNonNull(params)
        .runLocalRemoteOrCim(LRM_CNA_GetCEE_Params, RRM_CNA_GetCEE_Params, CIM_CNA_GetCEE_Params);
}

// Changes all DCB settings of a port except those for congestion notification.
RM_STATUS RM_CNA_SetCEE_Params(HBA_NAME host, HBA_NAME port, const RM_CEE_PARAMS* params)
{
    return Call(host, port, params)
        .traceFunctionName()
        .requireNonNull(params)
        .runLocalRemoteOrCim(LRM_CNA_SetCEE_Params, RRM_CNA_SetCEE_Params, CIM_CNA_SetCEE_Params);
}

// Reads the settings of a port for congestion notification (QCN).
RM_STATUS RM_CNA_GetQCN_Params(HBA_NAME host, HBA_NAME port, RM_QCN_PARAMS* params)
{
    return Call(host, port, params)
        .traceFunctionName()
        .requireNonNull(params)
        .runLocalOrRemote(LRM_CNA_GetQCN_Params, RRM_CNA_GetQCN_Params);
}

// Changes the settings of a port for congestion notification (QCN). The new settings are the "administered" ones. The
// operational settings result from them, after negotiation with the link partner.
RM_STATUS RM_CNA_SetQCN_Params(HBA_NAME host, HBA_NAME port, const RM_QCN_SETTING* administered)
{
    return Call(host, port, administered)
        .traceFunctionName()
        .requireNonNull(administered)
        .runLocalOrRemote(LRM_CNA_SetQCN_Params, RRM_CNA_SetQCN_Params);
}
