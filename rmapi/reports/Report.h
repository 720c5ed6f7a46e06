// Writes a report about all known hosts and their adapters.
#pragma once

#include "RmTypes.h"

// Writes a report to a file, or to standard output if fileName is null. The report is an XML document if format is 1,
// or else a CSV document. Returns the same statuses as RM_GenerateSANReport().
RM_STATUS GetAllHostInfo(const char* fileName, uint8_t format);
// Stores in *count how many ports the running report still has to read. If there are more than 255, the value is only
// the low byte of the number. This function can be called while another thread writes a report. Returns RM_STATUS_OK.
RM_STATUS GetHostCount(uint8_t* count);
