// Reads and writes boot settings. A write of x86 settings also updates the EFI settings, and vice versa. So the host
// boots from the same devices with the x86 BIOS and with EFI.
#include "rmapi/config/boot/BootFromSan.h"

#include <algorithm>
#include <ranges>
#include <span>

#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/config/boot/BootRules.h"

namespace {

// ---- Reading

// The contents of an adapter's regions. If a region was never written, its image contains only zeros.
struct RegionImages {
    NvParams region0{};
    uint8_t region8[REGION_SIZE_BOOT_X86] = {};
    uint8_t region9[REGION_SIZE_BOOT_DEVICES] = {};
    uint8_t region10[REGION_SIZE_EFI] = {};
    uint8_t bootState[REGION_SIZE_WAKEUP] = {};
};

// Converts RM_STATUS_ERROR_REGION_NOT_INITIALIZED to RM_STATUS_OK, because a region that was never written does not
// count as a failure.
RM_STATUS replaceNotInitializedByOk(RM_STATUS status)
{
    return status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED ? RM_STATUS_OK : status;
}

RM_STATUS readX86SettingsRegions(int board, RegionImages& images)
{
    if (const RM_STATUS failed = replaceNotInitializedByOk(BFS_ReadConfigRegion8_X86(board, images.region8)))
        return failed;
    return replaceNotInitializedByOk(BFS_ReadConfigRegion9(board, images.region9));
}

RM_STATUS readEfiSettingsRegion(int board, RegionImages& images)
{
    return replaceNotInitializedByOk(BFS_ReadConfigRegion10(board, images.region10));
}

// Reads what the settings for the x86 BIOS and for EFI have in common: the boot state and region 0. `readRegions` reads
// the other regions.
RM_STATUS readBootRegionImages(int board, RM_STATUS (*readRegions)(int board, RegionImages& images),
                               RegionImages& images)
{
    if (const RM_STATUS failed = replaceNotInitializedByOk(BFS_ReadConfigRegion0(board, &images.region0)))
        return failed;
    if (const RM_STATUS failed = readRegions(board, images))
        return failed;
    return replaceNotInitializedByOk(readBootState(board, images.bootState));
}

// Reads the setting FABLEnabled: whether the fabric assigns the boot LUN.
RM_STATUS readFabricAssignedBootLunEnabled(int board, RM_BOOT_PARAM& item)
{
    constexpr size_t CONFIG_SIZE = 252, FLAGS_OFFSET = 3;
    constexpr uint8_t ENABLED = 0x20;
    if (!supportsFabricAssignedBootLun(board)) {
        item.Value = BOOT_NOT_APPLICABLE;
        return RM_STATUS_OK;
    }
    uint8_t config[CONFIG_SIZE] = {};
    if (ReadConfig4(board, config) != KDL_OK)
        return RM_STATUS_ERROR;  // some results of the driver have the same number as RM_STATUS_ERROR_NOT_SUPPORTED
    item.Value = (config[FLAGS_OFFSET] & ENABLED) != 0;
    return RM_STATUS_OK;
}

RM_STATUS readX86BootSettings(int board, RM_BOOT_PARAMS_X86& params)
{
    RegionImages images;
    if (const RM_STATUS failed = readBootRegionImages(board, readX86SettingsRegions, images))
        return failed;
    return BFS_BuildBootStructX86(board, &images.region0, images.region8, images.region9, images.bootState, &params);
}

RM_STATUS readOpenBootSettings(int board, RM_BOOT_PARAMS_OB& params)
{
    RegionImages images;
    if (const RM_STATUS failed = replaceNotInitializedByOk(BFS_ReadConfigRegion8_OB(board, images.region8)))
        return failed;
    if (const RM_STATUS failed = replaceNotInitializedByOk(readBootState(board, images.bootState)))
        return failed;
    return BFS_BuildBootStructOB(board, images.region8, images.bootState, &params);
}

RM_STATUS readEfiBootSettings(int board, RM_BOOT_PARAMS_EFI& params)
{
    RegionImages images;
    if (const RM_STATUS failed = readBootRegionImages(board, readEfiSettingsRegion, images))
        return failed;
    BFS_BuildBootStructEFI(board, &images.region0, images.region10, images.bootState, &params);
    return readFabricAssignedBootLunEnabled(board, params.FABLEnabled);
}

RM_STATUS readEfiAndNvmeBootSettings(int board, RM_BOOT_PARAMS_EFI_V2& params)
{
    RegionImages images;
    if (const RM_STATUS failed = readBootRegionImages(board, readEfiSettingsRegion, images))
        return failed;
    BFS_BuildBootStructEFI_V2(board, &images.region0, images.region10, images.bootState, &params);
    if (const RM_STATUS failed = readFabricAssignedBootLunEnabled(board, params.Efi.FABLEnabled))
        return failed;
    bool hasNvme;
    if (const RM_STATUS failed = readNvmeBootSupport(board, hasNvme))
        return failed;
    if (!hasNvme) {
        params.Nvme.NVME_Enable = BOOT_NOT_APPLICABLE;
        return RM_STATUS_OK;
    }
    EFI_NVME_STRUCT object;
    if (const RM_STATUS failed = BFS_ReadEfiNvmeStruct(board, &object))
        return failed;
    return BFS_UpdateBootStructEFI(board, &object, &params.Nvme);  // converts the object into the caller's record
}

// ---- Writing

// Writes the address that the port has in a loop. Does nothing if the adapter does not support loops.
RM_STATUS writeLoopAddress(int board, const RM_BOOT_PARAM& item)
{
    return item.Value == BOOT_NOT_APPLICABLE ? RM_STATUS_OK : BFS_UpdateConfigRegion0(board, uint8_t(item.Value));
}

// Writes the settings for the x86 BIOS to the adapter's configuration regions: the loop address to region 0, and most
// other settings to the regions 8 and 9.
RM_STATUS writeX86SettingsRegions(int board, const RM_BOOT_PARAMS_X86& params)
{
    if (const RM_STATUS failed = writeLoopAddress(board, params.DefaultAlpa))
        return failed;
    RegionImages images;
    BFS_BuildConfigRegion8_X86(&params, images.region8);
    BFS_BuildConfigRegion9(&params, images.region9);
    if (const RM_STATUS failed = BFS_WriteConfigRegion8_X86(board, images.region8))
        return failed;
    return BFS_WriteConfigRegion9(board, images.region9);
}

// Writes the regions with the EFI settings: region 0, which contains the loop address, and region 10.
RM_STATUS writeEfiSettingsRegions(int board, const RM_BOOT_PARAMS_EFI& params)
{
    if (const RM_STATUS failed = writeLoopAddress(board, params.DefaultAlpa))
        return failed;
    uint8_t image[REGION_SIZE_EFI];
    BFS_BuildConfigRegion10(board, &params, image);
    return BFS_WriteConfigRegion10(board, image);
}

// Copies the settings that must be the same for the x86 BIOS and for EFI, except for the boot devices.
template <typename From, typename To>
void copySettingsThatX86AndEfiShare(const From& from, To& to)
{
    to.BootFromSanEnabled = from.BootFromSanEnabled;
    to.Topology = from.Topology;
    to.LinkSpeed = from.LinkSpeed;
    to.PlogiRetryTimer = from.PlogiRetryTimer;
    to.DefaultAlpa = from.DefaultAlpa;
}

// Returns the complete LUN of an x86 boot device, of which the x86 settings contain only the low byte. If the EFI
// settings already have the device, perhaps at another position, the LUN comes from there. `efi` contains the EFI
// settings before the copy.
uint64_t findCompleteLun(const RM_BOOT_PARAMS_X86& x86, size_t position, const RM_BOOT_PARAMS_EFI& efi)
{
    const RM_BOOT_DEVICE_X86& device = x86.BootDevices[position];
    const auto looksTheSame = [&](const auto& other) {
        const bool hasWwpn = device.TargetWwpn != HBA_NAME{};
        return other.TargetWwpn == device.TargetWwpn && (hasWwpn || other.TargetDid == device.TargetDid) &&
               uint8_t(other.Lun) == uint8_t(device.Lun);
    };
    // Disks of one target look the same if their LUNs have the same low byte. They keep their order. But if such a disk
    // was added or removed, it is not clear which of them have moved. Then only the same position counts.
    const std::span devices(x86.BootDevices);
    if (std::ranges::count_if(devices, looksTheSame) != std::ranges::count_if(efi.BootDevices, looksTheSame))
        return looksTheSame(efi.BootDevices[position]) ? efi.BootDevices[position].Lun : device.Lun;
    const auto precedingCount = std::ranges::count_if(devices.first(position), looksTheSame);
    auto entries = efi.BootDevices | std::views::filter(looksTheSame) | std::views::drop(precedingCount);
    return entries.front().Lun;
}

void copyBootDevicesToEfi(const RM_BOOT_PARAMS_X86& x86, RM_BOOT_PARAMS_EFI& efi)
{
    const RM_BOOT_PARAMS_EFI former = efi;
    for (size_t i = 0; i < BOOT_DEVICE_COUNT; ++i) {
        const RM_BOOT_DEVICE_X86& device = x86.BootDevices[i];
        RM_BOOT_DEVICE_EFI& entry = efi.BootDevices[i];
        const bool hasSameWwpn = entry.TargetWwpn == device.TargetWwpn;
        const bool haveNoWwpn = hasSameWwpn && device.TargetWwpn == HBA_NAME{};
        // The host may boot from a device that has only a D_ID, and that the setup program of the adapter has set only
        // for EFI. So an empty x86 entry does not delete it.
        if (haveNoWwpn && entry.TargetDid != 0 && device.TargetDid == 0)
            continue;
        // The D_ID is the address of the target in the fabric. If the WWPN is still the same, the address in the EFI
        // settings remains valid, and is not replaced.
        if (!hasSameWwpn || haveNoWwpn)
            entry.TargetDid = device.TargetDid;
        entry.TargetWwpn = device.TargetWwpn;
        entry.Lun = findCompleteLun(x86, i, former);
    }
}

// After a write of x86 settings, copies the boot devices and the settings of copySettingsThatX86AndEfiShare() to the
// EFI settings on the adapter. Returns false if this fails.
bool copyX86SettingsToEfi(int board, const RM_BOOT_PARAMS_X86& x86)
{
    RegionImages images;  // only region 10 is needed here
    if (readEfiSettingsRegion(board, images) != RM_STATUS_OK)
        return false;
    RM_BOOT_PARAMS_EFI efi;
    BFS_BuildBootStructEFI(board, &images.region0, images.region10, images.bootState, &efi);
    copySettingsThatX86AndEfiShare(x86, efi);
    copyBootDevicesToEfi(x86, efi);
    return writeEfiSettingsRegions(board, efi) == RM_STATUS_OK;
}

// After a write of EFI settings, copies the boot devices and the settings of copySettingsThatX86AndEfiShare() to the
// x86 settings on the adapter. Returns false if this fails.
bool copyEfiSettingsToX86(int board, const RM_BOOT_PARAMS_EFI& efi)
{
    RegionImages images;  // only the regions 8 and 9 are needed here
    if (readX86SettingsRegions(board, images) != RM_STATUS_OK)
        return false;
    RM_BOOT_PARAMS_X86 x86;
    BFS_BuildBootStructX86(board, &images.region0, images.region8, images.region9, images.bootState, &x86);
    copySettingsThatX86AndEfiShare(efi, x86);
    for (size_t i = 0; i < BOOT_DEVICE_COUNT; ++i) {
        const RM_BOOT_DEVICE_EFI& device = efi.BootDevices[i];
        const auto lowByteOfLun = uint8_t(device.Lun);  // the x86 settings have space for only one byte
        x86.BootDevices[i] = {device.TargetWwpn, device.TargetDid, lowByteOfLun};
    }
    return writeX86SettingsRegions(board, x86) == RM_STATUS_OK;
}

// Writes the setting FABLEnabled: whether the fabric assigns the boot LUN.
RM_STATUS writeFabricAssignedBootLunEnabled(int board, const RM_BOOT_PARAM& item)
{
    if (!supportsFabricAssignedBootLun(board) || item.Value == BOOT_NOT_APPLICABLE)
        return RM_STATUS_OK;
    const uint32_t enabled = item.Value != 0;
    return SC_CommonSetFeature(board, SLI_FEATURE_EFI_BOOT, sizeof enabled, &enabled);
}

RM_STATUS writeX86BootSettings(int board, const RM_BOOT_PARAMS_X86& params)
{
    if (const RM_STATUS failed = writeX86SettingsRegions(board, params))
        return failed;
    // Adapters of the Silvar family are an exception: they keep the state of their boot code and their EFI settings.
    // The reason is unknown.
    if (uint32_t family = 0; IsSilvar(board, &family))
        return RM_STATUS_OK;
    if (const RM_STATUS failed = BFS_UpdateWakeupParams(board, params.AdapterBootEnabled.Value))
        return failed;
    // The host should boot from the same devices with the x86 BIOS and with EFI.
    return copyX86SettingsToEfi(board, params) ? RM_STATUS_OK : RM_STATUS_ERROR_BOOT_SYNC;
}

RM_STATUS writeOpenBootSettings(int board, const RM_BOOT_PARAMS_OB& params)
{
    uint8_t image[REGION_SIZE_BOOT_OB];
    BFS_BuildConfigRegion8_OB(&params, image);
    if (const RM_STATUS failed = BFS_WriteConfigRegion8_OB(board, image))
        return failed;
    // The setting AdapterBootEnabled is not stored in region 8. The wake-up record of the adapter says whether the boot
    // code is enabled.
    return BFS_UpdateWakeupParams(board, params.AdapterBootEnabled.Value);
}

// Writes EFI settings, and NVMe devices if `nvme` is not null. If the boot code cannot be enabled or disabled, returns
// this failure only after all other writes.
RM_STATUS writeEfiSettingsAndNvmeDevices(int board, const RM_BOOT_PARAMS_EFI& params, const EFI_NVME_STRUCT* nvme)
{
    if (const RM_STATUS failed = writeEfiSettingsRegions(board, params))
        return failed;
    const RM_STATUS bootCodeStatus = BFS_UpdateWakeupParams(board, params.AdapterBootEnabled.Value);
    if (const RM_STATUS failed = writeFabricAssignedBootLunEnabled(board, params.FABLEnabled))
        return failed;
    // The host should boot from the same devices with the x86 BIOS and with EFI.
    if (!copyEfiSettingsToX86(board, params))
        return RM_STATUS_ERROR_BOOT_SYNC;
    if (nvme) {
        // The adapter stores the port names of the devices in another byte order. So convert the names first.
        EFI_NVME_STRUCT object;
        BFS_BuildEfiNvmeStruct(board, nvme, &object);
        if (const RM_STATUS failed = BFS_WriteEfiNvmeStruct(board, &object))
            return failed;
    }
    return bootCodeStatus;
}

RM_STATUS writeEfiBootSettings(int board, const RM_BOOT_PARAMS_EFI& params)
{
    return writeEfiSettingsAndNvmeDevices(board, params, nullptr);
}

RM_STATUS writeEfiAndNvmeBootSettings(int board, const RM_BOOT_PARAMS_EFI_V2& params)
{
    bool hasNvme;
    if (const RM_STATUS failed = readNvmeBootSupport(board, hasNvme))
        return failed;
    return writeEfiSettingsAndNvmeDevices(board, params.Efi, hasNvme ? &params.Nvme : nullptr);
}

// ---- Checks before reading and writing

// Checks whether the boot settings can be accessed. If `record` is null (to print regions or to write defaults), the
// port need not support booting.
RM_STATUS checkBootSettingsAccess(int board, const void* record)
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

// Reads the settings into `record`. If `record` is null, prints the content of the flash regions with the settings.
template <typename Record>
RM_STATUS readSettingsOrPrintRegionsIfNull(int board, Record* record, RM_STATUS (*read)(int, Record&),
                                           RM_STATUS (*print)(int))
{
    if (const RM_STATUS refused = checkBootSettingsAccess(board, record))
        return refused;
    return record ? read(board, *record) : print(board);
}

// Acquires the port's semaphore, and writes the settings in `record`. If `record` is null, writes the
// default settings instead.
template <typename Record>
RM_STATUS writeSettingsOrDefaultsIfNull(int board, const Record* record, RM_STATUS (*write)(int, const Record&),
                                        RM_STATUS (*writeDefaults)(int), const char* caller = __builtin_FUNCTION())
{
    if (const RM_STATUS refused = checkBootSettingsAccess(board, record))
        return refused;
    const PortLock lock(board, caller);
    if (!lock)
        return lock.status();
    return record ? write(board, *record) : writeDefaults(board);
}

}  // namespace

