// The test console: a maintenance tool runs one operation of the layer over the management service by its number, and
// reads the outcome on standard output. Commands name nodes by their tags, which the enumerations print.
#pragma once

#include "RmTypes.h"

// Null texts are empty; numbers are decimal, or hexadecimal behind "0x". 4: no such command; else the operation's
// status. The board is not looked at.
RM_API RM_STATUS CRM_MalTest(int board, uint32_t command, const char* first, const char* second, const char* third,
                             const char* fourth, const char* fifth, const char* sixth);

// "10.0.0.1" and "00-11-22-33-44-55"; else 21, and the bytes before the bad one are stored.
RM_API RM_STATUS MAL_StrToIpAddress(uint8_t address[4], const char* text);
RM_API RM_STATUS MAL_StrToMacAddress(uint8_t address[6], const char* text);
