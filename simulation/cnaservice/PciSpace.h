// The PCI configuration space of a NIC or iSCSI function.
#pragma once

#include <array>

#include "simulation/cnaservice/Tree.h"

namespace service {

// Creates the configuration space from the ids in a node "PCI". The value of each other byte is its offset, so that
// tests can see which bytes were read.
std::array<uint8_t, 256> createPciConfigSpace(const Node& pci);

}  // namespace service
