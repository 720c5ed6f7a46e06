// The default boot settings: regions with a signature and nothing else.
#include <algorithm>
#include <cstring>

#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/config/boot/BootFromSan.h"
#include "rmapi/config/boot/BootItems.h"
#include "rmapi/config/boot/BootRules.h"

namespace {

struct EmptyRegion {
    ConfigRegion region;
    uint32_t size;
    const char* signature;
    RM_STATUS (*write)(int board, const void* image);
    // The byte that says "point to point" on adapters that know nothing else; a code of 0: the region has none.
    uint8_t topologyOffset = 0;
    uint8_t topologyCode = 0;
};

const EmptyRegion X86{REGION_BOOT, REGION_SIZE_BOOT_X86, gSigRegion8_X86, BFS_WriteConfigRegion8_X86, 9, 0x04};
const EmptyRegion X86_DEVICES{REGION_BOOT_DEVICES, REGION_SIZE_BOOT_DEVICES, gSigRegion9, BFS_WriteConfigRegion9};
const EmptyRegion OPEN_BOOT{REGION_BOOT, REGION_SIZE_BOOT_OB, gSigRegion8_OB, BFS_WriteConfigRegion8_OB, 10, 4};
const EmptyRegion EFI{REGION_EFI, REGION_SIZE_EFI, gSigRegion10, BFS_WriteConfigRegion10, 204, 2};

RM_STATUS rebuildIfWanted(int board, const EmptyRegion& empty)
{
    constexpr uint32_t DEBUG_REBUILD_REGIONS = 0x1000;
    if (!(Options.debugMode & DEBUG_REBUILD_REGIONS))
        return RM_STATUS_OK;
    return BFS_ReconstructRegion(board, empty.region, empty.size);
}

RM_STATUS writeEmpty(int board, const EmptyRegion& empty, uint8_t fill = 0)
{
    uint8_t image[REGION_SIZE_EFI];
    initImage(image, empty.size, empty.signature, fill);
    if (empty.topologyCode && isPointToPointOnly(board))
        image[empty.topologyOffset] = empty.topologyCode;
    return empty.write(board, image);
}

// The names stay: those in use may be volatile ones, or about to be replaced by a change that waits for a reboot.
RM_STATUS writeDefaultAddresses(int board)
{
    NvParams image;
    const RM_STATUS status = BFS_BuildConfigRegion0(board, Options.fillByte, &image);
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_REGION_NOT_INITIALIZED)
        return status;
    memset(image.dId, Options.fillByte, sizeof image.dId);
    if (status != RM_STATUS_OK || std::ranges::all_of(image.wwpn, [](uint8_t byte) { return byte == 0; }))
        if (const RM_STATUS failed = fillDefaultNvParams(board, image))
            return failed;
    return BFS_WriteConfigRegion0(board, &image);
}

}  // namespace

RM_STATUS XLRM_SetBootParamsX86Init(int board)
{
    if (const RM_STATUS failed = rebuildIfWanted(board, X86))
        return failed;
    if (const RM_STATUS failed = rebuildIfWanted(board, X86_DEVICES))
        return failed;
    if (const RM_STATUS failed = writeDefaultAddresses(board))
        return failed;
    if (const RM_STATUS failed = writeEmpty(board, X86))
        return failed;
    return writeEmpty(board, X86_DEVICES);
}

RM_STATUS XLRM_SetBootParamsOBInit(int board)
{
    if (const RM_STATUS failed = rebuildIfWanted(board, OPEN_BOOT))
        return failed;
    return writeEmpty(board, OPEN_BOOT);
}

RM_STATUS XLRM_SetBootParamsEFIInit(int board)
{
    if (const RM_STATUS failed = rebuildIfWanted(board, EFI))
        return failed;
    if (const RM_STATUS failed = writeDefaultAddresses(board))
        return failed;
    return writeEmpty(board, EFI, Options.fillByte);
}

RM_STATUS XLRM_SetBootParamsEFIInit_V2(int board)
{
    printEntry(" Board=%u", board);
    bool hasNvme;
    if (const RM_STATUS failed = checkNvmeBootSupport(board, hasNvme))
        return failed;
    if (hasNvme) {
        const RM_STATUS deleted = SLI_CFG_DeleteObject(board, NVME_BOOT_OBJECT);
        if (deleted != RM_STATUS_OK && deleted != OBJECT_NOT_FOUND)
            return deleted;
        if (const RM_STATUS failed = BFS_InitNVMeBootParamsEFI(board))
            return failed;
    }
    return XLRM_SetBootParamsEFIInit(board);
}
