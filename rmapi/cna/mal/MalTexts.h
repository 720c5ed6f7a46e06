// Converts between texts and addresses, bytes or numbers. The management service transfers all values as texts.
#pragma once

#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "RmTypes.h"
#include "common/FieldText.h"

struct MAL_Ipv6Address {
    uint8_t bytes[16];  // network order
    char text[64];
};

// An IPv4 or an IPv6 address. If the flags of the enclosing record contain MAL_IPV6, `v6` contains the address, and
// otherwise `v4`.
struct MAL_IpAddress {
    uint8_t v4[4];
    MAL_Ipv6Address v6;
};
constexpr uint8_t MAL_IPV6 = 0x1;

constexpr size_t MAL_IPV4_BYTES = 4, MAL_MAC_BYTES = 6;
constexpr char MAL_NOT_AVAILABLE[] = "Not Available";
constexpr uint32_t MAL_MAX_BYTE_ARRAY = 1536;

// Converts hexadecimal digits to bytes. `length` is the buffer size before the call, and the number of bytes in the
// text afterwards. Returns RM_STATUS_ERROR_MORE_DATA if the buffer is too small, and RM_STATUS_ERROR_INVALID_ARG if a
// parameter is null or the buffer size is above MAL_MAX_BYTE_ARRAY.
RM_API RM_STATUS MAL_StrToByteArray(uint8_t* bytes, const char* text, uint32_t* length);
// Converts an IPv6 address to bytes, which are all 0 if the text is not an address. Also cuts `text` at the first
// character that cannot belong to an address, such as "%".
RM_API void MAL_IPv6_StrToBin(char* text, uint8_t bytes[16]);
// Writes all eight groups of the address, each with four digits. Returns the length of the text.
int Ipv6AddressToString(const uint8_t bytes[16], char text[40]);
// Returns true if an address from the service is an IPv4 address, and not an IPv6 address. This check is too rough for
// other texts: the result for "1.2.3.4567x" is also true.
bool IsIpv4(const char* text);

// An address is not valid if all its bits are 0, or all are 1. A record contains such bits if it has no address.
bool isValidIpAddress(const uint8_t bytes[4]);
bool isValidIpv6Address(const uint8_t bytes[16]);
bool isValidMacAddress(const uint8_t bytes[6]);
// In settings, an address that is not valid means "do not change the present address". The isNew… functions return true
// if the caller wants to set a new address.
bool isNewIpAddress(const uint8_t bytes[4]);
bool isNewIpv6Address(const uint8_t bytes[16]);
bool isNewMacAddress(const uint8_t bytes[6]);
bool isIpAddressAllZeros(const uint8_t bytes[4]);
bool isIpv6AddressAllZeros(const uint8_t bytes[16]);
// Returns true if the address that `flags` selects is valid.
bool isAddressGiven(const MAL_IpAddress& address, uint8_t flags);

// These functions format values as the service expects them.
std::string formatIpv4Address(const uint8_t bytes[4]);
std::string formatIpv6Address(const uint8_t bytes[16]);
std::string formatIpAddress(const MAL_IpAddress& address, uint8_t flags);
std::string formatMacAddress(const uint8_t bytes[6]);
std::string formatHexWithPrefix(uint32_t number);  // begins with "0x"

// Copies the text of a field. The text ends at the first zero byte, or at the end of the field.
template <size_t N>
std::string copyFieldText(const char (&field)[N])
{
    return std::string(fieldText(field));
}

// Returns true if `text` is equal to one of the words. The comparison ignores upper and lower case.
bool equalsAnyIgnoringCase(std::string_view text, std::initializer_list<std::string_view> words);
// Splits a text at each of the separator characters. The result contains no empty pieces.
std::vector<std::string> splitText(std::string_view text, std::string_view separators);
// Returns the value of the hexadecimal digits at the start of a text, or 0 if there are none.
uint32_t malParseLeadingHex(std::string_view text);

// Parses hexadecimal numbers that are separated by blanks. If the text has fewer than `capacity` numbers, the remaining
// elements of `numbers` keep their values.
template <typename Number>
void parseHexNumberList(std::string_view text, Number* numbers, size_t capacity)
{
    const std::vector<std::string> pieces = splitText(text, " ");
    for (size_t i = 0; i < pieces.size() && i < capacity; ++i)
        numbers[i] = Number(strtoul(pieces[i].c_str(), nullptr, 16));
}
