/**
 * @file
 * Firmware: checking a file, bringing it to the port's host, and downloading it to the adapter.
 *
 * Each host keeps firmware files in a directory, its repository. A file there has its original name without the
 * directory, and with "_" in place of spaces. An update copies the file to the repository of this host, checks it,
 * sends it to the port's host, and downloads it to the adapter. Continue only while the calls return RM_STATUS_OK.
 * These four calls work for ports of this host and of remote hosts:
 *
 *     RM_ImportHBAFileA(path);
 *     RM_VerifyFirmwareA(host, port, path);
 *     RM_SendHBAFileA(host, port, path, path);
 *     RM_DownloadFirmwareA(host, port, path, 0);
 *
 * Always call RM_ImportHBAFileA() first, in the same process. Otherwise, the other calls can use another file of the
 * same name: an earlier one, or one of a user who may not change adapters (see docs/installing.md). Another
 * administrator can still replace the file during the update. So use a file name that contains the version, and check
 * the attribute FirmwareVersion afterwards. RM_LocalDownloadFirmware() does not use the repository, but it supports
 * only this host.
 *
 * The attribute FirmwareVersion is the version that a port runs now (see RM_GetHBAAttributes()). RmAttributes.h
 * describes how to compare versions. No function reads the version of a firmware file.
 *
 * The ports of a newer adapter share one firmware, so one download updates all of them. On an older adapter, each port
 * has its own firmware. Use .all files for it: an .awc file can contain only a part of the firmware, so that the
 * attribute FirmwareVersion does not change. RmHost.h explains which adapters are newer.
 *
 * A host whose root file system is read-only has no repository. It reads each file from its original path. Therefore,
 * always pass the whole path of a file, although most hosts use only the name at its end. If a remote host has no
 * repository, copy the file to the same path on that host before you call RM_DownloadFirmwareA(), instead of calling
 * RM_SendHBAFileA().
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 *
 * Functions that use a repository return RM_STATUS_ERROR_INVALID_ARG if the name of the file is null, and
 * RM_STATUS_ERROR_PATH_LENGTH if the path of the file in the repository would be longer than 255 characters.
 *
 * # Failures of a download
 *
 * After a failed download, the old firmware continues to run. But an older adapter may not start again: do not
 * reboot the host before a download has succeeded.
 *
 * The file is not suitable:
 * - RM_STATUS_ERROR_FW_SIGNATURE_INVALID: the file is damaged, or the adapter does not accept its signature.
 * - RM_STATUS_ERROR_FW_SIGNATURE or RM_STATUS_ERROR_FW_SIGNATURE_MISSING: the adapter does not accept the signature.
 * - RM_STATUS_ERROR_INCOMP_IMAGE, RM_STATUS_ERROR_FW_NOT_FOR_MODEL, RM_STATUS_ERROR_FLASH_PART,
 *   RM_STATUS_ERROR_ASIC_VERSION, RM_STATUS_ERROR_INCOMPATIBLE_OBJECT or RM_STATUS_ERROR_INCOMPATIBLE_OBJECT_GENERAL:
 *   the file is for other adapters. RM_STATUS_ERROR_INCOMP_IMAGE can also mean a wrong extension or, rarely, damage.
 * - RM_STATUS_ERROR_SHORT_FWIMAGE: the file is empty or shorter than its header. Only newer adapters return this code.
 * - RM_STATUS_ERROR_OPENING_RESOURCE: the file does not exist, or is not in the repository of the port's host. Or a
 *   user who may not change adapters has replaced it since its import. The system log then contains his name.
 *
 * The adapter cannot be updated now:
 * - RM_STATUS_ERROR_PORT_SYNC: a port of the adapter does not yet run the firmware of the last download. Call
 *   RM_ResetHBA() for each port of the adapter, then download again. RmAttributes.h describes which ports belong to the
 *   same adapter (see SerialNumber).
 * - RM_STATUS_ERROR_DOWNLOAD_PROHIBITED: a setting of the system forbids downloads. This library cannot change it.
 * - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED: the port does not support firmware downloads.
 * - RM_STATUS_ERROR_HBA_BUSY: the adapter has been in use for several minutes, or the process is ending.
 * - RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS: another download to the adapter is running.
 * - RM_STATUS_ERROR_MAILBOX_FAILED, RM_STATUS_ERROR_MAILBOX_TIMEOUT or RM_STATUS_ERROR_MAILBOX_BUSY: the adapter has
 *   not executed a command. Download again.
 * - RM_STATUS_ERROR: any other failure, which can also be a missing or damaged file.
 *
 * Some releases for older adapters are signed with a newer key. The download then first installs this key on the
 * adapter. If such a download fails, the adapter refuses older releases (RM_STATUS_ERROR_FW_SIGNATURE) until a release
 * with the newer key has been downloaded.
 */
