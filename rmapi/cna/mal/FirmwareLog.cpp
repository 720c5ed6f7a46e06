#include "rmapi/cna/mal/FirmwareLog.h"

#include <algorithm>
#include <cctype>
#include <span>

#include "common/Bytes.h"
#include "rmapi/cna/mal/MalNodes.h"
#include "rmapi/cna/mal/MalTexts.h"
#include "rmapi/cna/mal/TagList.h"

// ---- Trace levels

// The service and this library use different numbers for the same trace levels. The index in this table is the number
// of the library, and the element is the number of the service.
static constexpr int32_t SERVICE_LEVELS[] = {-1, 255, 0, 1, 4, 5, 8, 16, 32, 48, 64, 128};
static constexpr int32_t LEVEL_OFF = 1;  // the number that this library uses for "no traces"

RM_STATUS Dmp_MapFromMal_TraceLevel(int32_t* level, int32_t serviceLevel)
{
    const int32_t* found = std::ranges::find(SERVICE_LEVELS, serviceLevel);
    if (found == std::end(SERVICE_LEVELS))
        return RM_STATUS_ERROR;
    *level = int32_t(found - SERVICE_LEVELS);
    return RM_STATUS_OK;
}

RM_STATUS Dmp_MapToMal_TraceLevel(int32_t* serviceLevel, int32_t level)
{
    if (level < -1 || level >= std::ssize(SERVICE_LEVELS))  // level -1 means the same as level 0
        return RM_STATUS_ERROR;
    *serviceLevel = SERVICE_LEVELS[std::max(level, 0)];
    return RM_STATUS_OK;
}

// ---- Modules

static uint32_t getMaskOfAllFunctions(int maskMode)
{
    return maskMode == MASK_OF_4_FUNCTIONS ? 0xF : 0xFF;
}

RM_STATUS Dmp_CopyFromMal_ConfigDataModule(int maskMode, EventLogModuleConfig* module,
                                           const MalExtFatModule* serviceModule)
{
    *module = {};
    strncpy(module->ModuleString, serviceModule->ModuleString, sizeof module->ModuleString);
    for (uint32_t i = 0; i < MAL_MAX_LOG_MODES; ++i) {
        const MalExtFatMode& mode = serviceModule->modes[i];
        RM_EVENTLOG_DEST& entry = module->destinations[i];
        entry.PortMask = mode.PortMask;
        entry.PCIFunctionMask = mode.PCIFunctionMask & getMaskOfAllFunctions(maskMode);  // only functions that exist
        int32_t level = 0;
        if (const RM_STATUS failed = Dmp_MapFromMal_TraceLevel(&level, int32_t(mode.TraceLevel)))
            return failed;
        entry.traceLevel = uint32_t(level);
        strncpy(entry.Mode, mode.Mode, sizeof entry.Mode);
    }
    return RM_STATUS_OK;
}

// Converts the log settings of a firmware module to the record of the service. "Dmp" stands for "dump".
RM_STATUS Dmp_CopyToMal_ConfigDataModule(MalExtFatModule* serviceModule, const EventLogModuleConfig* module)
{
    *serviceModule = {};
    copyText(serviceModule->ModuleString, module->ModuleString);
    for (uint32_t i = 0; i < MAL_MAX_LOG_MODES; ++i) {
        const RM_EVENTLOG_DEST& entry = module->destinations[i];
        MalExtFatMode& mode = serviceModule->modes[i];
        const bool isEndOfList = !entry.Mode[0];
        if (isEndOfList) {
            if (i == 0)
                return RM_STATUS_ERROR_PARAM_VALUE;  // the list must not be empty
            // An entry without a name ends the list. Its values also say "do not write this".
            mode.PortMask = mode.PCIFunctionMask = mode.TraceLevel = MAL_LOG_UNCHANGED;
            break;
        }
        copyText(mode.Mode, entry.Mode);
        mode.PortMask = entry.PortMask;
        mode.PCIFunctionMask = entry.PCIFunctionMask;
        int32_t level = 0;
        if (const RM_STATUS failed = Dmp_MapToMal_TraceLevel(&level, int32_t(entry.traceLevel)))
            return failed;
        mode.TraceLevel = uint32_t(level);
    }
    return RM_STATUS_OK;
}

