// What the firmware of a controller logs, and its dumps, in the service's terms.
#pragma once

#include "RmTypes.h"

constexpr uint32_t MAL_MAX_LOG_MODES = 4;
constexpr uint32_t MAL_MAX_LOG_MODULES = 64;
constexpr uint32_t MAL_LOG_UNCHANGED = 0xFFFFFFFF;  // for a mask or a level that is written

struct MalExtFatMode {
    char Mode[8];  // where the log goes; empty ends a list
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
    char SupportedModes[32];  // with commas between them
    uint32_t modeCount;
    uint32_t moduleCount;
    MalExtFatModule modules[MAL_MAX_LOG_MODULES];
};

RM_API RM_STATUS MAL_GetExtFatData(int32_t controller, MalExtFatData* data);
// The first two of its modes. 21: the module lacks one of them.
RM_API RM_STATUS MAL_SetExtFatModule(int32_t module, const MalExtFatModule* settings);
// What the four flags choose is the service's business.
RM_API RM_STATUS MAL_EnableLoggingOnAllModules(int32_t controller, int32_t level, int first, int second, int third,
                                               int fourth);
RM_API RM_STATUS MAL_DisableLoggingOnAllModules(int32_t controller, int first, int second, int third, int fourth);
RM_API RM_STATUS MAL_SetDefaultLoggingConfig(int32_t controller);

// The service writes the files. The first fails with 108 (there is no such log) or 33; the second gives the service's
// last code.
RM_API RM_STATUS MAL_RetrieveArmLog(int32_t controller, const char* path, const char* snapshotMode);
RM_API RM_STATUS MAL_RetrieveCoreDump(int32_t controller, const char* path, const char* option);
