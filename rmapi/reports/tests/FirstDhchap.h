// No simulated adapter supports version 1 of the DH-CHAP functions. Therefore the linker replaces
// RM_GetAuthenticationConfig() in the tests by a function that returns the settings below.
#pragma once

#include <optional>

#include "RmDhchap.h"

// The settings for one pair of ports. For other pairs of ports, or if this variable has no value, the real function is
// called.
extern std::optional<_RM_DHCHAP_CONFIG> dhchapV1Config;
