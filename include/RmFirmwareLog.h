/**
 * @file
 * The log of the firmware, which some newer Fibre Channel adapters can write. For their ports, RM_GetHBAFeature() reads
 * 1 for FEATURE_RAS_SUPPORTED (see RmAttributes.h).
 *
 * The firmware writes this log only while a capture is running. A capture is started and stopped by RM_SetFWLog(). It
 * writes into a memory buffer of the driver, in which new entries replace the oldest ones. RM_GetFWLog() saves the
 * content of this buffer to a file. The disk traffic of the port continues all the time.
 *
 * The driver parameter ras-fwlog-buffsize sets the size of this buffer (see RM_SetDriverParam() in RmParams.h).
 *
 * If a remote host does not reply, all functions return RM_STATUS_ERROR, without the reason.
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
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param enable 1 starts the capture, 0 stops it.
 * @param level To start a capture, the level of detail, from 0 (least) to 4 (most). A capture that is already running
 *        keeps its level. To stop a capture, pass 0. The start also stores the level as the driver parameter
 *        ras-fwlog-level, permanently and for all ports of the host. To undo this later, read the old value with
 *        RM_GetDriverParamsGlobal() before the start, and set it again with RM_SetDriverParam() and the flags
 *        SET_PARAM_GLOBAL | SET_PARAM_PERMANENT (see RmParams.h).
 * @return RM_STATUS_OK if the capture has been started or stopped;
 *         RM_STATUS_ERROR_INVALID_ARG if `enable` is larger than 1, or `level` is larger than 4;
 *         RM_STATUS_ERROR_FW_LOG_NOT_STARTED if `enable` is 0, but no capture is running. A remote host reports this
 *         with another code;
 *         RM_STATUS_ERROR_FW_NOT_SUPPORTED if the firmware does not support the log;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the driver does not support the log, or if another operation uses the port;
 *         RM_STATUS_ERROR_FEATURE_DISABLED if the driver has no buffer. Increase its parameter ras-fwlog-buffsize;
 *         RM_STATUS_ERROR_PARAM_FILE_OPEN or RM_STATUS_ERROR_PARAM_FILE_WRITE if the capture is running, but the level
 *         cannot be stored;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetFWLog(HBA_NAME host, HBA_NAME port, uint8_t enable, uint8_t level);

/**
 * Starts or stops the capture of the firmware log for a port of this host, like RM_SetFWLog().
 *
 * @param enable 1 starts the capture, 0 stops it.
 * @param level To start a capture, the level of detail, from 0 (least) to 4 (most). To stop a capture, pass 0.
 */
RM_API RM_STATUS LRM_SetFWLog(HBA_NAME port, uint8_t enable, uint8_t level);

/**
 * Reads whether a capture of the firmware log is running, and its level. RM_SetFWLog() starts a capture.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param state Receives 1 if the capture is running, otherwise 0.
 * @param level Receives the level of detail, from 0 (least) to 4 (most). Ignore it if no capture is running.
 * @return RM_STATUS_OK if both values have been read;
 *         RM_STATUS_ERROR_INVALID_ARG if `state` or `level` is null;
 *         2 if the driver does not support the log, and 3 if it has no buffer for the log. Ignore the names that
 *         RmStatus.h gives to these numbers;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetFWLogConfig(HBA_NAME host, HBA_NAME port, uint8_t* state, uint8_t* level);

/**
 * Reads whether a capture of the firmware log is running on a port of this host, like RM_GetFWLogConfig().
 *
 * @param state Receives 1 if the capture is running, otherwise 0.
 * @param level Receives the level of detail, from 0 (least) to 4 (most). Ignore it if no capture is running.
 */
RM_API RM_STATUS LRM_GetFWLogConfig(HBA_NAME port, uint8_t* state, uint8_t* level);

/**
 * Writes the firmware log to a new file in the dump directory of the port's host.
 *
 * The name of the file is the serial number of the adapter, "_fwlog_", the time and ".txt". RM_GetDumpDirectoryA() and
 * RM_GetDumpFileNames() find the file (see RmDiag.h). The host keeps all these files until somebody deletes them.
 *
 * The file contains what the firmware has written since a capture was started with RM_SetFWLog(), but only as much as
 * fits into the buffer of the driver. If the capture is still running, it pauses while the call writes the file. If the
 * call fails, the file can be incomplete. Use RM_GetFWLogConfig() to check that the capture is running again.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @return RM_STATUS_OK if the file has been written;
 *         RM_STATUS_ERROR_FW_LOG_STARTED or another code if two calls use the log at the same time. Call again later;
 *         RM_STATUS_ERROR_FW_NOT_SUPPORTED if the firmware does not support the log;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the driver does not support the log, or if another operation uses the port;
 *         RM_STATUS_ERROR_FEATURE_DISABLED if the driver has no buffer. Increase its parameter ras-fwlog-buffsize;
 *         RM_STATUS_ERROR_CREATE_DUMP if the dump directory cannot be created;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be created;
 *         RM_STATUS_ERROR_WRITING_FILE if the file cannot be written completely;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetFWLog(HBA_NAME host, HBA_NAME port);

/** Writes the firmware log of a port of this host to a new file, like RM_GetFWLog(). */
RM_API RM_STATUS LRM_GetFWLog(HBA_NAME port);

#endif