#ifndef RM_FIRMWARE_H
#define RM_FIRMWARE_H

#include "RmTypes.h"

/* ---- Checking a file ---- */

/**
 * Checks whether a firmware file fits the adapter of a port. The call does not change the adapter.
 *
 * For older adapters (before SLI-4), the call checks the whole file. For newer adapters, it checks only the beginning.
 * So the download can still refuse the file, because it is damaged or its name has the wrong extension.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param path The path of the file on this host, even if the port belongs to a remote host. Before the call, pass the
 *        same path to RM_ImportHBAFileA(). Otherwise, the call can check an earlier file of the same name.
 * @return RM_STATUS_OK if the file fits;
 *         RM_STATUS_ERROR_INCOMP_IMAGE if the file is for other adapters, or is damaged;
 *         RM_STATUS_ERROR_FW_SIGNATURE if the signature of the file is missing or unknown;
 *         RM_STATUS_ERROR_CHECKSUM, RM_STATUS_ERROR_LONG_FWIMAGE, RM_STATUS_ERROR_SHORT_FWIMAGE or
 *         RM_STATUS_ERROR_FW_IMAGE_BASE if the file is damaged, or is for other adapters;
 *         RM_STATUS_ERROR_READING_RESOURCE or RM_STATUS_ERROR_OPENING_RESOURCE if the file is missing, cannot be read,
 *         or is damaged;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support firmware downloads;
 *         RM_STATUS_ERROR_HBA_BUSY if other operations are using the port of an older adapter. The call waits for up to
 *         four minutes;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_VerifyFirmwareA(HBA_NAME host, HBA_NAME port, const char* path);

/**
 * Checks whether a firmware file fits an adapter. This is the same function as RM_VerifyFirmwareA(). In spite of the W
 * in its name, it does not take wide characters.
 */
RM_API RM_STATUS RM_VerifyFirmwareW(HBA_NAME host, HBA_NAME port, const char* path);

/** Checks whether a firmware file fits an adapter of this host, like RM_VerifyFirmwareA(). */
RM_API RM_STATUS VerifyFirmwareA(HBA_NAME port, const char* path);

/**
 * Checks whether a file is intact firmware for the FCoE chip (see RmChip.h).
 *
 * @param path The path of the file on this host.
 * @return RM_STATUS_OK if the file is intact;
 *         RM_STATUS_ERROR_CHECKSUM if the file is damaged, or is not firmware for this chip;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be opened, or if `path` is null;
 *         RM_STATUS_ERROR if the file is larger than 256 MB, or if there is not enough memory.
 */
RM_API RM_STATUS RM_VerifyZozoviFirmwareFileA(const char* path);

/**
 * Checks whether a file is intact firmware for the FCoE chip. This is the same function as
 * RM_VerifyZozoviFirmwareFileA(). In spite of the W in its name, it does not take wide characters.
 */
RM_API RM_STATUS RM_VerifyZozoviFirmwareFileW(const char* path);

/* The program that a firmware file for older adapters (before SLI-4) contains. */
enum RM_SraProgram { SRA_FIRMWARE = 1, SRA_BOOT_BIOS = 2, SRA_SLI1 = 4, SRA_SLI2 = 8, SRA_SLI3 = 16 };
/* The format of a firmware file for older adapters. Each format has the name of its file extension. */
enum RM_SraKind { SRA_AWC = 1, SRA_DWC = 2, SRA_PRG = 4, SRA_BWC = 16, SRA_FWC = 32 };

/* Describes the content of a firmware file for older adapters. */
typedef struct Sra {
    uint8_t filled;       /* always 1 */
    uint8_t Rsc_progtype; /* a value of RM_SraProgram, or 0 if the call has not found out the type of the program */
    uint16_t Rsc_subtype; /* a value of RM_SraKind; for an .all file, the kind of its last part */
    uint32_t reserved : 8;
    /* An internal number for the adapters that the file is built for, or 0 if it is unknown. No function reads this
     * number for a port. So use RM_VerifyFirmwareA() to check whether the file fits a port. */
    uint32_t Hba_type : 24;
} Sra;
static_assert(sizeof(Sra) == 8, "callers lay it out themselves");

