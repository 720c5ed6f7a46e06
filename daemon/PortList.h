// What the discovery library knows of the ports, read at one go.
#pragma once

#include <vector>

#include "daemon/SocketProtocol.h"

// The counts in the records are those of what was really read. A port without any address (addressCount) although it
// has virtual functions did not tell them.
std::vector<PushedPort> readDiscoveredPorts();
