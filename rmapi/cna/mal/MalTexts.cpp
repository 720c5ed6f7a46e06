#include "rmapi/cna/mal/MalTexts.h"

#include <strings.h>

#include <algorithm>
#include <charconv>

#include "common/Bytes.h"
#include "common/FormattedText.h"
#include "common/HexText.h"

static constexpr size_t IPV6_BYTES = 16, IPV6_GROUPS = 8;

// ---- Words

bool equalsAnyIgnoringCase(std::string_view text, std::initializer_list<std::string_view> words)
{
    return std::ranges::any_of(words, [text](std::string_view word) {
        return word.size() == text.size() && strncasecmp(word.data(), text.data(), word.size()) == 0;
    });
}

std::vector<std::string> splitText(std::string_view text, std::string_view separators)
{
    std::vector<std::string> pieces;
    for (size_t at = text.find_first_not_of(separators); at != text.npos;) {
        const size_t end = text.find_first_of(separators, at);
        pieces.emplace_back(text.substr(at, end - at));
        at = text.find_first_not_of(separators, end);
    }
    return pieces;
}

uint32_t malParseLeadingHex(std::string_view text)
{
    uint32_t value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value, 16);
    return value;
}

// ---- Parse texts

// Converts hexadecimal digits to bytes.
RM_STATUS MAL_StrToByteArray(uint8_t* bytes, const char* text, uint32_t* length)
{
    if (!bytes || !text || !length || *length > MAL_MAX_BYTE_ARRAY)
        return RM_STATUS_ERROR_INVALID_ARG;
    const std::string_view digits = text;
    const size_t capacity = *length, needed = (digits.size() + 1) / 2;
    *length = uint32_t(needed);
    if (needed > capacity)
        return RM_STATUS_ERROR_MORE_DATA;
    for (size_t i = 0; i < needed; ++i)
        bytes[i] = uint8_t(malParseLeadingHex(digits.substr(2 * i, 2)));
    return RM_STATUS_OK;
}

// An IPv6 address has eight groups with colons between them. "::" stands for one or more groups of zeros, and can only
// occur once. This function only checks the number of colons.
static bool hasColonsOfIpv6Address(std::string_view text)
{
    const size_t colons = std::ranges::count(text, ':');
    const size_t gap = text.find("::");
    if (gap == text.npos)
        return colons == IPV6_GROUPS - 1;
    const bool hasSecondGap = text.rfind("::") != gap;
    return !hasSecondGap && colons < IPV6_GROUPS;
}

void MAL_IPv6_StrToBin(char* text, uint8_t bytes[16])
{
    constexpr size_t MIN_LENGTH = 3;  // "::1"; the only shorter address is "::", whose bytes are all 0
    constexpr size_t GROUP_DIGITS = 4;
    memset(bytes, 0, IPV6_BYTES);
    if (strlen(text) < MIN_LENGTH)
        return;
    // Cut off what cannot belong to the address, for example the "%eth0" in "fe80::1%eth0". This changes the text of
    // the caller.
    text[strspn(text, "0123456789abcdefABCDEF:")] = '\0';

    const std::string_view address = text;
    if (!hasColonsOfIpv6Address(address))
        return;
    std::vector<std::string> groups = splitText(address, ":");  // without the empty texts between two colons
    if (std::ranges::any_of(groups, [](const std::string& group) { return group.size() > GROUP_DIGITS; }))
        return;

    // Replace "::" by the missing groups of zeros, for example by six groups in "fe80::1". If the address is complete,
    // no group is missing, and nothing is inserted.
    const size_t missingGroups = IPV6_GROUPS - groups.size();
    const size_t groupsBeforeGap = splitText(address.substr(0, address.find("::")), ":").size();
    groups.insert(groups.begin() + groupsBeforeGap, missingGroups, "0");
    for (size_t i = 0; i < IPV6_GROUPS; ++i)
        storeBe(bytes + 2 * i, uint16_t(malParseLeadingHex(groups[i])));
}

