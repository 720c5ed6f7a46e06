// Masks the passwords of CIM hosts. They are stored as plain text in the file of CIM hosts, and masked in the records
// that processes send to each other.
#pragma once

#include <cstdint>

// This mask never turns an ASCII character into a NUL, a line end, a blank, a comma or "#".
constexpr uint8_t PASSWORD_MASK = 0xFF;

// Masks a text, or removes the mask from a masked text. Does not write a NUL after the output. text and output may be
// the same buffer. Always returns 0.
inline int EncryptPwd(const char* text, char* output)
{
    while (*text)
        *output++ = char(*text++ ^ PASSWORD_MASK);
    return 0;
}
