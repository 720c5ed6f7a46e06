// A report of all known hosts and their adapters.
#pragma once

#include "RmTypes.h"

// Without a file name it goes to standard output. format: 1 XML, else CSV. Statuses as of RM_GenerateSANReport.
RM_STATUS GetAllHostInfo(const char* fileName, uint8_t format);
// The low byte of the number of ports that are still to be asked. From any thread.
RM_STATUS GetHostCount(uint8_t* count);
