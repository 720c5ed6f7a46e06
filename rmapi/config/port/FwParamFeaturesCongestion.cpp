// Reads and changes the parameters of congestion management. The adapter stores them in its flash memory, in the object
// /cfg/port.cfg. This file also reads the statistics of congestion management from the driver.
#include <algorithm>
#include <iterator>
#include <vector>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/config/port/FwParamFeatures.h"
#include "rmapi/config/port/FwParams.h"

namespace {

// The offsets of the parameters in the object PORT_CONFIG. Each parameter has one byte.
enum PortConfig : size_t {
    CGN_MODE = 5,
    DETECTION_METHOD = 6,
    DRIVER_RESPONSE = 7,
    ACR = 8,
    BURST_SIZE = 9,
    RX_BANDWIDTH_MAX = 10,
    RX_BANDWIDTH_MIN = 11,
    ACR_SCALAR = 12,
    ACR_BURST_SIZE = 13,
    ACR_BANDWIDTH = 14,
    BYTE_15 = 15,           // its meaning is unknown
    PORT_CONFIG_SIZE = 16,  // the smallest valid size of the object, which can be longer
};
constexpr char PORT_CONFIG[] = "/cfg/port.cfg";

constexpr struct {
    const char* name;
    PortConfig byte;
} PARAMS[] = {
    {"CGN-MODE", CGN_MODE}, {"CGN-DRV-RESPONSE", DRIVER_RESPONSE}, {"CGN-ACR", ACR},
    {"CGN-BS", BURST_SIZE}, {"CGN-BW", RX_BANDWIDTH_MAX},
};

}  // namespace

// Reads the object PORT_CONFIG. Returns RM_STATUS_ERROR_BAD_DATA if its size is not valid. `call` is the name of the
// calling function, for the log.
static RM_STATUS readPortConfigObject(int board, const char* call, std::vector<uint8_t>& object)
{
    constexpr uint32_t MAX_SIZE = 0x10000;
    uint32_t size = 0;
    RM_STATUS status = SLI_CFG_GetObjectSize(board, PORT_CONFIG, &size);
    LogMessage2(LogFp, "\n[%s] - SLI_CFG_GetObjectSize( %s ) status=0x%x\n", call, PORT_CONFIG, status);
    if (status) {
        LogMessage2(LogFp, "[%s] - Error: SLI_CFG_GetObjectSize( %s ) failed with status code: %d.\n", call,
                    PORT_CONFIG, static_cast<int>(status));
        return status;
    }
    if (size < PORT_CONFIG_SIZE || size > MAX_SIZE)
        return RM_STATUS_ERROR_BAD_DATA;

    const uint32_t sizeInWholeWords = (size + 3) & ~3u;
    object.resize(sizeInWholeWords);
    status = SLI_CFG_ReadObject(board, PORT_CONFIG, object.data(), static_cast<int>(object.size()), &size);
    LogMessage2(LogFp, "\n[%s] - SLI_CFG_ReadObject( %s ) status=0x%x\n", call, PORT_CONFIG, status);
    if (status) {
        LogMessage2(LogFp, "[%s] - Error: SLI_CFG_ReadObject( %s ) failed with status code: %d.\n", call, PORT_CONFIG,
                    static_cast<int>(status));
        return status;
    }
    object.resize(std::min<size_t>(size, object.size()));
    return object.size() < PORT_CONFIG_SIZE ? RM_STATUS_ERROR_BAD_DATA : RM_STATUS_OK;
}

static void tracePortConfig(const char* call, const std::vector<uint8_t>& object)
{
    trace(
        TRACE_ADAPTER,
        "\n[%s] - Congestion Parameters value CGN-Mode = %d, CGN-DetectionMethod = %d,  CGN-DriverResponse = %d, ACR = "
        "%d, CGN-BurstSize = %d, CGN-RxBandWidthMax = %d, CGN-RxBandWidthMin = %d, ACR-Scalar = %d, ACR-BurstSize = "
        "%d, ACR-BandWidth = %d \n",
        call, object[CGN_MODE], object[DETECTION_METHOD], object[DRIVER_RESPONSE], object[ACR], object[BURST_SIZE],
        object[RX_BANDWIDTH_MAX], object[RX_BANDWIDTH_MIN], object[ACR_SCALAR], object[ACR_BURST_SIZE],
        object[ACR_BANDWIDTH]);
}

// ---- Settings

