#pragma once

#include "platform/kdl/ConfigSettings.h"

namespace sim {

// The links of a port's trunk: bits 4 to 7 those that belong to it, bits 0 to 3 those of them that are up.
uint8_t trunkLinks(const Port& port, const Trunks& trunks);

}  // namespace sim
