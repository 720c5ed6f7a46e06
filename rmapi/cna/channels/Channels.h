// Reads and changes the channels of local converged ports (see RmChannels.h).
//
// A channel is a PCI function that has a part of a physical port's bandwidth.
#pragma once

#include "RmChannels.h"

RM_API RM_STATUS CRM_GetChannelMgmtCNAInfo(HBA_NAME port, RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS CRM_SetChannelMgmtCNAInfo(HBA_NAME port, const RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS CRM_GetChannelMgmtPortInfo(HBA_NAME port, RM_CHANNEL_PORT_INFO* info);
// Restarts the host's network interface on a NIC channel if a new VLAN id of the channel takes effect at once. An
// interface that is down is not restarted.
RM_API RM_STATUS CRM_SetChannelMgmtPortInfo(HBA_NAME port, const RM_CHANNEL_PORT_INFO* info);