// Changes the names of the destinations to upper case. Returns the number of valid destinations at the start of the
// list, or 0 if the module has no name or a wrong mask.
static uint32_t upperCaseAndCountValidLogDestinations(EventLogModuleConfig& module, int maskMode)
{
    constexpr uint32_t ALL_PORTS = 0xF;
    const auto isValidMask = [](uint32_t mask, uint32_t all) { return mask <= all || mask == MAL_LOG_UNCHANGED; };
    if (!module.ModuleString[0])
        return 0;
    uint32_t count = 0;
    for (RM_EVENTLOG_DEST& entry : module.destinations) {
        for (char& letter : std::span(entry.Mode, strnlen(entry.Mode, sizeof entry.Mode)))
            letter = char(toupper(uint8_t(letter)));
        if (!equalsAnyIgnoringCase(copyFieldText(entry.Mode), {"UART", "RAM", "NVRAM", "TFTP"}))
            break;
        if (!isValidMask(entry.PCIFunctionMask, getMaskOfAllFunctions(maskMode)) ||
            !isValidMask(entry.PortMask, ALL_PORTS))
            return 0;
        ++count;
    }
    return count;
}

// Checks the log settings of a firmware module, and changes the names of its destinations to upper case. Only the first
// destination must be known, because SetBcEventLogConfigDataModule() ignores later destinations that are unknown.
RM_STATUS ValidateConfigDataModule(int32_t, EventLogModuleConfig* module, int* valid, int maskMode)
{
    // The count is also 0 if the module has no name, or one of its masks is not valid.
    *valid = upperCaseAndCountValidLogDestinations(*module, maskMode) > 0;
    return *valid ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_VALUE;
}

// ---- The configuration of a controller

namespace {
// The log configuration of a controller, as the service reports it.
struct Configuration {
    std::vector<int32_t> moduleTags;  // in the same order as data.modules
    MalExtFatData data{};

    RM_STATUS read(int32_t controller)
    {
        const TagList modules(MAL_EnumerateExtFatModules, controller);
        moduleTags = modules;
        return modules.status ? modules.status : MAL_GetExtFatData(controller, &data);
    }
};
}  // namespace

// Converts a list of names, such as "UART,RAM", to the bits of RM_EVENTLOG_CONFIG_ALL::destinations.
static uint32_t parseLogDestinations(const char* supportedModes)
{
    constexpr uint32_t TO_UART = 0x1, TO_RAM = 0x2;
    uint32_t destinations = 0;
    for (const std::string& mode : splitText(supportedModes, " ,")) {
        if (equalsAnyIgnoringCase(mode, {"UART"}))
            destinations |= TO_UART;
        if (equalsAnyIgnoringCase(mode, {"RAM"}))
            destinations |= TO_RAM;
    }
    return destinations;
}

RM_STATUS GetBcEventLogConfigDataAll(int32_t controller, EventLogConfigAll* config, int maskMode)
{
    if (!config)
        return RM_STATUS_ERROR_INVALID_ARG;
    Configuration current;
    if (const RM_STATUS failed = current.read(controller))
        return failed;
    const MalExtFatData& data = current.data;
    config->MaxLogEntries = uint32_t(data.MaxLogEntries);
    config->LogEntrySize = uint32_t(data.LogEntrySize);
    config->modeCount = data.modeCount;
    config->moduleCount = data.moduleCount;
    config->destinations = parseLogDestinations(data.SupportedModes);
    copyText(config->LoggingType, data.LoggingType);
    for (uint32_t i = 0; i < data.moduleCount; ++i)
        if (const RM_STATUS failed = Dmp_CopyFromMal_ConfigDataModule(maskMode, &config->modules[i], &data.modules[i]))
            return failed;
    return RM_STATUS_OK;
}

