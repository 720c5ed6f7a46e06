// Driver configuration files as lines.
#pragma once

#include <string>
#include <string_view>

#include "common/Lines.h"
#include "rmapi/config/driver/DriverParams.h"

// The lines as the public readers return them, one every width bytes; spare bytes stay free behind the longest.
char* createLineBlock(const Lines& lines, size_t spareBytes, uint32_t* count, uint32_t* width, RM_STATUS* status);

// Replaces or makes a file that everybody may read and only its owner write, whatever the process masks.
bool writeOptionFile(const std::string& path, std::string_view content);

// The words of a modprobe line, also of one that a backslash continues.
Lines splitModprobeLine(std::string line);
bool isOptionsLine(const std::string& line);  // of the driver: "options frfc ..."

// The modprobe file with the driver's options; null when there is no place for one.
const char* findDriverOptionsFile();
