// The configuration space of a NIC or iSCSI function.
#pragma once

#include <array>

#include "simulation/cnaservice/Tree.h"

namespace service {

// Of the node "PCI": the ids where they belong, and in every other byte its offset.
std::array<uint8_t, 256> buildConfigSpace(const Node& pci);

}  // namespace service
