// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/cna/channels/MalChannels.h"
#include "rmapi/cna/channels/MalProfiles.h"

#define NOT_BUILT(name, ...)                          \
    __attribute__((weak)) RM_STATUS name(__VA_ARGS__) \
    {                                                 \
        return RM_STATUS_ERROR_NOT_SUPPORTED;         \
    }

// MalChannels.h
NOT_BUILT(MAL_GetChannelMgmtCnaInfo, int32_t, MalChannelMgmtCnaInfo*)
NOT_BUILT(MAL_GetChannelMgmtCnaInfoMorv, int32_t, MalChannelMgmtCnaInfo*)
NOT_BUILT(MAL_SetChannelMgmtCnaInfo, int32_t, const MalChannelMgmtCnaInfo*)
NOT_BUILT(MAL_GetChannelMgmtChannelInfo, int32_t, MalChannelInfo*)
NOT_BUILT(MAL_GetChannelMgmtPortInfo, int32_t, MalChannelInfo*)
NOT_BUILT(MAL_SetChannelMgmtLogicalLinkState, int32_t, uint32_t)
NOT_BUILT(MAL_SetChannelMgmtLPVID, int32_t, int32_t)
NOT_BUILT(MAL_SetChannelMgmtPortType, int32_t, const char*)
NOT_BUILT(MAL_SetChannelMgmtBandwidth, int32_t, int32_t, int32_t)

// MalProfiles.h
NOT_BUILT(MAL_GetProfileInfo, int32_t, MalProfileInfo*)
NOT_BUILT(MAL_GetPMFunctionProfileSetting, int32_t, MalFunctionProfileSetting*)
NOT_BUILT(MAL_SetProfileID, int32_t, uint32_t)
NOT_BUILT(MAL_SetPortProtocols, int32_t, const MalProfilePorts*)
NOT_BUILT(MAL_PM_SetFactoryDefaults, int32_t)
NOT_BUILT(MAL_PM_SaveProfile, int32_t)
NOT_BUILT(MAL_SetMaxFunctionNumber, int32_t, int32_t)
NOT_BUILT(MAL_SetFFVName, int32_t, const char*)
