#include "discovery/DiscLog.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <mutex>

#include "common/DiscSettings.h"
#include "common/HexText.h"
#include "common/ProcessWide.h"

static constexpr size_t MAX_LINE_LENGTH = 511;

static std::atomic<uint32_t> gLogMode = 0;  // the value of the setting DISCO_LOG_MODE; 0 until the log is open
static int gLogFile = -1;

static std::string formatLocalTime(const char* format)
{
    const time_t now = time(nullptr);
    struct tm fields;
    char text[16];
    return localtime_r(&now, &fields) && strftime(text, sizeof text, format, &fields) ? text : "";
}

// Returns the current local date, such as "12/31/25".
static std::string disco_datestr()
{
    return formatLocalTime("%m/%d/%y");
}

// Returns the current local time, such as "14:30:59".
static std::string disco_timestr()
{
    return formatLocalTime("%H:%M:%S");
}

// Writes the text with a single call, so that lines of different threads and processes are not mixed. Ignores failures,
// because a missing log must not disturb discovery.
static void writeLog(const char* text, size_t length)
{
    [[maybe_unused]] const ssize_t written = write(gLogFile, text, length);
}

void OpenDiscoLog()
{
    static constinit ProcessWide<std::mutex, AfterFork::Recreate> openLock;
    std::lock_guard lock(openLock.get());
    if (gLogMode)
        return;
    int32_t mode;
    gLogFile = openConfiguredLog("DISCO_LOG_MODE", "DISCO_LOG_PATH", mode).release();
    if (gLogFile < 0)
        return;
    const std::string banner =
        "\n[ " + disco_datestr() + " " + disco_timestr() + ": DIREZE DISCOVERY VERSION " PRODUCT_VERSION " ]\n\n";
    writeLog(banner.data(), banner.size());
    gLogMode = mode;
}

void disco_printf(uint32_t bits, const HBA_NAME* port, const char* format, ...)
{
    if (!(gLogMode & bits))
        return;
    char line[MAX_LINE_LENGTH + 1];
    size_t length = snprintf(line, sizeof line, "%s: ", disco_timestr().c_str());
    if (port)
        length += snprintf(line + length, sizeof line - length, " HBA %s -  ", formatWwn(*port).c_str());
    va_list arguments;
    va_start(arguments, format);
    const int messageLength = vsnprintf(line + length, sizeof line - length, format, arguments);
    va_end(arguments);
    length = std::min(length + std::max(messageLength, 0), MAX_LINE_LENGTH - 1);  // leave space for the newline
    if (line[length - 1] != '\n')
        line[length++] = '\n';
    writeLog(line, length);
}

static const char* getPortTypeName(uint32_t functionFlags)
{
    static constexpr std::pair<uint32_t, const char*> TYPES[] = {
        {FUNCTION_ISCSI, "iSCSI"}, {FUNCTION_FCOE, "FCoE"}, {FUNCTION_ROCE, "NIC+RoCE"}, {FUNCTION_NIC, "NIC"}};
    for (const auto& [flag, text] : TYPES)
        if (functionFlags & flag)
            return text;
    return "FC";
}

std::string DescribePort(const HBA_info_v4& info)
{
    char text[160];
    snprintf(text, sizeof text, "vpdport#=%.*s, phyport#=%d, type=%s, model=%.*s", int(sizeof info.vpdPortNumber),
             *info.vpdPortNumber ? info.vpdPortNumber : "n/a", info.physicalPort, getPortTypeName(info.functionFlags),
             int(sizeof info.modelDescription), info.modelDescription);
    return text;
}
