#include "rmapi/diag/dumps/LogCapture.h"

#include <algorithm>
#include <optional>

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/config/driver/DriverParams.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpWriters.h"

namespace {

// ---- Results of the driver library

// Results of KDL_FwLogConfig() and KDL_GetFwLog(), in addition to KDL_OK and KDL_NOT_SUPPORTED
enum {
    DISABLED = 3,
    BAD_ACTION = 4,
    BAD_LEVEL = 5,
    ALREADY_RUNNING = 6,
    NOT_RUNNING = 7,
    BAD_RANGE = 8,
    CAPTURING = 9
};

// The status codes for a result of the driver library. If a function never returns this result, its status code is
// RM_STATUS_ERROR.
struct StatusCodes {
    int result;
    RM_STATUS configStatus;  // for KDL_FwLogConfig()
    RM_STATUS readStatus;    // for KDL_GetFwLog()
};

StatusCodes convertDriverResultToStatusCodes(int result)
{
    static constexpr StatusCodes TABLE[] = {
        // result, status for KDL_FwLogConfig(), status for KDL_GetFwLog()
        {KDL_OK, RM_STATUS_OK, RM_STATUS_OK},
        {KDL_NOT_SUPPORTED, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {DISABLED, RM_STATUS_ERROR_FEATURE_DISABLED, RM_STATUS_ERROR_FEATURE_DISABLED},
        {BAD_ACTION, RM_STATUS_ERROR_INVALID_ARG, RM_STATUS_ERROR},
        {BAD_LEVEL, RM_STATUS_ERROR_INVALID_ARG, RM_STATUS_ERROR},
        {ALREADY_RUNNING, RM_STATUS_ERROR_FW_LOG_STARTED, RM_STATUS_ERROR},
        {NOT_RUNNING, RM_STATUS_ERROR_FW_LOG_NOT_STARTED, RM_STATUS_ERROR},
        {BAD_RANGE, RM_STATUS_ERROR, RM_STATUS_ERROR_INVALID_ARG},
        {CAPTURING, RM_STATUS_ERROR, RM_STATUS_ERROR_FW_LOG_STARTED},
    };
    const StatusCodes* row = std::ranges::find(TABLE, result, &StatusCodes::result);
    return row != std::end(TABLE) ? *row : StatusCodes{result, RM_STATUS_ERROR, RM_STATUS_ERROR};
}

// Checks that the firmware and the driver support the firmware log, and finds the board number of the port.
RM_STATUS checkLogSupportAndFindBoard(HBA_NAME port, int& board)
{
    if (!hasFeature(port, FEATURE_RAS_SUPPORTED))
        return RM_STATUS_ERROR_FW_NOT_SUPPORTED;
    // A driver that supports the log has this parameter. Its value does not matter.
    uint32_t* unusedValue;
    if (getDriverParamVal(port, "ras-fwlog-buffsize", &unusedValue) != RM_STATUS_OK)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    board = RizGetBoardNumber(&port);
    return board < 0 ? RM_STATUS_ERROR_NOT_DOVOVE_PORT : RM_STATUS_OK;
}

// ---- Saving the ring buffer

// Returns the extension of a file with a firmware log, which is ".txt", as for the text of a dump. The result is a list
// with one extension, because createDumpFiles() expects a list.
std::span<const char* const> getLogFileExtensions()
{
    return {&DUMP_EXTENSIONS[DUMP_TEXT], 1};
}

// Copies a part of the ring buffer to a file. The part begins at `offset`. If it reaches the end of the ring buffer, it
// continues at the start of the ring buffer.
RM_STATUS copyRingBufferPart(int board, uint8_t* buffer, uint32_t ringSize, uint32_t offset, uint32_t bytesLeft,
                             FILE* file)
{
    while (bytesLeft > 0) {
        offset %= ringSize;
        const uint32_t requestedSize = std::min(bytesLeft, ringSize - offset);
        KdlFwLogRead read{.offset = offset, .size = requestedSize, .data = buffer};
        const int result = KDL_GetFwLog(board, &read);
        trace(TRACE_ENTRY, "CRM_GetFWLog: offset=%u, asked=%u, size=%u, status=%d", offset, requestedSize, read.size,
              result);
        if (result != KDL_OK)
            return convertDriverResultToStatusCodes(result).readStatus;
        // The driver may return less than the requested size. Then the loop requests the remaining bytes.
        if (read.size == 0 || read.size > requestedSize)
            return RM_STATUS_ERROR;
        if (fwrite(buffer, 1, read.size, file) != read.size)
            return RM_STATUS_ERROR_WRITING_FILE;
        offset += read.size;
        bytesLeft -= read.size;
    }
    return RM_STATUS_OK;
}

// Saves the whole log in a new file of the dump directory.
RM_STATUS saveFirmwareLog(int board, uint32_t ringSize, const std::string& nameStart)
{
    KdlFwLogRead positions{};
    if (const int failure = KDL_GetFwLog(board, &positions))
        return convertDriverResultToStatusCodes(failure).readStatus;
    if (positions.writeOffset >= ringSize)
        return RM_STATUS_ERROR;
    const DumpBuffer buffer = allocateDumpBuffer(ringSize);
    if (!buffer)
        return RM_STATUS_ERROR_MEMORY;
    std::string basePath;
    std::vector<FILE*> files;
    if (createDumpFiles(nameStart, getLogFileExtensions(), basePath, files) != RM_STATUS_OK) {
        rm_fprintf(LogFp, "\nCRM_GetFWLog: Failed to open firmware log file");
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    }
    // writeOffset is the offset of the newest byte. If the ring buffer was filled, the next byte is the oldest byte.
    // Otherwise, the log begins at offset 0.
    const uint32_t end = positions.writeOffset + 1;
    const bool wasFilled = positions.wrapCount != 0;
    const RM_STATUS status = wasFilled ? copyRingBufferPart(board, buffer.get(), ringSize, end, ringSize, files[0])
                                       : copyRingBufferPart(board, buffer.get(), ringSize, 0, end, files[0]);
    return fclose(files[0]) != 0 && status == RM_STATUS_OK ? RM_STATUS_ERROR_WRITING_FILE : status;
}

}  // namespace

// Finds an unused path for a file with the firmware log.
RM_STATUS GenerateFWLogFileName(HBA_NAME port, const char*, char* path)
{
    if (!path)
        return RM_STATUS_ERROR_INVALID_ARG;
    std::string basePath;
    if (const RM_STATUS failure =
            findUnusedDumpPath(readAdapterDumpId(port).text + FIRMWARE_LOG_MARK, getLogFileExtensions(), basePath))
        return failure;
    constexpr size_t PATH_SIZE = 256;
    snprintf(path, PATH_SIZE, "%s%s", basePath.c_str(), getLogFileExtensions()[0]);
    return RM_STATUS_OK;
}

RM_STATUS CRM_GetFWLog(HBA_NAME port)
{
    int board = 0;
    if (const RM_STATUS failure = checkLogSupportAndFindBoard(port, board))
        return failure;
    if (!createDumpDirectory())
        return RM_STATUS_ERROR_CREATE_DUMP;
    KdlFwLogConfig config{.action = KDL_FW_LOG_QUERY};
    int result = KDL_FwLogConfig(board, &config);
    // The firmware must not write to the log while this function reads the log. So enter() stops a running log, and
    // end() starts it again.
    std::optional<FirmwareLogPause> logPause;
    const bool isRunning = config.capturing == 1;
    if (isRunning)
        result = logPause.emplace(board, config.level).enter(config);
    if (result != KDL_OK && result != NOT_RUNNING)  // a stopped log can be saved, too
        return convertDriverResultToStatusCodes(result).configStatus;

    const RM_STATUS status =
        saveFirmwareLog(board, config.bufferSize, readAdapterDumpId(port).text + FIRMWARE_LOG_MARK);
    const int restartResult = logPause ? logPause->end() : KDL_OK;
    const bool isRestored = restartResult == KDL_OK || restartResult == ALREADY_RUNNING;
    return isRestored ? status : convertDriverResultToStatusCodes(restartResult).configStatus;
}

// ---- Starting and stopping the log

RM_STATUS CRM_SetFWLog(HBA_NAME port, uint8_t enable, uint8_t level)
{
    constexpr uint8_t HIGHEST_LEVEL = 4;
    int board = 0;
    if (const RM_STATUS failure = checkLogSupportAndFindBoard(port, board))
        return failure;
    if (enable > 1 || level > HIGHEST_LEVEL)
        return RM_STATUS_ERROR_INVALID_ARG;
    KdlFwLogConfig config{.action = KDL_FW_LOG_STOP};
    if (enable)
        config = {.action = KDL_FW_LOG_START, .level = level};
    const int result = KDL_FwLogConfig(board, &config);
    trace(TRACE_ENTRY, "CRM_SetFWLog: KDL_FwLogConfig status=%d", result);
    const bool isLogRunning = enable && (result == KDL_OK || result == ALREADY_RUNNING);
    if (!isLogRunning)
        return convertDriverResultToStatusCodes(result).configStatus;
    // Store the level as a driver parameter, so that it is still valid after the host has restarted.
    return SdpLinuxPermGlobalV2(port, formatText("%s=%d", "ras-fwlog-level", level).c_str(),
                                SET_PARAM_PERMANENT | SET_PARAM_GLOBAL);
}

RM_STATUS CRM_GetFWLogConfig(HBA_NAME port, uint8_t* state, uint8_t* level)
{
    if (!state || !level)
        return RM_STATUS_ERROR_INVALID_ARG;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    KdlFwLogConfig config{.action = KDL_FW_LOG_QUERY};
    const int result = KDL_FwLogConfig(board, &config);
    *state = config.capturing;
    *level = config.level;
    // The result is not converted to a status code, because callers expect the numbers of the driver library (see
    // RmFirmwareLog.h).
    return RM_STATUS(result);
}
