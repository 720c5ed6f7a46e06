// Boot settings for EFI, which the adapter stores in region 10.
#include <array>
#include <cstring>

#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/config/boot/BootFromSan.h"
#include "rmapi/config/boot/BootItems.h"
#include "rmapi/config/boot/BootRules.h"
#include "rmapi/config/boot/QualifiedNames.h"

namespace {

using Efi = RM_BOOT_PARAMS_EFI;

// The offsets of the settings in region 10 of the adapter.
constexpr uint8_t FLAGS = 196, MAX_LUNS = 200, RETRY_TIMER = 203, TOPOLOGY_CODE = 204, RESET_DELAY = 205,
                  SPEED_CODE = 206;

// Each row contains a value of the setting, and the code for this value in region 10.
constexpr CodeTable::Row USUAL_SPEED_CODES[] = {{1, 1}, {2, 2}, {4, 4}, {4, 3}, {8, 8}, {16, 17}, {32, 20}, {64, 23}};
constexpr CodeTable::Row PELLIX_SPEED_CODES[] = {{1, 1}, {2, 2}, {4, 3}, {8, 4}, {8, 8}, {16, 17}, {32, 20}, {64, 23}};
constexpr CodeTable::Row TOPOLOGY_CODES[] = {{1, 1}, {2, 3}, {3, 2}};
constexpr CodeTable::Row TIMER_CODES[] = {{1, 1}, {2, 2}, {3, 3}};
constexpr CodeTable::Row PATH_CODES[] = {{1, 0x20}};
// If a code contains the bit 0x40, its bits 0x04 and 0x08 have no meaning. So the values 3 and 4 have four codes each.
constexpr CodeTable::Row SCAN_CODES[] = {{1, 0x04}, {2, 0x08}, {3, 0x40}, {3, 0x44}, {3, 0x48},
                                         {3, 0x4C}, {4, 0xC0}, {4, 0xC4}, {4, 0xC8}, {4, 0xCC}};
constexpr CodeTable USUAL_SPEED{USUAL_SPEED_CODES}, PELLIX_SPEED{PELLIX_SPEED_CODES}, TOPOLOGY{TOPOLOGY_CODES},
    TIMER{TIMER_CODES}, PATH{PATH_CODES}, SCAN{SCAN_CODES};

// Creates the table of all settings, with their places in region 10. BootTargetScan can also be 3 or 4, and every value
// of DevicePathSelection except 1 means "off".
constexpr auto createSettingsTable(const CodeTable& speed)
{
    return std::to_array<BootSetting<Efi>>({
        {&Efi::AdapterBootEnabled, ON_OR_OFF},
        {&Efi::BootFromSanEnabled, ON_OR_OFF, flagAt(FLAGS, 0x01)},
        {&Efi::LinkSpeed, SPEED_LIMITS, codeAt(SPEED_CODE, BYTE_MASK, speed)},
        {&Efi::Topology, TOPOLOGY_LIMITS, codeAt(TOPOLOGY_CODE, BYTE_MASK, TOPOLOGY)},
        {&Efi::FABLEnabled, {.max = 1, .acceptsNotApplicable = true}},
        {&Efi::BootTargetScan, {.max = 2, .acceptedMax = 4}, codeAt(FLAGS, 0xCC, SCAN)},
        {&Efi::DefaultAlpa, LOOP_ADDRESS_LIMITS},
        {&Efi::DevicePathSelection, {.max = 1, .acceptedMax = UINT32_MAX}, codeAt(FLAGS, 0x20, PATH)},
        {&Efi::MaxLunsPerTarget, {.max = 4096, .min = 1, .defaultValue = 256}, numberAt(MAX_LUNS, 0xFFFF)},
        {&Efi::PlogiRetryTimer, FOUR_CHOICES, codeAt(RETRY_TIMER, BYTE_MASK, TIMER)},
        {&Efi::ResetDelayTimer, {.max = 255, .acceptsNotApplicable = true}, numberAt(RESET_DELAY, BYTE_MASK)},
    });
}
constexpr auto SETTINGS = createSettingsTable(USUAL_SPEED), PELLIX_SETTINGS = createSettingsTable(PELLIX_SPEED);

// Returns the table that says for each setting where region 10 contains it, and which values are valid. One family of
// adapters has its own codes for the speeds.
BootSettingsTable<Efi> getEfiBootSettingsLayout(int board)
{
    return usesPellixSpeedCodes(board) ? PELLIX_SETTINGS : SETTINGS;
}

// Region 10 also contains a list of boot devices. DEVICES is the offset of this list.
constexpr size_t DEVICES = 4, DEVICE_SIZE = 24;
// The offsets of the fields within the entry of one boot device. The entry begins with the WWPN of the target.
constexpr size_t LUN = 8;
constexpr ImageField DID = numberAt(16, DID_MASK), HAS_WWPN = flagAt(19, 0x01), HAS_DID = flagAt(19, 0x02);

// Reads a boot device from its entry in the image of the adapter's configuration region 10.
void loadBootDevice(RM_BOOT_DEVICE_EFI& device, const uint8_t* entry)
{
    BFS_SwapLEWwpnParam(&device.TargetWwpn, entry);  // copies the WWPN, and converts its byte order
    BFS_SwapEfiLunParam(&device.Lun, entry + LUN);
    device.TargetDid = uint32_t(DID.load(entry));
}

// Writes a boot device to its entry in the image of the adapter's configuration region 10.
void storeBootDevice(const RM_BOOT_DEVICE_EFI& device, uint8_t* entry)
{
    BFS_SwapLEWwpnParam(entry, &device.TargetWwpn);  // copies the WWPN, and converts its byte order
    BFS_SwapEfiLunParam(entry + LUN, &device.Lun);
    DID.storeInImage(entry, int32_t(device.TargetDid));
    HAS_WWPN.storeInImage(entry, device.TargetWwpn != HBA_NAME{});
    HAS_DID.storeInImage(entry, device.TargetDid != 0);
}

bool isBootDeviceValid(const RM_BOOT_DEVICE_EFI& device)
{
    // Region 10 contains only 16 bits of a LUN. For a larger LUN, they would be the number of another disk.
    constexpr uint64_t MAX_LUN = 0xFFFF;
    // Front ends can write a LUN of -1, which is stored as 0xFFFF.
    constexpr uint64_t MINUS_ONE = UINT64_MAX;
    // An entry without a target is not used, so its LUN does not matter.
    const bool isUsed = device.TargetDid != 0 || device.TargetWwpn != HBA_NAME{};
    const bool isLunValid = device.Lun <= MAX_LUN || device.Lun == MINUS_ONE || !isUsed;
    return isLunValid && isValidDid(device.TargetDid);
}

// Checks all settings except for those of the link: the speed, the topology and the loop address.
bool areAllSettingsExceptLinkValid(const Efi& params)
{
    return areValidSettings(params, SETTINGS) && std::ranges::all_of(params.BootDevices, isBootDeviceValid);
}

bool isValid(const EFI_NVME_STRUCT& nvme)
{
    return ON_OR_OFF.allows(nvme.NVME_Enable) && std::ranges::all_of(nvme.BootDevices, [](const auto& device) {
               const bool isTerminated = memchr(device.SubNQN, 0, sizeof device.SubNQN);
               return isTerminated && CRM_ValidateNQN(device.SubNQN) == RM_STATUS_OK;
           });
}

}  // namespace

