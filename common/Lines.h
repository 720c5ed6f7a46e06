// Reads text files as lists of lines. Each line includes its line end, which may be missing in the last line.
#pragma once

#include <string>
#include <vector>

using Lines = std::vector<std::string>;

bool readLines(const char* path, Lines& lines);  // if reading fails: false, errno is set, the lines do not change
std::string joinLines(const Lines& lines);
