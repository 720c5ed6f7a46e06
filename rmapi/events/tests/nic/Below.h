// What lies below the port events in these tests.
#pragma once

#include <string>

#include "simulation/testing/ModelTest.h"

// NIC functions of one adapter; the first two with their interfaces. Their links are up when they are discovered.
constexpr const char* INTERFACES[] = {"enp33s0f0", "enp33s0f1"};
constexpr HBA_NAME NIC_NAMES[] = {FIRST_NIC, SECOND_NIC, THIRD_NIC};
constexpr int NIC_COUNT = std::size(NIC_NAMES);
constexpr HBA_NAME nic(int number)
{
    return NIC_NAMES[number];
}

// The dump that was written last, for instance "temperature 3 1 105": board, kind, degrees.
std::string lastDump();
