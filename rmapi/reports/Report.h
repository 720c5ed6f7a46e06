// Writes a report about all known hosts and their adapters.
#pragma once

#include "RmTypes.h"

// Writes a report to a file, or to standard output if fileName is null. The report is XML if format is 1, or else CSV.
// Returns the same statuses as RM_GenerateSANReport().
RM_STATUS GetAllHostInfo(const char* fileName, uint8_t format);
// Stores in *count how many ports the running report still has to read (the low byte of this number). Another thread
// can write a report meanwhile.
RM_STATUS GetHostCount(uint8_t* count);
