#pragma once

#include <algorithm>
#include <string_view>

// Removes the text before the delimiter and the delimiter itself, and returns the removed text. Without a delimiter,
// this is the whole text.
inline std::string_view takeToken(std::string_view& text, char delimiter)
{
    const std::string_view piece = text.substr(0, text.find(delimiter));
    text.remove_prefix(std::min(piece.size() + 1, text.size()));
    return piece;
}
