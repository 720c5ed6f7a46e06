// Texts that a user typed as the address of a host. All answer 1 for yes or success, 0 for no or failure.
#pragma once

#include "RmTypes.h"

RM_API int RIZ_IsIpv4(const char* text);
RM_API int RIZ_IsIpv6(const char* text);
RM_API int RIZ_IsPossibleIpAddress(const char* text);
RM_API void RIZ_CompressIPv6Address(char* text);
RM_API int RIZ_ValidateHostAddress(const char* text);
RM_API int RIZ_IsLocalHostAddress(const char* text);
// 4 or 16 bytes in network order; ipv6 tells which.
RM_API int RIZ_HostAddrStrToIPAddr(const char* text, uint8_t* address, int size, int* ipv6);
