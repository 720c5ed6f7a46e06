#include "rmapi/config/driver/DriverParamsRecords.h"

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "rmapi/adapters/boards/BoardMap.h"

thread_local RM_DriverParam gDriverParamsBuf1[MAX_DRIVER_PARAMS];

RM_STATUS findBoardOfPort(HBA_NAME port, int& board)
{
    const LocalAdapterHandle adapter(port);  // only checks whether the HBA API lists the port
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    board = RizGetBoardNumber(&port);
    return board < 0 ? RM_STATUS_ERROR_INVALID_HANDLE : RM_STATUS_OK;
}

std::optional<uint32_t> parseParamNumber(const char* text)
{
    text += strspn(text, " \t");
    const bool isHex = strncasecmp(text, "0x", 2) == 0;
    const char* digits = isHex ? text + 2 : text;
    char* end;
    // Configuration files contain large values as negative numbers, for example -1 for 0xFFFFFFFF.
    const int64_t number = strtoll(digits, &end, isHex ? 16 : 10);
    if (end == digits || number < INT32_MIN || number > UINT32_MAX)
        return std::nullopt;
    return static_cast<uint32_t>(number);
}

std::string formatParamNameForConfigFile(const RM_DriverParam& param)
{
    std::string name = param.name;
    std::replace(name.begin(), name.end(), '-', '_');
    return name;
}

// ---- Lists

bool isUserChangeable(const RM_DriverParam& param, uint16_t kind)
{
    return (param.flags & (PARAM_OFFERED | PARAM_EXCLUDED | kind)) == (PARAM_OFFERED | kind);
}

// The driver reports for each parameter a number that says what makes a change take effect, for example a reset of the
// port. Converts this number into a value of RM_ParamActivation.
uint16_t convertToParamActivation(uint16_t driverClass)
{
    // The index is the number that the driver has reported.
    constexpr RM_ParamActivation ACTIVATIONS[] = {PARAM_AFTER_REBOOT, PARAM_AT_ONCE, PARAM_AFTER_RELOAD,
                                                  PARAM_AFTER_RESET};
    return driverClass < std::size(ACTIVATIONS) ? ACTIVATIONS[driverClass] : PARAM_ACTIVATION_UNKNOWN;
}

// Lists the driver's parameters in gDriverParamsBuf1. `convertParam` converts each record, and returns false if the
// list must not contain it.
RM_STATUS convertAndFilterDriverParams(HBA_NAME port, uint32_t* count,
                                       const std::function<bool(RM_DriverParam& param)>& convertParam)
{
    RM_DriverParam params[MAX_DRIVER_PARAMS];
    const RM_STATUS status = GetCfgParamUnix(BOARD_OF_PORT, port, params, count);
    if (status != RM_STATUS_OK)
        return status;
    RM_DriverParam* end = gDriverParamsBuf1;
    for (uint32_t i = 0; i < *count; ++i)
        if (convertParam(params[i]))
            *end++ = params[i];
    *count = static_cast<uint32_t>(end - gDriverParamsBuf1);
    return RM_STATUS_OK;
}

// Writes to gDriverParamsBuf1 a list of the parameters that users can change.
RM_STATUS listChangeableParams(HBA_NAME port, uint16_t kind, uint32_t* count)
{
    return convertAndFilterDriverParams(port, count, [kind](RM_DriverParam& param) {
        param.activation = convertToParamActivation(param.activation);
        // The driver has no values for all ports together. So the global list begins with the default values, and
        // callers add the values from the configuration file.
        if (kind == PARAM_GLOBAL)
            param.current = param.defaultValue;
        return isUserChangeable(param, kind);
    });
}

// Copies a value from a configuration file to the record of the parameter in gDriverParamsBuf1. `key` is for example
// "frfc_log_verbose".
void setValueInParamList(std::string_view key, const char* value, uint32_t count)
{
    RM_DriverParam* end = gDriverParamsBuf1 + count;
    RM_DriverParam* param = std::find_if(gDriverParamsBuf1, end, [&](const RM_DriverParam& candidate) {
        return key == "frfc_" + formatParamNameForConfigFile(candidate);
    });
    const auto number = parseParamNumber(value);
    if (param != end && number)
        param->current = *number;
}

// ---- Requests

// Parses a request such as "nodev-tmo=30", and finds the driver's record of the parameter.
RM_STATUS parseRequestAndFindParam(int board, HBA_NAME port, const char* request, RequestedParam& param)
{
    RM_DriverParam params[MAX_DRIVER_PARAMS];
    uint32_t count = 0;
    if (const RM_STATUS status = GetCfgParamUnix(board, port, params, &count))
        return status;

    const char* sign = request ? strchr(request, '=') : nullptr;
    const auto number = sign ? parseParamNumber(sign + 1) : std::nullopt;
    if (!number)
        return RM_STATUS_ERROR_PARAM_VALUE;

    const std::string name(request, sign);
    const RM_DriverParam* found = std::find_if(params, params + count, [&](const RM_DriverParam& candidate) {
        return strcasecmp(candidate.name, name.c_str()) == 0;
    });
    if (found == params + count)
        return RM_STATUS_ERROR_PARAM_NAME;
    param = {*found, static_cast<int>(found - params), *number};
    return RM_STATUS_OK;
}
