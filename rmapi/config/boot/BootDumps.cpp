// Prints the boot settings to standard output, in the form in which the adapter stores them.
#include <cstring>
#include <initializer_list>
#include <iterator>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/config/boot/BootFromSan.h"
#include "rmapi/config/boot/BootRules.h"

namespace {

// ---- Regions

struct PrintedRegion {
    ConfigRegion region;
    uint32_t size;
    RM_STATUS (*read)(int board, void* image);
};

RM_STATUS readPortNamesRegion(int board, void* image)
{
    return BFS_ReadConfigRegion0(board, static_cast<NvParams*>(image));
}

constexpr PrintedRegion NAMES{REGION_NV_PARAMS, sizeof(NvParams), readPortNamesRegion};
constexpr PrintedRegion WAKEUP{REGION_WAKEUP, REGION_SIZE_WAKEUP, BFS_ReadWakeupParams};
constexpr PrintedRegion X86{REGION_BOOT, REGION_SIZE_BOOT_X86, BFS_ReadConfigRegion8_X86};
constexpr PrintedRegion X86_DEVICES{REGION_BOOT_DEVICES, REGION_SIZE_BOOT_DEVICES, BFS_ReadConfigRegion9};
constexpr PrintedRegion OPEN_BOOT{REGION_BOOT, REGION_SIZE_BOOT_OB, BFS_ReadConfigRegion8_OB};
constexpr PrintedRegion EFI{REGION_EFI, REGION_SIZE_EFI, BFS_ReadConfigRegion10};

// Returns true if a read has failed, so that the dump must stop. A region that was never written is not a failure, but
// is only skipped.
bool mustStopDump(RM_STATUS status)
{
    return status != RM_STATUS_OK && status != RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
}

// Prints the regions, and skips those that were never written. Any other failure ends the dump, and is returned.
// Returns RM_STATUS_ERROR_REGION_NOT_INITIALIZED if the last region was never written.
RM_STATUS printRegions(int board, std::initializer_list<PrintedRegion> regions)
{
    RM_STATUS status = RM_STATUS_OK;
    for (const PrintedRegion& printed : regions) {
        // Converged adapters do not store their names and wake-up parameters in regions.
        if ((printed.region == REGION_NV_PARAMS || printed.region == REGION_WAKEUP) && IsDrusselUsingBoardNum(board))
            continue;
        uint32_t image[REGION_SIZE_EFI / sizeof(uint32_t)] = {};
        status = printed.read(board, image);
        if (mustStopDump(status))
            break;
        const bool wasNeverWritten = status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
        if (wasNeverWritten)
            continue;
        rm_printf("\n\nRegion %d Dump:", printed.region);
        DumpWords(image, printed.size / sizeof(uint32_t));
        // The wake-up parameters are 32-bit numbers. Only the other regions contain texts and single bytes.
        if (printed.region != REGION_WAKEUP)
            DumpBytesAscii(image, printed.size);
    }
    return status;
}

// ---- NVMe boot devices

// Prints a field as 32-bit words. `field` is a copy, because a reference to an unaligned field is not allowed.
template <typename Field>
void printFieldAs32BitWords(const char* name, Field field)
{
    uint32_t words[sizeof field / sizeof(uint32_t)];
    memcpy(words, &field, sizeof words);
    rm_printf("\n\nDump %s:", name);
    DumpWords(words, std::size(words));
}

template <typename Field>
void printBytes(const char* name, const Field& field)
{
    rm_printf("\n\nDump %s:", name);
    DumpBytesAscii(&field, sizeof field);
}

void printNvmeBootDeviceList(const EFI_NVME_STRUCT& object)
{
    rm_printf("\n\nEFI_NVME_STRUCT dump:");
    printBytes("signature", object.signature);
    printFieldAs32BitWords("version", object.version);
    printFieldAs32BitWords("NVME_Enable", object.NVME_Enable);
    printBytes("NvmeObjectRegionEndSig", object.NvmeObjectRegionEndSig);
    for (int i = 0; i < BOOT_DEVICE_COUNT; ++i) {
        const EFI_NVME_BOOT_DEVICE& device = object.BootDevices[i];
        rm_printf("\n\nEFI NVMe Boot Device: %d", i);
        printFieldAs32BitWords("NameSpaceID", device.NameSpaceID);
        printFieldAs32BitWords("NVME_DeviceId", device.NVME_DeviceId);
        printFieldAs32BitWords("NVME_WWPN", device.NVME_WWPN);
        printFieldAs32BitWords("NVME_WWNN", device.NVME_WWNN);
        printBytes("HostNQN", device.HostNQN);
        printBytes("SubNQN", device.SubNQN);
        printBytes("UUID", device.UUID);
    }
}

}  // namespace

// Prints the regions with the x86 settings. Does not return the settings, in spite of the name.
RM_STATUS XLRM_GetBootParamsX86Raw(int board)
{
    return printRegions(board, {NAMES, X86, X86_DEVICES, WAKEUP});
}

// Prints the regions with the OpenBoot settings. Does not return the settings, in spite of the name.
RM_STATUS XLRM_GetBootParamsOBRaw(int board)
{
    return printRegions(board, {OPEN_BOOT, WAKEUP});
}

// Prints the regions with the EFI settings. Does not return the settings, in spite of the name.
RM_STATUS XLRM_GetBootParamsEFIRaw(int board)
{
    return printRegions(board, {NAMES, EFI, WAKEUP});
}

// Prints the regions with the EFI settings, and the NVMe boot devices if the adapter supports them.
RM_STATUS XLRM_GetBootParamsEFIRaw_V2(int board)
{
    printEntry(" Board=%u", board);
    if (const RM_STATUS status = XLRM_GetBootParamsEFIRaw(board); mustStopDump(status))
        return status;
    // readNvmeBootSupport() returns RM_STATUS_OK if the name of the port cannot be read. Report this failure here.
    HBA_NAME port;
    if (const int failed = RizGetWwpn(board, &port))
        return RM_STATUS(failed);
    bool hasNvme;
    if (const RM_STATUS failed = readNvmeBootSupport(board, hasNvme); failed || !hasNvme)
        return failed;
    EFI_NVME_STRUCT object;
    if (const RM_STATUS failed = BFS_ReadEfiNvmeStruct(board, &object))
        return failed;
    printNvmeBootDeviceList(object);
    return RM_STATUS_OK;
}
