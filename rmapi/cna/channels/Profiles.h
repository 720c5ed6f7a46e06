// Profiles and link configurations of this host's converged adapters, as the calls of RmProfiles.h say.
#pragma once

#include "RmProfiles.h"

RM_API RM_STATUS CRM_GetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);
// What was written before a failure stays, but is not saved.
RM_API RM_STATUS CRM_SetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);
RM_API RM_STATUS CRM_SetAdapterPortConfigDefaults(HBA_NAME port);
RM_API RM_STATUS CRM_SetAriFuncs(HBA_NAME port, int32_t count);  // functions that it hides are disabled first

// 251 also for a failed read, when the record came with a count of 0.
RM_API RM_STATUS CRM_GetPortLinkReConfigInfo(HBA_NAME port, RM_LINK_RECONFIG_INFO* info);
RM_API RM_STATUS CRM_SetPortLinkReConfigInfo(HBA_NAME port, uint32_t id, uint8_t factoryDefaults);

RM_API RM_STATUS CRM_ListProfiles(HBA_NAME port, RM_PROFILE_LIST* list);  // 8: no list
RM_API RM_STATUS CRM_SetPortProtocols(HBA_NAME port, const RM_PORT_PROTOCOLS* mix, uint32_t profileId);
