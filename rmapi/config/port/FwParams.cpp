#include "rmapi/config/port/FwParams.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/port/FwParamFeatures.h"

// ---- Limits and default values

// The names, limits and default values of all parameters. GetFwParams() returns the parameters in this order. The
// parameters for congestion management (CGN) must follow each other.
// clang-format off
static constexpr RM_FwParam defaultFwParamsTable[FW_PARAM_COUNT] = {
    // name          minimum, maximum, default, current value, activation
    {"FA-PWWN",          0,  1,  0, 0, PARAM_AFTER_RESET},
    {"16G-FEC",          0,  1,  1, 0, PARAM_AT_ONCE},
    {"DYNAMIC-DPORT",    0,  1,  1, 0, PARAM_AT_ONCE},
    {"CGN-MODE",         0,  2,  0, 0, PARAM_AT_ONCE},
    {"CGN-DRV-RESPONSE", 0,  1,  0, 0, PARAM_AT_ONCE},
    {"CGN-ACR",          0,  2,  0, 0, PARAM_AT_ONCE},
    {"CGN-BS",           0, 32,  4, 0, PARAM_AT_ONCE},
    {"CGN-BW",           1, 20, 18, 0, PARAM_AT_ONCE},
    {"TOPOLOGY",         0,  3,  0, 0, PARAM_AFTER_RESET},
};
// clang-format on
static constexpr int FIRST_CONGESTION_PARAM = 3;

static void copyLimitsAndDefaultValue(RM_FwParam& to, const RM_FwParam& from)
{
    to.minimum = from.minimum;
    to.maximum = from.maximum;
    to.defaultValue = from.defaultValue;
    to.activation = from.activation;
}

// Changes the limits and the default value of the parameter TOPOLOGY for newer adapters. These adapters do not support
// failover between topologies, and only some of them support a loop.
static RM_STATUS setTopologyLimitsForNewerAdapters(HBA_NAME port, RM_FwParam& param)
{
    constexpr int32_t LOOP = 2, POINT_TO_POINT = 3;
    if (!hasFeature(port, FEATURE_DIREZOV_G6) && !hasFeature(port, FEATURE_ZEVUDE))
        return RM_STATUS_OK;
    bool supportsLoop = false;
    const RM_STATUS failed = checkIfFeatureIsSupported(port, FEATURE_LOOP_TOPOLOGY_SUPPORTED, supportsLoop);
    param.minimum = supportsLoop ? LOOP : POINT_TO_POINT;
    param.maximum = POINT_TO_POINT;
    param.defaultValue = POINT_TO_POINT;
    return failed;
}

RM_STATUS GetFwParamDefaultInfo(HBA_NAME port, RM_FwParam* param)
{
    if (!param)
        return RM_STATUS_ERROR_INVALID_ARG;
    const auto* defaults =
        std::ranges::find_if(defaultFwParamsTable, [&](const RM_FwParam& row) { return isNamed(*param, row.name); });
    if (defaults == std::end(defaultFwParamsTable))
        return RM_STATUS_ERROR_INVALID_ARG;
    copyLimitsAndDefaultValue(*param, *defaults);
    return isNamed(*param, "TOPOLOGY") ? setTopologyLimitsForNewerAdapters(port, *param) : RM_STATUS_OK;
}

RM_STATUS GetFwParamCongestionDefaultInfo(RM_FwParam* params, int count)
{
    constexpr int32_t NOT_READ_YET = 890;  // RmStatus.h has no name for this code
    if (!params || count != CONGESTION_PARAM_COUNT)
        return RM_STATUS_ERROR_INVALID_ARG;
    for (int i = 0; i < count; ++i) {
        const RM_FwParam& defaults = defaultFwParamsTable[FIRST_CONGESTION_PARAM + i];
        copyText(params[i].name, defaults.name);
        copyLimitsAndDefaultValue(params[i], defaults);
        params[i].status = NOT_READ_YET;
    }
    return RM_STATUS_OK;
}

// ---- Reading and setting parameters

namespace {
// The functions that read and set one parameter.
struct Setting {
    const char* name;
    RM_STATUS (*get)(HBA_NAME port, uint8_t* value);
    RM_STATUS (*set)(HBA_NAME port, int value);
};
}  // namespace

static constexpr Setting TOPOLOGY = {"TOPOLOGY", CRM_GetFwParamTopology, CRM_SetFwParamTopology};
static constexpr Setting SETTINGS[] = {
    {"FA-PWWN", CRM_GetFwParamFaPwwn, CRM_SetFwParamFaPwwn},
    {"16G-FEC", CRM_GetFecEnable, CRM_SetFecEnable},
    {"DYNAMIC-DPORT", CRM_GetFwParamDynamicDPort, CRM_SetFwParamDynamicDPort},
    TOPOLOGY,
};

