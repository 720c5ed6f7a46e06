#pragma once

#include <cstdint>

// A capability that has no public name. Such adapters have a state of VN-tags, and log for 8 functions instead of 4.
constexpr uint32_t FEATURE_BRONDEL = 425;
