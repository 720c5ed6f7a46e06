// The simulated NIC ports, and replacements for the functions that write dumps.
#pragma once

#include <string>

#include "simulation/testing/ModelTest.h"

// The NIC ports of one adapter. The first two have a network interface. All links are up when the ports are discovered.
constexpr const char* INTERFACES[] = {"enp33s0f0", "enp33s0f1"};
constexpr HBA_NAME NIC_NAMES[] = {FIRST_NIC, SECOND_NIC, THIRD_NIC};
constexpr int NIC_COUNT = std::size(NIC_NAMES);
constexpr HBA_NAME nic(int number)
{
    return NIC_NAMES[number];
}

// Describes the last dump that was requested. For example, "driver 3" is a dump of board 3 after an event of the
// driver. "temperature 3 1 105" is a dump after a temperature event of the type 1 (critical) at 105 degrees Celsius.
std::string describeLastDump();
