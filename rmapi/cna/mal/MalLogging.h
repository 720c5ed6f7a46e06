// Configures the log that the firmware of a controller writes, and saves logs and dumps to files. The records and
// numbers are those of the management service. FirmwareLog.h converts them for the library.
#pragma once

#include "RmTypes.h"

constexpr uint32_t MAL_MAX_LOG_MODES = 4;
constexpr uint32_t MAL_MAX_LOG_MODULES = 64;
constexpr uint32_t MAL_LOG_UNCHANGED = 0xFFFFFFFF;  // means "do not write this mask or trace level"

// Says what a module of the firmware writes to one destination. The service calls this a mode of the module.
struct MalExtFatMode {
    char Mode[8];  // the destination, for example "RAM"; an empty text marks the end of the list
    uint32_t PortMask;
    uint32_t PCIFunctionMask;
    uint32_t TraceLevel;
};

struct MalExtFatModule {
    char ModuleString[36];
    MalExtFatMode modes[MAL_MAX_LOG_MODES];
};

struct MalExtFatData {
    int32_t MaxLogEntries;
    int32_t LogEntrySize;
    char LoggingType[32];
    int32_t MaxLoggingFunctions;
    int32_t MaxLoggingPorts;
    char SupportedModes[32];  // separated by commas
    uint32_t modeCount;
    uint32_t moduleCount;
    MalExtFatModule modules[MAL_MAX_LOG_MODULES];
};

RM_API RM_STATUS MAL_GetExtFatData(int32_t controller, MalExtFatData* data);
// Writes the first two elements of `settings->modes` to the modes of the module that have the same names. Returns
// RM_STATUS_ERROR_PARAM_VALUE if one of them is not among the first two modes of the module.
RM_API RM_STATUS MAL_SetExtFatModule(int32_t module, const MalExtFatModule* settings);
// These functions switch the logs of all modules on or off. The flags select the destinations of the logs. The service
// receives the flags as "Yes" or "No", in this order.
RM_API RM_STATUS MAL_EnableLoggingOnAllModules(int32_t controller, int32_t level, int uart, int ram, int nvram,
                                               int tftp);
RM_API RM_STATUS MAL_DisableLoggingOnAllModules(int32_t controller, int uart, int ram, int nvram, int tftp);
RM_API RM_STATUS MAL_SetDefaultLoggingConfig(int32_t controller);

// The service writes a log of the firmware to a file. Returns RM_STATUS_ERROR_NO_ENTITY if this log does not exist, and
// RM_STATUS_ERROR_CREATE_DUMP on other failures.
RM_API RM_STATUS MAL_RetrieveArmLog(int32_t controller, const char* path, const char* snapshotMode);
// The service writes a core dump to a file. `reason` is a text for the service, such as "dead". It can be null. Returns
// the service's code, which is 0 for success.
RM_API RM_STATUS MAL_RetrieveCoreDump(int32_t controller, const char* path, const char* reason);
