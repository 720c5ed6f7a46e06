// Reads and writes boot settings. The settings for the x86 BIOS and for EFI have some items and the boot devices in
// common. After a write of one kind, the common items are therefore copied to the other kind.
#include "rmapi/config/boot/BootFromSan.h"

#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/config/boot/BootRules.h"

namespace {

// ---- Reading

// The images of an adapter's regions. A region that was never written is all zeros.
struct Images {
    NvParams region0{};
    uint8_t region8[REGION_SIZE_BOOT_X86] = {};
    uint8_t region9[REGION_SIZE_BOOT_DEVICES] = {};
    uint8_t region10[REGION_SIZE_EFI] = {};
    uint8_t wakeup[REGION_SIZE_WAKEUP] = {};
};

RM_STATUS acceptEmptyRegion(RM_STATUS status)
{
    return status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED ? RM_STATUS_OK : status;
}

RM_STATUS readX86Regions(int board, Images& images)
{
    if (const RM_STATUS failed = acceptEmptyRegion(BFS_ReadConfigRegion8_X86(board, images.region8)))
        return failed;
    return acceptEmptyRegion(BFS_ReadConfigRegion9(board, images.region9));
}

RM_STATUS readEfiRegion(int board, Images& images)
{
    return acceptEmptyRegion(BFS_ReadConfigRegion10(board, images.region10));
}

// Reads the regions for x86 settings or for EFI settings with `readRegions`. Then reads two settings that both kinds
// contain: the loop address, and whether the adapter's boot code is enabled.
RM_STATUS readImages(int board, RM_STATUS (*readRegions)(int board, Images& images), Images& images)
{
    if (const RM_STATUS failed = acceptEmptyRegion(BFS_ReadConfigRegion0(board, &images.region0)))
        return failed;
    if (const RM_STATUS failed = readRegions(board, images))
        return failed;
    return acceptEmptyRegion(readBootState(board, images.wakeup));
}

RM_STATUS readFabricAssignedBoot(int board, RM_BOOT_PARAM& item)
{
    constexpr size_t CONFIG_SIZE = 252, FLAGS = 3;
    constexpr uint8_t ENABLED = 0x20;
    if (!supportsFabricAssignedBoot(board)) {
        item.Value = BOOT_NOT_APPLICABLE;
        return RM_STATUS_OK;
    }
    uint8_t config[CONFIG_SIZE] = {};
    if (const int failed = ReadConfig4(board, config))
        return RM_STATUS(failed);
    item.Value = (config[FLAGS] & ENABLED) != 0;
    return RM_STATUS_OK;
}

RM_STATUS readX86(int board, RM_BOOT_PARAMS_X86& params)
{
    Images images;
    if (const RM_STATUS failed = readImages(board, readX86Regions, images))
        return failed;
    return BFS_BuildBootStructX86(board, &images.region0, images.region8, images.region9, images.wakeup, &params);
}

RM_STATUS readOpenBoot(int board, RM_BOOT_PARAMS_OB& params)
{
    Images images;
    if (const RM_STATUS failed = acceptEmptyRegion(BFS_ReadConfigRegion8_OB(board, images.region8)))
        return failed;
    if (const RM_STATUS failed = acceptEmptyRegion(readBootState(board, images.wakeup)))
        return failed;
    return BFS_BuildBootStructOB(board, images.region8, images.wakeup, &params);
}

RM_STATUS readEfi(int board, RM_BOOT_PARAMS_EFI& params)
{
    Images images;
    if (const RM_STATUS failed = readImages(board, readEfiRegion, images))
        return failed;
    BFS_BuildBootStructEFI(board, &images.region0, images.region10, images.wakeup, &params);
    return readFabricAssignedBoot(board, params.FABLEnabled);
}

RM_STATUS readEfiV2(int board, RM_BOOT_PARAMS_EFI_V2& params)
{
    Images images;
    if (const RM_STATUS failed = readImages(board, readEfiRegion, images))
        return failed;
    BFS_BuildBootStructEFI_V2(board, &images.region0, images.region10, images.wakeup, &params);
    if (const RM_STATUS failed = readFabricAssignedBoot(board, params.Efi.FABLEnabled))
        return failed;
    bool hasNvme;
    if (const RM_STATUS failed = checkNvmeBootSupport(board, hasNvme))
        return failed;
    if (!hasNvme) {
        params.Nvme.NVME_Enable = BOOT_NOT_APPLICABLE;
        return RM_STATUS_OK;
    }
    EFI_NVME_STRUCT object;
    if (const RM_STATUS failed = BFS_ReadEfiNvmeStruct(board, &object))
        return failed;
    return BFS_UpdateBootStructEFI(board, &object, &params.Nvme);
}

// ---- Writing

// Writes nothing for an adapter that does not support loops.
RM_STATUS writeLoopAddress(int board, const RM_BOOT_PARAM& item)
{
    return item.Value == BOOT_NOT_APPLICABLE ? RM_STATUS_OK : BFS_UpdateConfigRegion0(board, uint8_t(item.Value));
}

RM_STATUS writeRegions(int board, const RM_BOOT_PARAMS_X86& params)
{
    if (const RM_STATUS failed = writeLoopAddress(board, params.DefaultAlpa))
        return failed;
    Images images;
    BFS_BuildConfigRegion8_X86(&params, images.region8);
    BFS_BuildConfigRegion9(&params, images.region9);
    if (const RM_STATUS failed = BFS_WriteConfigRegion8_X86(board, images.region8))
        return failed;
    return BFS_WriteConfigRegion9(board, images.region9);
}

RM_STATUS writeRegions(int board, const RM_BOOT_PARAMS_EFI& params)
{
    if (const RM_STATUS failed = writeLoopAddress(board, params.DefaultAlpa))
        return failed;
    uint8_t image[REGION_SIZE_EFI];
    BFS_BuildConfigRegion10(board, &params, image);
    return BFS_WriteConfigRegion10(board, image);
}

template <typename From, typename To>
void copySharedItems(const From& from, To& to)
{
    to.BootFromSanEnabled = from.BootFromSanEnabled;
    to.Topology = from.Topology;
    to.LinkSpeed = from.LinkSpeed;
    to.PlogiRetryTimer = from.PlogiRetryTimer;
    to.DefaultAlpa = from.DefaultAlpa;
}

// Copies the common items of x86 settings to the EFI settings. Returns false if this fails. Reads only the region that
// it writes again, and does not change whether the adapter's boot code is enabled.
bool copyToEfi(int board, const RM_BOOT_PARAMS_X86& x86)
{
    Images images;
    if (readEfiRegion(board, images) != RM_STATUS_OK)
        return false;
    RM_BOOT_PARAMS_EFI efi;
    BFS_BuildBootStructEFI(board, &images.region0, images.region10, images.wakeup, &efi);
    copySharedItems(x86, efi);
    for (size_t i = 0; i < BOOT_DEVICE_COUNT; ++i) {
        const RM_BOOT_DEVICE_X86& from = x86.BootDevices[i];
        RM_BOOT_DEVICE_EFI& to = efi.BootDevices[i];
        // The stored D_ID belongs to the target with the stored WWPN, so a new target brings its own D_ID.
        if (to.TargetWwpn != from.TargetWwpn)
            to.TargetDid = from.TargetDid;
        to.TargetWwpn = from.TargetWwpn;
        to.Lun = from.Lun;
    }
    return writeRegions(board, efi) == RM_STATUS_OK;
}

// Copies the common items of EFI settings to the x86 settings. Returns false if this fails.
bool copyToX86(int board, const RM_BOOT_PARAMS_EFI& efi)
{
    Images images;
    if (readX86Regions(board, images) != RM_STATUS_OK)
        return false;
    RM_BOOT_PARAMS_X86 x86;
    BFS_BuildBootStructX86(board, &images.region0, images.region8, images.region9, images.wakeup, &x86);
    copySharedItems(efi, x86);
    for (size_t i = 0; i < BOOT_DEVICE_COUNT; ++i) {
        const RM_BOOT_DEVICE_EFI& device = efi.BootDevices[i];
        x86.BootDevices[i] = {device.TargetWwpn, device.TargetDid, uint8_t(device.Lun)};
    }
    return writeRegions(board, x86) == RM_STATUS_OK;
}

RM_STATUS writeFabricAssignedBoot(int board, const RM_BOOT_PARAM& item)
{
    if (!supportsFabricAssignedBoot(board) || item.Value == BOOT_NOT_APPLICABLE)
        return RM_STATUS_OK;
    const uint32_t enabled = item.Value != 0;
    return SC_CommonSetFeature(board, SLI_FEATURE_EFI_BOOT, sizeof enabled, &enabled);
}

RM_STATUS writeX86(int board, const RM_BOOT_PARAMS_X86& params)
{
    if (const RM_STATUS failed = writeRegions(board, params))
        return failed;
    // For this family, neither the EFI settings nor AdapterBootEnabled are written.
    if (uint32_t family = 0; IsSilvar(board, &family))
        return RM_STATUS_OK;
    if (const RM_STATUS failed = BFS_UpdateWakeupParams(board, params.AdapterBootEnabled.Value))
        return failed;
    return copyToEfi(board, params) ? RM_STATUS_OK : RM_STATUS_ERROR_BOOT_SYNC;
}

RM_STATUS writeOpenBoot(int board, const RM_BOOT_PARAMS_OB& params)
{
    uint8_t image[REGION_SIZE_BOOT_OB];
    BFS_BuildConfigRegion8_OB(&params, image);
    if (const RM_STATUS failed = BFS_WriteConfigRegion8_OB(board, image))
        return failed;
    return BFS_UpdateWakeupParams(board, params.AdapterBootEnabled.Value);
}

// Writes EFI settings, and the NVMe boot devices if `nvme` is not null. If the boot code cannot be enabled or disabled,
// writes the other settings nevertheless, and returns this failure at the end.
RM_STATUS writeEfiAndNvme(int board, const RM_BOOT_PARAMS_EFI& params, const EFI_NVME_STRUCT* nvme)
{
    if (const RM_STATUS failed = writeRegions(board, params))
        return failed;
    const RM_STATUS bootCodeStatus = BFS_UpdateWakeupParams(board, params.AdapterBootEnabled.Value);
    if (const RM_STATUS failed = writeFabricAssignedBoot(board, params.FABLEnabled))
        return failed;
    if (!copyToX86(board, params))
        return RM_STATUS_ERROR_BOOT_SYNC;
    if (nvme) {
        EFI_NVME_STRUCT object;
        BFS_BuildEfiNvmeStruct(board, nvme, &object);
        if (const RM_STATUS failed = BFS_WriteEfiNvmeStruct(board, &object))
            return failed;
    }
    return bootCodeStatus;
}

RM_STATUS writeEfi(int board, const RM_BOOT_PARAMS_EFI& params)
{
    return writeEfiAndNvme(board, params, nullptr);
}

RM_STATUS writeEfiV2(int board, const RM_BOOT_PARAMS_EFI_V2& params)
{
    bool hasNvme;
    if (const RM_STATUS failed = checkNvmeBootSupport(board, hasNvme))
        return failed;
    return writeEfiAndNvme(board, params.Efi, hasNvme ? &params.Nvme : nullptr);
}

// ---- Checks before reading and writing

// Returns the reason why the board cannot be read or written, or RM_STATUS_OK. If `record` is null, the caller wants to
// print the regions or to write defaults. This is possible even if the port cannot boot from the SAN.
RM_STATUS checkBoard(int board, const void* record)
{
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    if (IsTargetModeUsingBoardNum(board))
        return RM_STATUS_ERROR_TARGET_MODE;
    HBA_NAME port;
    const bool cannotBoot =
        record && RizGetWwpn(board, &port) == RM_STATUS_OK && lacksFeature(port, FEATURE_BOOTFROMSAN);
    return cannotBoot ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_OK;
}

template <typename Record>
RM_STATUS readOrPrint(int board, Record* record, RM_STATUS (*read)(int, Record&), RM_STATUS (*print)(int))
{
    if (const RM_STATUS refused = checkBoard(board, record))
        return refused;
    return record ? read(board, *record) : print(board);
}

template <typename Record>
RM_STATUS writeUnderSemaphore(int board, const Record* record, RM_STATUS (*write)(int, const Record&),
                              RM_STATUS (*writeDefaults)(int), const char* caller = __builtin_FUNCTION())
{
    if (const RM_STATUS refused = checkBoard(board, record))
        return refused;
    const PortLock lock(board, caller);
    if (!lock)
        return lock.status();
    return record ? write(board, *record) : writeDefaults(board);
}

}  // namespace

