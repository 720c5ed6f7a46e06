/**
 * @file
 * Booting from the SAN, which means that a host loads its operating system from a disk in the storage network.
 *
 * The boot code of the adapter finds the disk by settings that the adapter stores. There are three kinds of settings,
 * for the boot code of the x86 BIOS, of EFI and of OpenBoot. An adapter stores the x86 settings and the OpenBoot
 * settings in the same place, so it has one kind or the other.
 *
 * New settings take effect when the host restarts. The setup of the server decides which port it tries first.
 *
 * To restore saved settings:
 * 1. Write only the kinds whose `Configured` was 1. Write last the kind with which the host boots, because each write
 *    can change the other kinds. The host boots with EFI if the folder /sys/firmware/efi exists while its installed
 *    system runs.
 * 2. If `Configured` was 0 for all kinds, delete the boot devices that the adapter has now: read its EFI settings, fill
 *    `BootDevices` with zeros, set BootFromSanEnabled to 0, and write these settings.
 * 3. If AdapterBootEnabled has changed, restore it with RM_SetBootBiosState().
 *
 * For NVMe boot devices, use the functions with V2 in their names. To delete these devices, fill `Nvme.BootDevices`
 * with zeros, and set `NVME_Enable` to 0.
 */
#ifndef RM_BOOT_H
#define RM_BOOT_H

#include "RmTypes.h"

/* One setting. A read fills in all fields. A write uses only `Value`, and does not always check Min and Max. */
typedef struct RM_BOOT_PARAM {
    int32_t Value; /* BOOT_NOT_APPLICABLE if the adapter does not have this setting */
    int32_t Default;
    int32_t Min;
    int32_t Max;
} RM_BOOT_PARAM;

#define BOOT_NOT_APPLICABLE (-1)
#define BOOT_DEVICE_COUNT 8

/* In the records below, a setting whose name ends with "Enabled" is 1 or 0. The meaning of a setting without a comment
 * is defined by the boot code of the adapter: write the value that you have read, unless the documentation of the
 * adapter tells you which other value you need.
 *
 * If you copy settings to another adapter, do not copy a setting that is BOOT_NOT_APPLICABLE on one of the two
 * adapters. Write the value that you have read from the other adapter. */

/* ---- Settings of the x86 BIOS ---- */

/* A disk from which the host can boot. Its port is given by WWPN, by D_ID or by both. Zeros mean "not given". A
 * write refuses each D_ID whose lowest byte is not a valid address in a loop (AL_PA). So prefer the WWPN. */
typedef struct RM_BOOT_DEVICE_X86 {
    HBA_NAME TargetWwpn;
    uint32_t TargetDid; /* the D_ID, which is the Fibre Channel address of the port. The upper 8 bits are ignored */
    uint32_t Lun;       /* at most 255 */
} RM_BOOT_DEVICE_X86;

typedef struct RM_BOOT_PARAMS_X86 {
    uint32_t Configured; /* 1 if the adapter has settings of this kind, or else 0. Each write changes it to 1 */
    /* Whether the adapter offers its boot code when the host starts. To change this, use RM_SetBootBiosState(): some
     * adapters ignore a change of this field. Its `Default` has no meaning. */
    RM_BOOT_PARAM AdapterBootEnabled;
    RM_BOOT_PARAM BootFromSanEnabled; /* whether the host can boot from the devices below */
    /* In Gbit/s; 0 is automatic. Use only speeds in the attribute PortSupportedSpeed (see RmAttributes.h), even above
     * Max. Many ports also accept other values: they then use 0, or a speed with which the host may not boot. For a
     * port of a remote host, the speed can be at most 16, unless DefaultAlpa is BOOT_NOT_APPLICABLE. */
    RM_BOOT_PARAM LinkSpeed;
    /* The topology for the boot code: 2 is a loop, 3 is point to point; 0 and 1 let the port choose. Some ports always
     * use 3. */
    RM_BOOT_PARAM Topology;
    RM_BOOT_PARAM reserved[2];
    RM_BOOT_PARAM AutoBootSectorEnabled;
    RM_BOOT_PARAM AutoScan;
    RM_BOOT_PARAM DefaultAlpa; /* the address (AL_PA) that the port requests in a loop */
    RM_BOOT_PARAM Edd30Enabled;
    RM_BOOT_PARAM EnvVarEnabled;
    RM_BOOT_PARAM PlogiRetryTimer; /* 0 to 3. The boot code of the adapter defines the time for each number */
    RM_BOOT_PARAM SpinupDelayEnabled;
    RM_BOOT_PARAM StartUnitCommandEnabled;
    /* Entries that are not used are zero. But if `Configured` is 0, the list can contain deleted devices. So replace
     * all entries before a write, and also fill in the devices of the EFI settings that the host still needs. */
    RM_BOOT_DEVICE_X86 BootDevices[BOOT_DEVICE_COUNT];
} RM_BOOT_PARAMS_X86;

