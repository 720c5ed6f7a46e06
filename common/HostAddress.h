// The addresses of hosts, and the texts that a user typed for them.
#pragma once

#include "RmHost.h"

// The bytes of an IP address, at the beginning of a field that has room for both versions.
constexpr size_t addressLength(bool isV6)
{
    return isV6 ? 16 : 4;
}

// These answer 1 for yes or success, 0 for no or failure.
RM_API int RIZ_IsIpv4(const char* text);               // four groups of digits, whatever their values
RM_API int RIZ_IsIpv6(const char* text);               // hexadecimal groups, a zone behind "%" too
RM_API int RIZ_IsPossibleIpAddress(const char* text);  // rather an address than a name, so that a typo can be told
// Writes an IPv6 address in its short form; leaves other texts alone. The buffer has room for one more character.
RM_API void RIZ_CompressIPv6Address(char* text);
RM_API int RIZ_ValidateHostAddress(const char* text);  // the text resolves
RM_API int RIZ_IsLocalHostAddress(const char* text);   // it names this machine
// The first address of the host: 4 or 16 bytes in network order; ipv6 tells which. A buffer below 16 bytes takes only
// IPv4 addresses.
RM_API int RIZ_HostAddrStrToIPAddr(const char* text, uint8_t* address, int size, int* ipv6);

// The other way round: the text of an address.
RM_API char* CRM_IPtoStrA(const RM_IP_INFO* info, char* text);  // at least 40 bytes
RM_API wchar_t* CRM_IPtoStrW(const RM_IP_INFO* info, wchar_t* text);
