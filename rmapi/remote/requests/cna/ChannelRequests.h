// Requests for the channels of remote converged adapters. A channel is one of the PCI functions that share a physical
// port.
#pragma once

#include "RmChannels.h"

RM_API RM_STATUS RRM_GetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS RRM_SetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS RRM_GetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_PORT_INFO* info);
RM_API RM_STATUS RRM_SetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_PORT_INFO* info);
