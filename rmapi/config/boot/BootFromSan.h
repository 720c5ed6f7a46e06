// The boot settings of a local port (RmBoot.h), and their images in the adapter's regions (ConfigRegions.h).
#pragma once

#include "RmBoot.h"
#include "common/Log.h"

struct NvParams;

// As the LRM_* calls, but nothing is validated; 3 for a negative board. Writes take the port's semaphore, reads do not.
RM_API RM_STATUS CRM_GetBootParamsX86(int board, RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS CRM_GetBootParamsOB(int board, RM_BOOT_PARAMS_OB* params);
RM_API RM_STATUS CRM_GetBootParamsEFI(int board, RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS CRM_GetBootParamsEFI_V2(int board, RM_BOOT_PARAMS_EFI_V2* params);
RM_API RM_STATUS CRM_SetBootParamsX86(int board, const RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS CRM_SetBootParamsOB(int board, const RM_BOOT_PARAMS_OB* params);
RM_API RM_STATUS CRM_SetBootParamsEFI(int board, const RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS CRM_SetBootParamsEFI_V2(int board, const RM_BOOT_PARAMS_EFI_V2* params);

// What they do without a record: print the regions, and write the defaults under the caller's semaphore.
RM_STATUS XLRM_GetBootParamsX86Raw(int board);
RM_STATUS XLRM_GetBootParamsOBRaw(int board);
RM_STATUS XLRM_GetBootParamsEFIRaw(int board);
RM_STATUS XLRM_GetBootParamsEFIRaw_V2(int board);
RM_STATUS XLRM_SetBootParamsX86Init(int board);
RM_STATUS XLRM_SetBootParamsOBInit(int board);
RM_STATUS XLRM_SetBootParamsEFIInit(int board);
RM_STATUS XLRM_SetBootParamsEFIInit_V2(int board);

// ---- Validation: 0 or 21. It takes the semaphore of a local port, to learn its speeds.
RM_API RM_STATUS BFS_ValidateBootParamsX86(HBA_NAME port, const RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS BFS_ValidateBootParamsOB(HBA_NAME port, const RM_BOOT_PARAMS_OB* params);
RM_API RM_STATUS BFS_ValidateBootParamsEFI(HBA_NAME port, const RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS BFS_ValidateBootParamsEFI_V2(HBA_NAME port, const RM_BOOT_PARAMS_EFI_V2* params);

RM_API_DATA const uint8_t BFS_ValidAlpaTable[127];
int isValidAlpa(uint32_t value);
// The HBA API's bits for the speeds of the port; -1 when they cannot be read. Takes the port's semaphore.
int GetSupportedLinkSpeedv2(HBA_NAME port);
// 0 for a speed in Gbit/s that is among them, and for 0. Else 21, or 1 when they are not known.
RM_STATUS ValidateLinkSpeed(int supported, int speed);

// ---- From images to records and back: always 0. Records begin with their limits and no value.
RM_API void BFS_InitBootStructX86(RM_BOOT_PARAMS_X86* params);
RM_API void BFS_InitBootStructOB(RM_BOOT_PARAMS_OB* params);
RM_API void BFS_InitBootStructEFI(RM_BOOT_PARAMS_EFI* params);
RM_API void BFS_InitBootStructEFI_V2(RM_BOOT_PARAMS_EFI_V2* params);
RM_API RM_STATUS BFS_BuildBootStructX86(int board, const NvParams* region0, const uint8_t* region8,
                                        const uint8_t* region9, const uint8_t* wakeup, RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS BFS_BuildBootStructOB(int board, const uint8_t* region8, const uint8_t* wakeup,
                                       RM_BOOT_PARAMS_OB* params);
RM_API RM_STATUS BFS_BuildBootStructEFI(int board, const NvParams* region0, const uint8_t* region10,
                                        const uint8_t* wakeup, RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS BFS_BuildBootStructEFI_V2(int board, const NvParams* region0, const uint8_t* region10,
                                           const uint8_t* wakeup, RM_BOOT_PARAMS_EFI_V2* params);
RM_API RM_STATUS BFS_BuildConfigRegion8_X86(const RM_BOOT_PARAMS_X86* params, uint8_t* image);
RM_API RM_STATUS BFS_BuildConfigRegion9(const RM_BOOT_PARAMS_X86* params, uint8_t* image);
RM_API RM_STATUS BFS_BuildConfigRegion8_OB(const RM_BOOT_PARAMS_OB* params, uint8_t* image);
RM_API RM_STATUS BFS_BuildConfigRegion10(int board, const RM_BOOT_PARAMS_EFI* params, uint8_t* image);
// Between a record and an image, in either direction: the 8 bytes of a name, and of a LUN, of which two count.
RM_API void BFS_SwapLEWwpnParam(void* to, const void* from);
RM_API void BFS_SwapEfiLunParam(void* to, const void* from);

// ---- The flash object with the NVMe boot devices. Statuses are those of ObjectStore.h.
constexpr char NVME_BOOT_OBJECT[] = "/xrom/nvme.cfg";
extern const char gSigEfiNvmeSruct[5];
// An adapter that has none gets an empty one first, which takes the port's semaphore.
RM_API RM_STATUS BFS_ReadEfiNvmeStruct(int board, EFI_NVME_STRUCT* object);
RM_API RM_STATUS BFS_WriteEfiNvmeStruct(int board, const EFI_NVME_STRUCT* object);
RM_API RM_STATUS BFS_InitNVMeBootParamsEFI(int board);
RM_API RM_STATUS BFS_UpdateBootStructEFI(int board, const EFI_NVME_STRUCT* object, EFI_NVME_STRUCT* params);
RM_API RM_STATUS BFS_BuildEfiNvmeStruct(int board, const EFI_NVME_STRUCT* params, EFI_NVME_STRUCT* object);

// The functions for NVMe boot devices tell of their entry on standard output, not in the log.
#define printEntry(format, ...)                                        \
    do {                                                               \
        if (tracing(TRACE_ENTRY))                                      \
            rm_printf("\n\nEPT: %s:" format, __func__, ##__VA_ARGS__); \
    } while (0)
