// The profiles of a controller as the management service knows them. Protocols are RM_FunctionProtocol.
#pragma once

#include "rmapi/cna/mal/MalNodes.h"

constexpr uint32_t MAL_MAX_PROFILES = 32;
constexpr uint32_t MAL_MAX_PROFILE_PROTOCOLS = 32;
constexpr uint32_t MAL_MAX_PROFILE_PORTS = 16;
constexpr uint32_t MAL_MAX_PORT_FUNCTIONS = 16;

constexpr char MAL_ACTIVE_PROFILE[] = "ActiveProfile", MAL_CONFIGURED_PROFILE[] = "ConfiguredProfile";

struct MalProfilePort {
    uint32_t unused;
    uint32_t functionCount;
    struct {
        uint32_t protocol;
        uint32_t unused[3];
    } functions[MAL_MAX_PORT_FUNCTIONS];
    uint32_t MaxRoCEPFCount;  // read for the active profile only
};

struct MalProfilePorts {
    uint32_t ProfileId;
    uint32_t portCount;
    uint32_t unused;
    MalProfilePort ports[MAL_MAX_PROFILE_PORTS];
};

struct MalProfileSummary {
    struct ProtocolFunctionCount {
        uint32_t protocol;
        uint32_t FunctionCount;
    };
    uint32_t ProfileId;
    uint32_t protocolCount;
    uint32_t unused;
    char ProfileDescription[64];
    ProtocolFunctionCount protocols[MAL_MAX_PROFILE_PROTOCOLS];
};

struct MalProfileInfo {
    uint32_t valid;  // 1 once all has been read
    uint32_t rebootRequired;
    uint32_t profileCount;
    uint32_t fixed[2];  // both 4
    MalProfilePorts active;
    MalProfilePorts configured;
    MalProfileSummary profiles[MAL_MAX_PROFILES];
};
static_assert(sizeof(MalProfilePorts) == 4300 && sizeof(MalProfileInfo) == 19244);

struct MalFunctionProfileSetting {
    uint32_t protocol;
    uint32_t FunctionNumber;
    uint8_t MACAddress[6];
};

RM_API RM_STATUS MAL_GetProfileInfo(int32_t controller, MalProfileInfo* info);  // 191: it has too many
RM_API RM_STATUS MAL_GetPMFunctionProfileSetting(int32_t function, MalFunctionProfileSetting* setting);

RM_API RM_STATUS MAL_SetProfileID(int32_t controller, uint32_t id);
// Chooses the profile, then the protocols of its first six ports. RoCE cannot be asked for in this way.
RM_API RM_STATUS MAL_SetPortProtocols(int32_t controller, const MalProfilePorts* profile);
RM_API RM_STATUS MAL_PM_SetFactoryDefaults(int32_t controller);
RM_API RM_STATUS MAL_PM_SaveProfile(int32_t controller);
RM_API RM_STATUS MAL_SetMaxFunctionNumber(int32_t controller, int32_t number);  // -1: the default
RM_API RM_STATUS MAL_SetFFVName(int32_t node, const char* name);

MalNode findProfileManagementNode(int32_t controller);
MalNode findConfiguredProfileNode(int32_t controller);
