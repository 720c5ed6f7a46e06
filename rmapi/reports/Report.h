// A report of all known hosts and their adapters.
#pragma once

#include "RmTypes.h"

// Without a file name it goes to standard output. format: 1 XML, else CSV. Always null.
void* GetAllHostInfo(const char* fileName, uint8_t format);
