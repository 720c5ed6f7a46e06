/* Firmware: whether a file fits a port, bringing it to the port's host, and writing it to the adapter.
 *
 * Each host keeps firmware files in its repository, under their names without the directory and with "_" for blanks.
 * An update imports the file here, sends it to the port's host and downloads it there:
 *
 *     RM_VerifyFirmwareA(host, port, path);
 *     RM_ImportHBAFileA(path);
 *     RM_SendHBAFileA(host, port, path, path);
 *     RM_DownloadFirmwareA(host, port, path, 0);
 *
 * A name whose path in the repository would be longer than 255 characters gives 31, a null name 4. The calls that end
 * in W take the same bytes as those in A. */
#ifndef RM_FIRMWARE_H
#define RM_FIRMWARE_H

#include "RmTypes.h"

/* ---- Does a file fit? ---- */

/* The file is read on this host, wherever the port is; nothing is written. 0: it fits. 194: it is for other adapters;
 * 245: its signature is missing or unknown; 195 to 199: it is damaged; 200, for newer adapters 199: it cannot be
 * opened; 251: the port takes no firmware; 64: the adapter stayed busy for a minute. Most refusals leave a line in the
 * system log. */
RM_API RM_STATUS RM_VerifyFirmwareA(HBA_NAME host, HBA_NAME port, const char* path);
RM_API RM_STATUS RM_VerifyFirmwareW(HBA_NAME host, HBA_NAME port, const char* path);
RM_API RM_STATUS VerifyFirmwareA(HBA_NAME port, const char* path); /* the same for a port of this host */
/* Whether a file is whole firmware for the FCoE chip. 195: it is damaged; 200: it cannot be opened. */
RM_API RM_STATUS RM_VerifyZozoviFirmwareFileA(const char* path);
RM_API RM_STATUS RM_VerifyZozoviFirmwareFileW(const char* path);

enum RM_SraProgram { SRA_FIRMWARE = 1, SRA_BOOT_BIOS = 2, SRA_SLI1 = 4, SRA_SLI2 = 8, SRA_SLI3 = 16 };
enum RM_SraKind { SRA_AWC = 1, SRA_DWC = 2, SRA_PRG = 4, SRA_BWC = 16, SRA_FWC = 32 };

/* What an image file for the older adapters is. */
typedef struct Sra {
    uint8_t filled;       /* 1 */
    uint8_t Rsc_progtype; /* an RM_SraProgram, or 0 */
    uint16_t Rsc_subtype; /* an RM_SraKind */
    uint32_t reserved : 8;
    uint32_t Hba_type : 24; /* the type of adapter that it was found to be built for; 0: none */
} Sra;
static_assert(sizeof(Sra) == 8, "callers lay it out themselves");

/* Reads the record of a file for a family of adapters; a file of its name in the repository goes before the path.
 * vpdProgType: the programs that the adapter's product data list, or an empty text. fVerified: on the way in not 0 for
 * a port with the capability FEATURE_ZOV_VORSTA; on the way out 1 when that list names the image, 2 when it does not.
 * Statuses as RM_VerifyFirmwareA. */
RM_API RM_STATUS RM_GetSra(const char* path, uint32_t family, Sra* out, const char* vpdProgType, uint8_t* fVerified);
RM_API RM_STATUS GetSra(const char* path, uint32_t family, Sra* out, const char* vpdProgType, uint8_t* fVerified);

/* ---- Repositories ---- */

/* Copies a file into this host's repository; on a read-only root nothing is copied. A failure leaves what the
 * repository held under that name. 1: the file cannot be opened; 199: it cannot be read; 200: it cannot be stored. */
RM_API RM_STATUS RM_ImportHBAFileA(const char* path);
RM_API RM_STATUS RM_ImportHBAFileUNIX(const char* path);
RM_API RM_STATUS RM_ImportHBAFileW(const char* path); /* does nothing: 0 */

/* Sends the file source of this host's repository, on a read-only root the file itself, to that of the port's host, as
 * destination. Nothing is sent, with 0, for a port of this host, to 127.0.0.1 and to a CIM host. 200: there is no such
 * file. */
RM_API RM_STATUS RM_SendHBAFileA(HBA_NAME host, HBA_NAME port, const char* source, const char* destination);
RM_API RM_STATUS RM_SendHBAFileW(HBA_NAME host, HBA_NAME port, const char* source, const char* destination);
RM_API RM_STATUS RM_SendHBAFileUNIX(HBA_NAME host, HBA_NAME port, const char* resourceName, const char* localName);
RM_API RM_STATUS RM_CreateSoftwareResource(HBA_NAME host, uint64_t first, uint64_t second); /* sends nothing: 0 */

/* ---- Downloads ---- */

enum RM_DownloadFlag {
    DOWNLOAD_WITH_OPTION = 0x2,
    DOWNLOAD_NO_WAIT = 0x4, /* do not wait until the adapter answers again */
    DOWNLOAD_TO_CHIP = 0x8
};

#define RM_STATUS_CHANGES_WAIT 162u /* a status without a text */

/* Writes a file of the repository of the port's host to the adapter, restarts the adapter as far as that takes, and
 * waits for it; this can last minutes. A host with a read-only root takes the path as it is given.
 * 0: the new firmware runs. It is written too with 247: it runs after a reboot; 162: other changes still wait for a
 * reset; 169: download it again after a reboot. Failures: 194 the file is for other adapters; 203, 209, 245 its
 * signature; 251 the port takes no firmware; 64 busy; 189 a download runs already; 148 to 150 the adapter did not
 * answer; 254, 302 the other host did not finish in time; 1 and others.
 * After a failed update that was signed for a later key, earlier releases are refused (245) until one for that key has
 * succeeded.
 * The library's end and exit wait until an adapter of this host that is being written runs, and let no other download
 * begin (64). A signal without a handler ends the process at once when any other thread takes it, and the adapter may
 * then not come up again. So a program should have one, which may call exit. */
RM_API RM_STATUS RM_DownloadFirmwareA(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags);
RM_API RM_STATUS RM_DownloadFirmwareW(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags);
/* The same without the wait. */
RM_API RM_STATUS RM_DownloadFirmwareUNIX(HBA_NAME host, HBA_NAME port, const char* path, uint32_t flags);
RM_API RM_STATUS RM_ZozoviDownloadUNIX(HBA_NAME host, HBA_NAME port, const char* path, uint32_t flags); /* FCoE chip */
/* The older request for a download, which always goes to the host's agent. 2: the agent does not know it. */
RM_API RM_STATUS RM_UpgradeFirmwareA(HBA_NAME host, HBA_NAME passed, HBA_NAME port, const char* file, void* unused,
                                     void* unused2);
RM_API RM_STATUS RM_UpgradeFirmwareW(HBA_NAME host, HBA_NAME passed, HBA_NAME port, const char* file, void* unused,
                                     void* unused2);

/* To a port of this host, without the wait: from any path (190 for another port), and from the repository. */
RM_API RM_STATUS RM_LocalDownloadFirmware(HBA_NAME port, const char* path);
RM_API RM_STATUS RM_LocalDownloadFirmwareW(HBA_NAME port, const char* path);
RM_API RM_STATUS LRM_DownloadFirmware(HBA_NAME port, const char* name, uint32_t flags);
/* To its FCoE chip, by the whole path. */
RM_API RM_STATUS LRM_ZozoviDownload(HBA_NAME port, const char* path, uint32_t flags);

#endif
