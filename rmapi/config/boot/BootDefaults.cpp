// Writes the default boot settings. The default is a region that contains only its signature.
#include <algorithm>
#include <cstring>

#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/config/boot/BootFromSan.h"
#include "rmapi/config/boot/BootItems.h"
#include "rmapi/config/boot/BootRules.h"

namespace {

// Describes how to write the default settings of a region.
struct DefaultRegion {
    ConfigRegion region;
    uint32_t size;
    const char* signature;
    RM_STATUS (*write)(int board, const void* image);
    // The offset of the topology in the region, and its code for "point to point". Both are 0 if the region does not
    // contain the topology.
    uint8_t topologyOffset = 0;
    uint8_t topologyCode = 0;
};

const DefaultRegion X86{.region = REGION_BOOT,
                        .size = REGION_SIZE_BOOT_X86,
                        .signature = gSigRegion8_X86,
                        .write = BFS_WriteConfigRegion8_X86,
                        .topologyOffset = 9,
                        .topologyCode = 0x04};
const DefaultRegion X86_DEVICES{REGION_BOOT_DEVICES, REGION_SIZE_BOOT_DEVICES, gSigRegion9, BFS_WriteConfigRegion9};
const DefaultRegion OPEN_BOOT{.region = REGION_BOOT,
                              .size = REGION_SIZE_BOOT_OB,
                              .signature = gSigRegion8_OB,
                              .write = BFS_WriteConfigRegion8_OB,
                              .topologyOffset = 10,
                              .topologyCode = 4};
const DefaultRegion EFI{.region = REGION_EFI,
                        .size = REGION_SIZE_EFI,
                        .signature = gSigRegion10,
                        .write = BFS_WriteConfigRegion10,
                        .topologyOffset = 204,
                        .topologyCode = 2};

// Creates the region again if the option DBG_MODE in rm.conf requires this. Usually, a write creates a missing region.
RM_STATUS recreateRegionIfDebugOptionIsSet(int board, const DefaultRegion& defaults)
{
    constexpr uint32_t DEBUG_RECREATE_REGIONS = 0x1000;
    if (!(Options.debugMode & DEBUG_RECREATE_REGIONS))
        return RM_STATUS_OK;
    return BFS_ReconstructRegion(board, defaults.region, defaults.size);
}

// Writes a region that contains only its signature, and the topology if the adapter supports only one. All other bytes
// are `fill`.
RM_STATUS writeDefaultBootRegion(int board, const DefaultRegion& defaults, uint8_t fill = 0)
{
    uint8_t image[REGION_SIZE_EFI];
    initRegionImageWithSignature(image, defaults.size, defaults.signature, fill);
    if (defaults.topologyCode && supportsOnlyPointToPoint(board))
        image[defaults.topologyOffset] = defaults.topologyCode;
    return defaults.write(board, image);
}

// Resets the loop address and the fabric address (D_ID) in region 0, and keeps the port names. If the region has no
// names, writes the factory names, because the current names can be temporary.
RM_STATUS resetLoopAddressAndFabricAddress(int board)
{
    const uint8_t defaultByte = Options.fillByte;
    NvParams image;
    // Read region 0 into the image. BFS_BuildConfigRegion0() sets the loop address in the image to the default byte.
    const RM_STATUS status = BFS_BuildConfigRegion0(board, defaultByte, &image);
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_REGION_NOT_INITIALIZED)
        return status;
    memset(image.dId, defaultByte, sizeof image.dId);
    const bool hasNames =
        status == RM_STATUS_OK && std::ranges::any_of(image.wwpn, [](uint8_t byte) { return byte != 0; });
    // fillDefaultNvParams() replaces the whole image. But it fills the two addresses with the same default byte.
    if (!hasNames)
        if (const RM_STATUS failed = fillDefaultNvParams(board, image))
            return failed;
    return BFS_WriteConfigRegion0(board, &image);
}

}  // namespace

// Restores the default settings for the x86 BIOS. They occupy two regions. The loop address of the port is one of these
// settings, but it is stored in region 0.
RM_STATUS XLRM_SetBootParamsX86Init(int board)
{
    if (const RM_STATUS failed = recreateRegionIfDebugOptionIsSet(board, X86))
        return failed;
    if (const RM_STATUS failed = recreateRegionIfDebugOptionIsSet(board, X86_DEVICES))
        return failed;
    if (const RM_STATUS failed = resetLoopAddressAndFabricAddress(board))
        return failed;
    if (const RM_STATUS failed = writeDefaultBootRegion(board, X86))
        return failed;
    return writeDefaultBootRegion(board, X86_DEVICES);
}

// Restores the default settings for OpenBoot.
RM_STATUS XLRM_SetBootParamsOBInit(int board)
{
    if (const RM_STATUS failed = recreateRegionIfDebugOptionIsSet(board, OPEN_BOOT))
        return failed;
    return writeDefaultBootRegion(board, OPEN_BOOT);
}

// Restores the default EFI settings. The loop address is one of them, but it is stored in region 0.
RM_STATUS XLRM_SetBootParamsEFIInit(int board)
{
    if (const RM_STATUS failed = recreateRegionIfDebugOptionIsSet(board, EFI))
        return failed;
    if (const RM_STATUS failed = resetLoopAddressAndFabricAddress(board))
        return failed;
    return writeDefaultBootRegion(board, EFI, Options.fillByte);
}

// Like XLRM_SetBootParamsEFIInit(), but also removes the NVMe boot devices.
RM_STATUS XLRM_SetBootParamsEFIInit_V2(int board)
{
    printEntry(" Board=%u", board);
    bool hasNvme;
    if (const RM_STATUS failed = readNvmeBootSupport(board, hasNvme))
        return failed;
    if (hasNvme) {
        // Delete the object that contains the NVMe boot devices, and create a new object without devices.
        const RM_STATUS deleted = SLI_CFG_DeleteObject(board, NVME_BOOT_OBJECT);
        if (deleted != RM_STATUS_OK && deleted != OBJECT_NOT_FOUND)
            return deleted;
        if (const RM_STATUS failed = BFS_InitNVMeBootParamsEFI(board))
            return failed;
    }
    return XLRM_SetBootParamsEFIInit(board);
}