/**
 * Reads what a firmware file for older adapters (before SLI-4) contains, and checks whether it is intact. If you only
 * want to know whether a file fits a port, use RM_VerifyFirmwareA(), which reads the properties of the adapter itself.
 *
 * @param path The path of the file. If the repository, the directory in which this host keeps firmware files, has a
 *        file with the same name, the function reads that file instead.
 * @param family The family of the adapter: the attribute FamilyCode, which RM_GetHBAAttributes() reads.
 * @param out Receives the description of the file. What its name "Sra" stands for is not known.
 * @param vpdProgType The list of firmware programs that the adapter accepts: the attribute VpdV3Text, which
 *        RM_GetHBAAttributes() reads. An empty string if the adapter does not have this attribute.
 * @param fVerified Before the call, the kind of the adapter. After RM_STATUS_OK, whether the file fits the adapter:
 *        - Before: 3 if the adapter is made for a server manufacturer (RM_GetHBAFeature() reads 1 for
 *          FEATURE_ZOV_VORSTA), otherwise 0.
 *        - After: 1 if the file fits. Any other value means that the call could not find this out: use
 *          RM_VerifyFirmwareA().
 * @return RM_STATUS_OK if the file is intact. `fVerified` says whether it fits the adapter;
 *         RM_STATUS_ERROR_INCOMP_IMAGE if the file does not fit the adapter, or is damaged;
 *         RM_STATUS_ERROR_FW_SIGNATURE if the signature of the file is missing or unknown;
 *         RM_STATUS_ERROR_CHECKSUM, RM_STATUS_ERROR_SHORT_FWIMAGE, RM_STATUS_ERROR_LONG_FWIMAGE,
 *         RM_STATUS_ERROR_FW_IMAGE_BASE or RM_STATUS_ERROR_READING_RESOURCE if the file is damaged;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be opened, or if `path` is null;
 *         RM_STATUS_ERROR_INVALID_ARG if `out` or `fVerified` is null.
 */
RM_API RM_STATUS RM_GetSra(const char* path, uint32_t family, Sra* out, const char* vpdProgType, uint8_t* fVerified);

/** Reads what a firmware file for older adapters (before SLI-4) contains. This is the same function as RM_GetSra(). */
RM_API RM_STATUS GetSra(const char* path, uint32_t family, Sra* out, const char* vpdProgType, uint8_t* fVerified);

/* ---- Repositories ---- */

/**
 * Copies a firmware file to the repository of this host, the directory in which it keeps firmware files. A file of the
 * same name is replaced, but only if the call succeeds.
 *
 * A host whose root file system is read-only has no repository. There the call does nothing, and returns RM_STATUS_OK.
 *
 * @param path The path of the file.
 * @return RM_STATUS_OK if the repository has the file, or if this host has no repository;
 *         RM_STATUS_ERROR if the file cannot be opened;
 *         RM_STATUS_ERROR_READING_RESOURCE if the file cannot be read;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the copy cannot be written;
 *         RM_STATUS_ERROR_PATH_LENGTH if the name of the file is too long for the repository;
 *         RM_STATUS_ERROR_BUFFER_ALLOC if there is not enough memory.
 */
RM_API RM_STATUS RM_ImportHBAFileA(const char* path);

/**
 * Copies a firmware file to the repository of this host, and replaces a file of the same name. This is the same
 * function as RM_ImportHBAFileA().
 */
RM_API RM_STATUS RM_ImportHBAFileUNIX(const char* path);

/** Does nothing: always returns RM_STATUS_OK. Use RM_ImportHBAFileA(). */
RM_API RM_STATUS RM_ImportHBAFileW(const char* path);