RM_STATUS CRM_GetBootParamsX86(int board, RM_BOOT_PARAMS_X86* params)
{
    return readSettingsOrPrintRegionsIfNull(board, params, readX86BootSettings, XLRM_GetBootParamsX86Raw);
}

RM_STATUS CRM_GetBootParamsOB(int board, RM_BOOT_PARAMS_OB* params)
{
    return readSettingsOrPrintRegionsIfNull(board, params, readOpenBootSettings, XLRM_GetBootParamsOBRaw);
}

RM_STATUS CRM_GetBootParamsEFI(int board, RM_BOOT_PARAMS_EFI* params)
{
    return readSettingsOrPrintRegionsIfNull(board, params, readEfiBootSettings, XLRM_GetBootParamsEFIRaw);
}

RM_STATUS CRM_GetBootParamsEFI_V2(int board, RM_BOOT_PARAMS_EFI_V2* params)
{
    printEntry(" Board=%u, pBootStruct=%p", board, params);
    return readSettingsOrPrintRegionsIfNull(board, params, readEfiAndNvmeBootSettings, XLRM_GetBootParamsEFIRaw_V2);
}

// The functions with "Init" in their names write the default settings.
RM_STATUS CRM_SetBootParamsX86(int board, const RM_BOOT_PARAMS_X86* params)
{
    return writeSettingsOrDefaultsIfNull(board, params, writeX86BootSettings, XLRM_SetBootParamsX86Init);
}

RM_STATUS CRM_SetBootParamsOB(int board, const RM_BOOT_PARAMS_OB* params)
{
    return writeSettingsOrDefaultsIfNull(board, params, writeOpenBootSettings, XLRM_SetBootParamsOBInit);
}

RM_STATUS CRM_SetBootParamsEFI(int board, const RM_BOOT_PARAMS_EFI* params)
{
    return writeSettingsOrDefaultsIfNull(board, params, writeEfiBootSettings, XLRM_SetBootParamsEFIInit);
}

RM_STATUS CRM_SetBootParamsEFI_V2(int board, const RM_BOOT_PARAMS_EFI_V2* params)
{
    printEntry(" Board=%u, pBootStruct=%p", board, params);
    return writeSettingsOrDefaultsIfNull(board, params, writeEfiAndNvmeBootSettings, XLRM_SetBootParamsEFIInit_V2);
}
