// The personality of a controller, and the configuration of its links. A personality selects the protocols that the
// controller offers. Changes take effect at the next reboot.
#pragma once

#include "RmTypes.h"

constexpr uint32_t MAL_MAX_PERSONALITIES = 48;
constexpr uint32_t MAL_MAX_LINK_CONFIGS = 32;

// The names have no final zero if they fill their fields.
struct PersonalityProp {
    char current[20];
    char configured[20];
    uint32_t count;
    char available[MAL_MAX_PERSONALITIES][20];
};

struct MalLinkConfigEntry {
    uint32_t linkConfigID;
    char LinkConfigDescription[32];
};

struct MalLinkReconfigInfo {
    uint32_t ActiveLinkConfigID;
    uint32_t ConfiguredLinkConfigID;
    uint32_t count;  // number of used entries; an unused entry has the linkConfigID 0, and can stand before used ones
    MalLinkConfigEntry entries[MAL_MAX_LINK_CONFIGS];
};

// Returns RM_STATUS_ERROR_AVAILABLE_PERSONALITIES if the service cannot read the available personalities from the
// controller, and RM_STATUS_ERROR_CONFIGURED_PERSONALITY if it cannot read the configured one.
RM_API RM_STATUS MAL_GetAdapterPersonalityInfo(int32_t controller, PersonalityProp* personalities);
// Returns RM_STATUS_ERROR_PERSONALITY if the controller does not support the personality.
RM_API RM_STATUS MAL_ChangeAdapterPersonality(int32_t controller, const char* name);
RM_API RM_STATUS MAL_GetPortLinkReconfigInfo(int32_t controller, MalLinkReconfigInfo* info);
// Selects the link configuration whose linkConfigID is `id`. If `factoryDefaults` is not 0, resets the link
// configurations to the factory defaults instead.
RM_API RM_STATUS MAL_SetPortLinkReConfigInfo(int32_t controller, uint32_t id, uint8_t factoryDefaults);
