// Reads the texts that remote hosts send in fields of type wchar_t.
#pragma once

#include <cstdint>
#include <span>
#include <string>

// Returns the text as UTF-8. Each host has its own size for a character: 1, 2 or 4 bytes. A text with 1 byte for each
// character is not converted. Characters above U+FFFF, such as emojis, are not supported. `field` must have at least
// two elements.
std::string readWideText(std::span<const wchar_t> field);
