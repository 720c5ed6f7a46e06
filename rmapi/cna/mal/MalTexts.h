// The service knows only texts: addresses and bytes to and from them.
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

// The record that holds one says in its flags which part counts.
struct MAL_IpAddress {
    uint8_t v4[4];
    MAL_Ipv6Address v6;
};
constexpr uint8_t MAL_IPV6 = 0x1;

constexpr size_t MAL_IPV4_BYTES = 4, MAL_MAC_BYTES = 6;
constexpr char MAL_NOT_AVAILABLE[] = "Not Available";
constexpr uint32_t MAL_MAX_BYTE_ARRAY = 1536;

// Two digits for each byte. length is the room (4 above MAL_MAX_BYTE_ARRAY), then the number of bytes, also with 7.
RM_API RM_STATUS MAL_StrToByteArray(uint8_t* bytes, const char* text, uint32_t* length);
// Zeros for what is no address. The text is cut where the address ends.
RM_API void MAL_IPv6_StrToBin(char* text, uint8_t bytes[16]);
int Ipv6AddressToString(const uint8_t bytes[16], char text[40]);  // all eight groups; returns the length
bool IsIpv4(const char* text);

// All zeros and all ones are marks, not values.
bool isNewIpAddress(const uint8_t bytes[4]);
bool isNewIpv6Address(const uint8_t bytes[16]);
bool isNewMacAddress(const uint8_t bytes[6]);
bool isIpAddressAllZeros(const uint8_t bytes[4]);
bool isIpv6AddressAllZeros(const uint8_t bytes[16]);
bool isNewAddress(const MAL_IpAddress& address, uint8_t flags);

// As the service takes them.
std::string malIpv4Text(const uint8_t bytes[4]);
std::string malIpv6Text(const uint8_t bytes[16]);
std::string malAddressText(const MAL_IpAddress& address, uint8_t flags);
std::string malMacText(const uint8_t bytes[6]);
std::string malHexText(uint32_t number);  // behind "0x"

// As fieldText, for the calls of this layer that keep the text or need its end.
template <size_t N>
std::string malFieldText(const char (&field)[N])
{
    return std::string(fieldText(field));
}

bool malIsOneOf(std::string_view text, std::initializer_list<std::string_view> words);  // in any case
// What stands between the separators, without empty pieces.
std::vector<std::string> malSplit(std::string_view text, std::string_view separators);
uint32_t malParseLeadingHex(std::string_view text);  // the value of the digits that it begins with

// Hexadecimal numbers with blanks between them. Those that the text lacks stay as they are.
template <typename Number>
void malParseHexNumbers(std::string_view text, Number* numbers, size_t capacity)
{
    const std::vector<std::string> pieces = malSplit(text, " ");
    for (size_t i = 0; i < pieces.size() && i < capacity; ++i)
        numbers[i] = Number(strtoul(pieces[i].c_str(), nullptr, 16));
}
