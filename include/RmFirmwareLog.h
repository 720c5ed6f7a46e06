/* The log that the firmware of newer Fibre Channel adapters keeps while a capture runs. All calls give 2 for a CIM
 * host. */
#ifndef RM_FIRMWARE_LOG_H
#define RM_FIRMWARE_LOG_H

#include "RmTypes.h"

/* Starts the capture (enable 1) at a level from 0 to 4, which is also kept for the next load of the driver, or stops it
 * (0). 4 for other values, 14: the firmware has no such log, 2: the driver has none, 23: it has no memory for it, 901:
 * the capture does not run. */
RM_API RM_STATUS RM_SetFWLog(HBA_NAME host, HBA_NAME port, uint8_t enable, uint8_t level);
/* state: 1 while the capture runs. A failure is the driver library's own result. */
RM_API RM_STATUS RM_GetFWLogConfig(HBA_NAME host, HBA_NAME port, uint8_t* state, uint8_t* level);
/* Writes the log, oldest byte first, into the dump directory of the port's host as "SERIAL_fwlog_TIME.txt". A capture
 * pauses meanwhile. As above, and 33, 200, 179: the directory or the file cannot be made, or written. */
RM_API RM_STATUS RM_GetFWLog(HBA_NAME host, HBA_NAME port);

RM_API RM_STATUS LRM_SetFWLog(HBA_NAME port, uint8_t enable, uint8_t level);
RM_API RM_STATUS LRM_GetFWLogConfig(HBA_NAME port, uint8_t* state, uint8_t* level);
RM_API RM_STATUS LRM_GetFWLog(HBA_NAME port);

#endif
