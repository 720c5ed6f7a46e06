#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// Formats each byte as two hexadecimal digits, such as "10:00:02" with the separator ":".
inline std::string hexText(const void* bytes, size_t count, std::string_view separator = {})
{
    constexpr char DIGITS[] = "0123456789abcdef";
    std::string text;
    for (size_t i = 0; i < count; ++i) {
        const uint8_t byte = static_cast<const uint8_t*>(bytes)[i];
        if (i)
            text += separator;
        text += {DIGITS[byte >> 4], DIGITS[byte & 15]};
    }
    return text;
}

// Formats the WWN of a port or a node, such as "10:00:02:d0:f0:00:00:01".
template <typename Name>
std::string formatWwn(const Name& name)
{
    return hexText(name.wwn, sizeof name.wwn, ":");
}
