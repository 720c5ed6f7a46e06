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

// Reads the x86 boot devices, and the x86 settings that neither region 0 nor the boot state contains.
RM_STATUS readX86BootDevices(int board, RM_BOOT_PARAMS_X86& x86)
{
    RegionImages images;  // only the regions 8 and 9 are needed here
    if (const RM_STATUS failed = readX86SettingsRegions(board, images))
        return failed;
    return BFS_BuildBootStructX86(board, &images.region0, images.region8, images.region9, images.bootState, &x86);
}

// Copies a boot device of the x86 settings to its entry in the EFI settings. `former` is the x86 device before the
// write. It shows what the caller has changed.
void copyBootDeviceToEfi(const RM_BOOT_DEVICE_X86& former, const RM_BOOT_DEVICE_X86& from, RM_BOOT_DEVICE_EFI& to)
{
    const bool hasWwpn = from.TargetWwpn != HBA_NAME{}, hasSameWwpn = to.TargetWwpn == from.TargetWwpn;
    const bool isTargetChanged =
        from.TargetWwpn != former.TargetWwpn || (!hasWwpn && from.TargetDid != former.TargetDid);
    const bool isLunChanged = isTargetChanged || from.Lun != former.Lun;

    // The D_ID is the address of the target in the fabric. If the WWPN is still the same, the address in the EFI
    // settings remains valid, and is not replaced. But without a WWPN, only the D_ID identifies the target. Then the
    // x86 settings can contain an outdated D_ID, and the EFI settings the right one. So copy it only if it has changed.
    bool isNewTarget = !hasSameWwpn;
    if (hasSameWwpn && !hasWwpn) {
        const bool isRemoved = former.TargetWwpn == HBA_NAME{} && former.TargetDid != 0;
        if (from.TargetDid == 0 && !isRemoved)
            return;  // keeps a device that only the EFI settings contain, and that has only a D_ID
        isNewTarget = isTargetChanged || to.TargetDid == 0;
    }
    if (isNewTarget) {
        to.TargetWwpn = from.TargetWwpn;
        to.TargetDid = from.TargetDid;
    }
    // The x86 settings contain only the low byte of a LUN. If this byte is the same, the EFI settings keep their LUN,
    // which can be larger. They also keep it if it belongs to another D_ID.
    const bool isLunOutdated = (hasWwpn || to.TargetDid == from.TargetDid) && uint8_t(to.Lun) != from.Lun;
    if (isNewTarget || isLunChanged || isLunOutdated)
        to.Lun = from.Lun;
}

// Returns true if an entry of the x86 or EFI settings contains this device, as far as the x86 settings can show it:
// they contain only the low byte of a LUN.
template <typename Device>
bool isSameDevice(const RM_BOOT_DEVICE_X86& device, const Device& other)
{
    const bool hasWwpn = device.TargetWwpn != HBA_NAME{};
    return other.TargetWwpn == device.TargetWwpn && (hasWwpn || other.TargetDid == device.TargetDid) &&
           uint8_t(other.Lun) == uint8_t(device.Lun);
}

// Returns the EFI entry that an x86 boot device had before the write, perhaps at another position. Returns null if the
// device is new, or if its entry is not clear. `former` contains the x86 devices before the write.
const RM_BOOT_DEVICE_EFI* findFormerEfiEntry(const RM_BOOT_PARAMS_X86& former, const RM_BOOT_PARAMS_EFI& formerEfi,
                                             const RM_BOOT_PARAMS_X86& x86, size_t position)
{
    const RM_BOOT_DEVICE_X86& device = x86.BootDevices[position];
    const auto isSame = [&](const auto& other) { return isSameDevice(device, other); };
    const bool isUsed = device.TargetWwpn != HBA_NAME{} || device.TargetDid != 0;
    // A device that only EFI had is new for the x86 settings. But an earlier write can have failed after region 8, and
    // so have replaced only the first x86 device. The EFI settings still contain the former one.
    const bool isFirstReplaced = isSameDevice(x86.BootDevices[0], former.BootDevices[0]);
    const bool isNew =
        std::ranges::none_of(former.BootDevices, isSame) && !(isFirstReplaced && isSame(formerEfi.BootDevices[0]));
    // Disks of one target look the same in the x86 settings if their LUNs have the same low byte. They keep their
    // order. But if the caller has added or removed such a disk, it is not clear which of them have moved.
    const std::span devices(x86.BootDevices);
    if (!isUsed || isNew ||
        std::ranges::count_if(devices, isSame) != std::ranges::count_if(formerEfi.BootDevices, isSame))
        return nullptr;
    const auto precedingCount = std::ranges::count_if(devices.first(position), isSame);
    auto entries = formerEfi.BootDevices | std::views::filter(isSame) | std::views::drop(precedingCount);
    return &entries.front();
}

// After a write of x86 settings, copies the boot devices and the settings of copySettingsThatX86AndEfiShare() to the
// EFI settings on the adapter. `former` contains the x86 boot devices before the write. Returns false if this fails.
bool copyX86SettingsToEfi(int board, const RM_BOOT_PARAMS_X86& former, const RM_BOOT_PARAMS_X86& x86)
{
    RegionImages images;  // only region 10 is needed here
    if (readEfiSettingsRegion(board, images) != RM_STATUS_OK)
        return false;
    RM_BOOT_PARAMS_EFI efi;
    BFS_BuildBootStructEFI(board, &images.region0, images.region10, images.bootState, &efi);
    copySettingsThatX86AndEfiShare(x86, efi);
    const RM_BOOT_PARAMS_EFI formerEfi = efi;
    for (size_t i = 0; i < BOOT_DEVICE_COUNT; ++i) {
        // The entry contains the complete LUN of the device. The x86 settings contain only the low byte.
        if (const RM_BOOT_DEVICE_EFI* entry = findFormerEfiEntry(former, formerEfi, x86, i))
            efi.BootDevices[i] = *entry;
        else
            copyBootDeviceToEfi(former.BootDevices[i], x86.BootDevices[i], efi.BootDevices[i]);
    }
    return writeEfiSettingsRegions(board, efi) == RM_STATUS_OK;
}

// After a write of EFI settings, copies the boot devices and the settings of copySettingsThatX86AndEfiShare() to the
// x86 settings on the adapter. Returns false if this fails.
bool copyEfiSettingsToX86(int board, const RM_BOOT_PARAMS_EFI& efi)
{
    RM_BOOT_PARAMS_X86 x86;
    if (readX86BootDevices(board, x86) != RM_STATUS_OK)
        return false;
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
    RM_BOOT_PARAMS_X86 former;
    const bool areFormerDevicesKnown = readX86BootDevices(board, former) == RM_STATUS_OK;
    if (const RM_STATUS failed = writeX86SettingsRegions(board, params))
        return failed;
    // Adapters of the Silvar family are an exception: they keep the state of their boot code and their EFI settings.
    // The reason is unknown.
    if (uint32_t family = 0; IsSilvar(board, &family))
        return RM_STATUS_OK;
    if (const RM_STATUS failed = BFS_UpdateWakeupParams(board, params.AdapterBootEnabled.Value))
        return failed;
    // The host should boot from the same devices with the x86 BIOS and with EFI.
    const bool isCopied = areFormerDevicesKnown && copyX86SettingsToEfi(board, former, params);
    return isCopied ? RM_STATUS_OK : RM_STATUS_ERROR_BOOT_SYNC;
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
