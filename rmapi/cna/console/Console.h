// A maintenance tool uses this test console to run single operations of the management service. Most commands expect a
// tag as their first argument: the number of a node in the tree of the service. The commands 1 to 12 list these tags.
#pragma once

#include "RmTypes.h"

// Runs a command, which prints its results to standard output. A null argument is the same as an empty text. Numbers
// are decimal, or hexadecimal after "0x". `board` is ignored. Returns RM_STATUS_ERROR_INVALID_ARG for an unknown
// command.
RM_API RM_STATUS CRM_MalTest(int board, uint32_t command, const char* first, const char* second, const char* third,
                             const char* fourth, const char* fifth, const char* sixth);

// The next two functions parse addresses such as "10.0.0.1" and "00-11-22-33-44-55". They return
// RM_STATUS_ERROR_PARAM_VALUE if the text is not an address. In this case, they may already have changed some bytes of
// `address`.
RM_API RM_STATUS MAL_StrToIpAddress(uint8_t address[4], const char* text);
RM_API RM_STATUS MAL_StrToMacAddress(uint8_t address[6], const char* text);
