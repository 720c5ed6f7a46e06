// What a controller is to be after the next reboot: its personality, and how its ports are linked.
#pragma once

#include "RmTypes.h"

constexpr uint32_t MAL_MAX_PERSONALITIES = 48;
constexpr uint32_t MAL_MAX_LINK_CONFIGS = 32;

struct PersonalityProp {  // a name that fills its field is not ended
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
    uint32_t count;  // of the entries whose id is not 0
    MalLinkConfigEntry entries[MAL_MAX_LINK_CONFIGS];
};

RM_API RM_STATUS MAL_GetAdapterPersonalityInfo(int32_t controller, PersonalityProp* personalities);  // 311, 312
RM_API RM_STATUS MAL_ChangeAdapterPersonality(int32_t controller, const char* name);                 // 320
RM_API RM_STATUS MAL_GetPortLinkReconfigInfo(int32_t controller, MalLinkReconfigInfo* info);
RM_API RM_STATUS MAL_SetPortLinkReConfigInfo(int32_t controller, uint32_t id, uint8_t factoryDefaults);
