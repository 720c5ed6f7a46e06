// Reads and writes the configuration regions of an adapter that are needed to boot from the SAN.
//
// Unless their comment says otherwise, functions that read a region return:
// - RM_STATUS_ERROR_REGION_NOT_INITIALIZED if the region was never written
// - RM_STATUS_ERROR_REGION_UNREADABLE if an SLI-4 adapter cannot read the region
// - RM_STATUS_ERROR_BAD_DATA if only a part of the region was read
//
// Functions that write a region create the space for it, if necessary. They return:
// - RM_STATUS_ERROR_REGION_MISSING if this fails
// - RM_STATUS_ERROR_REGION_UPDATE if an SLI-4 adapter refuses the change
//
// Converged adapters store their names and wake-up parameters elsewhere. For these regions, the functions do nothing
// and return RM_STATUS_OK.
#pragma once

#include "RmTypes.h"

// The contents of region 0. The names have the byte order of the adapter. In SLI-3 adapters, the bytes of each half of
// a name are reversed.
struct NvParams {
    uint8_t wwpn[8];
    uint8_t wwnn[8];
    uint8_t alPa;
    uint8_t dId[3];
};
static_assert(sizeof(NvParams) == 20);

enum ConfigRegion : uint16_t {
    REGION_NV_PARAMS = 0,
    REGION_WAKEUP = 4,
    REGION_BOOT = 8,
    REGION_BOOT_DEVICES = 9,
    REGION_EFI = 10,
    REGION_VPD = 14,
    REGION_FACTORY_ADDRESS = 16,
    REGION_FACTORY_ADDRESS_SLI4 = 32,
};

enum ConfigRegionSize : uint32_t {
    REGION_SIZE_WAKEUP = 60,
    REGION_SIZE_BOOT_X86 = 60,  // region 8, if the host is an x86 host
    REGION_SIZE_BOOT_OB = 40,   // region 8, if the host uses OpenBoot
    REGION_SIZE_BOOT_DEVICES = 88,
    REGION_SIZE_EFI = 256,
};

// Signatures: the first four bytes of a region.
extern const char gSigRegion8_X86[5];
extern const char gSigRegion8_OB[5];
extern const char gSigRegion9[5];
extern const char gSigRegion10[5];

// These functions call the driver library. Their arguments have the same meaning, but not always the same order
// (Kdl.h). "mode" must be 5, and "out" receives an error code of the adapter. If TRACE_BOOT is set, the duration of the
// call is logged.
//
// BFS_IssueMboxWithRetry() needs a mailbox of 512 bytes, but the sizes are in 32-bit words. It ignores the last two
// arguments, and always makes up to 3 further attempts, with pauses of 100 ms.
RM_API int BFS_IssueMboxWithRetry(int board, void* mailbox, int inSize, int outSize, int retries, int delay);
RM_API int BFS_IssueMboxWithRetryEx(int board, void* mailbox, void* data, int mode, int inWords, int outWords,
                                    int retries, int delay);
RM_API int BFS_IssueDumpMBox(int board, int type, int region, int port, void* buffer, uint32_t* length);
RM_API RM_STATUS BFS_IssueUpdateCfgMBox(int board, int request, int region, const void* data, uint32_t length,
                                        uint32_t* out);

// These functions read a region (type KDL_DUMP_REGION) or a page of the transceiver (type KDL_DUMP_TRANSCEIVER).
// "length" receives the number of bytes read, at most 1024 on SLI-3 adapters.
//
// BFS_GenericDumpV3() is only for SLI-4 adapters, and needs the number of the port on its adapter.
RM_API RM_STATUS BFS_GenericDumpV2(int board, int type, int region, uint32_t size, uint32_t* length, void* buffer);
RM_API RM_STATUS BFS_GenericDumpV3(int board, int type, int region, int port, uint32_t size, uint32_t* length,
                                   void* buffer);
RM_API RM_STATUS BFS_ReadConfigRegion(int board, int region, uint32_t size, uint32_t* length, void* buffer);

// Reads a region that the caller may change and write back. Returns RM_STATUS_OK only for a whole region, and
// otherwise:
// - RM_STATUS_ERROR_BAD_DATA for fewer than minSize bytes, the smallest possible size
// - RM_STATUS_ERROR_REGION_NOT_INITIALIZED if the region was never written
// - RM_STATUS_ERROR_NOT_SUPPORTED if the adapter does not have this region
// - any other status if the contents are not known
RM_STATUS readWholeRegion(int board, int region, void* image, uint32_t size, uint32_t minSize,
                          decltype(BFS_ReadConfigRegion)* read = BFS_ReadConfigRegion);