/**
 * Sends a firmware file from the repository of this host to the repository of a remote host. A repository is the
 * directory in which a host keeps firmware files. Copy the file to the repository of this host first, with
 * RM_ImportHBAFileA().
 *
 * The call does nothing and returns RM_STATUS_OK if the port belongs to this host, or if `host` is 127.0.0.1 or a CIM
 * host (see RmCim.h). Firmware cannot be downloaded to the adapters of CIM hosts. If several threads send files to the
 * same host, the calls wait for each other.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param source The path of the file, which you have already passed to RM_ImportHBAFileA(). The call sends the copy in
 *        the repository. If this host has no repository, because its root file system is read-only, the call sends the
 *        file at this path.
 * @param destination The name that the file gets in the repository of the remote host. You can pass the same path as
 *        for `source`: the call uses only the name at its end. The agent of that host decides whether it replaces a
 *        file of the same name.
 * @return RM_STATUS_OK if the remote host has the file;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the repository of this host does not have the file;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SendHBAFileA(HBA_NAME host, HBA_NAME port, const char* source, const char* destination);

/**
 * Sends a firmware file to the repository of a remote host. This is the same function as RM_SendHBAFileA(). In spite of
 * the W in its name, it does not take wide characters.
 *
 * @param source The path of the file, which you have already passed to RM_ImportHBAFileA().
 * @param destination The name that the file gets in the repository of the remote host. You can pass the same path as
 *        for `source`: the call uses only the name at its end. The agent of that host decides whether it replaces a
 *        file of the same name.
 */
RM_API RM_STATUS RM_SendHBAFileW(HBA_NAME host, HBA_NAME port, const char* source, const char* destination);

/**
 * Sends a firmware file to the repository of a remote host, like RM_SendHBAFileA(), but with the two names in the
 * opposite order. For a port of this host, the call does nothing and returns RM_STATUS_OK.
 *
 * If your program does not run as root, use RM_SendHBAFileA() instead. Such a program reaches the ports of this host
 * through the management agent at 127.0.0.1 (see RmLibrary.h). This call would send the file to the agent, although
 * this host already has it.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param resourceName The name that the file gets in the repository of the remote host, the directory in which it keeps
 *        firmware files. The agent of that host decides whether it replaces a file of the same name.
 * @param localName The path of the file on this host. Before the call, pass the same path to RM_ImportHBAFileA(), which
 *        copies the file to the repository of this host. The call sends the copy.
 * @return RM_STATUS_OK if the remote host has the file;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the repository of this host does not have the file;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SendHBAFileUNIX(HBA_NAME host, HBA_NAME port, const char* resourceName, const char* localName);

/** Does nothing: always returns RM_STATUS_OK. */
RM_API RM_STATUS RM_CreateSoftwareResource(HBA_NAME host, uint64_t first, uint64_t second);

/* ---- Downloads ---- */

/* Flags of a download to a remote host. They have no effect for a port of this host. */
enum RM_DownloadFlag {
    DOWNLOAD_WITH_OPTION = 0x2, /* sets an option whose meaning only the agent of the remote host knows */
    DOWNLOAD_NO_WAIT = 0x4,     /* the call returns after 30 seconds at most, even if the download is still running */
    DOWNLOAD_TO_CHIP = 0x8      /* set by the functions for the FCoE chip */
};

/* The adapter runs the new firmware. But some of its settings, which were changed earlier, take effect only after a
 * reset of the adapter (see RM_ResetHBA()). */
#define RM_STATUS_CHANGES_WAIT 162u

/**
 * Downloads firmware to the adapter of a port, resets the adapter if this is necessary, and waits until it is ready.
 * This can take several minutes. For a remote port, the call stops waiting after about 6 minutes. During the reset, the
 * disks behind the port cannot be reached. On a newer adapter (with SLI-4), this also concerns its other ports.
 *
 * On an older adapter, a file without boot code can delete the boot code, so that the host cannot boot from the port. A
 * file with boot code can enable booting that was disabled. So compare the attribute BootBiosState before and after the
 * download. If it has changed from 1 to 2, download an .all file with boot code before the host restarts. If it is 1
 * after the last download, and the host must not boot from this port, disable booting with RM_SetBootBiosState().
 *
 * Do not let the process end during a download to an adapter of this host: the adapter may not start again. So handle
 * the signals SIGHUP, SIGINT, SIGQUIT and SIGTERM: only set a flag, and end the process after the download.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param file The path of the original firmware file on this host, with its original extension (.grp for newer
 *        adapters). Before the call, pass the same path to RM_ImportHBAFileA(), and then, for a port of a remote host,
 *        to RM_SendHBAFileA(). They copy the file to the host of the port, and the download uses this copy.
 * @param flags Pass 0 to wait for the result. With DOWNLOAD_NO_WAIT, the call waits for a remote host only 30 seconds,
 *        and returns RM_STATUS_ERROR_OOB_TIMEOUT if the download is still running.
 * @return RM_STATUS_OK if the adapter runs the new firmware;
 *         RM_STATUS_ERROR_REBOOT_REQUIRED if the new firmware is on the adapter, but does not run yet. Reboot the host,
 *         or try a reset first (see ResetNeededState in RmAttributes.h);
 *         RM_STATUS_CHANGES_WAIT if the new firmware runs, but earlier changes of settings need RM_ResetHBA();
 *         RM_STATUS_ERROR_INT_REBOOT_REQ if this firmware needs two downloads. Reboot the host, and download the same
 *         file again, even if the port already reports the new version;
 *         RM_STATUS_ERROR_RESPONSE_TIMEOUT or RM_STATUS_ERROR_OOB_TIMEOUT if the remote host did not finish in time.
 *         The download may still be running, or begin after a diagnostic test that is using the port: read the
 *         attribute FirmwareVersion later (see RM_GetHBAAttributes());
 *         or a failure that RmFirmware.h (under "Failures of a download") or RmHost.h explains.
 */
