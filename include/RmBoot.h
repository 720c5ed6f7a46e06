/**
 * @file
 * Booting from the SAN: the settings that the x86 BIOS, the EFI driver and the OpenBoot code of an adapter read.
 *
 * An adapter stores the x86 settings and the OpenBoot settings in the same place, so it holds one kind or the other.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 */
#ifndef RM_BOOT_H
#define RM_BOOT_H

#include "RmTypes.h"

/* One setting. A read fills all fields. A write uses only Value. */
typedef struct RM_BOOT_PARAM {
    int32_t Value; /* BOOT_NOT_APPLICABLE if the adapter does not have this setting */
    int32_t Default;
    int32_t Min;
    int32_t Max;
} RM_BOOT_PARAM;

#define BOOT_NOT_APPLICABLE (-1)
#define BOOT_DEVICE_COUNT 8

/* ---- Settings of the x86 BIOS ---- */

typedef struct RM_BOOT_DEVICE_X86 {
    HBA_NAME TargetWwpn;
    uint32_t TargetDid; /* the D_ID, 24 bits */
    uint32_t Lun;       /* at most 255 */
} RM_BOOT_DEVICE_X86;

typedef struct RM_BOOT_PARAMS_X86 {
    uint32_t Configured; /* 1 if the adapter holds settings of this kind, otherwise 0 */
    RM_BOOT_PARAM AdapterBootEnabled;
    RM_BOOT_PARAM BootFromSanEnabled;
    RM_BOOT_PARAM LinkSpeed; /* in Gbit/s; 0 is automatic. Max is 8 even on faster ports */
    RM_BOOT_PARAM Topology;  /* 3 is point to point */
    RM_BOOT_PARAM reserved[2];
    RM_BOOT_PARAM AutoBootSectorEnabled;
    RM_BOOT_PARAM AutoScan;
    RM_BOOT_PARAM DefaultAlpa; /* the address (AL_PA) that the port requests in a loop */
    RM_BOOT_PARAM Edd30Enabled;
    RM_BOOT_PARAM EnvVarEnabled;
    RM_BOOT_PARAM PlogiRetryTimer;
    RM_BOOT_PARAM SpinupDelayEnabled;
    RM_BOOT_PARAM StartUnitCommandEnabled;
    RM_BOOT_DEVICE_X86 BootDevices[BOOT_DEVICE_COUNT];
} RM_BOOT_PARAMS_X86;

static_assert(sizeof(RM_BOOT_PARAMS_X86) == 356 && offsetof(RM_BOOT_PARAMS_X86, BootDevices) == 228,
              "travels between hosts");

/* ---- Settings of OpenBoot ---- */

typedef struct RM_BOOT_PARAMS_OB {
    uint32_t Configured;
    RM_BOOT_PARAM AdapterBootEnabled;
    RM_BOOT_PARAM BootFromSanEnabled;
    RM_BOOT_PARAM LinkSpeed;
    RM_BOOT_PARAM Topology;
    RM_BOOT_PARAM reserved[2];
    RM_BOOT_PARAM DefaultAlpa;
    RM_BOOT_PARAM PlogiRetryTimer;
    RM_BOOT_PARAM SfsEnabled;
    uint32_t reserved2;
    HBA_NAME TargetWwpn;
    uint32_t TargetDid;
    uint32_t Lun; /* the adapter stores only the low byte */
    uint8_t EightByteLun[8];
    uint32_t TargetId; /* at most 65535 */
    uint32_t reserved3;
} RM_BOOT_PARAMS_OB;

static_assert(sizeof(RM_BOOT_PARAMS_OB) == 184 && offsetof(RM_BOOT_PARAMS_OB, TargetWwpn) == 152,
              "travels between hosts");

/* ---- Settings of the EFI driver ---- */

typedef struct RM_BOOT_DEVICE_EFI {
    HBA_NAME TargetWwpn;
    uint32_t TargetDid;
    uint32_t reserved;
    uint64_t Lun; /* the adapter stores only 16 bits */
} RM_BOOT_DEVICE_EFI;

