#pragma once

#include <cstring>
#include <string_view>

// Returns the text in an array that may have no NUL at its end.
template <size_t N>
std::string_view fieldText(const char (&field)[N])
{
    return {field, strnlen(field, N)};
}