RM_API RM_STATUS RM_DownloadFirmwareA(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags);

/**
 * Downloads firmware to an adapter. This is the same function as RM_DownloadFirmwareA(). In spite of the W in its name,
 * it does not take wide characters.
 */
RM_API RM_STATUS RM_DownloadFirmwareW(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags);

/**
 * Downloads firmware to the adapter of a port, like RM_DownloadFirmwareA(), but waits for a remote host only 30
 * seconds. Do not let the process end during a download to an adapter of this host.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param path The path of the firmware file on this host. Before the call, pass the same path to RM_ImportHBAFileA(),
 *        which copies the file to the repository of this host (the directory for firmware files). If the port belongs
 *        to a remote host, also pass the path to RM_SendHBAFileA(), which sends the file to that host.
 * @param flags Pass 0.
 * @return RM_STATUS_OK if the adapter runs the new firmware;
 *         RM_STATUS_ERROR_OOB_TIMEOUT if the download to a remote port has not finished within 30 seconds. It usually
 *         continues. To see its result later, read the attribute FirmwareVersion with RM_GetHBAAttributes();
 *         or another status code of RM_DownloadFirmwareA().
 */
RM_API RM_STATUS RM_DownloadFirmwareUNIX(HBA_NAME host, HBA_NAME port, const char* path, uint32_t flags);

/**
 * Downloads firmware to an adapter of this host, like RM_DownloadFirmwareA(). Do not let the process end during the
 * download.
 *
 * @param name The name of a file in the repository of this host (the directory for firmware files), without the
 *        directory. RM_ImportHBAFileA() copies a file to the repository, and replaces each space in its name by "_".
 * @param flags Has no effect.
 * @return RM_STATUS_OK if the adapter runs the new firmware;
 *         RM_STATUS_ERROR_REBOOT_REQUIRED if the new firmware is on the adapter, but does not run yet. Reboot the host;
 *         RM_STATUS_CHANGES_WAIT if the new firmware runs, but earlier changes of settings need RM_ResetHBA();
 *         RM_STATUS_ERROR_INT_REBOOT_REQ if this firmware needs two downloads. Reboot the host, and download the same
 *         file again, even if the port already reports the new version;
 *         or a failure that RmFirmware.h explains under "Failures of a download";
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS LRM_DownloadFirmware(HBA_NAME port, const char* name, uint32_t flags);

/**
 * Downloads firmware to an adapter of this host, like RM_DownloadFirmwareA(), but from a file in any directory.
 *
 * Do not let the process end during the download: the adapter may not start again. RM_DownloadFirmwareA() describes how
 * to handle signals.
 *
 * @param port WWPN of the port.
 * @param path The path of the file.
 * @return RM_STATUS_OK if the adapter runs the new firmware;
 *         RM_STATUS_ERROR_REBOOT_REQUIRED if the new firmware is on the adapter, but does not run yet. Reboot the host;
 *         RM_STATUS_CHANGES_WAIT if the new firmware runs, but earlier changes of settings need RM_ResetHBA();
 *         RM_STATUS_ERROR_INT_REBOOT_REQ if this firmware needs two downloads. Reboot the host, and download the same
 *         file again, even if the port already reports the new version;
 *         RM_STATUS_ERROR_NOT_DOVOVE_PORT if this host does not have the port;
 *         or a failure that RmFirmware.h explains under "Failures of a download";
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_LocalDownloadFirmware(HBA_NAME port, const char* path);

/**
 * Downloads firmware to an adapter of this host. This is the same function as RM_LocalDownloadFirmware(). In spite of
 * the W in its name, it does not take wide characters.
 *
 * @param path The path of the file, which can be in any directory. The call does not copy the file to the repository.
 */
