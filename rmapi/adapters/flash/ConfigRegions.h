// Configuration regions of an adapter for booting from the SAN, whatever its generation.
//
// Reads give 217 for a region that was never written, 216 when an SLI-4 adapter cannot read it, and 188 when a part of
// it did not come; writes make a place for a region that has none and give 218 when it still has none, 219 when an
// SLI-4 adapter refuses. On converged functions the names and the wake-up parameters are kept elsewhere: reading them
// leaves the image alone, writing does nothing, both give 0.
#pragma once

#include "RmTypes.h"

// Region 0. The names are in the order of the adapter: below SLI-4 each 4-byte half is reversed.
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
    REGION_SIZE_BOOT_X86 = 60,
    REGION_SIZE_BOOT_OB = 40,
    REGION_SIZE_BOOT_DEVICES = 88,
    REGION_SIZE_EFI = 256,
};

// The first four bytes of a region's image.
extern const char gSigRegion8_X86[5];
extern const char gSigRegion8_OB[5];
extern const char gSigRegion9[5];
extern const char gSigRegion10[5];

// The mailbox calls of the driver library, timed in the log when TRACE_BOOT is set. The first takes sizes in words, its
// mailbox has 512 bytes; it always tries 3 times, 100 ms apart.
RM_API int BFS_IssueMboxWithRetry(int board, void* mailbox, int inSize, int outSize, int retries, int delay);
RM_API int BFS_IssueMboxWithRetryEx(int board, void* mailbox, void* data, int mode, int inWords, int outWords,
                                    int retries, int delay);
RM_API int BFS_IssueDumpMBox(int board, int type, int region, int port, void* buffer, uint32_t* length);
RM_API RM_STATUS BFS_IssueUpdateCfgMBox(int board, int request, int region, const void* data, uint32_t length,
                                        uint32_t* out);

// A region (type 2) or a page of the transceiver (type 3), at most size bytes; length tells how many came. An adapter
// below SLI-4 gives up to 1024.
RM_API RM_STATUS BFS_GenericDumpV2(int board, int type, int region, uint32_t size, uint32_t* length, void* buffer);
RM_API RM_STATUS BFS_GenericDumpV3(int board, int type, int region, int port, uint32_t size, uint32_t* length,
                                   void* buffer);
RM_API RM_STATUS BFS_ReadConfigRegion(int board, int region, uint32_t size, uint32_t* length, void* buffer);

// A region that may be written back comes whole or is a failure: 188 for a part of it, 217 when it was never written, 2
// when the adapter has no such region. After any other status nobody knows what it holds. least: the size of its
// shortest form; read: another way to it.
RM_STATUS readWholeRegion(int board, int region, void* image, uint32_t size, uint32_t minSize,
                          decltype(BFS_ReadConfigRegion)* read = BFS_ReadConfigRegion);
// The status of one read, of which so many bytes came.
RM_STATUS checkRegionLength(RM_STATUS status, uint32_t length, uint32_t minSize);

// Images have the sizes above. The caller clears them: a region that newer adapters do not keep reads as it was, with
// 0.
RM_API RM_STATUS BFS_ReadConfigRegion8_X86(int board, void* image);
RM_API RM_STATUS BFS_ReadConfigRegion8_OB(int board, void* image);
RM_API RM_STATUS BFS_ReadConfigRegion9(int board, void* image);
RM_API RM_STATUS BFS_ReadConfigRegion10(int board, void* image);
RM_API RM_STATUS BFS_WriteConfigRegion8_X86(int board, const void* image);
RM_API RM_STATUS BFS_WriteConfigRegion8_OB(int board, const void* image);
RM_API RM_STATUS BFS_WriteConfigRegion9(int board, const void* image);
RM_API RM_STATUS BFS_WriteConfigRegion10(int board, const void* image);

// By generation: below SLI-4, the same without making a place, and SLI-4.
RM_API RM_STATUS BFS_WriteConfigRegion(int board, int region, uint32_t length, const void* image);
RM_API RM_STATUS BFS_WriteConfigRegionV2(int board, int region, uint32_t length, const void* image);
RM_API RM_STATUS BFS_WriteConfigRegionSLI4(int board, int region, uint32_t length, const void* image);
// Makes a new, empty place for the region.
RM_API RM_STATUS BFS_ReconstructRegion(int board, int region, uint32_t length);

// ---- region 0. Newer adapters may have none, and then tell what they run with.
RM_API RM_STATUS BFS_ReadConfigRegion0(int board, NvParams* image);
// A port whose name is given by the fabric keeps its own names, whatever the image says.
RM_API RM_STATUS BFS_WriteConfigRegion0(int board, const NvParams* image);
RM_API RM_STATUS BFS_ReadNvParms(int board, NvParams* image);
RM_API RM_STATUS BFS_WriteNvParms(int board, const NvParams* image);  // 21: newer adapters take no empty image
// Names made from the port name in use.
RM_API void BFS_InitConfigRegion0Data(int board, NvParams* image);
// The same for a region that has none. 216 unless they are the factory's: volatile ones must not become the port's own.
RM_STATUS fillDefaultNvParams(int board, NvParams& image);
// What the region holds, with another hard AL_PA. Without a region the names in use come instead, on the same terms.
RM_API RM_STATUS BFS_BuildConfigRegion0(int board, uint8_t alPa, NvParams* image);
// Writes the AL_PA if it is another one; a region that was never written gets default names. When it cannot be read
// nothing is written.
RM_STATUS BFS_UpdateConfigRegion0(int board, uint8_t alPa);

// ---- region 4: bytes 12 to 19 tell whether the adapter boots
RM_API RM_STATUS BFS_ReadWakeupParams(int board, void* image);
RM_API RM_STATUS BFS_UpdateWakeupParams(int board, int enable);  // the caller holds the port's semaphore

RM_API void BFS_PrintConfigRegion8_X86(const void* image);
RM_API void BFS_PrintConfigRegion10(const void* image);
