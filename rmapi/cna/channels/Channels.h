// Reads and changes the channels of local converged ports. RmChannels.h describes the calls and their records.
//
// A channel divides a physical port: it has a part of the port's bandwidth, and the host sees it as a separate PCI
// function.
#pragma once

#include "RmChannels.h"

RM_API RM_STATUS CRM_GetChannelMgmtCNAInfo(HBA_NAME port, RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS CRM_SetChannelMgmtCNAInfo(HBA_NAME port, const RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS CRM_GetChannelMgmtPortInfo(HBA_NAME port, RM_CHANNEL_PORT_INFO* info);
// If this call changes the VLAN of a NIC channel, and the new VLAN takes effect at once, the call also restarts the
// host's network interface on this channel. An interface that is down is not restarted.
RM_API RM_STATUS CRM_SetChannelMgmtPortInfo(HBA_NAME port, const RM_CHANNEL_PORT_INFO* info);
