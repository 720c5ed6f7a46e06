// Requests for the profiles, link configurations and personalities of remote converged adapters. RmProfiles.h describes
// the arguments and status codes.
#pragma once

#include "RmProfiles.h"

RM_API RM_STATUS RRM_GetAdapterPortConfig(HBA_NAME host, HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);
RM_API RM_STATUS RRM_SetAdapterPortConfig(HBA_NAME host, HBA_NAME port, const RM_ADAPTER_CONFIG_INFO* config);
RM_API RM_STATUS RRM_SetAdapterPortConfigDefaults(HBA_NAME host, HBA_NAME port);
RM_API RM_STATUS RRM_SetAriFuncs(HBA_NAME host, HBA_NAME port, int32_t count);
RM_API RM_STATUS RRM_GetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, RM_LINK_RECONFIG_INFO* info);
RM_API RM_STATUS RRM_SetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, uint32_t id, uint8_t factoryDefaults);
RM_API RM_STATUS RRM_ListProfiles(HBA_NAME host, HBA_NAME port, RM_PROFILE_LIST* list);
RM_API RM_STATUS RRM_SetPortProtocols(HBA_NAME host, HBA_NAME port, const RM_PORT_PROTOCOLS* protocols,
                                      uint32_t profileId);
RM_API RM_STATUS RRM_GetAdapterPersonalityInfo(HBA_NAME host, HBA_NAME port, RM_PersonalityInfo* info);
RM_API RM_STATUS RRM_ChangeAdapterPersonality(HBA_NAME host, HBA_NAME port, const char* name);

// The size of the data that RRM_GetProtocolInfo() copies into `info`. The library only copies these data, and their
// format is not known.
constexpr size_t PROTOCOL_INFO_SIZE = 2456;
RM_API RM_STATUS RRM_GetProtocolInfo(HBA_NAME host, HBA_NAME port, void* info);
