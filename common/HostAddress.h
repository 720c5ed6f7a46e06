// Checks and converts the addresses of hosts.
#pragma once

#include "RmHost.h"

// Returns the size of an IP address in bytes. Records have fields of 16 bytes, and an IPv4 address uses the first 4.
constexpr size_t addressLength(bool isV6)
{
    return isV6 ? 16 : 4;
}

// The functions below that return an int return 1 for yes or success, and 0 for no or failure.

// Returns whether the text has the form of an IPv4 address. Does not check that the numbers are below 256.
RM_API int RIZ_IsIpv4(const char* text);
// Returns whether the text has the form of an IPv6 address. A zone is allowed, such as "%2" at the end.
RM_API int RIZ_IsIpv6(const char* text);
// Returns whether the user probably meant an IP address, and not a host name. Use this to report a mistyped address.
RM_API int RIZ_IsPossibleIpAddress(const char* text);
// Shortens an IPv6 address, and does not change other texts. The result can be one character longer than the text,
// because "::" at the end becomes "::0".
RM_API void RIZ_CompressIPv6Address(char* text);
RM_API int RIZ_ValidateHostAddress(const char* text);  // whether the name or address can be resolved
RM_API int RIZ_IsLocalHostAddress(const char* text);   // whether this is a name or an address of the local host
// Resolves a host name, and returns its first address in network byte order. *ipv6 is 1 for an IPv6 address. If size is
// less than 16, only IPv4 addresses are returned.
RM_API int RIZ_HostAddrStrToIPAddr(const char* text, uint8_t* address, int size, int* ipv6);

// Formats an IP address, and returns `text`. The buffer must have at least 40 bytes.
RM_API char* CRM_IPtoStrA(const RM_IP_INFO* info, char* text);
RM_API wchar_t* CRM_IPtoStrW(const RM_IP_INFO* info, wchar_t* text);  // not supported: always returns an empty text
