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
constexpr size_t PAIR_SIZE = 3;  // two hexadecimal digits, and the separator or terminating zero after them

std::string printed(const char* format, ...)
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

std::string hexPairs(const void* bytes, size_t count, char separator)
{
    std::string text = hexText(bytes, count, {&separator, 1});
    for (char& digit : text)
        if (digit >= 'a' && digit <= 'f')
            digit += 'A' - 'a';
    return text;
}

std::string wwnText(const HBA_NAME& name)
{
    return hexPairs(name.wwn, sizeof name, ':');
}

std::string macText(const HBA_NAME& name)
{
    return hexPairs(name.wwn, MAC_SIZE, '-');
}

int parseToHexString(const void* bytes, uint16_t count, char* text, uint16_t size, char separator)
{
    if (!text || size < PAIR_SIZE * count)
        return -1;
    ByteWriter(text, size).text(hexPairs(bytes, count, separator), PAIR_SIZE * count);
    return 0;
}

int CreateHBAName(HBA_NAME& name, const char* text)
{
    name = {};
    const size_t length = text ? strlen(text) : 0;
    const bool isMac = length == PAIR_SIZE * MAC_SIZE - 1;
    const bool isWwn = length == PAIR_SIZE * sizeof name - 1;
    if (!isMac && !isWwn)
        return 1;
    const char* separators = isMac ? "-" : ": ";
    HBA_NAME parsed{};
    for (size_t i = 0; PAIR_SIZE * i < length; ++i) {
        const char *pair = text + PAIR_SIZE * i, *end = pair + 2;
        const bool isPairValid = std::from_chars(pair, end, parsed.wwn[i], 16).ptr == end;
        if (!isPairValid || (*end && !strchr(separators, *end)))
            return 1;
    }
    name = parsed;
    return 0;
}

// ---- Ports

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

Temperatures HBAINFO_GetTempThresholds(uint32_t word)
{
    return {.current = word & 0xFF, .warning = word >> 16 & 0xFF, .alarm = word >> 8 & 0xFF};
}

// ---- Networks

std::string ipAddr2String(const RM_IP_INFO& info)
{
    constexpr size_t GROUP_SIZE = 4;
    const uint8_t* bytes = info.address;
    if (!(info.flags & RM_IP_V6))
        return printed("%d.%d.%d.%d", bytes[0], bytes[1], bytes[2], bytes[3]);
    std::string text = hexText(bytes, GROUP_SIZE);
    for (size_t i = GROUP_SIZE; i < sizeof info.address; i += GROUP_SIZE)
        text += ':' + hexText(bytes + i, GROUP_SIZE);
    return text;
}

std::string MAC2String(const _RM_MAC_INFO& address)
{
    return hexText(address.address, MAC_SIZE, "-");
}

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

size_t RemoveJunkCharacters(std::string& text)
{
    std::ranges::replace_if(
        text, [](uint8_t byte) { return byte < ' ' || byte > '~'; }, ' ');
    return text.size();
}

void setValueFromChar(const char* from, char* to)
{
    strcpy(to, from);
}

void CharFromWChar(const char* from, char* to, size_t maxLength)
{
    to[std::string_view(from, strnlen(from, maxLength)).copy(to, maxLength)] = 0;
}

char* IntToWChar(int32_t number, char (&text)[12])
{
    copyText(text, std::to_string(number));
    return text;
}

}  // namespace report
