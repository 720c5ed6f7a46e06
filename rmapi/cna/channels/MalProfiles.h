// Reads and writes the profiles of a controller in the management service. A profile lists the functions of each port
// and their protocols. Members named `protocol` contain an RM_FunctionProtocol.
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
    uint32_t MaxRoCEPFCount;  // only filled for the active profile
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
    uint32_t valid;  // 1 if all members have been read
    uint32_t rebootRequired;
    uint32_t profileCount;
    uint32_t fixed[2];  // always 4; the meaning is unknown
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

// Returns RM_STATUS_ERROR_BUFFER_TOO_SMALL if the controller has more than MAL_MAX_PROFILES profiles.
RM_API RM_STATUS MAL_GetProfileInfo(int32_t controller, MalProfileInfo* info);
RM_API RM_STATUS MAL_GetPMFunctionProfileSetting(int32_t function, MalFunctionProfileSetting* setting);

RM_API RM_STATUS MAL_SetProfileID(int32_t controller, uint32_t id);
// Selects a profile, and then sets the protocols of its first six ports. This function cannot set the protocol RoCE.
RM_API RM_STATUS MAL_SetPortProtocols(int32_t controller, const MalProfilePorts* profile);
RM_API RM_STATUS MAL_PM_SetFactoryDefaults(int32_t controller);
RM_API RM_STATUS MAL_PM_SaveProfile(int32_t controller);
// Sets how many functions the adapter has. The functions are numbered from 0, and `number` is the number of the last
// function. -1 restores the default.
RM_API RM_STATUS MAL_SetMaxFunctionNumber(int32_t controller, int32_t number);
RM_API RM_STATUS MAL_SetFFVName(int32_t node, const char* name);

MalNode findProfileManagementNode(int32_t controller);
MalNode findConfiguredProfileNode(int32_t controller);
