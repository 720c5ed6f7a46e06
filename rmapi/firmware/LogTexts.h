// Texts for the lines that firmware downloads write to the system log.
#pragma once

#include <string>

#include "RmTypes.h"

std::string portText(const HBA_NAME& port);            // for example "10:00:02:D0:F0:00:00:01"
const char* fileNameAfterBackslash(const char* path);  // the whole path if it has no backslash
std::string statusText(RM_STATUS status);              // empty for a status code without a text
// Returns true if the adapter reports that secure firmware is disabled, and false if this cannot be read. Writes the
// state to the library's log.
bool isSecureFirmwareOff(const HBA_NAME& port, int board);
