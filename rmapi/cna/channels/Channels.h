// Reads and changes the channels of local converged ports. RmChannels.h describes the calls and their records. A
// channel is a part of a port's bandwidth, with a function of its own.
#pragma once

#include "RmChannels.h"

RM_API RM_STATUS CRM_GetChannelMgmtCNAInfo(HBA_NAME port, RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS CRM_SetChannelMgmtCNAInfo(HBA_NAME port, const RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS CRM_GetChannelMgmtPortInfo(HBA_NAME port, RM_CHANNEL_PORT_INFO* info);
// If the VLAN of a channel changes, the network interface of the host on this channel may be restarted.
RM_API RM_STATUS CRM_SetChannelMgmtPortInfo(HBA_NAME port, const RM_CHANNEL_PORT_INFO* info);
