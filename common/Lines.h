// Reads text files as lists of lines. Each line includes its line end, which may be missing in the last line.
#pragma once

#include <string>
#include <vector>

using Lines = std::vector<std::string>;

// Returns false and sets errno if the file cannot be read. `lines` then keeps its content.
bool readLines(const char* path, Lines& lines);
std::string joinLines(const Lines& lines);
