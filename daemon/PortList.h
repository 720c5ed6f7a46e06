// Reads the list of ports from the discovery library.
#pragma once

#include <vector>

#include "daemon/SocketProtocol.h"

// Returns all discovered ports with their data. targetCount and vportCount only count what could be read. If the
// addresses of the virtual functions are missing, addressCount is 0, but virtualFunctionCount is not.
std::vector<PushedPort> readDiscoveredPorts();
