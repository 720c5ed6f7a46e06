#include "rmapi/cna/mal/MalLogging.h"

#include <algorithm>

#include "rmapi/cna/mal/MalActions.h"
#include "rmapi/cna/mal/MalRows.h"
#include "rmapi/cna/mal/TagList.h"

static constexpr char MODE_TYPE[] = "ExtFATMode";

static MalNode findLoggingNode(int32_t controller)
{
    return MalNode(controller) / "ExtFATData";
}

// ---- Read

// Reads the log settings of one module of the firmware.
static RM_STATUS readLogSettingsFromNode(const MalNode& node, uint32_t modeCount, MalExtFatModule* module)
{
    constexpr uint32_t ALL_PORTS = 0xF, ALL_FUNCTIONS = 0xFF;
    RM_STATUS status = readProperties(node, {{MAL_TEXTS, {MEMBERS(module, ModuleString)}}});
    for (uint32_t i = 0; status == RM_STATUS_OK && i < modeCount; ++i) {
        MalExtFatMode* mode = &module->modes[i];
        status = readProperties(node.findChildByNumber(MODE_TYPE, i),
                                {{MAL_TEXTS, {MEMBERS(mode, Mode)}},
                                 {MAL_INTEGERS, {MEMBERS(mode, TraceLevel)}},
                                 {MAL_HEX, {MEMBERS(mode, PortMask, PCIFunctionMask)}}});
        mode->PortMask &= ALL_PORTS;
        mode->PCIFunctionMask &= ALL_FUNCTIONS;
    }
    return status;
}

// Reads the log settings of all modules of the firmware. The service calls these settings "ExtFAT data".
RM_STATUS MAL_GetExtFatData(int32_t controller, MalExtFatData* data)
{
    if (const RM_STATUS failed = readProperties(
            findLoggingNode(controller),
            {{MAL_INTEGERS, {MEMBERS(data, MaxLogEntries, LogEntrySize, MaxLoggingFunctions, MaxLoggingPorts)}},
             {MAL_TEXTS, {MEMBERS(data, LoggingType, SupportedModes)}}}))
        return failed;
    const TagList modules(MAL_EnumerateExtFatModules, controller);
    if (modules.status)
        return modules.status;

    // `SupportedModes` is a list of names with commas between them, such as "UART,RAM".
    const std::string_view modes = data->SupportedModes;
    data->moduleCount = std::min(uint32_t(modules.size()), MAL_MAX_LOG_MODULES);
    data->modeCount = modes.empty() ? 0 : std::min(uint32_t(std::ranges::count(modes, ',')) + 1, MAL_MAX_LOG_MODES);
    for (uint32_t i = 0; i < data->moduleCount; ++i)
        if (const RM_STATUS failed = readLogSettingsFromNode(MalNode(modules[i]), data->modeCount, &data->modules[i]))
            return failed;
    return RM_STATUS_OK;
}

// ---- Change

static constexpr uint32_t WRITABLE_MODES = 2;  // only the first two modes of a module can be changed

static RM_STATUS writeLogModeSettings(const MalNode& node, const MalExtFatMode& mode)
{
    const struct {
        const char* name;
        uint32_t value;
        std::string text;
    } values[] = {{"PCIFunctionMask", mode.PCIFunctionMask, formatHexWithPrefix(mode.PCIFunctionMask)},
                  {"PortMask", mode.PortMask, formatHexWithPrefix(mode.PortMask)},
                  {"TraceLevel", mode.TraceLevel, std::to_string(int32_t(mode.TraceLevel))}};
    for (const auto& [name, value, text] : values)
        if (value != MAL_LOG_UNCHANGED)
            if (const RM_STATUS failed = node.set(name, text))
                return failed;
    return RM_STATUS_OK;
}

// Finds the mode of the module that has the name `mode.Mode`, and writes the other values of `mode` to this mode.
static RM_STATUS findAndWriteLogMode(const MalNode& module, const MalExtFatMode& mode)
{
    for (uint32_t i = 0; i < WRITABLE_MODES; ++i) {
        const MalNode node = module.findChildByNumber(MODE_TYPE, i);
        std::string name;
        if (const RM_STATUS failed = node.get("Mode", name))
            return failed;
        if (name == copyFieldText(mode.Mode))
            return writeLogModeSettings(node, mode);
    }
    return RM_STATUS_ERROR_PARAM_VALUE;
}

RM_STATUS MAL_SetExtFatModule(int32_t module, const MalExtFatModule* settings)
{
    for (uint32_t i = 0; i < WRITABLE_MODES && settings->modes[i].Mode[0]; ++i)
        if (const RM_STATUS failed = findAndWriteLogMode(MalNode(module), settings->modes[i]))
            return failed;
    return RM_STATUS_OK;
}

static const char* yesOrNo(int flag)
{
    return flag ? "Yes" : "No";
}

// Switches on the logs of all modules, for each destination whose flag is not 0.
RM_STATUS MAL_EnableLoggingOnAllModules(int32_t controller, int32_t level, int uart, int ram, int nvram, int tftp)
{
    return MalAction(findLoggingNode(controller), "EnableLoggingOnAllModules")
        .run({level, yesOrNo(uart), yesOrNo(ram), yesOrNo(nvram), yesOrNo(tftp)});
}

// Switches off the logs of all modules, for each destination whose flag is not 0.
RM_STATUS MAL_DisableLoggingOnAllModules(int32_t controller, int uart, int ram, int nvram, int tftp)
{
    return MalAction(findLoggingNode(controller), "DisableLoggingOnAllModules")
        .run({yesOrNo(uart), yesOrNo(ram), yesOrNo(nvram), yesOrNo(tftp)});
}

RM_STATUS MAL_SetDefaultLoggingConfig(int32_t controller)
{
    return MalAction(findLoggingNode(controller), "SetDefaultLoggingConfiguration").run();
}

// ---- Dumps

RM_STATUS MAL_RetrieveArmLog(int32_t controller, const char* path, const char* snapshotMode)
{
    constexpr int32_t NO_SUCH_LOG = 205;  // the service records this code if the log does not exist
    return MalAction(findLoggingNode(controller), "RetrieveARMLog")
        .run({path, snapshotMode},
             {.codes = {{NO_SUCH_LOG, RM_STATUS_ERROR_NO_ENTITY}}, .fallbackStatus = RM_STATUS_ERROR_CREATE_DUMP});
}

RM_STATUS MAL_RetrieveCoreDump(int32_t controller, const char* path, const char* reason)
{
    const MalAction retrieve(MalNode(controller), "RetrieveCobalinkCoreDump");
    if (retrieve.status())
        return retrieve.status();
    // Ignore the status of the action, because the recorded code says more.
    retrieve.run({path, passArgumentIf(reason && *reason, reason)});
    const MalLastStatus last = readMalLastStatus();
    return last.fetchStatus == MAL_SUCCESS ? RM_STATUS(last.code) : last.fetchStatus;
}
