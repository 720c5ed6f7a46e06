// Reads and writes the boot settings of a local port (see RmBoot.h). An adapter stores the settings in its
// configuration regions (see ConfigRegions.h). An *image* is the content of such a region.
#pragma once

#include "RmBoot.h"
#include "common/Log.h"

struct NvParams;

// These functions read and write the boot settings of a board, without validation. If `params` is null, a Get function
// prints the regions, and a Set function writes the default settings. The Set functions acquire the port's semaphore.
//
// They return RM_STATUS_ERROR_INVALID_HANDLE if `board` is negative;
// RM_STATUS_ERROR_TARGET_MODE if the port is in target mode;
// RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if `params` is not null, and the port cannot boot from the SAN.
RM_API RM_STATUS CRM_GetBootParamsX86(int board, RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS CRM_GetBootParamsOB(int board, RM_BOOT_PARAMS_OB* params);
RM_API RM_STATUS CRM_GetBootParamsEFI(int board, RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS CRM_GetBootParamsEFI_V2(int board, RM_BOOT_PARAMS_EFI_V2* params);
RM_API RM_STATUS CRM_SetBootParamsX86(int board, const RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS CRM_SetBootParamsOB(int board, const RM_BOOT_PARAMS_OB* params);
RM_API RM_STATUS CRM_SetBootParamsEFI(int board, const RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS CRM_SetBootParamsEFI_V2(int board, const RM_BOOT_PARAMS_EFI_V2* params);

// These functions print the regions that contain the boot settings to standard output, as words and as text.
RM_STATUS XLRM_GetBootParamsX86Raw(int board);
RM_STATUS XLRM_GetBootParamsOBRaw(int board);
RM_STATUS XLRM_GetBootParamsEFIRaw(int board);
RM_STATUS XLRM_GetBootParamsEFIRaw_V2(int board);
// These functions write the default boot settings. The caller must hold the port's semaphore.
RM_STATUS XLRM_SetBootParamsX86Init(int board);
RM_STATUS XLRM_SetBootParamsOBInit(int board);
RM_STATUS XLRM_SetBootParamsEFIInit(int board);
RM_STATUS XLRM_SetBootParamsEFIInit_V2(int board);

// ---- Validation

// These functions return RM_STATUS_ERROR_PARAM_VALUE if a setting has an invalid value. If the port is local, they
// acquire its semaphore.
RM_API RM_STATUS BFS_ValidateBootParamsX86(HBA_NAME port, const RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS BFS_ValidateBootParamsOB(HBA_NAME port, const RM_BOOT_PARAMS_OB* params);
RM_API RM_STATUS BFS_ValidateBootParamsEFI(HBA_NAME port, const RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS BFS_ValidateBootParamsEFI_V2(HBA_NAME port, const RM_BOOT_PARAMS_EFI_V2* params);

// The addresses (AL_PA) that a port can have in a loop, in ascending order.
RM_API_DATA const uint8_t BFS_ValidAlpaTable[127];
int isValidAlpa(uint32_t value);  // returns whether BFS_ValidAlpaTable contains the value
// Returns the speeds that a port supports, as a bit mask of the HBA API, or -1 if the speeds cannot be read. Acquires
// the port's semaphore.
int GetSupportedLinkSpeedv2(HBA_NAME port);
// Checks a speed in Gbit/s against a mask from GetSupportedLinkSpeedv2(). Speed 0 (automatic) is always valid. If the
// mask is -1 (unknown), the Fibre Channel speeds up to 16 Gbit/s are valid.
RM_STATUS ValidateLinkSpeed(int supported, int speed);

// ---- Conversion between the images of regions and the records of RmBoot.h

// These functions clear a record, and fill in the default, the minimum and the maximum of each setting.
RM_API void BFS_InitBootStructX86(RM_BOOT_PARAMS_X86* params);
RM_API void BFS_InitBootStructOB(RM_BOOT_PARAMS_OB* params);
RM_API void BFS_InitBootStructEFI(RM_BOOT_PARAMS_EFI* params);
RM_API void BFS_InitBootStructEFI_V2(RM_BOOT_PARAMS_EFI_V2* params);
// These functions convert the images of regions into a record. They ignore an image that does not begin with its
// signature. `bootState` comes from readBootState(). The functions always return RM_STATUS_OK.
RM_API RM_STATUS BFS_BuildBootStructX86(int board, const NvParams* region0, const uint8_t* region8,
                                        const uint8_t* region9, const uint8_t* bootState, RM_BOOT_PARAMS_X86* params);
RM_API RM_STATUS BFS_BuildBootStructOB(int board, const uint8_t* region8, const uint8_t* bootState,
                                       RM_BOOT_PARAMS_OB* params);
RM_API RM_STATUS BFS_BuildBootStructEFI(int board, const NvParams* region0, const uint8_t* region10,
                                        const uint8_t* bootState, RM_BOOT_PARAMS_EFI* params);
RM_API RM_STATUS BFS_BuildBootStructEFI_V2(int board, const NvParams* region0, const uint8_t* region10,
                                           const uint8_t* bootState, RM_BOOT_PARAMS_EFI_V2* params);
// These functions convert a record into the image of one region. ConfigRegions.h defines the sizes of the images. The
// functions always return RM_STATUS_OK.
RM_API RM_STATUS BFS_BuildConfigRegion8_X86(const RM_BOOT_PARAMS_X86* params, uint8_t* image);
RM_API RM_STATUS BFS_BuildConfigRegion9(const RM_BOOT_PARAMS_X86* params, uint8_t* image);
RM_API RM_STATUS BFS_BuildConfigRegion8_OB(const RM_BOOT_PARAMS_OB* params, uint8_t* image);
RM_API RM_STATUS BFS_BuildConfigRegion10(int board, const RM_BOOT_PARAMS_EFI* params, uint8_t* image);
// Copies a WWPN from an image to a record, or back. In an image, the 4 bytes of each half are in reverse order.
RM_API void BFS_SwapLEWwpnParam(void* to, const void* from);
// Copies the low 16 bits of a LUN from an EFI image to a record, or back, and swaps these two bytes.
RM_API void BFS_SwapEfiLunParam(void* to, const void* from);

// ---- NVMe boot devices. The adapter stores them in an object in its flash. ObjectStore.h lists the status codes.

constexpr char NVME_BOOT_OBJECT[] = "/xrom/nvme.cfg";
extern const char gSigEfiNvmeSruct[5];
// Reads the object with the NVMe boot devices. If the adapter has no such object, acquires the port's semaphore and
// creates an object without boot devices.
RM_API RM_STATUS BFS_ReadEfiNvmeStruct(int board, EFI_NVME_STRUCT* object);
RM_API RM_STATUS BFS_WriteEfiNvmeStruct(int board, const EFI_NVME_STRUCT* object);
// Removes all NVMe boot devices from the adapter. Their object remains, but contains no devices.
RM_API RM_STATUS BFS_InitNVMeBootParamsEFI(int board);
// These functions convert the object on the adapter to the record of RmBoot.h, and back. Both have the same type, but
// the byte order of the port names differs.
RM_API RM_STATUS BFS_UpdateBootStructEFI(int board, const EFI_NVME_STRUCT* object, EFI_NVME_STRUCT* params);
RM_API RM_STATUS BFS_BuildEfiNvmeStruct(int board, const EFI_NVME_STRUCT* params, EFI_NVME_STRUCT* object);

// Traces a call on standard output. Only the functions for NVMe boot devices use this macro. All others trace their
// calls in the log.
#define printEntry(format, ...)                                        \
    do {                                                               \
        if (isTracing(TRACE_ENTRY))                                    \
            rm_printf("\n\nEPT: %s:" format, __func__, ##__VA_ARGS__); \
    } while (0)
