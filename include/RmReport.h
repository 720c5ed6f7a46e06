/**
 * @file
 * Reports about the adapters of all known hosts.
 */
#ifndef RM_REPORT_H
#define RM_REPORT_H

#include "RmTypes.h"

/**
 * Writes a report about the adapters of this host and of all hosts in its host list, with their ports, SCSI targets and
 * LUNs. It does not contain NVMe subsystems.
 *
 * The host list is the file hbahosts.lst in the installation directory (see RM_GetAppInstallDirA()). To add a host,
 * call HBADisc_AddOOBHostA() (see hbadisc.h). Hosts that have the same name can appear as one host, in both formats.
 * Prefer XML for them, because most rows of a CSV report identify a host only by its name. Adapters of a host can
 * appear as one adapter if they have the same serial number.
 *
 * A host that does not reply delays the report by 30 seconds or more. A port that is busy, for example with a test, can
 * delay it by 3 seconds for each LUN.
 *
 * Hosts, ports, targets and LUNs that could not be read can be missing, and the report does not say so. To check it,
 * compare it with RM_GetAllNodeAddr() for each host, and with RM_GetFcpTargetMapping() for each port. Other values that
 * could not be read are missing, empty, "n/a" or "None".
 *
 * @param fileName Path of the file, which is overwritten. If it is null or empty, the report goes to standard output.
 * @param format 1 for XML, any other value for CSV.
 * @return RM_STATUS_OK if the report has been written, even if it is incomplete;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be opened. A CSV report then goes to standard output;
 *         RM_STATUS_ERROR_WRITING_FILE if the file cannot be written;
 *         RM_STATUS_ERROR_BUFFER_ALLOC if there is not enough memory.
 */
RM_API RM_STATUS RM_GenerateSANReport(const char* fileName, uint32_t format);

/**
 * Estimates how many ports a running call of RM_GenerateSANReport() still has to read. Call this function from another
 * thread, to display the progress of the report.
 *
 * @param count Receives the number of ports, which can be too high. It is 0 while the report searches for ports, and if
 *        no report is running. The number has only 8 bits: 256 is reported as 0, 257 as 1.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if `count` is null.
 */
RM_API RM_STATUS RM_GetReportHostCount(uint8_t* count);

#endif
