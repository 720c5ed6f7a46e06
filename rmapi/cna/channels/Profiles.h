// Reads and changes the profiles and link configurations of local converged adapters. RmProfiles.h describes the calls
// and their records.
#pragma once

#include "RmProfiles.h"

RM_API RM_STATUS CRM_GetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);
// Writes and saves `config->Configured`, the profile that the adapter uses after the next reboot. If a write fails, the
// earlier writes are not rolled back, and the profile is not saved.
RM_API RM_STATUS CRM_SetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);
RM_API RM_STATUS CRM_SetAdapterPortConfigDefaults(HBA_NAME port);
// Sets how many PCI functions the adapter has, and first disables the surplus ones. `count` is 8, the largest number
// that the adapter supports, or -1 for the default number.
RM_API RM_STATUS CRM_SetAriFuncs(HBA_NAME port, int32_t count);

// Returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter has no link configurations. If `info->count` is 0 before
// the call, a failed read also has this status.
RM_API RM_STATUS CRM_GetPortLinkReConfigInfo(HBA_NAME port, RM_LINK_RECONFIG_INFO* info);
RM_API RM_STATUS CRM_SetPortLinkReConfigInfo(HBA_NAME port, uint32_t id, uint8_t factoryDefaults);

// Returns RM_STATUS_ERROR_NO_RESOURCE if `list` is null.
RM_API RM_STATUS CRM_ListProfiles(HBA_NAME port, RM_PROFILE_LIST* list);
// Selects the first profile that has the wanted protocols. If `wanted` is null, selects the profile `profileId`.
RM_API RM_STATUS CRM_SetPortProtocols(HBA_NAME port, const RM_PORT_PROTOCOLS* wanted, uint32_t profileId);