typedef struct RM_BOOT_PARAMS_EFI {
    uint32_t Configured;
    RM_BOOT_PARAM AdapterBootEnabled;
    RM_BOOT_PARAM BootFromSanEnabled;
    RM_BOOT_PARAM LinkSpeed;
    RM_BOOT_PARAM Topology;
    RM_BOOT_PARAM reserved[2];
    RM_BOOT_PARAM FABLEnabled; /* 1 if the fabric assigns the boot LUN */
    RM_BOOT_PARAM BootTargetScan;
    RM_BOOT_PARAM DefaultAlpa;
    RM_BOOT_PARAM DevicePathSelection;
    RM_BOOT_PARAM MaxLunsPerTarget;
    RM_BOOT_PARAM PlogiRetryTimer;
    RM_BOOT_PARAM ResetDelayTimer;
    uint32_t reserved2;
    RM_BOOT_DEVICE_EFI BootDevices[BOOT_DEVICE_COUNT];
} RM_BOOT_PARAMS_EFI;

static_assert(sizeof(RM_BOOT_PARAMS_EFI) == 408 && offsetof(RM_BOOT_PARAMS_EFI, BootDevices) == 216,
              "travels between hosts");

/* An NVMe boot device as the adapter stores it. Its fields are not aligned. */
typedef struct __attribute__((packed)) EFI_NVME_BOOT_DEVICE {
    HBA_NAME NVME_WWPN;
    HBA_NAME NVME_WWNN;
    uint32_t NVME_DeviceId;
    uint16_t reserved;
    uint32_t NameSpaceID;
    char HostNQN[256];
    char SubNQN[256];
    uint8_t UUID[16];
    uint32_t reserved2;
} EFI_NVME_BOOT_DEVICE;

typedef struct EFI_NVME_STRUCT {
    char signature[4]; /* "NVME" */
    uint32_t version;
    int32_t
        NVME_Enable; /* BOOT_NOT_APPLICABLE after a read if the adapter cannot boot from NVMe. Write 0 in that case */
    EFI_NVME_BOOT_DEVICE BootDevices[BOOT_DEVICE_COUNT];
    uint8_t reserved[642];
    uint16_t NvmeObjectRegionEndSig;
} EFI_NVME_STRUCT;

static_assert(sizeof(EFI_NVME_BOOT_DEVICE) == 558 && sizeof(EFI_NVME_STRUCT) == 5120, "kept by adapters");

typedef struct RM_BOOT_PARAMS_EFI_V2 {
    RM_BOOT_PARAMS_EFI Efi;
    uint8_t reserved[128];
    EFI_NVME_STRUCT Nvme;
} RM_BOOT_PARAMS_EFI_V2;

static_assert(sizeof(RM_BOOT_PARAMS_EFI_V2) == 5656 && offsetof(RM_BOOT_PARAMS_EFI_V2, Nvme) == 536,
              "travels between hosts");

/* ---- Reading ---- */

/**
 * Reads the settings for the x86 BIOS.
 *
 * @param params Receives the settings. `Configured` is 0 if the adapter does not hold settings of this kind. If
 *        `params` is null, the function prints the stored bytes of a local port to standard output.
 * @return RM_STATUS_OK if the settings have been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot boot from the SAN;
 *         RM_STATUS_ERROR_TARGET_MODE if the port runs in target mode;
 *         RM_STATUS_ERROR_INVALID_ARG if `params` is null and the port belongs to a remote host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetBootParamsX86(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_X86* params);

/** Like RM_GetBootParamsX86(), for a port of this host. */
RM_API RM_STATUS LRM_GetBootParamsX86(HBA_NAME port, RM_BOOT_PARAMS_X86* params);

/** Like RM_GetBootParamsX86(), for the settings of the EFI driver. */
RM_API RM_STATUS RM_GetBootParamsEFI(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_EFI* params);

/** Like RM_GetBootParamsEFI(), for a port of this host. */
RM_API RM_STATUS LRM_GetBootParamsEFI(HBA_NAME port, RM_BOOT_PARAMS_EFI* params);

