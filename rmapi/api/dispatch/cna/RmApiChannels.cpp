// The public functions for the channels of converged adapters. Each function calls its implementation for local ports,
// for remote ports or for CIM hosts (see Dispatch.h).
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/cna/ChannelRequests.h"

// Reads how the ports of a converged adapter are split into channels.
RM_STATUS RM_GetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_CNA_INFO* info)
{
    return Call(host, port, info)
        .runLocalRemoteOrCim(LRM_GetChannelMgmtCNAInfo, RRM_GetChannelMgmtCNAInfo, CIM_GetChannelMgmtCNAInfo);
}

// Changes how the ports of a converged adapter are split into channels.
RM_STATUS RM_SetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_CNA_INFO* info)
{
    return Call(host, port, info)
        .runLocalRemoteOrCim(LRM_SetChannelMgmtCNAInfo, RRM_SetChannelMgmtCNAInfo, CIM_SetChannelMgmtCNAInfo);
}

// Lists the channels into which a port of a converged adapter is split.
RM_STATUS RM_GetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_PORT_INFO* info)
{
    return Call(host, port, info)
        .runLocalRemoteOrCim(LRM_GetChannelMgmtPortInfo, RRM_GetChannelMgmtPortInfo, CIM_GetChannelMgmtPortInfo);
}

// Changes the channels into which a port of a converged adapter is split.
RM_STATUS RM_SetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_PORT_INFO* info)
{
    return Call(host, port, info)
        .runLocalRemoteOrCim(LRM_SetChannelMgmtPortInfo, RRM_SetChannelMgmtPortInfo, CIM_SetChannelMgmtPortInfo);
}
