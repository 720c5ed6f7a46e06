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

// ---- The driver library's results

enum { DISABLED = 3, BAD_ACTION = 4, BAD_LEVEL = 5, STARTED = 6, NOT_STARTED = 7, BAD_RANGE = 8, CAPTURING = 9 };

struct Meaning {
    int result;
    RM_STATUS ofControl, ofRead;
};

Meaning meaningOf(int result)
{
    static constexpr Meaning MEANINGS[] = {
        {KDL_OK, RM_STATUS_OK, RM_STATUS_OK},
        {KDL_NOT_SUPPORTED, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {DISABLED, RM_STATUS_ERROR_FEATURE_DISABLED, RM_STATUS_ERROR_FEATURE_DISABLED},
        {BAD_ACTION, RM_STATUS_ERROR_INVALID_ARG, RM_STATUS_ERROR},
        {BAD_LEVEL, RM_STATUS_ERROR_INVALID_ARG, RM_STATUS_ERROR},
        {STARTED, RM_STATUS_ERROR_FW_LOG_STARTED, RM_STATUS_ERROR},
        {NOT_STARTED, RM_STATUS_ERROR_FW_LOG_NOT_STARTED, RM_STATUS_ERROR},
        {BAD_RANGE, RM_STATUS_ERROR, RM_STATUS_ERROR_INVALID_ARG},
        {CAPTURING, RM_STATUS_ERROR, RM_STATUS_ERROR_FW_LOG_STARTED},
    };
    const Meaning* meaning = std::ranges::find(MEANINGS, result, &Meaning::result);
    return meaning != std::end(MEANINGS) ? *meaning : Meaning{result, RM_STATUS_ERROR, RM_STATUS_ERROR};
}

RM_STATUS findLoggingPort(HBA_NAME port, int& board)
{
    if (!hasFeature(port, FEATURE_RAS_SUPPORTED))
        return RM_STATUS_ERROR_FW_NOT_SUPPORTED;
    if (uint32_t * size; getDriverParamVal(port, "ras-fwlog-buffsize", &size) != RM_STATUS_OK)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    board = RizGetBoardNumber(&port);
    return board < 0 ? RM_STATUS_ERROR_NOT_DOVOVE_PORT : RM_STATUS_OK;
}

// ---- Saving the ring

std::span<const char* const> extension()
{
    return {&DUMP_EXTENSIONS[DUMP_TEXT], 1};
}

// So many bytes from an offset on, round the end of the ring. The driver may deliver less than it is asked for.
RM_STATUS copyRing(int board, uint8_t* buffer, uint32_t ringSize, uint32_t offset, uint32_t left, FILE* file)
{
    while (left > 0) {
        offset %= ringSize;
        const uint32_t asked = std::min(left, ringSize - offset);
        KdlFwLogRead read{.offset = offset, .size = asked, .data = buffer};
        const int result = KDL_GetFwLog(board, &read);
        trace(TRACE_ENTRY, "CRM_GetFWLog: offset=%u, asked=%u, size=%u, status=%d", offset, asked, read.size, result);
        if (result != KDL_OK)
            return meaningOf(result).ofRead;
        if (read.size == 0 || read.size > asked)
            return RM_STATUS_ERROR;
        if (fwrite(buffer, 1, read.size, file) != read.size)
            return RM_STATUS_ERROR_WRITING_FILE;
        offset += read.size;
        left -= read.size;
    }
    return RM_STATUS_OK;
}

RM_STATUS saveRing(int board, uint32_t ringSize, const std::string& stem)
{
    KdlFwLogRead positions{};
    if (const int failed = KDL_GetFwLog(board, &positions))
        return meaningOf(failed).ofRead;
    if (positions.writeOffset >= ringSize)
        return RM_STATUS_ERROR;
    const DumpBuffer buffer = allocateDumpBuffer(ringSize);
    if (!buffer)
        return RM_STATUS_ERROR_MEMORY;
    std::string base;
    std::vector<FILE*> files;
    if (createDumpFiles(stem, extension(), base, files) != RM_STATUS_OK) {
        rm_fprintf(LogFp, "\nCRM_GetFWLog: Failed to open firmware log file");
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    }
    // The write offset is that of the newest byte.
    const uint32_t end = positions.writeOffset + 1;
    const RM_STATUS status = positions.wrapCount ? copyRing(board, buffer.get(), ringSize, end, ringSize, files[0])
                                                 : copyRing(board, buffer.get(), ringSize, 0, end, files[0]);
    return fclose(files[0]) != 0 && status == RM_STATUS_OK ? RM_STATUS_ERROR_WRITING_FILE : status;
}

}  // namespace

RM_STATUS GenerateFWLogFileName(HBA_NAME port, const char*, char* path)
{
    if (!path)
        return RM_STATUS_ERROR_INVALID_ARG;
    std::string base;
    if (const RM_STATUS failed =
            findFreeDumpFileBase(readAdapterDumpId(port).text + FIRMWARE_LOG_MARK, extension(), base))
        return failed;
    snprintf(path, 256, "%s%s", base.c_str(), extension()[0]);
    return RM_STATUS_OK;
}

RM_STATUS CRM_GetFWLog(HBA_NAME port)
{
    int board = 0;
    if (const RM_STATUS failed = findLoggingPort(port, board))
        return failed;
    if (!createDumpDirectory())
        return RM_STATUS_ERROR_CREATE_DUMP;
    KdlFwLogConfig config{.action = KDL_FW_LOG_QUERY};
    int result = KDL_FwLogConfig(board, &config);
    std::optional<StoppedFirmwareLog> stopped;
    if (config.capturing == 1)
        result = stopped.emplace(board, config.level).enter(config);
    if (result != KDL_OK && result != NOT_STARTED)
        return meaningOf(result).ofControl;

    const RM_STATUS status = saveRing(board, config.bufferSize, readAdapterDumpId(port).text + FIRMWARE_LOG_MARK);
    result = stopped ? stopped->end() : KDL_OK;
    return result != KDL_OK ? meaningOf(result).ofControl : status;
}

// ---- The capture

RM_STATUS CRM_SetFWLog(HBA_NAME port, uint8_t enable, uint8_t level)
{
    constexpr uint8_t HIGHEST_LEVEL = 4;
    int board = 0;
    if (const RM_STATUS failed = findLoggingPort(port, board))
        return failed;
    if (enable > 1 || level > HIGHEST_LEVEL)
        return RM_STATUS_ERROR_INVALID_ARG;
    KdlFwLogConfig config{.action = KDL_FW_LOG_STOP};
    if (enable)
        config = {.action = KDL_FW_LOG_START, .level = level};
    const int result = KDL_FwLogConfig(board, &config);
    trace(TRACE_ENTRY, "CRM_SetFWLog: KDL_FwLogConfig status=%d", result);
    if (!enable || (result != KDL_OK && result != STARTED))
        return meaningOf(result).ofControl;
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
    return RM_STATUS(result);
}