RM_API RM_STATUS RM_LocalDownloadFirmwareW(HBA_NAME port, const char* path);

/**
 * Downloads firmware to the FCoE chip of an adapter (see RmChip.h), and does not wait until the chip runs it.
 * RM_ZozoviDownloadA() waits.
 *
 * The chip restarts, so the disks behind all ports of the adapter cannot be reached for a while.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param path The path of the firmware file on this host. Before the call, pass the same path to RM_ImportHBAFileA(),
 *        which copies the file to the repository of this host (the directory for firmware files). If the port belongs
 *        to a remote host, also pass the path to RM_SendHBAFileA(), which sends the file to that host.
 * @param flags Pass 0.
 * @return RM_STATUS_OK if the firmware has been written;
 *         400 if the file cannot be opened, and 401 to 409 if it is damaged. Ignore the names that RmStatus.h gives to
 *         these numbers;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using a port of the adapter;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the chip reports a failure;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ZozoviDownloadUNIX(HBA_NAME host, HBA_NAME port, const char* path, uint32_t flags);

/**
 * Downloads firmware to the FCoE chip of an adapter of this host, like RM_ZozoviDownloadUNIX().
 *
 * Two libraries have this function: libdudivarid, the library for all hosts, and libadmlocal, the library for this host
 * only. They return different codes after some failures.
 *
 * @param port WWPN of the port.
 * @param path The path of the file. For libadmlocal, first pass the same path to RM_ImportHBAFileA(): this creates the
 *        copy that libadmlocal downloads.
 * @param flags Has no effect.
 * @return RM_STATUS_OK if the firmware has been written;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         only from libadmlocal: RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be opened,
 *         RM_STATUS_ERROR_CHECKSUM if it is damaged, and RM_STATUS_ERROR after any other failure of the download;
 *         only from libdudivarid: 400 if the file cannot be opened, 401 to 409 if it is damaged (ignore the names that
 *         RmStatus.h gives to these numbers), RM_STATUS_ERROR_HBA_BUSY if another operation is using a port of the
 *         adapter, and RM_STATUS_ERROR if the chip reports a failure;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS LRM_ZozoviDownload(HBA_NAME port, const char* path, uint32_t flags);

/**
 * Downloads firmware to the adapter of a port of a remote host, with an older kind of request, which not every remote
 * host supports. Use RM_DownloadFirmwareA() instead.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param passed Pass all zeros. These eight bytes are sent with the request, and only the agent of the remote host
 *        knows their meaning.
 * @param port WWPN of the port.
 * @param file The name of a file that RM_SendHBAFileA() has sent to the remote host, without a directory. Write "_" in
 *        place of each space, because RM_SendHBAFileA() has changed the name in this way.
 * @param unused Has no effect, like `unused2`.
 * @return RM_STATUS_OK if the remote host has accepted the request. The download may still be running. To see whether
 *         it was successful, read the attribute FirmwareVersion with RM_GetHBAAttributes();
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the remote host does not support the request, or if `host` is this host;
 *         RM_STATUS_ERROR_MAILBOX_FAILED, RM_STATUS_ERROR_MAILBOX_TIMEOUT or RM_STATUS_ERROR_MAILBOX_BUSY if the
 *         adapter does not execute a command;
 *         RM_STATUS_ERROR after any other failure of the download;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_UpgradeFirmwareA(HBA_NAME host, HBA_NAME passed, HBA_NAME port, const char* file, void* unused,
                                     void* unused2);

/**
 * Downloads firmware to a remote host with an older kind of request. Use RM_DownloadFirmwareA() instead.
 *
 * This is the same function as RM_UpgradeFirmwareA(). In spite of the W in its name, it does not take wide characters.
 *
 * @param passed Pass all zeros.
 */
RM_API RM_STATUS RM_UpgradeFirmwareW(HBA_NAME host, HBA_NAME passed, HBA_NAME port, const char* file, void* unused,
                                     void* unused2);

#endif