RM_STATUS SetBcEventLogConfigDataModule(int32_t controller, EventLogModuleConfig* module, int maskMode)
{
    // The caller must also receive the names of the destinations in upper case. So pass the caller's record, and not a
    // copy.
    const uint32_t validCount = module ? upperCaseAndCountValidLogDestinations(*module, maskMode) : 0;
    if (validCount == 0)
        return RM_STATUS_ERROR_PARAM_VALUE;
    // Clear the destinations after the last valid one, so that they are not written. The caller's record keeps them.
    EventLogModuleConfig validated = *module;
    std::fill(validated.destinations + validCount, std::end(validated.destinations), RM_EVENTLOG_DEST{});

    Configuration current;
    if (const RM_STATUS failed = current.read(controller))
        return failed;
    // Find the module with this name, and write its settings.
    for (size_t i = 0; i < std::min<size_t>(current.data.moduleCount, current.moduleTags.size()); ++i) {
        if (strncmp(current.data.modules[i].ModuleString, module->ModuleString, sizeof module->ModuleString) != 0)
            continue;
        MalExtFatModule settings;
        if (const RM_STATUS failed = Dmp_CopyToMal_ConfigDataModule(&settings, &validated))
            return failed;
        return MAL_SetExtFatModule(current.moduleTags[i], &settings);
    }
    return RM_STATUS_ERROR_PARAM_VALUE;
}

// The flags select the destinations of the log for which the trace level changes.
RM_STATUS SetBcEventLogTraceLevel(int32_t controller, int32_t level, int uart, int ram, int nvram, int tftp)
{
    if (!uart && !ram && !nvram && !tftp)
        return RM_STATUS_ERROR_PARAM_VALUE;
    if (level == LEVEL_OFF)
        return MAL_DisableLoggingOnAllModules(controller, uart, ram, nvram, tftp);
    int32_t serviceLevel = 0;
    if (const RM_STATUS failed = Dmp_MapToMal_TraceLevel(&serviceLevel, level))
        return failed;
    return MAL_EnableLoggingOnAllModules(controller, serviceLevel, uart, ram, nvram, tftp);
}

// "Bc" stands for "Bandcore", which is the service's name for a controller.
RM_STATUS SetBcDefaultLoggingConfig(int32_t controller)
{
    return MAL_SetDefaultLoggingConfig(controller);
}

// ---- Dumps

RM_STATUS Dmp_CopyToMal_SnapshotMode(char* text, uint32_t size, int snapshotMode)
{
    constexpr const char* NAMES[] = {"FLASH", "RAM", "DDR"};
    if (size < sizeof "FLASH" || size_t(snapshotMode) >= std::size(NAMES))
        return RM_STATUS_ERROR_INVALID_ARG;
    strcpy(text, NAMES[snapshotMode]);
    return RM_STATUS_OK;
}

// An EFD dump contains the log of the controller's ARM processor.
RM_STATUS GenerateEfdDump(int32_t controller, int snapshotMode, const char* path, int /* unused */)
{
    char mode[8];
    if (!path || Dmp_CopyToMal_SnapshotMode(mode, sizeof mode, snapshotMode) != RM_STATUS_OK)
        return RM_STATUS_ERROR_INVALID_ARG;
    return MAL_RetrieveArmLog(controller, path, mode);
}

RM_STATUS GenerateCoreDump(int32_t controller, const char* reason, const char* path)
{
    // Each row contains a code of the service, and the status that has the same meaning.
    constexpr struct {
        RM_STATUS code, status;
    } CODES[] = {{MAL_SUCCESS, RM_STATUS_OK},
                 {6, RM_STATUS_ERROR_INVALID_ARG},
                 {17, RM_STATUS_ERROR_INVALID_ARG},
                 {239, RM_STATUS_ERROR_REBOOT_REQUIRED},
                 {319, RM_STATUS_ERROR_CREATE_DUMP}};
    if (!path)
        return RM_STATUS_ERROR_DUMP_FAILED;
    const RM_STATUS code = MAL_RetrieveCoreDump(controller, path, reason);
    for (const auto& entry : CODES)
        if (entry.code == code)
            return entry.status;
    return RM_STATUS_ERROR_MAL;
}

// Not supported, see FirmwareLog.h. The result is the number of nodes of the management service in the report: 0.
RM_STATUS Dmp_DizaReport(uint32_t, FILE*)
{
    return RM_STATUS_OK;
}
