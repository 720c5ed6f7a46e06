/* Booting from the SAN: the settings that an adapter's x86 BIOS, EFI driver and OpenBoot code read. */
#ifndef RM_BOOT_H
#define RM_BOOT_H

#include "RmTypes.h"

/* One setting. Reads fill all of it, writes look at the value only. */
typedef struct RM_BOOT_PARAM {
    int32_t Value; /* BOOT_NOT_APPLICABLE: the adapter has no such setting */
    int32_t Default;
    int32_t Min;
    int32_t Max;
} RM_BOOT_PARAM;

#define BOOT_NOT_APPLICABLE (-1)
#define BOOT_DEVICE_COUNT 8

/* ---- x86 BIOS ---- */

typedef struct RM_BOOT_DEVICE_X86 {
    HBA_NAME TargetWwpn;
    uint32_t TargetDid; /* 24 bits */
    uint32_t Lun;       /* up to 255 */
} RM_BOOT_DEVICE_X86;

typedef struct RM_BOOT_PARAMS_X86 {
    uint32_t Configured; /* 1: the adapter holds settings of this kind */
    RM_BOOT_PARAM AdapterBootEnabled;
    RM_BOOT_PARAM BootFromSanEnabled;
    RM_BOOT_PARAM LinkSpeed; /* Gbit/s, 0: automatic */
    RM_BOOT_PARAM Topology;  /* 3: point to point */
    RM_BOOT_PARAM reserved[2];
    RM_BOOT_PARAM AutoBootSectorEnabled;
    RM_BOOT_PARAM AutoScan;
    RM_BOOT_PARAM DefaultAlpa; /* the port's hard address in a loop */
    RM_BOOT_PARAM Edd30Enabled;
    RM_BOOT_PARAM EnvVarEnabled;
    RM_BOOT_PARAM PlogiRetryTimer;
    RM_BOOT_PARAM SpinupDelayEnabled;
    RM_BOOT_PARAM StartUnitCommandEnabled;
    RM_BOOT_DEVICE_X86 BootDevices[BOOT_DEVICE_COUNT];
} RM_BOOT_PARAMS_X86;

static_assert(sizeof(RM_BOOT_PARAMS_X86) == 356 && offsetof(RM_BOOT_PARAMS_X86, BootDevices) == 228,
              "travels between hosts");

/* ---- OpenBoot. An adapter holds either these or the x86 settings. ---- */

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
    uint32_t Lun; /* the adapter keeps its low byte */
    uint8_t EightByteLun[8];
    uint32_t TargetId; /* up to 65535 */
    uint32_t reserved3;
} RM_BOOT_PARAMS_OB;

static_assert(sizeof(RM_BOOT_PARAMS_OB) == 184 && offsetof(RM_BOOT_PARAMS_OB, TargetWwpn) == 152,
              "travels between hosts");

/* ---- EFI ---- */

typedef struct RM_BOOT_DEVICE_EFI {
    HBA_NAME TargetWwpn;
    uint32_t TargetDid;
    uint32_t reserved;
    uint64_t Lun; /* the adapter keeps 16 bits */
} RM_BOOT_DEVICE_EFI;

typedef struct RM_BOOT_PARAMS_EFI {
    uint32_t Configured;
    RM_BOOT_PARAM AdapterBootEnabled;
    RM_BOOT_PARAM BootFromSanEnabled;
    RM_BOOT_PARAM LinkSpeed;
    RM_BOOT_PARAM Topology;
    RM_BOOT_PARAM reserved[2];
    RM_BOOT_PARAM FABLEnabled; /* the fabric assigns the boot LUN */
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

/* The adapter's layout, in which numbers are not aligned. */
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
    int32_t NVME_Enable; /* reads BOOT_NOT_APPLICABLE where the adapter cannot boot from NVMe; write 0 there */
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

/* ---- Calls. The caller owns the records. 251: the port cannot boot from the SAN, 9: it is a target. ---- */

/* Without a record, what a port of this host holds is printed to standard output; for another host that is 4. */
RM_API RM_STATUS RM_GetBootParamsX86(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS RM_GetBootParamsEFI(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS RM_GetBootParamsEFI_V2(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_EFI_V2* params);
RM_API RM_STATUS RM_GetBootParamsOB(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_OB* params);

/* Without a record a port of this host gets the defaults; for another host that is 4. What x86 and EFI settings have in
 * common is written into both. 21: a value is not allowed, 64: the port is busy; nothing is written then. 880: the
 * settings are written, but not their copy, nor the NVMe settings of RM_SetBootParamsEFI_V2. After any failure the call
 * may be repeated, which writes the rest. */
RM_API RM_STATUS RM_SetBootParamsX86(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS RM_SetBootParamsEFI(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS RM_SetBootParamsEFI_V2(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_EFI_V2* params);
RM_API RM_STATUS RM_SetBootParamsOB(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_OB* params);

/* The same for ports of this host; 3 for any other. */
RM_API RM_STATUS LRM_GetBootParamsX86(HBA_NAME port, RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS LRM_GetBootParamsEFI(HBA_NAME port, RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS LRM_GetBootParamsEFI_V2(HBA_NAME port, RM_BOOT_PARAMS_EFI_V2* params);
RM_API RM_STATUS LRM_GetBootParamsOB(HBA_NAME port, RM_BOOT_PARAMS_OB* params);
RM_API RM_STATUS LRM_SetBootParamsX86(HBA_NAME port, const RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS LRM_SetBootParamsEFI(HBA_NAME port, const RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS LRM_SetBootParamsEFI_V2(HBA_NAME port, const RM_BOOT_PARAMS_EFI_V2* params);
RM_API RM_STATUS LRM_SetBootParamsOB(HBA_NAME port, const RM_BOOT_PARAMS_OB* params);

#endif
