/**
 * @file
 * Resetting a port, and taking it out of service.
 *
 * RmHost.h explains the parameters `host` and `port`, and the failures that most functions share. RmDiag.h says what to
 * do if a program was killed while it reset a port or put it back into service.
 */
#ifndef RM_PORT_CONTROL_H
#define RM_PORT_CONTROL_H

#include "RmTypes.h"

/**
 * Resets a port, and waits until the port has restarted. Other ports of the same adapter stay in service, unless
 * RM_SetTrunkMode() has changed the trunks of the adapter since its last reset (see RmParams.h).
 *
 * The disks behind the port cannot be reached until its link is up again, which can be some seconds after the end of
 * the call. The attribute PortState says whether the link is up (see RM_GetPortAttributes()). For a port of this host,
 * the call takes a few seconds. For a remote port, it can take a little more than five minutes.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @return RM_STATUS_OK if the port has been reset;
 *         RM_STATUS_ERROR_LIBKDL if the driver cannot reset the port, for example because a firmware download to an
 *         older adapter (before SLI-4) was interrupted. Then download the whole firmware first (see
 *         RM_DownloadFirmwareA());
 *         RM_STATUS_ERROR_HBA_BUSY if another operation or a diagnostic test is using the port. But a D_Port test does
 *         not prevent the reset, which ends the test;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support a reset;
 *         RM_STATUS_ERROR_OOB_TIMEOUT or RM_STATUS_ERROR_RESPONSE_TIMEOUT if a remote host has not confirmed the reset,
 *         and the port has not come back into service. Wait a minute. If the link is still down, reset the port again;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ResetHBA(HBA_NAME host, HBA_NAME port);

/**
 * Resets a port of this host, like RM_ResetHBA().
 *
 * @param type Has no effect.
 */
RM_API RM_STATUS LRM_ResetHBA(HBA_NAME port, int type);

/**
 * Takes a port out of service, or puts it back into service. The setting is kept when the host restarts. A port that is
 * out of service has no link, so the disks behind it cannot be reached. No function checks whether the host needs them.
 *
 * On a converged adapter, the NIC, iSCSI and FCoE ports with the same physical port (see CnaHbaAttr559 in
 * RmAttributes.h) go out of service together, even if the host boots through the FCoE port, or through a NIC port whose
 * PciFunctionNumber is above 1. So first check the attribute BootBiosState of all these ports.
 *
 * To take a Fibre Channel port out of service, call this function and then RM_ResetHBA(). Until this reset or a restart
 * of the host, the port continues to work, and a lost link can return. To put a port back into service, this call is
 * enough: it resets the port if that is necessary.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port, or MAC address of a NIC or iSCSI port.
 * @param enable 0 takes the port out of service, 1 puts it back.
 * @param activation Receives what you must do next:
 *        - PARAM_AT_ONCE: nothing, because the change has taken effect.
 *        - PARAM_AFTER_RESET: call RM_ResetHBA().
 *        - 0: the port already had this setting. If an earlier call required a reset, it is still necessary.
 * @return RM_STATUS_OK if the port has the new setting;
 *         RM_STATUS_ERROR_NOT_SUPPORTED (RM_STATUS_ERROR for an FCoE port of this host) if this is not supported;
 *         RM_STATUS_ERROR_BOOT_ENABLED if the port, or another one with the same physical port, is enabled for booting.
 *         If the host boots from none of these ports, disable booting first: with RM_SetBootBiosState(),
 *         RM_SetNetbootParams() for a NIC port, or RM_iSCSI_SetBootSession() for an iSCSI port. To undo this, enable
 *         the port and booting again;
 *         RM_STATUS_ERROR_LIBKDL if the driver does not report or does not change the state of the port;
 *         RM_STATUS_ERROR_OOB_TIMEOUT or RM_STATUS_ERROR_RESPONSE_TIMEOUT if a remote host has not confirmed the
 *         change, and the port does not have the new setting. Try again;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation);

/** Takes a port of this host out of service, or puts it back into service, like RM_SetPortEnabled(). */
RM_API RM_STATUS LRM_SetPortEnabled(HBA_NAME port, int enable, uint8_t* activation);

/**
 * Checks whether the host of a port replies to requests. It checks neither the port itself nor whether the host would
 * accept a change.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @return RM_STATUS_OK if the remote host has replied, and always for a port of this host;
 *         RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS or RM_STATUS_ERROR_SECURE_MODE_OFF if the remote host has replied,
 *         but would refuse most changes (see "Login" in RmHost.h);
 *         otherwise a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_QueryHBA(HBA_NAME host, HBA_NAME port);

/** Does nothing: always returns RM_STATUS_OK. */
RM_API RM_STATUS LRM_QueryHBA(HBA_NAME port);

/**
 * Reads no status, despite its name. To check whether a host replies, use RM_QueryHBA() instead.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param value A number that is sent with the request. Only the agent of the remote host knows its meaning: pass 0.
 * @return RM_STATUS_OK if the remote host accepts the request;
 *         RM_STATUS_ERROR if the remote host refuses it;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the agent of the remote host does not support the request;
 *         (RM_STATUS)-1, which is 4294967295, if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetStatus(HBA_NAME host, HBA_NAME port, uint32_t value);

/**
 * Reads the version of the driver library (libkdl) on a remote host. For this host, use RM_GetKdlLibVer().
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param first Receives the first number of the version, or 0 if the call fails.
 * @param second Receives the second number of the version, or 0 if the call fails.
 * @return RM_STATUS_OK if both numbers have been read;
 *         RM_STATUS_ERROR if the port belongs to this host, or if the remote host does not reply;
 *         RM_STATUS_ERROR_INVALID_ARG if `first` or `second` is null;
 *         or a common failure (see RmHost.h) if the remote host refuses the request.
 */
RM_API RM_STATUS RM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* first, int32_t* second);

/** Not supported: sets both numbers to 0 and returns RM_STATUS_ERROR. For the version, use RM_GetKdlLibVer(). */
RM_API RM_STATUS LRM_getKdlLibraryVersion(HBA_NAME port, int32_t* first, int32_t* second);

/* ---- Switches and enclosures, which this library does not manage ---- */

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_GetSwitchConfigParams(void);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_SetSwitchConfigParam(void);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_SetMultSwitchConfigParams(void);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_IsSesProcess(void);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_IsDefaultSesPassword(void);

#endif
