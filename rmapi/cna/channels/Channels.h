// The channels of this host's converged ports, as the calls of RmChannels.h say.
#pragma once

#include "RmChannels.h"

RM_API RM_STATUS CRM_GetChannelMgmtCNAInfo(HBA_NAME port, RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS CRM_SetChannelMgmtCNAInfo(HBA_NAME port, const RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS CRM_GetChannelMgmtPortInfo(HBA_NAME port, RM_CHANNEL_PORT_INFO* info);
// Where a channel gets another VLAN, the host's interface on it may be restarted.
RM_API RM_STATUS CRM_SetChannelMgmtPortInfo(HBA_NAME port, const RM_CHANNEL_PORT_INFO* info);