RM_STATUS CRM_GetCongestionParams(HBA_NAME port, RM_FwParam* params, int count)
{
    if (!params || count != CONGESTION_PARAM_COUNT)
        return RM_STATUS_ERROR_INVALID_ARG;
    int board;
    if (const RM_STATUS failed = findBoardUnlessFeatureIsMissing(FEATURE_CONGESTION_PARAM_SUPPORTED, port, board))
        return failed;
    std::vector<uint8_t> object;
    if (const RM_STATUS failed = readPortConfigObject(board, __func__, object))
        return failed;
    tracePortConfig(__func__, object);

    for (RM_FwParam* param = params; param != params + count; ++param) {
        const auto* row = std::ranges::find_if(PARAMS, [&](const auto& row) { return isNamed(*param, row.name); });
        if (row == std::end(PARAMS)) {
            LogMessage2(LogFp, "\n[CRM_GetCongestionParams] - Invalid Congestion parameter ( %.24s )\n", param->name);
            return RM_STATUS_ERROR_INVALID_ARG;
        }
        param->value = object[row->byte];
        param->status = RM_STATUS_OK;
    }
    return RM_STATUS_OK;
}

// Writes a new value of CGN-MODE, and all bytes that depend on this value, into `object`:
// - 0: congestion management is off.
// - 1: only the adapter reacts to congestion.
// - 2 to 4: the driver also reacts, least with 2 and most with 4.
// - 5: congestion is only monitored.
static bool setCongestionMode(std::vector<uint8_t>& object, int value)
{
    constexpr int FIRST_LEVEL = 2;
    // The bytes RX_BANDWIDTH_MIN and ACR_SCALAR for each level. Their units are not known.
    constexpr struct {
        uint8_t bandwidthMin, scalar;
    } LEVELS[] = {{16, 10}, {13, 20}, {13, 30}};
    constexpr uint8_t OFF = 0, MANAGE = 1, MONITOR = 2;
    constexpr uint8_t MODES[] = {OFF, MANAGE, MANAGE, MANAGE, MANAGE, MONITOR};
    if (value < 0 || value >= static_cast<int>(std::size(MODES)))
        return false;
    object[CGN_MODE] = MODES[value];
    if (object[CGN_MODE] != MANAGE)
        return true;
    object[DRIVER_RESPONSE] = value >= FIRST_LEVEL;
    if (value >= FIRST_LEVEL) {
        const int level = value - FIRST_LEVEL;
        object[ACR] = static_cast<uint8_t>(level);
        object[RX_BANDWIDTH_MIN] = LEVELS[level].bandwidthMin;
        object[ACR_SCALAR] = LEVELS[level].scalar;
    }
    return true;
}

// Writes the value of a parameter into `byte`, which is its place in the object. Returns false if the value is outside
// the limits of this parameter.
static bool setValueWithinLimits(HBA_NAME port, RM_FwParam param, uint8_t& byte)
{
    // This call fills in the limits, and does not change param.value. It cannot fail, because the caller has checked
    // the name of the parameter.
    GetFwParamDefaultInfo(port, &param);
    if (param.value < param.minimum || param.value > param.maximum)
        return false;
    byte = static_cast<uint8_t>(param.value);
    return true;
}

