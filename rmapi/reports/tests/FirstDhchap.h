// No host offers the first version of DH-CHAP, so the link hands RM_GetAuthenticationConfig to a stand-in.
#pragma once

#include <optional>

#include "RmDhchap.h"

// What the call reads for the pair that it names. Without one the call is the library's.
extern std::optional<_RM_DHCHAP_CONFIG> dhchapV1Config;
