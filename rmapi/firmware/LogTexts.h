// What the lines about firmware in the system log are made of.
#pragma once

#include <string>

#include "RmTypes.h"

std::string portText(const HBA_NAME& port);  // "10:00:02:D0:F0:00:00:01"
const char* fileNameAfterBackslash(const char* path);      // what follows its last backslash
std::string statusText(RM_STATUS status);    // empty for a code without one
// True only when the port of this host could tell. The answer goes to the library's log.
bool isSecureFirmwareOff(const HBA_NAME& port, int board);
