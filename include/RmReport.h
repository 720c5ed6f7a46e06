/* Reports of the whole storage network. */
#ifndef RM_REPORT_H
#define RM_REPORT_H

#include "RmTypes.h"

/* Writes a report of this host and of those in its host files; without a file name to standard output. format: 1 XML,
 * else CSV. What a host does not tell is missing in it, or reads "n/a". One report runs at a time; a second caller
 * waits. 200: the file cannot be opened (CSV then goes to standard output), 179: it cannot be written, 193: no memory.
 */
RM_API RM_STATUS RM_GenerateSANReport(const char* fileName, uint32_t format);
/* For a display of progress, from any thread: the low byte of the number of ports that the running report has still to
 * ask; 0 when none runs. 4 for a null pointer. */
RM_API RM_STATUS RM_GetReportHostCount(uint8_t* count);

#endif
