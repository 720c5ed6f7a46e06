// Channels as the management service knows them: the mode of a controller, and the channels of a port.
#pragma once

#include "RmTypes.h"

constexpr uint32_t MAL_MAX_CHANNELS = 16;

struct MalChannelMgmtCnaInfo {
    char CurrentManagementType[32];
    char ConfiguredManagementType[32];
    char SupportedMCTypes[32];  // with commas between them
};

struct MalChannelInfo {
    char Type[32];  // its protocol
    uint32_t FunctionNumber;
    int32_t LogicalLinkState;  // MalState
    uint8_t MACAddress[6];
    int32_t LPVID;
    int32_t OuterVLANID;
    char vNICName[32];
    int32_t MinBandwidth;
    int32_t MaxBandwidth;
};

RM_API RM_STATUS MAL_GetChannelMgmtCnaInfo(int32_t controller, MalChannelMgmtCnaInfo* info);
// For the family whose modes stand in its profiles.
RM_API RM_STATUS MAL_GetChannelMgmtCnaInfoMorv(int32_t controller, MalChannelMgmtCnaInfo* info);
// The configured type: "N/A" for none; 21 for one that cannot be configured.
RM_API RM_STATUS MAL_SetChannelMgmtCnaInfo(int32_t controller, const MalChannelMgmtCnaInfo* info);

RM_API RM_STATUS MAL_GetChannelMgmtChannelInfo(int32_t channel, MalChannelInfo* info);
RM_API RM_STATUS MAL_GetChannelMgmtPortInfo(int32_t port, MalChannelInfo channels[MAL_MAX_CHANNELS]);  // 1: it has none

RM_API RM_STATUS MAL_SetChannelMgmtLogicalLinkState(int32_t channel, uint32_t state);  // low byte 1 or 0, else 21
RM_API RM_STATUS MAL_SetChannelMgmtLPVID(int32_t channel, int32_t id);
RM_API RM_STATUS MAL_SetChannelMgmtPortType(int32_t channel, const char* type);
RM_API RM_STATUS MAL_SetChannelMgmtBandwidth(int32_t channel, int32_t minimum, int32_t maximum);
