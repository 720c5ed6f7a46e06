// What lies below the port events in these tests.
#pragma once

#include <string>

#include "RmTypes.h"

// NIC functions of one adapter, with these interfaces. Their links are up when they are discovered.
constexpr const char* INTERFACES[] = {"riz0", "riz1", "riz2"};
constexpr int NICS = 3;
constexpr HBA_NAME nic(int number)
{
    return {{2, 0, 0, 0, 0, uint8_t(number)}};
}
constexpr HBA_NAME ISCSI_FUNCTION = {{2, 0, 0, 0, 1, 0}};

// The dump that was written last, for instance "temperature 3 1 105": board, kind, degrees.
std::string lastDump();