/**
 * Like RM_GetBootParamsEFI(), and also reads the NVMe boot devices.
 *
 * If the adapter supports NVMe boot devices but has no list of them yet, the function creates an empty list on the
 * adapter.
 *
 * @return The status codes of RM_GetBootParamsEFI(), and also:
 *         RM_STATUS_ERROR_HBA_BUSY if the list must be created while another operation is using the port.
 */
RM_API RM_STATUS RM_GetBootParamsEFI_V2(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_EFI_V2* params);

/** Like RM_GetBootParamsEFI_V2(), for a port of this host. */
RM_API RM_STATUS LRM_GetBootParamsEFI_V2(HBA_NAME port, RM_BOOT_PARAMS_EFI_V2* params);

/** Like RM_GetBootParamsX86(), for the settings of OpenBoot. */
RM_API RM_STATUS RM_GetBootParamsOB(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_OB* params);

/** Like RM_GetBootParamsOB(), for a port of this host. */
RM_API RM_STATUS LRM_GetBootParamsOB(HBA_NAME port, RM_BOOT_PARAMS_OB* params);

/* ---- Writing ---- */

/**
 * Writes the settings for the x86 BIOS, and copies the common ones to the settings of the EFI driver.
 *
 * The common settings are: boot from SAN, link speed, topology, PLOGI retry timer, loop address and boot devices. Of a
 * boot device, the WWPN and the LUN are copied, but not the D_ID. After a failure, the call can be repeated with the
 * same settings.
 *
 * @param params The new settings. Read the present settings first, and change the values that you want to change. If
 *        `params` is null, a local port gets the default settings.
 * @return RM_STATUS_OK if all settings have been written;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is not allowed. Nothing has been written;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port. Nothing has been written;
 *         RM_STATUS_ERROR_BOOT_SYNC if the x86 settings have been written, but not their copy for the EFI driver;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot boot from the SAN;
 *         RM_STATUS_ERROR_TARGET_MODE if the port runs in target mode;
 *         RM_STATUS_ERROR_INVALID_ARG if `params` is null and the port belongs to a remote host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetBootParamsX86(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_X86* params);

/** Like RM_SetBootParamsX86(), for a port of this host. */
RM_API RM_STATUS LRM_SetBootParamsX86(HBA_NAME port, const RM_BOOT_PARAMS_X86* params);

/**
 * Like RM_SetBootParamsX86(), but writes the settings of the EFI driver, and copies the common ones to the x86
 * settings.
 *
 * The copy contains the D_IDs of the boot devices, too. It replaces the settings of OpenBoot.
 *
 * @return The status codes of RM_SetBootParamsX86(). RM_STATUS_ERROR_BOOT_SYNC means that the EFI settings have been
 *         written, but not their copy for the x86 BIOS.
 */
RM_API RM_STATUS RM_SetBootParamsEFI(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_EFI* params);

/** Like RM_SetBootParamsEFI(), for a port of this host. */
RM_API RM_STATUS LRM_SetBootParamsEFI(HBA_NAME port, const RM_BOOT_PARAMS_EFI* params);

/**
 * Like RM_SetBootParamsEFI(), and also writes the NVMe boot devices if the adapter supports them.
 *
 * A remote host accepts this change without a login, even under secure management.
 *
 * @return The status codes of RM_SetBootParamsEFI(). After RM_STATUS_ERROR_BOOT_SYNC, the NVMe boot devices have not
 *         been written either.
 */
RM_API RM_STATUS RM_SetBootParamsEFI_V2(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_EFI_V2* params);

/** Like RM_SetBootParamsEFI_V2(), for a port of this host. */
RM_API RM_STATUS LRM_SetBootParamsEFI_V2(HBA_NAME port, const RM_BOOT_PARAMS_EFI_V2* params);

/**
 * Like RM_SetBootParamsX86(), but writes the settings of OpenBoot, and does not copy them. They replace the x86
 * settings.
 *
 * @return The status codes of RM_SetBootParamsX86() except RM_STATUS_ERROR_BOOT_SYNC.
 */
RM_API RM_STATUS RM_SetBootParamsOB(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_OB* params);

/** Like RM_SetBootParamsOB(), for a port of this host. */
RM_API RM_STATUS LRM_SetBootParamsOB(HBA_NAME port, const RM_BOOT_PARAMS_OB* params);

#endif
