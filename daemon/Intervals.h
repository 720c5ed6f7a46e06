// How often discovery runs, from the discovery settings.
#pragma once

#include <cstdint>

#include "common/DiscSettings.h"

int32_t readInterval(const IntervalSetting& setting);  // seconds
