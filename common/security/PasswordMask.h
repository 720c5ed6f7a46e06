// CIM passwords stand clear in the hosts file and masked in the records that processes hand to each other.
#pragma once

#include <cstdint>

// With all bits set, no ASCII character turns into a NUL, a line end, a blank, a comma or "#".
constexpr uint8_t PASSWORD_MASK = 0xFF;

// Masks a text, or restores a masked one. Writes as many bytes as the text has, without a NUL behind them; the output
// may be the text itself. Always 0.
inline int EncryptPwd(const char* text, char* output)
{
    while (*text)
        *output++ = char(*text++ ^ PASSWORD_MASK);
    return 0;
}
