// Reads from the discovery settings how often discovery runs.
#pragma once

#include <cstdint>

#include "common/DiscSettings.h"

// Returns the time between two cycles in seconds, or the default if the settings do not contain it.
int32_t readDiscoveryInterval(const IntervalSetting& setting);
