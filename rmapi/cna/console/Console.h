// The test console for converged adapters. A maintenance tool runs one operation of the management service by the
// number of a command. The operation prints its results on standard output. Commands take the tags of nodes; the first
// commands print these tags.
#pragma once

#include "RmTypes.h"

// Runs a command with up to six arguments. A null argument is the same as an empty text. A number is decimal, or
// hexadecimal if it begins with "0x". `board` is ignored. Returns RM_STATUS_ERROR_INVALID_ARG if there is no such
// command, and otherwise the status of the operation.
RM_API RM_STATUS CRM_MalTest(int board, uint32_t command, const char* first, const char* second, const char* third,
                             const char* fourth, const char* fifth, const char* sixth);

// Parse addresses such as "10.0.0.1" and "00-11-22-33-44-55". Return RM_STATUS_ERROR_PARAM_VALUE if the text is not
// such an address. `address` can then contain some of the bytes.
RM_API RM_STATUS MAL_StrToIpAddress(uint8_t address[4], const char* text);
RM_API RM_STATUS MAL_StrToMacAddress(uint8_t address[6], const char* text);
