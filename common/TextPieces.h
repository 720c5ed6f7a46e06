#pragma once

#include <algorithm>
#include <string_view>

// Cuts the text up to the delimiter, or all of it, off and drops the delimiter.
inline std::string_view takeToken(std::string_view& text, char delimiter)
{
    const std::string_view piece = text.substr(0, text.find(delimiter));
    text.remove_prefix(std::min(piece.size() + 1, text.size()));
    return piece;
}
