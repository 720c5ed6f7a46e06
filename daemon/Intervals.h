// How often discovery runs, from the discovery settings.
#pragma once

#include <cstdint>

struct IntervalSetting {
    const char* key;
    int32_t absent;  // seconds, when the setting is missing
};
constexpr IntervalSetting IN_BAND_INTERVAL = {"DISC_INTERVAL", 45};
constexpr IntervalSetting OOB_INTERVAL = {"OOB_DISC_INTERVAL", 90};

int32_t readInterval(const IntervalSetting& setting);  // seconds
