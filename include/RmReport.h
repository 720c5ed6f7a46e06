/* Reports of the whole storage network. */
#ifndef RM_REPORT_H
#define RM_REPORT_H

#include "RmTypes.h"

/* Writes a report of all known hosts; without a file name to standard output. format: 1 XML, else CSV. What cannot be
 * gathered is missing in it, and the status is 0. */
RM_API RM_STATUS RM_GenerateSANReport(const char* fileName, uint32_t format);
RM_API RM_STATUS RM_GetReportHostCount(uint8_t* count);

#endif
