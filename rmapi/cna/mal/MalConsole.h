// The maintenance console of converged adapters.
#pragma once

#include "RmTypes.h"

// Runs a numbered test and prints to standard output; 4 for an unknown number. Texts that are numbers are decimal, or
// hexadecimal after "0x".
RM_API RM_STATUS CRM_MalTest(int board, uint32_t command, const char* t1, const char* t2, const char* t3,
                             const char* t4, const char* t5, const char* t6);
