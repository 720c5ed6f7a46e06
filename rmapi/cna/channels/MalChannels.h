// Reads and writes channel settings in the management service: the channel mode of a controller, and the channels of a
// port.
#pragma once

#include "RmTypes.h"

constexpr uint32_t MAL_MAX_CHANNELS = 16;

struct MalChannelMgmtCnaInfo {
    char CurrentManagementType[32];
    char ConfiguredManagementType[32];
    char SupportedMCTypes[32];  // separated by commas
};

struct MalChannelInfo {
    char Type[32];  // the protocol, for example "FCoE"
    uint32_t FunctionNumber;
    int32_t LogicalLinkState;  // a value of MalState
    uint8_t MACAddress[6];
    int32_t LPVID;
    int32_t OuterVLANID;
    char vNICName[32];
    int32_t MinBandwidth;
    int32_t MaxBandwidth;
};

RM_API RM_STATUS MAL_GetChannelMgmtCnaInfo(int32_t controller, MalChannelMgmtCnaInfo* info);
// Like MAL_GetChannelMgmtCnaInfo(), for adapters with FEATURE_MORVANE. They store their channel modes in their
// profiles.
RM_API RM_STATUS MAL_GetChannelMgmtCnaInfoMorv(int32_t controller, MalChannelMgmtCnaInfo* info);
// Selects the mode `info->ConfiguredManagementType`, and ignores the other members. "N/A" switches the channels off.
// Returns RM_STATUS_ERROR_PARAM_VALUE if the mode is unknown or cannot be selected.
RM_API RM_STATUS MAL_SetChannelMgmtCnaInfo(int32_t controller, const MalChannelMgmtCnaInfo* info);

RM_API RM_STATUS MAL_GetChannelMgmtChannelInfo(int32_t channel, MalChannelInfo* info);
// Reads all channels of a port. Returns RM_STATUS_ERROR if the port has no channels.
RM_API RM_STATUS MAL_GetChannelMgmtPortInfo(int32_t port, MalChannelInfo channels[MAL_MAX_CHANNELS]);

// Enables the logical link of a channel (1) or disables it (0). Only the low byte of `state` counts. Returns
// RM_STATUS_ERROR_PARAM_VALUE for other values.
RM_API RM_STATUS MAL_SetChannelMgmtLogicalLinkState(int32_t channel, uint32_t state);
RM_API RM_STATUS MAL_SetChannelMgmtLPVID(int32_t channel, int32_t id);
RM_API RM_STATUS MAL_SetChannelMgmtPortType(int32_t channel, const char* type);
RM_API RM_STATUS MAL_SetChannelMgmtBandwidth(int32_t channel, int32_t minimum, int32_t maximum);
