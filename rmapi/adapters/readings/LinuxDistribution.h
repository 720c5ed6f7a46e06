// Returns the version of the operating system of this host as text.
#pragma once

#include <cstdint>

#include "RmTypes.h"

// Copies the name and the version of the Linux distribution. Returns 0. If the distribution is unknown, returns 1 and
// copies an empty text.
int GetLinuxDistribution(char* text, uint32_t size);
// Copies the operating system, the distribution, the machine type and the kernel version. Cuts a text that is too long.
// Always returns 0x40000, the value for Linux in the attribute ServerOsType.
RM_API uint32_t CRM_GetOsVersionStr(char* text, uint32_t size);
