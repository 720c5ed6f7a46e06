// The version of this host's system, as texts.
#pragma once

#include <cstdint>

#include "RmTypes.h"

int GetLinuxDistribution(char* text, uint32_t size);  // 0; 1 and an empty text when there is none
// Operating system, distribution, machine and kernel, cut to the room. Always 0x40000.
RM_API uint32_t CRM_GetOsVersionStr(char* text, uint32_t size);
