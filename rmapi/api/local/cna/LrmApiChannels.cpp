// Functions for the channels of local converged adapters. Channels divide a physical port into several logical ports.
#include "RmChannels.h"
#include "common/Log.h"
#include "rmapi/cna/channels/Channels.h"

// Reads the channel mode of an adapter, which all its ports share.
RM_STATUS LRM_GetChannelMgmtCNAInfo(HBA_NAME port, RM_CHANNEL_CNA_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_GetChannelMgmtCNAInfo(port, info);
}

// Changes the channel mode of an adapter, which all its ports share.
RM_STATUS LRM_SetChannelMgmtCNAInfo(HBA_NAME port, const RM_CHANNEL_CNA_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_SetChannelMgmtCNAInfo(port, info);
}

RM_STATUS LRM_GetChannelMgmtPortInfo(HBA_NAME port, RM_CHANNEL_PORT_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_GetChannelMgmtPortInfo(port, info);
}

RM_STATUS LRM_SetChannelMgmtPortInfo(HBA_NAME port, const RM_CHANNEL_PORT_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_SetChannelMgmtPortInfo(port, info);
}
