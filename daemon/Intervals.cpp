#include "daemon/Intervals.h"

#include <cstdlib>

#include "common/Settings.h"

int32_t readInterval(const IntervalSetting& setting)
{
    char text[128];
    const bool isMissing = getKeyValue(DISC_SETTINGS_FILE, setting.key, text, sizeof text);
    return isMissing ? setting.defaultSeconds : strtol(text, nullptr, 0);
}