// Returns RM_STATUS_ERROR_REGION_NOT_INITIALIZED if a successful read operation has returned no bytes, and
// RM_STATUS_ERROR_BAD_DATA if it has returned fewer than minSize. Otherwise returns "status".
RM_STATUS checkRegionLength(RM_STATUS status, uint32_t length, uint32_t minSize);

// Each of these functions reads or writes one region, whose size is a ConfigRegionSize. Clear the image before reading:
// if a newer adapter does not have the region, the image does not change, and the status is RM_STATUS_OK.
RM_API RM_STATUS BFS_ReadConfigRegion8_X86(int board, void* image);
RM_API RM_STATUS BFS_ReadConfigRegion8_OB(int board, void* image);
RM_API RM_STATUS BFS_ReadConfigRegion9(int board, void* image);
RM_API RM_STATUS BFS_ReadConfigRegion10(int board, void* image);
RM_API RM_STATUS BFS_WriteConfigRegion8_X86(int board, const void* image);
RM_API RM_STATUS BFS_WriteConfigRegion8_OB(int board, const void* image);
RM_API RM_STATUS BFS_WriteConfigRegion9(int board, const void* image);
RM_API RM_STATUS BFS_WriteConfigRegion10(int board, const void* image);

// These functions write a region. BFS_WriteConfigRegionSLI4 is for SLI-4 adapters, and the other two functions are for
// SLI-3 adapters. BFS_WriteConfigRegionV2 does not create the space for a missing region.
RM_API RM_STATUS BFS_WriteConfigRegion(int board, int region, uint32_t length, const void* image);
RM_API RM_STATUS BFS_WriteConfigRegionV2(int board, int region, uint32_t length, const void* image);
RM_API RM_STATUS BFS_WriteConfigRegionSLI4(int board, int region, uint32_t length, const void* image);
// Reserves space for the region in the flash of the adapter. The region is empty afterwards.
RM_API RM_STATUS BFS_ReconstructRegion(int board, int region, uint32_t length);

// ---- Region 0: the names and the hard AL_PA of the port. Newer adapters may not have this region.
//
// Reads the region or, without it, the names that the adapter is using.
RM_API RM_STATUS BFS_ReadConfigRegion0(int board, NvParams* image);
// Writes the region. If the fabric has assigned the current name of the port, the names in flash are kept, and the
// names in the image are ignored.
RM_API RM_STATUS BFS_WriteConfigRegion0(int board, const NvParams* image);
RM_API RM_STATUS BFS_ReadNvParms(int board, NvParams* image);
// Returns RM_STATUS_ERROR_PARAM_VALUE if the image is empty and the adapter is a newer Fibre Channel adapter.
RM_API RM_STATUS BFS_WriteNvParms(int board, const NvParams* image);
// Fills the image with the current port name, and with a node name that is derived from it.
RM_API void BFS_InitConfigRegion0Data(int board, NvParams* image);
// Like BFS_InitConfigRegion0Data. But if the names in the image are not the names from the factory, returns
// RM_STATUS_ERROR_REGION_UNREADABLE. Such names may be volatile, and must not be written to flash.
RM_STATUS fillDefaultNvParams(int board, NvParams& image);
// Creates an image for region 0 with a new hard AL_PA, and with the names from the region. There are two exceptions:
// - If a newer adapter does not have the region, the image contains the names that the port is using. Returns
//   RM_STATUS_ERROR_REGION_UNREADABLE if they may be volatile, because they are not the factory names.
// - If the region was never written, the image contains only the AL_PA.
RM_API RM_STATUS BFS_BuildConfigRegion0(int board, uint8_t alPa, NvParams* image);
// Writes the AL_PA if it has changed. Adds default names to a region that was never written. Writes nothing if the
// region cannot be read.
RM_STATUS BFS_UpdateConfigRegion0(int board, uint8_t alPa);

// ---- Region 4: the wake-up record. If the host can boot from the adapter, bytes 12 to 19 are not all zero.
RM_API RM_STATUS BFS_ReadWakeupParams(int board, void* image);
// Enables or disables booting from the adapter. The caller must hold the semaphore of the port.
RM_API RM_STATUS BFS_UpdateWakeupParams(int board, int enable);

// In spite of their names, these two functions do nothing. They exist because other programs may call them.
RM_API void BFS_PrintConfigRegion8_X86(const void* image);
RM_API void BFS_PrintConfigRegion10(const void* image);
