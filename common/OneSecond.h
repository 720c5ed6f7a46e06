#pragma once

#include <cstdint>

constexpr uint32_t ONE_SECOND = 1'000'000;  // as riz_usleep counts
