#include "daemon/Intervals.h"

#include <cstdlib>

#include "common/Settings.h"

int32_t readDiscoveryInterval(const IntervalSetting& setting)
{
    char text[128];
    if (getKeyValue(DISC_SETTINGS_FILE, setting.key, text, sizeof text) != RM_STATUS_OK)
        return setting.defaultSeconds;
    constexpr int ANY_BASE = 0;  // also accepts hexadecimal numbers, such as 0x3c
    return strtol(text, nullptr, ANY_BASE);
}