// Reads one parameter into a record. The record also receives the status of reading it.
static void readSetting(HBA_NAME port, const Setting& setting, RM_FwParam& param)
{
    copyText(param.name, setting.name);
    const RM_STATUS failed = GetFwParamDefaultInfo(port, &param);
    uint8_t value = 0;
    param.status = static_cast<int32_t>(failed ? failed : setting.get(port, &value));
    if (param.status == RM_STATUS_OK)
        param.value = value;
}

// Reads all parameters of congestion management. If this fails, each record contains the reason.
static void readCongestionParams(HBA_NAME port, RM_FwParam* params)
{
    GetFwParamCongestionDefaultInfo(params, CONGESTION_PARAM_COUNT);
    const RM_STATUS failed = CRM_GetCongestionParams(port, params, CONGESTION_PARAM_COUNT);
    for (int i = 0; failed && i < CONGESTION_PARAM_COUNT; ++i)
        params[i].status = static_cast<int32_t>(failed);
}

RM_STATUS GetFwParams(HBA_NAME port, RM_FwParam* params, uint32_t* count)
{
    if (!params || !count)
        return RM_STATUS_ERROR_INVALID_ARG;
    const uint32_t capacity = *count;
    *count = FW_PARAM_COUNT;
    if (capacity < FW_PARAM_COUNT)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;

    for (int i = 0; i < FIRST_CONGESTION_PARAM; ++i)
        readSetting(port, SETTINGS[i], params[i]);
    readCongestionParams(port, params + FIRST_CONGESTION_PARAM);
    RM_FwParam& last = params[FW_PARAM_COUNT - 1];
    readSetting(port, TOPOLOGY, last);
    // The list contains TOPOLOGY, its last parameter, only if the port supports it.
    if (last.status == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
        --*count;
    return RM_STATUS_OK;
}

RM_STATUS SetFwParam(HBA_NAME port, RM_FwParam* param)
{
    // Check the name, and fill in the limits and the default value. This call does not change param->value.
    if (const RM_STATUS failed = GetFwParamDefaultInfo(port, param))
        return failed;
    if (param->value < 0 || param->value > UINT8_MAX)
        return RM_STATUS_ERROR_PARAM_VALUE;
    for (const Setting& setting : SETTINGS)
        if (isNamed(*param, setting.name))
            return setting.set(port, param->value);
    for (const char* name : {"CGN-MODE", "CGN-BS", "CGN-BW"})
        if (isNamed(*param, name))
            return CRM_SetCgnParam(port, param);
    return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}

// Reads the value of a parameter, which can be another number than 0 or 1. If several names begin with `name`, reads
// the first of these parameters.
RM_STATUS FwEpts_IsFwParamEnabled(HBA_NAME port, const char* name, uint8_t* value)
{
    if (!name || !value)
        return RM_STATUS_ERROR_INVALID_ARG;
    RM_FwParam params[FW_PARAM_COUNT] = {};
    uint32_t count = FW_PARAM_COUNT;
    if (const RM_STATUS failed = GetFwParams(port, params, &count))
        return failed;
    const auto* found = std::find_if(
        params, params + count, [&](const RM_FwParam& param) { return strncmp(param.name, name, strlen(name)) == 0; });
    if (found == params + count)
        return RM_STATUS_ERROR_PARAM_VALUE;
    if (found->status == RM_STATUS_OK)
        *value = static_cast<uint8_t>(found->value);
    return static_cast<RM_STATUS>(found->status);
}

RM_STATUS GetCongestStats(HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode)
{
    constexpr uint8_t READ = 0;  // all other modes are commands to the driver, which do not use the buffer
    if (!size || (mode == READ && !buffer))
        return RM_STATUS_ERROR_INVALID_ARG;
    if (mode == READ && *size < CONGESTION_STATISTICS_SIZE) {
        *size = CONGESTION_STATISTICS_SIZE;
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    }
    return CRM_GetCongestionStats(port, buffer, *size, mode);
}

// ---- Records in messages

static int32_t byteSwapSigned(int32_t value)
{
    return static_cast<int32_t>(byteSwap(static_cast<uint32_t>(value)));
}

// Copies records, and reverses the byte order of their numbers. Does not change the field `status` of the destination.
void SwapFwParams(RM_FwParam* destination, const RM_FwParam* source, int count)
{
    CopyFwParams(destination, source, count);
    for (int i = 0; i < count; ++i) {
        RM_FwParam& param = destination[i];
        for (int32_t* number : {&param.minimum, &param.maximum, &param.defaultValue, &param.value})
            *number = byteSwapSigned(*number);
        param.activation = byteSwap(static_cast<uint16_t>(param.activation));
    }
}

// Copies records, but does not change the field `status` of the destination.
void CopyFwParams(RM_FwParam* destination, const RM_FwParam* source, int count)
{
    for (int i = 0; i < count; ++i) {
        RM_FwParam param = source[i];
        param.status = destination[i].status;
        param.name[sizeof param.name - 1] = 0;
        param.text[sizeof param.text - 1] = 0;
        destination[i] = param;
    }
}
