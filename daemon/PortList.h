// Reads the list of ports from the discovery library.
#pragma once

#include <vector>

#include "daemon/SocketProtocol.h"

// Returns all discovered ports with their targets, virtual ports and other data. The fields targetCount and vportCount
// say how many targets and virtual ports could be read. If the addresses of a port's virtual functions could not be
// read, its addressCount is 0, but its virtualFunctionCount is not.
std::vector<PushedPort> readDiscoveredPorts();
