/**
 * @file
 * The log that the firmware of newer Fibre Channel adapters writes while a capture is running.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 */
#ifndef RM_FIRMWARE_LOG_H
#define RM_FIRMWARE_LOG_H

#include "RmTypes.h"

/**
 * Starts or stops the capture of the firmware log.
 *
 * @param enable 1 starts the capture, 0 stops it.
 * @param level The level of detail, from 0 to 4. The library also stores it for the next time that the driver is
 *        loaded. If the capture is already running, the call only stores the level. It has no effect when the capture
 *        is stopped.
 * @return RM_STATUS_OK if the capture has been started or stopped;
 *         RM_STATUS_ERROR_INVALID_ARG if `enable` or `level` is outside its limits;
 *         RM_STATUS_ERROR_FW_LOG_NOT_STARTED if the capture was to be stopped, but is not running;
 *         RM_STATUS_ERROR_FW_NOT_SUPPORTED if the firmware does not support the log;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the driver does not support the log;
 *         RM_STATUS_ERROR_FEATURE_DISABLED if the driver has no memory reserved for the log;
 *         RM_STATUS_ERROR_PARAM_FILE_OPEN or RM_STATUS_ERROR_PARAM_FILE_WRITE if the capture is running, but the level
 *         cannot be stored;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetFWLog(HBA_NAME host, HBA_NAME port, uint8_t enable, uint8_t level);

/** Like RM_SetFWLog(), for a port of this host. */
RM_API RM_STATUS LRM_SetFWLog(HBA_NAME port, uint8_t enable, uint8_t level);

/**
 * Reads whether a capture of the firmware log is running, and its level.
 *
 * @param state Receives 1 if the capture is running, otherwise 0.
 * @param level Receives the level of detail, from 0 to 4.
 * @return RM_STATUS_OK if both values have been read;
 *         RM_STATUS_ERROR_INVALID_ARG if `state` or `level` is null;
 *         otherwise the result of the driver library, whose numbers differ from those of RmStatus.h: 2 means that the
 *         driver does not support the log, and 3 that it has no memory reserved for the log;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetFWLogConfig(HBA_NAME host, HBA_NAME port, uint8_t* state, uint8_t* level);

/** Like RM_GetFWLogConfig(), for a port of this host. */
RM_API RM_STATUS LRM_GetFWLogConfig(HBA_NAME port, uint8_t* state, uint8_t* level);

/**
 * Writes the firmware log to a file in the dump directory of the port's host.
 *
 * The name of the file is the serial number of the adapter, "_fwlog_", the time and ".txt". A running capture pauses
 * while the file is written.
 *
 * A remote host accepts this request without a login, even under secure management.
 *
 * @return RM_STATUS_OK if the file has been written;
 *         RM_STATUS_ERROR_FW_NOT_SUPPORTED if the firmware does not support the log;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the driver does not support the log;
 *         RM_STATUS_ERROR_FEATURE_DISABLED if the driver has no memory reserved for the log;
 *         RM_STATUS_ERROR_CREATE_DUMP if the dump directory cannot be created;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be created;
 *         RM_STATUS_ERROR_WRITING_FILE if the file cannot be written completely;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetFWLog(HBA_NAME host, HBA_NAME port);

/** Like RM_GetFWLog(), for a port of this host. */
RM_API RM_STATUS LRM_GetFWLog(HBA_NAME port);

#endif