RM_STATUS CRM_GetBootParamsX86(int board, RM_BOOT_PARAMS_X86* params)
{
    return readOrPrint(board, params, readX86, XLRM_GetBootParamsX86Raw);
}

RM_STATUS CRM_GetBootParamsOB(int board, RM_BOOT_PARAMS_OB* params)
{
    return readOrPrint(board, params, readOpenBoot, XLRM_GetBootParamsOBRaw);
}

RM_STATUS CRM_GetBootParamsEFI(int board, RM_BOOT_PARAMS_EFI* params)
{
    return readOrPrint(board, params, readEfi, XLRM_GetBootParamsEFIRaw);
}

RM_STATUS CRM_GetBootParamsEFI_V2(int board, RM_BOOT_PARAMS_EFI_V2* params)
{
    printEntry(" Board=%u, pBootStruct=%p", board, params);
    return readOrPrint(board, params, readEfiV2, XLRM_GetBootParamsEFIRaw_V2);
}

RM_STATUS CRM_SetBootParamsX86(int board, const RM_BOOT_PARAMS_X86* params)
{
    return writeUnderSemaphore(board, params, writeX86, XLRM_SetBootParamsX86Init);
}

RM_STATUS CRM_SetBootParamsOB(int board, const RM_BOOT_PARAMS_OB* params)
{
    return writeUnderSemaphore(board, params, writeOpenBoot, XLRM_SetBootParamsOBInit);
}

RM_STATUS CRM_SetBootParamsEFI(int board, const RM_BOOT_PARAMS_EFI* params)
{
    return writeUnderSemaphore(board, params, writeEfi, XLRM_SetBootParamsEFIInit);
}

RM_STATUS CRM_SetBootParamsEFI_V2(int board, const RM_BOOT_PARAMS_EFI_V2* params)
{
    printEntry(" Board=%u, pBootStruct=%p", board, params);
    return writeUnderSemaphore(board, params, writeEfiV2, XLRM_SetBootParamsEFIInit_V2);
}
