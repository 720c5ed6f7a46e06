// Reads and changes the speed to which the link of an SLI-4 Fibre Channel port is set. Also converts speeds from codes
// to texts, and back.
#include <algorithm>
#include <cstring>
#include <string>

#include "common/LetterCase.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/config/driver/DriverParams.h"
#include "rmapi/config/port/PortControl.h"

static constexpr struct {
    uint16_t code;
    const char* text;
} RM_INIT_LINK_CODE_TABLE[] = {
    {LINK_SPEED_1G, "1 Gbit/sec"},   {LINK_SPEED_2G, "2 Gbit/sec"},   {LINK_SPEED_4G, "4 Gbit/sec"},
    {LINK_SPEED_8G, "8 Gbit/sec"},   {LINK_SPEED_10G, "10 Gbit/sec"}, {LINK_SPEED_16G, "16 Gbit/sec"},
    {LINK_SPEED_32G, "32 Gbit/sec"}, {LINK_SPEED_64G, "64 Gbit/sec"},
};

// Converts a speed code ("init link code") into a text, for example LINK_SPEED_16G into "16 Gbit/sec".
RM_STATUS initLinkCodeToSpeedValString(uint32_t code, char* text, uint32_t size)
{
    for (const auto& speed : RM_INIT_LINK_CODE_TABLE) {
        if (speed.code != code)
            continue;
        snprintf(text, size, "%s", speed.text);
        return RM_STATUS_OK;
    }
    return RM_STATUS_ERROR_INVALID_ARG;
}

// Converts a text into a speed code ("init link code"). Valid texts are for example "16 Gbit/sec", "16" and "auto".
RM_STATUS strSpeedValToInitLinkCode(uint16_t* code, const char* text, uint32_t size)
{
    constexpr size_t MAX_LENGTH = 255;
    std::string requested = upperCase(std::string(text, strnlen(text, std::min<size_t>(size, MAX_LENGTH))));
    if (requested.find("AUTO") != std::string::npos) {
        *code = LINK_SPEED_AUTO;
        return RM_STATUS_OK;
    }
    if (requested.find("GBIT") == std::string::npos)
        requested += " GBIT/SEC";
    for (const auto& speed : RM_INIT_LINK_CODE_TABLE) {
        if (!requested.starts_with(upperCase(speed.text)))
            continue;
        *code = speed.code;
        return RM_STATUS_OK;
    }
    return RM_STATUS_ERROR_INVALID_ARG;
}

// Returns true if users can set the speed with a driver parameter. getDriverParamVal() cannot be used, because it would
// also acquire the semaphore of the port.
static bool hasDriverSpeedParam(int board, const HBA_NAME& port)
{
    RM_DriverParam params[MAX_DRIVER_PARAMS];
    uint32_t count;
    if (GetCfgParamUnix(board, port, params, &count) != RM_STATUS_OK)
        return false;
    return std::any_of(params, params + count, [](const RM_DriverParam& param) {
        return isUserChangeable(param, PARAM_PER_PORT) && strcmp(param.name, "link-speed") == 0;
    });
}

RM_STATUS getFCLinkSpeedAttrs(const HBA_NAME* port, HBA_HANDLE handle, int32_t* capability, char* text, uint32_t size)
{
    constexpr size_t REPLY_SIZE = 252, FORCED_SPEED_OFFSET = 22, CAPABILITY_OFFSET = 32;
    const int board = RizGetBoardNumber(port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    // If the speed is a parameter of the driver, users must read and set this parameter instead.
    if (hasDriverSpeedParam(board, *port))
        return RM_STATUS_ERROR_NOT_SUPPORTED;

    const PortSemaphore semaphore(*port, handle, "getFCLinkSpeedStringAttr");
    if (!semaphore)
        return RM_STATUS_ERROR_HBA_BUSY;
    uint8_t reply[REPLY_SIZE] = {};
    if (const int failed = ReadForcedLinkSpeed(board, reply))
        return RM_STATUS(failed);
    *capability = loadLe<uint16_t>(reply + CAPABILITY_OFFSET);
    const uint16_t code = loadLe<uint16_t>(reply + FORCED_SPEED_OFFSET);
    if (code != LINK_SPEED_AUTO)
        return initLinkCodeToSpeedValString(code, text, size);
    snprintf(text, size, "Auto Detect");
    return RM_STATUS_OK;
}

RM_STATUS getForcedLinkSpeedSupport(HBA_NAME port, uint8_t* supported)
{
    *supported = 0;
    uint32_t isSli4 = 0;
    const RM_STATUS status = _IntGetHBAFeature(port, FEATURE_IS_SLI4_FC_ADAPTER, &isSli4);
    if (status != RM_STATUS_OK || isSli4 != 1)
        return status;
    int32_t capability = 0;
    char speed[256] = "";
    constexpr HBA_HANDLE NO_HANDLE = 0;  // the handle is only needed for traces
    const RM_STATUS readStatus = getFCLinkSpeedAttrs(&port, NO_HANDLE, &capability, speed, sizeof speed);
    *supported = readStatus == RM_STATUS_OK && *speed;
    // These two status codes are no failures: they mean that the speed of this port cannot be set.
    const bool isUnsupported = readStatus == RM_STATUS_ERROR_NOT_SUPPORTED || readStatus == RM_STATUS_ERROR_INVALID_ARG;
    return isUnsupported ? RM_STATUS_OK : readStatus;
}

RM_STATUS CRM_SetForcedLinkSpeed(HBA_NAME port, int code)
{
    const uint32_t speed = static_cast<uint16_t>(code);  // speed codes have 16 bits; the other bits have no meaning
    const int board = RizGetBoardNumber(&port);
    PortLock lock(board, __func__);
    return lock ? SC_CommonSetFeature(board, SLI_FEATURE_FORCED_LINK_SPEED, sizeof speed, &speed) : lock.status();
}

RM_STATUS setFCLinkSpeedAttr(HBA_NAME port, const char* text, uint32_t size)
{
    uint16_t code;
    const RM_STATUS status = strSpeedValToInitLinkCode(&code, text, size);
    return status == RM_STATUS_OK ? CRM_SetForcedLinkSpeed(port, code) : status;
}
