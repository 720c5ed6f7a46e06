// Texts for the lines that firmware downloads write to the system log.
#pragma once

#include <string>

#include "RmTypes.h"

std::string portText(const HBA_NAME& port);  // for example "10:00:02:D0:F0:00:00:01"
// Returns the file name in a path of Windows: the part after the last backslash. Returns any other path as a whole.
const char* fileNameAfterBackslash(const char* path);
std::string statusText(RM_STATUS status);  // returns an empty text for a status code that has no text
// Returns true if the adapter reports that secure firmware is disabled, and false if this cannot be read. Writes the
// state to the log of the library.
bool readWhetherSecureFirmwareIsOff(const HBA_NAME& port, int board);
