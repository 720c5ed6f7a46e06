// Boot settings for OpenBoot. They are stored in region 8, like the settings for the x86 BIOS. Therefore an adapter can
// have only one of these two kinds.
#include <algorithm>
#include <cstring>

#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/config/boot/BootFromSan.h"
#include "rmapi/config/boot/BootItems.h"
#include "rmapi/config/boot/BootRules.h"

namespace {

using OpenBoot = RM_BOOT_PARAMS_OB;

// The adapter stores the OpenBoot settings in region 8 of its flash. These are the offsets of the settings in this
// region.
constexpr uint8_t FLAGS = 4, ALPA = 8, BOOT_ENABLED = 9, TOPOLOGY_CODE = 10, SFS_ENABLED = 13, RETRY_TIMER = 16,
                  SPEED_CODE = 37;

constexpr uint32_t NO_CODE = 0xFF;  // is stored for a value that has no code
// Each row contains a value of the setting, and the code for this value in region 8.
constexpr CodeTable::Row TOPOLOGY_CODES[] = {{0, 0}, {1, 8}, {2, 1}, {3, 4}};
constexpr CodeTable SPEED{SPEED_CODES, NO_CODE, BOOT_NOT_APPLICABLE},
    TOPOLOGY{TOPOLOGY_CODES, NO_CODE, BOOT_NOT_APPLICABLE};

constexpr BootSetting<OpenBoot> SETTINGS[] = {
    {&OpenBoot::AdapterBootEnabled, ON_OR_OFF},
    {&OpenBoot::BootFromSanEnabled, ON_OR_OFF, flagAt(BOOT_ENABLED, BYTE_MASK)},
    {&OpenBoot::LinkSpeed, SPEED_LIMITS, codeAt(SPEED_CODE, BYTE_MASK, SPEED)},
    {&OpenBoot::Topology, TOPOLOGY_LIMITS, codeAt(TOPOLOGY_CODE, BYTE_MASK, TOPOLOGY)},
    {&OpenBoot::DefaultAlpa, LOOP_ADDRESS_LIMITS, numberAt(ALPA, BYTE_MASK)},
    {&OpenBoot::PlogiRetryTimer, FOUR_CHOICES, numberAt(RETRY_TIMER, BYTE_MASK)},
    {&OpenBoot::SfsEnabled, ON_OR_OFF, flagAt(SFS_ENABLED, BYTE_MASK)},
};

// The fields that describe the boot device.
constexpr ImageField HAS_DEVICE = flagAt(FLAGS, 0x4), HAS_DID = flagAt(FLAGS, 0x80), HAS_WWPN = flagAt(FLAGS, 0x100);
constexpr ImageField TARGET_ID = numberAt(11, 0xFFFF), LUN = numberAt(25, BYTE_MASK), DID = numberAt(26, DID_MASK);
constexpr size_t WWPN = 17, LONG_LUN = 29;  // offsets in region 8 of the flash

bool isBootDeviceValid(const OpenBoot& params)
{
    // Region 8 contains only the low byte of `Lun`, which would be the number of another disk. But the boot code can
    // find the disk if `EightByteLun` contains the complete LUN.
    const bool hasLongLun = std::ranges::any_of(params.EightByteLun, [](uint8_t byte) { return byte != 0; });
    // Front ends can write a LUN of -1, which is stored as 0xFF.
    constexpr auto MINUS_ONE = uint32_t(-1);
    // Without a target, there is no boot device, so the LUN does not matter.
    const bool isUsed = params.TargetDid != 0 || params.TargetWwpn != HBA_NAME{};
    const bool isLunValid = params.Lun <= LUN.mask || params.Lun == MINUS_ONE || hasLongLun || !isUsed;
    return isLunValid && isValidDid(params.TargetDid) && params.TargetId <= TARGET_ID.mask;
}

}  // namespace

// Clears the record, and fills in the default, the minimum and the maximum of each setting.
void BFS_InitBootStructOB(OpenBoot* params)
{
    clearSettingsAndSetLimits(*params, SETTINGS);
}

// Converts the image of region 8 into a record of OpenBoot settings. `bootState` says whether the boot code is enabled.
RM_STATUS BFS_BuildBootStructOB(int board, const uint8_t* region8, const uint8_t* bootState, OpenBoot* params)
{
    BFS_InitBootStructOB(params);
    if (hasSignature(region8, gSigRegion8_OB)) {
        loadSettingsFromImage(*params, SETTINGS, region8);
        memcpy(&params->TargetWwpn, region8 + WWPN, sizeof params->TargetWwpn);
        memcpy(params->EightByteLun, region8 + LONG_LUN, sizeof params->EightByteLun);
        params->TargetDid = uint32_t(DID.load(region8));
        params->Lun = uint32_t(LUN.load(region8));
        params->TargetId = uint32_t(TARGET_ID.load(region8));
    }
    if (supportsOnlyPointToPoint(board))
        params->Topology.Value = TOPOLOGY_POINT_TO_POINT;
    setBootStateAndMarkUnsupportedSettings(*params, board, bootState);
    if (IsDrusselUsingBoardNum(board))  // true for all converged adapters
        params->DefaultAlpa.Value = BOOT_NOT_APPLICABLE;
    return RM_STATUS_OK;
}

// Converts OpenBoot settings into the image of region 8.
RM_STATUS BFS_BuildConfigRegion8_OB(const OpenBoot* params, uint8_t* image)
{
    initRegionImageWithSignature(image, REGION_SIZE_BOOT_OB, gSigRegion8_OB);
    storeSettingsInImage(*params, SETTINGS, image);
    memcpy(image + WWPN, &params->TargetWwpn, sizeof params->TargetWwpn);
    memcpy(image + LONG_LUN, params->EightByteLun, sizeof params->EightByteLun);
    DID.storeInImage(image, int32_t(params->TargetDid));
    LUN.storeInImage(image, int32_t(params->Lun));
    TARGET_ID.storeInImage(image, int32_t(params->TargetId));

    const bool hasWwpn = params->TargetWwpn != HBA_NAME{}, hasDid = params->TargetDid != 0;
    HAS_WWPN.storeInImage(image, hasWwpn);
    HAS_DID.storeInImage(image, hasDid);
    HAS_DEVICE.storeInImage(image, hasWwpn || hasDid);
    return RM_STATUS_OK;
}

RM_STATUS BFS_ValidateBootParamsOB(HBA_NAME port, const OpenBoot* params)
{
    if (!areValidSettings(*params, SETTINGS) || !isBootDeviceValid(*params))
        return RM_STATUS_ERROR_PARAM_VALUE;
    return checkLinkSettings(port, *params);
}
