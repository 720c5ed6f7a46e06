// Boot settings for the x86 BIOS. The adapter stores the settings and the first boot device in region 8, and the other
// seven boot devices in region 9.
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/config/boot/BootFromSan.h"
#include "rmapi/config/boot/BootItems.h"
#include "rmapi/config/boot/BootRules.h"

namespace {

using X86 = RM_BOOT_PARAMS_X86;

// The adapter stores the x86 settings in region 8 of its flash. These are the offsets of the settings in this region.
constexpr uint8_t FLAGS = 4, MORE_FLAGS = 9, RETRY_TIMER = 16, FIRST_DEVICE = 17, SPEED_CODE = 37;
constexpr size_t OTHER_DEVICES = 4;  // offset in region 9

// These flags tell the BIOS which other fields are valid.
constexpr ImageField HAS_ALPA = flagAt(FLAGS, 0x1), ALWAYS_SET = flagAt(FLAGS, 0x2), HAS_TIMER = flagAt(FLAGS, 0x40),
                     FIRST_HAS_DID = flagAt(FLAGS, 0x80), FIRST_HAS_WWPN = flagAt(FLAGS, 0x100),
                     HAS_OTHER_DEVICES = flagAt(FLAGS, 0x200), HAS_DEVICES = flagAt(FLAGS, 0x400);
// The loop address of the port. The BIOS reads the address from this field, but this library reads it from region 0.
constexpr ImageField ALPA = numberAt(8, BYTE_MASK);

// Each row contains a value of the setting, and the code for this value in region 8.
constexpr CodeTable::Row TOPOLOGY_CODES[] = {{0, 0}, {1, 0x08}, {2, 0x0C}, {3, 0x04}};
constexpr CodeTable::Row TIMER_CODES[] = {{1, 1}, {2, 2}, {3, 4}};
constexpr CodeTable SPEED{SPEED_CODES}, TOPOLOGY{TOPOLOGY_CODES}, TIMER{TIMER_CODES};

constexpr BootSetting<X86> SETTINGS[] = {
    {&X86::AdapterBootEnabled, ON_OR_OFF},
    {&X86::BootFromSanEnabled, ON_OR_OFF, flagAt(MORE_FLAGS, 0x01)},
    {&X86::LinkSpeed, SPEED_LIMITS, codeAt(SPEED_CODE, UINT32_MAX, SPEED)},
    {&X86::Topology, TOPOLOGY_LIMITS, codeAt(MORE_FLAGS, 0x0C, TOPOLOGY)},
    {&X86::AutoBootSectorEnabled, ON_OR_OFF, flagAt(FLAGS, 0x4000)},
    {&X86::AutoScan, FOUR_CHOICES, numberAt(MORE_FLAGS, 0x60)},
    {&X86::DefaultAlpa, LOOP_ADDRESS_LIMITS},
    {&X86::Edd30Enabled, ON_OR_OFF, flagAt(MORE_FLAGS, 0x80)},
    {&X86::EnvVarEnabled, ON_OR_OFF, flagAt(FLAGS, 0x2000)},
    {&X86::PlogiRetryTimer, FOUR_CHOICES, codeAt(RETRY_TIMER, BYTE_MASK, TIMER)},
    {&X86::SpinupDelayEnabled, ON_OR_OFF, flagAt(MORE_FLAGS, 0x10)},
    {&X86::StartUnitCommandEnabled, ON_OR_OFF, flagAt(FLAGS, 0x1000)},
};

// The size of a boot device's entry in the regions 8 and 9, and the places of the fields after its WWPN.
constexpr size_t DEVICE_SIZE = 12;
constexpr ImageField DID = numberAt(8, DID_MASK), LUN = numberAt(11, BYTE_MASK);

// Reads a boot device from its entry in the image of region 8 or 9.
void loadBootDevice(RM_BOOT_DEVICE_X86& device, const uint8_t* entry)
{
    BFS_SwapLEWwpnParam(&device.TargetWwpn, entry);  // copies the WWPN, and converts its byte order
    device.TargetDid = uint32_t(DID.load(entry));
    device.Lun = uint32_t(LUN.load(entry));
}

// Writes a boot device to its entry in the image of region 8 or 9.
void storeBootDevice(const RM_BOOT_DEVICE_X86& device, uint8_t* entry)
{
    BFS_SwapLEWwpnParam(entry, &device.TargetWwpn);  // copies the WWPN, and converts its byte order
    DID.storeInImage(entry, int32_t(device.TargetDid));
    LUN.storeInImage(entry, int32_t(device.Lun));
}

bool isUsed(const RM_BOOT_DEVICE_X86& device)
{
    return device.TargetDid != 0 || device.TargetWwpn != HBA_NAME{};
}

bool isValid(const RM_BOOT_DEVICE_X86& device)
{
    return device.Lun <= LUN.mask && isValidDid(device.TargetDid);
}

}  // namespace

