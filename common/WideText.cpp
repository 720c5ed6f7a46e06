#include "common/WideText.h"

#include <cstring>

static void appendAsUtf8(std::string& text, uint32_t character)
{
    const auto appendLowerBits = [&](int shift) { text += char(0x80 | (character >> shift & 0x3F)); };
    if (character < 0x80) {
        text += char(character);
    } else if (character < 0x800) {
        text += char(0xC0 | character >> 6);
        appendLowerBits(0);
    } else {
        text += char(0xE0 | (character >> 12 & 0xF));
        appendLowerBits(6);
        appendLowerBits(0);
    }
}

// Returns the number of bytes that the host has sent for each character.
static size_t findCharacterSize(std::string_view bytes)
{
    // With 1 byte for each character, the second byte is a visible character, or the NUL after a single character. With
    // more bytes, it belongs to the first character, and is less than a blank in most alphabets. Chinese, Japanese and
    // Korean characters are exceptions: a text that begins with them is only recognised if each character has 4 bytes,
    // and if there is a second character.
    const bool isPartOfFirstCharacter = uint8_t(bytes[1]) < ' ';
    const bool areNextBytesZero = !bytes[2] && !bytes[3], hasMoreText = bytes[4] || bytes[5];
    const bool isEmoji = uint8_t(bytes[1]) >= 0xF0 && bytes[2] == 1 && !bytes[3];  // U+1F000 to U+1FFFF in 4 bytes
    if (isEmoji || (areNextBytesZero && (isPartOfFirstCharacter || hasMoreText)))
        return 4;
    const bool isEmpty = !bytes[0];  // then the bytes after the NUL can have any value
    return isPartOfFirstCharacter && !isEmpty ? 2 : 1;
}

std::string readWideText(std::span<const wchar_t> field)
{
    const std::string_view bytes(reinterpret_cast<const char*>(field.data()), field.size_bytes());
    const size_t characterSize = findCharacterSize(bytes);
    if (characterSize == 1)
        return std::string(bytes.substr(0, bytes.find('\0')));
    std::string text;
    for (size_t i = 0; i < bytes.size(); i += characterSize) {
        uint32_t character = 0;
        memcpy(&character, &bytes[i], characterSize);
        if (character == 0)
            break;
        appendAsUtf8(text, character);
    }
    return text;
}