static_assert(sizeof(RM_BOOT_PARAMS_X86) == 356 && offsetof(RM_BOOT_PARAMS_X86, BootDevices) == 228,
              "travels between hosts");

/* ---- Settings of OpenBoot ---- */

/* Fields that RM_BOOT_PARAMS_X86 also has are explained there. OpenBoot supports only one boot device: the port with
 * TargetWwpn or TargetDid, and the disk that the other fields identify. */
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
    uint32_t Lun;            /* at most 255; for a larger LUN, set EightByteLun, too */
    uint8_t EightByteLun[8]; /* the LUN in a longer form, which the boot code of the adapter defines */
    uint32_t TargetId;       /* at most 65535; the boot code of the adapter defines its meaning */
    uint32_t reserved3;
} RM_BOOT_PARAMS_OB;

static_assert(sizeof(RM_BOOT_PARAMS_OB) == 184 && offsetof(RM_BOOT_PARAMS_OB, TargetWwpn) == 152,
              "travels between hosts");

/* ---- Settings of EFI ---- */

typedef struct RM_BOOT_DEVICE_EFI {
    HBA_NAME TargetWwpn;
    uint32_t TargetDid;
    uint32_t reserved;
    uint64_t Lun; /* number of the LUN, at most 65535. RM_ScsiReportLUNs() describes how to convert FcpLun */
} RM_BOOT_DEVICE_EFI;

/* Fields that RM_BOOT_PARAMS_X86 also has are explained there. */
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
    RM_BOOT_PARAM DevicePathSelection; /* 1 or 0; other values are stored as 0 */
    RM_BOOT_PARAM MaxLunsPerTarget;
    RM_BOOT_PARAM PlogiRetryTimer;
    RM_BOOT_PARAM ResetDelayTimer;
    uint32_t reserved2;
    RM_BOOT_DEVICE_EFI BootDevices[BOOT_DEVICE_COUNT];
} RM_BOOT_PARAMS_EFI;

static_assert(sizeof(RM_BOOT_PARAMS_EFI) == 408 && offsetof(RM_BOOT_PARAMS_EFI, BootDevices) == 216,
              "travels between hosts");

/* A boot device that the host reaches by NVMe over Fibre Channel. The fields are not aligned. */
typedef struct __attribute__((packed)) EFI_NVME_BOOT_DEVICE {
    HBA_NAME NVME_WWPN; /* the WWPN of the NVMe subsystem's port */
    HBA_NAME NVME_WWNN; /* the WWNN of the NVMe subsystem's port */
    uint32_t NVME_DeviceId;
    uint16_t reserved;
    uint32_t NameSpaceID;
    char HostNQN[256]; /* the qualified name (NQN) of this host */
    char SubNQN[256];  /* the qualified name of the subsystem, at most 223 characters */
    uint8_t UUID[16];
    uint32_t reserved2;
} EFI_NVME_BOOT_DEVICE;