// Clears the record, and fills in the default, the minimum and the maximum of each setting.
void BFS_InitBootStructEFI(Efi* params)
{
    clearSettingsAndSetLimits(*params, SETTINGS);
}

// Like BFS_InitBootStructEFI(). Also clears the NVMe boot devices.
void BFS_InitBootStructEFI_V2(RM_BOOT_PARAMS_EFI_V2* params)
{
    printEntry(" \n pBootStruct=%p", params);
    *params = {};
    BFS_InitBootStructEFI(&params->Efi);
}

// Converts the images of the adapter's regions 0 (for the loop address) and 10 into a record of EFI settings. bootState
// says whether the boot code is enabled.
RM_STATUS BFS_BuildBootStructEFI(int board, const NvParams* region0, const uint8_t* region10, const uint8_t* bootState,
                                 Efi* params)
{
    BFS_InitBootStructEFI(params);
    params->DefaultAlpa.Value = region0->alPa;
    if (hasSignature(region10, gSigRegion10)) {
        loadSettingsFromImage(*params, getEfiBootSettingsLayout(board), region10);
        if (supportsOnlyPointToPoint(board))
            params->Topology.Value = TOPOLOGY_POINT_TO_POINT;
        for (size_t i = 0; i < BOOT_DEVICE_COUNT; ++i)
            loadBootDevice(params->BootDevices[i], region10 + DEVICES + i * DEVICE_SIZE);
    }
    // Region 10 contains 0 if MaxLunsPerTarget was never written. But 0 is not a valid number of LUNs, so use the
    // default value.
    if (params->MaxLunsPerTarget.Value == 0)
        params->MaxLunsPerTarget.Value = params->MaxLunsPerTarget.Default;
    setBootStateAndMarkUnsupportedSettings(*params, board, bootState);
    if (isDirezov(board) || isZevude(board))  // these families have no reset delay
        params->ResetDelayTimer.Value = BOOT_NOT_APPLICABLE;
    if (IsDrusselUsingBoardNum(board))  // true for all converged adapters
        params->DefaultAlpa.Value = BOOT_NOT_APPLICABLE;
    return RM_STATUS_OK;
}

// Like BFS_BuildBootStructEFI(). The caller must add the NVMe boot devices, because they are not stored in a region.
RM_STATUS BFS_BuildBootStructEFI_V2(int board, const NvParams* region0, const uint8_t* region10,
                                    const uint8_t* bootState, RM_BOOT_PARAMS_EFI_V2* params)
{
    printEntry(" \n Board=%u, pRegion0=%p, pRegion10=%p, pWUP=%p, pBootStruct=%p", board, region0, region10, bootState,
               params);
    BFS_InitBootStructEFI_V2(params);
    return BFS_BuildBootStructEFI(board, region0, region10, bootState, &params->Efi);
}

// Converts EFI settings into the image of region 10.
RM_STATUS BFS_BuildConfigRegion10(int board, const Efi* params, uint8_t* image)
{
    initRegionImageWithSignature(image, REGION_SIZE_EFI, gSigRegion10);
    storeSettingsInImage(*params, getEfiBootSettingsLayout(board), image);
    for (size_t i = 0; i < BOOT_DEVICE_COUNT; ++i)
        storeBootDevice(params->BootDevices[i], image + DEVICES + i * DEVICE_SIZE);
    return RM_STATUS_OK;
}

RM_STATUS BFS_ValidateBootParamsEFI(HBA_NAME port, const Efi* params)
{
    if (!areAllSettingsExceptLinkValid(*params))
        return RM_STATUS_ERROR_PARAM_VALUE;
    return checkLinkSettings(port, *params);
}

RM_STATUS BFS_ValidateBootParamsEFI_V2(HBA_NAME port, const RM_BOOT_PARAMS_EFI_V2* params)
{
    printEntry("");  // prints only the name of this function, without arguments
    if (!areAllSettingsExceptLinkValid(params->Efi) || !isValid(params->Nvme))
        return RM_STATUS_ERROR_PARAM_VALUE;
    return checkLinkSettings(port, params->Efi);
}