// Clears the record, and fills in the default, the minimum and the maximum of each setting.
void BFS_InitBootStructX86(X86* params)
{
    clearSettingsAndSetLimits(*params, SETTINGS);
}

// Region 0 contains the loop address, region 8 the settings and the first boot device, and region 9 the other boot
// devices.
RM_STATUS BFS_BuildBootStructX86(int board, const NvParams* region0, const uint8_t* region8, const uint8_t* region9,
                                 const uint8_t* bootState, X86* params)
{
    BFS_InitBootStructX86(params);
    params->DefaultAlpa.Value = region0->alPa;
    if (hasSignature(region8, gSigRegion8_X86)) {
        loadSettingsFromImage(*params, SETTINGS, region8);
        if (!HAS_TIMER.load(region8))
            params->PlogiRetryTimer.Value = 0;
        loadBootDevice(params->BootDevices[0], region8 + FIRST_DEVICE);
    }
    // OpenBoot settings replace region 8, but not region 9. Its devices are still read then, because the EFI settings
    // can contain the same devices: after a read without them, the next write of x86 settings would delete them there.
    if (hasSignature(region9, gSigRegion9)) {
        for (size_t i = 1; i < BOOT_DEVICE_COUNT; ++i)
            loadBootDevice(params->BootDevices[i], region9 + OTHER_DEVICES + (i - 1) * DEVICE_SIZE);
    }
    if (supportsOnlyPointToPoint(board))
        params->Topology.Value = TOPOLOGY_POINT_TO_POINT;
    setBootStateAndMarkUnsupportedSettings(*params, board, bootState);
    return RM_STATUS_OK;
}

// Converts x86 settings into the image of region 8, which also contains the first boot device.
RM_STATUS BFS_BuildConfigRegion8_X86(const X86* params, uint8_t* image)
{
    const std::span devices(params->BootDevices);
    initRegionImageWithSignature(image, REGION_SIZE_BOOT_X86, gSigRegion8_X86);
    storeSettingsInImage(*params, SETTINGS, image);
    ALPA.storeInImage(image, params->DefaultAlpa.Value);
    storeBootDevice(devices[0], image + FIRST_DEVICE);

    ALWAYS_SET.storeInImage(image, true);
    HAS_ALPA.storeInImage(image, params->DefaultAlpa.Value);
    HAS_TIMER.storeInImage(image, params->PlogiRetryTimer.Value);
    FIRST_HAS_DID.storeInImage(image, devices[0].TargetDid != 0);
    FIRST_HAS_WWPN.storeInImage(image, devices[0].TargetWwpn != HBA_NAME{});
    HAS_OTHER_DEVICES.storeInImage(image, std::ranges::any_of(devices.subspan(1), isUsed));
    HAS_DEVICES.storeInImage(image, std::ranges::any_of(devices, isUsed));
    return RM_STATUS_OK;
}

// Creates the content of flash region 9: all boot devices except for the first one, which is in region 8.
RM_STATUS BFS_BuildConfigRegion9(const X86* params, uint8_t* image)
{
    initRegionImageWithSignature(image, REGION_SIZE_BOOT_DEVICES, gSigRegion9);
    for (size_t i = 1; i < BOOT_DEVICE_COUNT; ++i)
        storeBootDevice(params->BootDevices[i], image + OTHER_DEVICES + (i - 1) * DEVICE_SIZE);
    return RM_STATUS_OK;
}

RM_STATUS BFS_ValidateBootParamsX86(HBA_NAME port, const X86* params)
{
    if (!areValidSettings(*params, SETTINGS) || !std::ranges::all_of(params->BootDevices, isValid))
        return RM_STATUS_ERROR_PARAM_VALUE;
    return checkLinkSettings(port, *params);
}