/* The NVMe boot devices of an adapter. Write the fields without a comment as you have read them. */
typedef struct EFI_NVME_STRUCT {
    char signature[4]; /* "NVME" */
    uint32_t version;
    int32_t NVME_Enable; /* 1 or 0, or BOOT_NOT_APPLICABLE if the adapter cannot boot from NVMe */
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
 * Reads a port's boot settings for the x86 BIOS.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params Receives the settings. The caller need not set any field. `Configured` is 0 if the adapter has no x86
 *        settings yet. For a port of this host, you can pass null to print the stored bytes on standard output instead.
 * @return RM_STATUS_OK if the settings have been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot boot from the SAN;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetBootParamsX86(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_X86* params);

/** Reads the boot settings for the x86 BIOS from a port of this host, like RM_GetBootParamsX86(). */
RM_API RM_STATUS LRM_GetBootParamsX86(HBA_NAME port, RM_BOOT_PARAMS_X86* params);

/**
 * Reads a port's boot settings for EFI.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params Receives the settings. The caller need not set any field. `Configured` is 0 if the adapter has no EFI
 *        settings yet. For a port of this host, you can pass null to print the stored bytes on standard output instead.
 * @return RM_STATUS_OK if the settings have been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot boot from the SAN;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetBootParamsEFI(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_EFI* params);

/** Reads the boot settings for EFI from a port of this host, like RM_GetBootParamsEFI(). */
RM_API RM_STATUS LRM_GetBootParamsEFI(HBA_NAME port, RM_BOOT_PARAMS_EFI* params);

/**
 * Reads a port's boot settings for EFI, and its NVMe boot devices.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params Receives the settings in `Efi`, and the NVMe boot devices in `Nvme`. The caller need not set any field.
 * @return RM_STATUS_OK if the settings have been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot boot from the SAN;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetBootParamsEFI_V2(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_EFI_V2* params);

/** Reads the EFI settings and the NVMe boot devices from a port of this host, like RM_GetBootParamsEFI_V2(). */
RM_API RM_STATUS LRM_GetBootParamsEFI_V2(HBA_NAME port, RM_BOOT_PARAMS_EFI_V2* params);

/**
 * Reads a port's boot settings for OpenBoot.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params Receives the settings. The caller need not set any field. `Configured` is 0 if the adapter has no
 *        OpenBoot settings yet. For a port of this host, you can pass null to print the stored bytes on standard output
 *        instead.
 * @return RM_STATUS_OK if the settings have been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot boot from the SAN;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetBootParamsOB(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_OB* params);

/** Reads the boot settings for OpenBoot from a port of this host, like RM_GetBootParamsOB(). */
RM_API RM_STATUS LRM_GetBootParamsOB(HBA_NAME port, RM_BOOT_PARAMS_OB* params);

/* ---- Writing ---- */

/**
 * Writes a port's boot settings for the x86 BIOS.
 *
 * The call also copies the boot devices, and the settings that RM_BOOT_PARAMS_EFI also has, to the settings for EFI.
 * But there, an old `TargetDid` or an old boot device without a `TargetWwpn` can remain, and a LUN above 255 can be
 * wrong. So if the host boots with EFI, use RM_SetBootParamsEFI() instead.
 *
 * Boot devices that only EFI had can be deleted. The settings for OpenBoot are deleted. After a failure, some settings
 * can have been written. Repeat the call with the same settings.
 *
 * If RM_GetHBAFeature() reads 1 for FEATURE_SILVAR, the settings for EFI do not change: use RM_SetBootParamsEFI().
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params The new settings. Read the present settings with RM_GetBootParamsX86() first, and change only the
 *        values that you want to change. RM_BOOT_PARAMS_X86 explains them. In a new boot device, set `TargetWwpn` to
 *        the WWPN of the target (see RM_GetAllNodeInfo()), `TargetDid` to 0, and `Lun` to the number of the LUN.
 *
 *        For a port of this host, you can pass null to restore the default settings for the x86 BIOS. Only
 *        AdapterBootEnabled keeps its value. EFI keeps its boot devices, and receives only the default of DefaultAlpa.
 * @return RM_STATUS_OK if all settings have been written;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is not allowed. Nothing has been written;
 *         RM_STATUS_ERROR_BOOT_SYNC if the settings for EFI could not be changed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot boot from the SAN;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetBootParamsX86(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_X86* params);

/**
 * Writes the boot settings for the x86 BIOS to a port of this host, like RM_SetBootParamsX86().
 *
 * @param params The new settings. Read the present settings with LRM_GetBootParamsX86() first, and change only the
 *        values that you want to change. RM_SetBootParamsX86() describes how to enter a boot device. Null restores the
 *        default settings.
 */
RM_API RM_STATUS LRM_SetBootParamsX86(HBA_NAME port, const RM_BOOT_PARAMS_X86* params);

/**
 * Writes a port's boot settings for EFI.
 *
 * The call also copies the boot devices, and the settings that RM_BOOT_PARAMS_X86 also has, to the settings for the x86
 * BIOS. So the host boots from the same devices with the x86 BIOS and with EFI, if their LUNs are at most 255: the x86
 * BIOS receives only the lowest byte of a LUN. Boot devices that only the x86 BIOS had are deleted, and so are the
 * settings for OpenBoot. After a failure, some settings can have been written. Repeat the call with the same settings.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params The new settings. Read the present settings with RM_GetBootParamsEFI() first, and change only the
 *        values that you want to change. RM_BOOT_PARAMS_X86 explains most of them. In a new boot device, set
 *        `TargetWwpn` to the WWPN of the target (see RM_GetAllNodeInfo()), `TargetDid` to 0, and `Lun` to the number of
 *        the LUN.
 *
 *        For a port of this host, you can pass null to restore the default settings for EFI. Only AdapterBootEnabled
 *        and FABLEnabled keep their values. The x86 BIOS keeps its boot devices, and receives only the default of
 *        DefaultAlpa. NVMe boot devices remain, too: to remove them, pass null to RM_SetBootParamsEFI_V2().
 * @return RM_STATUS_OK if all settings have been written;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is not allowed. Nothing has been written;
 *         RM_STATUS_ERROR_BOOT_SYNC if the settings for the x86 BIOS could not be changed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot boot from the SAN;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetBootParamsEFI(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_EFI* params);

/**
 * Writes the boot settings for EFI to a port of this host, like RM_SetBootParamsEFI().
 *
 * @param params The new settings. Read the present settings with LRM_GetBootParamsEFI() first, and change only the
 *        values that you want to change. RM_SetBootParamsEFI() describes how to enter a boot device. Null restores the
 *        default settings.
 */
RM_API RM_STATUS LRM_SetBootParamsEFI(HBA_NAME port, const RM_BOOT_PARAMS_EFI* params);

/**
 * Writes a port's boot settings for EFI, and its NVMe boot devices if the adapter supports them.
 *
 * Like RM_SetBootParamsEFI(), the call also changes the settings for the x86 BIOS, and deletes those for OpenBoot.
 * After a failure, some settings can have been written. Repeat the call with the same settings.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params The new settings. Read the present settings with RM_GetBootParamsEFI_V2() first, and change only the
 *        values that you want to change. RM_SetBootParamsEFI() describes those in `Efi`.
 *        - In a new NVMe boot device, set `NVME_WWPN`, `NVME_WWNN` and `SubNQN` (see RM_GetNvmeSubsystemListLinux()),
 *          and `NameSpaceID` (see RM_GetNvmeSubsystemNsMapping()). Set `NVME_DeviceId` and `UUID` to 0.
 *        - If `Nvme.NVME_Enable` is BOOT_NOT_APPLICABLE, change it to 0. The call refuses other values than 0 and 1.
 *        - For a port of this host, you can pass null to remove the NVMe boot devices and restore the default settings
 *          for EFI (see RM_SetBootParamsEFI()).
 * @return RM_STATUS_OK if all settings have been written. An adapter that cannot boot from NVMe ignores `Nvme`;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is not allowed. Nothing has been written;
 *         RM_STATUS_ERROR_BOOT_SYNC if the settings for the x86 BIOS could not be changed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot boot from the SAN;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetBootParamsEFI_V2(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_EFI_V2* params);

/**
 * Writes the boot settings for EFI and the NVMe boot devices to a port of this host, like RM_SetBootParamsEFI_V2().
 *
 * @param params The new settings. Read the present settings with LRM_GetBootParamsEFI_V2() first, and change only the
 *        values that you want to change. RM_SetBootParamsEFI_V2() describes how to enter a boot device. Null restores
 *        the default settings, and removes the NVMe boot devices.
 */
RM_API RM_STATUS LRM_SetBootParamsEFI_V2(HBA_NAME port, const RM_BOOT_PARAMS_EFI_V2* params);

/**
 * Writes a port's boot settings for OpenBoot. The settings for the x86 BIOS are deleted, those for EFI do not change.
 * After a failure, some settings can have been written. Repeat the call with the same settings.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params The new settings. Read the present settings with RM_GetBootParamsOB() first, and change only the values
 *        that you want to change. RM_BOOT_PARAMS_X86 explains most of them. For a new boot device, set `TargetWwpn` to
 *        the WWPN of the target (see RM_GetAllNodeInfo()), `TargetDid` to 0, `Lun` to the number of the LUN, and
 *        `EightByteLun` to zeros. Only the documentation of the adapter says whether the boot device needs other values
 *        in `EightByteLun` and `TargetId`.
 *
 *        For a port of this host, you can pass null to restore the default settings. Only AdapterBootEnabled keeps its
 *        value.
 * @return RM_STATUS_OK if all settings have been written;
 *         RM_STATUS_ERROR_PARAM_VALUE if a value is not allowed. Nothing has been written;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot boot from the SAN;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetBootParamsOB(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_OB* params);

/**
 * Writes the boot settings for OpenBoot to a port of this host, like RM_SetBootParamsOB().
 *
 * @param params The new settings. Read the present settings with LRM_GetBootParamsOB() first, and change only the
 *        values that you want to change. RM_SetBootParamsOB() describes how to enter a boot device. Null restores the
 *        default settings.
 */
RM_API RM_STATUS LRM_SetBootParamsOB(HBA_NAME port, const RM_BOOT_PARAMS_OB* params);

#endif
