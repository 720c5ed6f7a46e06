// Texts for the lines that firmware downloads write to the system log.
#pragma once

#include <string>

#include "RmTypes.h"

std::string formatWwpnInUpperCase(const HBA_NAME& port);  // for example "10:00:02:D0:F0:00:00:01"
// Returns the part of the path after the last backslash. This shortens only paths of Windows, so the lines for a file
// of this host contain the whole path.
const char* getPathForLog(const char* path);
std::string getStatusText(RM_STATUS status);  // returns an empty text for a status code that has no text
// Returns true if the adapter reports that secure firmware is disabled, and false if this cannot be read. Writes the
// state to the log of the library.
bool readWhetherSecureFirmwareIsOff(const HBA_NAME& port, int board);
