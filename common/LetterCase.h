#pragma once

#include <algorithm>
#include <cctype>
#include <string>

inline std::string upperCase(std::string text)
{
    std::ranges::transform(text, text.begin(), [](unsigned char letter) { return char(toupper(letter)); });
    return text;
}
