#pragma once

#include <cstring>
#include <string_view>

// The text in a fixed field, where it may lack its end.
template <size_t N>
std::string_view fieldText(const char (&field)[N])
{
    return {field, strnlen(field, N)};
}