// Writes the value of a parameter into `object`, a copy of the object PORT_CONFIG. Returns RM_STATUS_ERROR_INVALID_ARG
// if the value is not valid, or if this parameter cannot be changed.
static RM_STATUS setParamInPortConfig(HBA_NAME port, std::vector<uint8_t>& object, const RM_FwParam& param)
{
    bool isValid;
    if (isNamed(param, "CGN-MODE")) {
        isValid = setCongestionMode(object, param.value);
    } else if (isNamed(param, "CGN-BS")) {
        isValid = setValueWithinLimits(port, param, object[BURST_SIZE]);
    } else if (isNamed(param, "CGN-BW")) {
        isValid = setValueWithinLimits(port, param, object[RX_BANDWIDTH_MAX]);
    } else {
        LogMessage2(LogFp, "\n[CRM_SetCgnParam] - Invalid Congestion parameter ( %.24s )\n", param.name);
        return RM_STATUS_ERROR_INVALID_ARG;
    }
    if (isValid)
        return RM_STATUS_OK;
    LogMessage2(LogFp, "\n[CRM_SetCgnParam] - Invalid Congestion parameter ( %.24s ) value\n", param.name);
    return RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS CRM_SetCgnParam(HBA_NAME port, const RM_FwParam* param)
{
    constexpr int COMMIT = 1;
    if (!param)
        return RM_STATUS_ERROR_INVALID_ARG;
    int board;
    if (const RM_STATUS failed = findBoardUnlessFeatureIsMissing(FEATURE_CONGESTION_PARAM_SUPPORTED, port, board))
        return failed;
    PortLock lock(board, __func__);
    if (!lock)
        return lock.status();

    std::vector<uint8_t> object;
    if (const RM_STATUS failed = readPortConfigObject(board, __func__, object))
        return failed;
    if (const RM_STATUS failed = setParamInPortConfig(port, object, *param))
        return failed;
    // These bytes always receive the same values. It is not known why.
    object[DETECTION_METHOD] = 3;
    object[ACR_BURST_SIZE] = 32;
    object[ACR_BANDWIDTH] = 20;
    object[BYTE_15] = 1;
    tracePortConfig("CRM_SetCongestionParams", object);

    int written = 0;
    const RM_STATUS status =
        SLI_CFG_WriteObject(board, PORT_CONFIG, object.data(), static_cast<int>(object.size()), &written, COMMIT);
    if (status && !isActivation(status)) {
        LogMessage2(LogFp, "[CRM_SetCgnParam] Error SLI_CFG_WriteObject returned: %d\n", static_cast<int>(status));
        return status;
    }
    LogMessage2(LogFp, "[CRM_SetCgnParam] %d bytes written\n", written);
    // `status` can be an activation: a code that says when the change takes effect. This function does not return the
    // activation, because callers receive it from GetFwParamDefaultInfo().
    return RM_STATUS_OK;
}

// ---- Statistics

static RM_STATUS convertStatisticsStatus(int kdlStatus)
{
    constexpr int BAD_ARGUMENT = 4, NO_CONGESTION_MANAGEMENT = 5;
    switch (kdlStatus) {
        case KDL_OK:
            return RM_STATUS_OK;
        case KDL_NOT_SUPPORTED:
            return RM_STATUS_ERROR_NO_CONGESTION_STATISTICS;
        case BAD_ARGUMENT:
            return RM_STATUS_ERROR_INVALID_ARG;
        case NO_CONGESTION_MANAGEMENT:
            return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
        case KDL_MORE_DATA:
            return RM_STATUS_ERROR_MORE_DATA;
        default:
            return RM_STATUS_ERROR;
    }
}

// Reads the driver's statistics into `data`. If `data` is too small, makes it as large as the driver requests, and
// tries again.
static int readCongestionStatistics(int board, uint8_t mode, std::vector<uint8_t>& data)
{
    constexpr uint32_t MAX_SIZE = 0x100000;
    auto length = static_cast<uint32_t>(data.size());
    const int status = KDL_GetCongestionBuffer(board, data.data(), &length, mode);
    if (status != KDL_MORE_DATA)
        return status;
    data.assign(std::clamp<size_t>(length, data.size(), MAX_SIZE), 0);
    length = static_cast<uint32_t>(data.size());
    return KDL_GetCongestionBuffer(board, data.data(), &length, mode);
}

RM_STATUS CRM_GetCongestionStats(HBA_NAME port, void* buffer, uint32_t size, int mode)
{
    constexpr int READ = 0;  // all other modes are undocumented commands to the driver, which do not use the buffer
    constexpr size_t BUFFER_SIZE = 1412, VERSION_OFFSET = 2, STATISTICS_OFFSET = 1364;
    constexpr uint8_t FIRST_VERSION_WITH_STATISTICS = 3;
    int board;
    if (const RM_STATUS failed = findBoardUnlessFeatureIsMissing(FEATURE_CONGESTION_PARAM_SUPPORTED, port, board))
        return failed;
    if (mode == READ && (!buffer || size < CONGESTION_STATISTICS_SIZE))
        return RM_STATUS_ERROR_INVALID_ARG;

    std::vector<uint8_t> data(mode == READ ? BUFFER_SIZE : 0);
    PortLock lock(board, __func__);
    if (!lock)
        return lock.status();
    const int kdlStatus = readCongestionStatistics(board, static_cast<uint8_t>(mode), data);
    lock.release();
    trace(TRACE_ENTRY, "\nCRM_GetCongestionStats: KDL_GetCongestionBuffer kdlStatus %d : ", kdlStatus);
    if (kdlStatus != KDL_OK || mode != READ)
        return convertStatisticsStatus(kdlStatus);
    if (data[VERSION_OFFSET] < FIRST_VERSION_WITH_STATISTICS)
        return RM_STATUS_ERROR_NO_CONGESTION_STATISTICS;

    // Offsets of four counters. The driver does not document them. Their names correspond to notifications of a fabric:
    // congestion, peer congestion, link integrity and delivery.
    constexpr size_t CN = 8, PN = 12, LI = 16, DN = 20;
    const uint8_t* statistics = &data[STATISTICS_OFFSET];
    std::copy_n(statistics, CONGESTION_STATISTICS_SIZE, static_cast<uint8_t*>(buffer));
    trace(
        TRACE_ADAPTER,
        "\n[CRM_GetCongestionStats] - Congestion Statistics value CGN-STAT-CN = %d,  CGN-STAT-PN = %d,  CGN-STAT-LI = "
        "%d, CGN-STAT-DN = %d \n ",
        loadLe<int32_t>(statistics + CN), loadLe<int32_t>(statistics + PN), loadLe<int32_t>(statistics + LI),
        loadLe<int32_t>(statistics + DN));
    return RM_STATUS_OK;
}
