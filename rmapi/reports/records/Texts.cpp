#include "rmapi/reports/records/Texts.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>

#include "common/Bytes.h"
#include "common/FormattedText.h"
#include "common/HexText.h"

namespace report {

constexpr size_t MAC_SIZE = sizeof _RM_MAC_INFO::address;
constexpr size_t DIGITS_OF_BYTE = 2;
constexpr size_t PAIR_SIZE = DIGITS_OF_BYTE + 1;  // two digits, and the separator or terminating zero after them

std::string formatText(const char* format, ...)
{
    const PosixLocaleScope posixLocale;
    va_list arguments;
    va_start(arguments, format);
    // The first call of vsnprintf() only calculates the length.
    std::string text(size_t(std::max(vsnprintf(nullptr, 0, format, arguments), 0)), 0);
    va_end(arguments);
    va_start(arguments, format);
    vsnprintf(text.data(), text.size() + 1, format, arguments);
    va_end(arguments);
    return text;
}

// ---- Names

std::string formatHexPairs(const void* bytes, size_t count, char separator)
{
    std::string text = hexText(bytes, count, {&separator, 1});  // in lower-case digits
    for (char& digit : text)
        if (digit >= 'a' && digit <= 'f')
            digit += 'A' - 'a';
    return text;
}

std::string formatNameAsWwn(const HBA_NAME& name)
{
    return formatHexPairs(name.wwn, sizeof name, ':');
}

std::string formatNameAsMac(const HBA_NAME& name)
{
    return formatHexPairs(name.wwn, MAC_SIZE, '-');
}

// Despite its name, this function parses nothing: it formats bytes as hexadecimal text.
int parseToHexString(const void* bytes, uint16_t count, char* text, uint16_t size, char separator)
{
    if (!text || size < PAIR_SIZE * count)
        return -1;
    ByteWriter(text, size).text(formatHexPairs(bytes, count, separator), PAIR_SIZE * count);
    return 0;
}

// Parses a WWN with 8 pairs of digits, or a MAC address with 6 pairs. Returns 0, or 1 if the text is not valid.
int CreateHBAName(HBA_NAME& name, const char* text)
{
    name = {};
    const size_t length = text ? strlen(text) : 0;
    // PAIR_SIZE includes the separator after a pair of digits. The last pair has no separator.
    const bool isMac = length == PAIR_SIZE * MAC_SIZE - 1;
    const bool isWwn = length == PAIR_SIZE * sizeof name - 1;
    if (!isMac && !isWwn)
        return 1;
    const char* separators = isMac ? "-" : ": ";  // a WWN can contain colons or blanks
    HBA_NAME parsed{};
    for (size_t i = 0; PAIR_SIZE * i < length; ++i) {
        const char *pair = text + PAIR_SIZE * i, *end = pair + DIGITS_OF_BYTE;
        const bool isPairValid = std::from_chars(pair, end, parsed.wwn[i], 16).ptr == end;
        if (!isPairValid || (*end && !strchr(separators, *end)))
            return 1;
    }
    name = parsed;
    return 0;
}

// ---- Ports

// Despite its name, this function changes no speed: it formats speeds as text.
std::string setPortSpeed(uint32_t speeds)
{
    constexpr uint32_t NOT_NEGOTIATED = 0x8000;
    constexpr std::pair<uint32_t, const char*> SPEEDS[] = {{0x01, "1 "},  {0x02, "2 "},  {0x08, "4 "},  {0x10, "8 "},
                                                           {0x04, "10 "}, {0x20, "16 "}, {0x40, "32 "}, {0x80, "64 "}};
    if (speeds == 0)
        return "Not being reported";
    if (speeds & NOT_NEGOTIATED)
        return "Speed not established";
    std::string text;
    for (const auto& [bit, speed] : SPEEDS)
        if (speeds & bit)
            text += speed;
    return text.empty() ? "Unknown" : text + "Gbit/sec";
}

// Unpacks the three temperatures that the attribute HBATemperature contains, in degrees Celsius.
Temperatures HBAINFO_GetTempThresholds(uint32_t word)
{
    return {.current = word & 0xFF, .warning = word >> 16 & 0xFF, .alarm = word >> 8 & 0xFF};
}

// ---- Networks

// Formats an IPv6 address as four groups of 4 bytes. This form is unusual, but the texts of a report must not change.
std::string ipAddr2String(const RM_IP_INFO& info)
{
    constexpr size_t GROUP_SIZE = 4;
    const uint8_t* bytes = info.address;
    if (!(info.flags & RM_IP_V6))
        return formatText("%d.%d.%d.%d", bytes[0], bytes[1], bytes[2], bytes[3]);
    std::string text = hexText(bytes, GROUP_SIZE);
    for (size_t i = GROUP_SIZE; i < sizeof info.address; i += GROUP_SIZE)
        text += ':' + hexText(bytes + i, GROUP_SIZE);
    return text;
}

std::string MAC2String(const _RM_MAC_INFO& address)
{
    return hexText(address.address, MAC_SIZE, "-");
}

// Formats bytes as decimal numbers with separators. Returns 0, or 1 if the text and its terminating zero do not fit
// into the capacity.
int intArray2String(std::span<const uint8_t> bytes, std::string& text, std::string_view separator, size_t capacity)
{
    const auto append = [&](std::string_view piece) {
        const bool fits = text.size() + piece.size() < capacity;
        if (fits)
            text += piece;
        return fits;
    };
    text.clear();
    for (const uint8_t byte : bytes)
        if ((!text.empty() && !append(separator)) || !append(std::to_string(byte)))
            return 1;
    return 0;
}

// Despite its name, this function converts a bitmap to a text, which lists the numbers of the bits. Returns 0, or 1 if
// a bit above bit 7 is set.
int CreateBitmap(std::string& text, uint32_t bits)
{
    text.clear();
    if (bits > UINT8_MAX)
        return 1;
    for (int bit = 0; bits >> bit; ++bit)
        if (bits >> bit & 1)
            text += (text.empty() ? "" : ",") + std::to_string(bit);
    return 0;
}

// ---- Texts

// Despite its name, this function replaces the characters by blanks. So the length of the text does not change.
size_t RemoveJunkCharacters(std::string& text)
{
    std::ranges::replace_if(
        text, [](uint8_t byte) { return byte < ' ' || byte > '~'; }, ' ');
    return text.size();
}

// ---- Copies of texts. Despite their names, these functions do not use wide characters (wchar_t).

// Copies a whole text. The caller must provide a buffer that is large enough.
void setValueFromChar(const char* from, char* to)
{
    strcpy(to, from);
}

// Copies a text, but at most maxLength characters of it. Despite its name, this function does not use wide characters.
void CharFromWChar(const char* from, char* to, size_t maxLength)
{
    const size_t length = std::string_view(from, strnlen(from, maxLength)).copy(to, maxLength);
    to[length] = 0;
}

// Writes a number as text, without wide characters despite the name of the function.
char* IntToWChar(int32_t number, char (&text)[12])
{
    copyText(text, std::to_string(number));
    return text;
}

}  // namespace report
