// Text files as lines. Each keeps its line end; the last one may have none.
#pragma once

#include <string>
#include <vector>

using Lines = std::vector<std::string>;

bool readLines(const char* path, Lines& lines);  // false with errno, and the lines stay as they are
std::string joinLines(const Lines& lines);