// Distinguishes only between the IPv4 and the IPv6 addresses of the service. A rough check is enough for this: the
// result for "1.2.3.4567x" is also true.
bool IsIpv4(const char* text)
{
    constexpr int DOTS = 3, MAX_DIGITS = 3;
    int dots = 0, digits = 0;  // `digits` is the number of digits after the last dot
    for (; text && *text && digits <= MAX_DIGITS && dots <= DOTS; ++text) {
        if (*text == '.') {
            ++dots;
            digits = 0;
        } else if (*text >= '0' && *text <= '9') {
            ++digits;
        } else {
            return false;
        }
    }
    return dots == DOTS;
}

// ---- Addresses whose bits are all 0 or all 1

static bool areAllBytesEqualTo(uint8_t value, const uint8_t* bytes, size_t count)
{
    return std::all_of(bytes, bytes + count, [value](uint8_t byte) { return byte == value; });
}

static bool areBitsNeitherAllZerosNorAllOnes(const uint8_t* bytes, size_t count)
{
    return !areAllBytesEqualTo(0, bytes, count) && !areAllBytesEqualTo(0xFF, bytes, count);
}

bool isValidIpAddress(const uint8_t bytes[4])
{
    return areBitsNeitherAllZerosNorAllOnes(bytes, MAL_IPV4_BYTES);
}

bool isValidIpv6Address(const uint8_t bytes[16])
{
    return areBitsNeitherAllZerosNorAllOnes(bytes, IPV6_BYTES);
}

bool isValidMacAddress(const uint8_t bytes[6])
{
    return areBitsNeitherAllZerosNorAllOnes(bytes, MAL_MAC_BYTES);
}

// In settings, an address that is not valid means "do not change the present address". So a valid address is a new one.
bool isNewIpAddress(const uint8_t bytes[4])
{
    return isValidIpAddress(bytes);
}

// Returns true if the caller wants to set this address, see isNewIpAddress().
bool isNewIpv6Address(const uint8_t bytes[16])
{
    return isValidIpv6Address(bytes);
}

// Returns true if the caller wants to set this address, see isNewIpAddress().
bool isNewMacAddress(const uint8_t bytes[6])
{
    return isValidMacAddress(bytes);
}

bool isIpAddressAllZeros(const uint8_t bytes[4])
{
    return areAllBytesEqualTo(0, bytes, MAL_IPV4_BYTES);
}

bool isIpv6AddressAllZeros(const uint8_t bytes[16])
{
    return areAllBytesEqualTo(0, bytes, IPV6_BYTES);
}

// Returns true if a caller has specified an address. `flags` selects the IPv4 or the IPv6 address.
bool isAddressGiven(const MAL_IpAddress& address, uint8_t flags)
{
    return flags & MAL_IPV6 ? isValidIpv6Address(address.v6.bytes) : isValidIpAddress(address.v4);
}

// ---- Format texts

std::string formatIpv4Address(const uint8_t bytes[4])
{
    return formatText("%d.%d.%d.%d", bytes[0], bytes[1], bytes[2], bytes[3]);
}

std::string formatIpv6Address(const uint8_t bytes[16])
{
    std::string text;
    for (size_t i = 0; i < IPV6_GROUPS; ++i)
        text += (i ? ":" : "") + hexText(bytes + 2 * i, 2);
    return text;
}

int Ipv6AddressToString(const uint8_t bytes[16], char text[40])
{
    const std::string groups = formatIpv6Address(bytes);
    memcpy(text, groups.c_str(), groups.size() + 1);
    return int(groups.size());
}

std::string formatIpAddress(const MAL_IpAddress& address, uint8_t flags)
{
    return flags & MAL_IPV6 ? formatIpv6Address(address.v6.bytes) : formatIpv4Address(address.v4);
}

std::string formatMacAddress(const uint8_t bytes[6])
{
    return hexText(bytes, MAL_MAC_BYTES, "-");
}

std::string formatHexWithPrefix(uint32_t number)
{
    return formatText("0x%x", number);
}
