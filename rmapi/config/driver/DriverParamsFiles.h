// Helpers for reading and writing the configuration files of the driver.
#pragma once

#include <string>
#include <string_view>

#include "common/Lines.h"
#include "rmapi/config/driver/DriverParams.h"

// Copies lines into one block, which the caller must free. Each line occupies `width` bytes: the longest length plus
// `spareBytes`.
char* allocateBlockWithLines(const Lines& lines, size_t spareBytes, uint32_t* count, uint32_t* width,
                             RM_STATUS* status);

// Creates or replaces a file. The file gets the mode 0644, independent of the umask: all users can read the file, and
// only its owner can write it.
bool writeDriverOptionsFile(const std::string& path, std::string_view content);

// Splits a line of a modprobe file into words. Ignores a backslash together with the newline after it, because the
// option continues on the next line of the file.
Lines splitModprobeLine(std::string line);
// Returns whether a line sets options for our driver: "options frfc ...".
bool isDriverOptionsLine(const std::string& line);

// Returns the path of the modprobe file for the driver's options. Creates the file if necessary. Returns null if it
// cannot be created.
const char* findOrCreateOptionsFile();
