#include "rmapi/firmware/LogTexts.h"

#include <algorithm>
#include <cstring>

#include "common/HexText.h"
#include "common/LetterCase.h"
#include "common/Log.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/api/local/StatusTexts.h"

std::string formatWwpnInUpperCase(const HBA_NAME& port)
{
    return upperCase(formatWwn(port));
}

const char* getPathForLog(const char* path)
{
    const char* backslash = strrchr(path, '\\');
    return backslash ? backslash + 1 : path;
}

std::string getStatusText(RM_STATUS status)
{
    char text[512] = "";
    CRM_StatusString(status, text, sizeof text);
    return text;
}

bool readWhetherSecureFirmwareIsOff(const HBA_NAME& port, int board)
{
    if (!hasFeature(port, FEATURE_SECURE_FW_SUPPORTED))
        return false;
    enum { DISABLED = 0, ENABLED = 1 };
    uint32_t state = ENABLED;
    trace(TRACE_SEMAPHORE, "RMDL_DownloadFirmware: calling IsSecureFwEnabled: ");
    IsSecureFwEnabled(board, &state);
    LogMessage2(LogFp, "secureFwStat %d\n", state);
    return state == DISABLED;
}
