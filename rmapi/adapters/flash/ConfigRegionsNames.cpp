// Reads and writes two regions: region 0 with the names of the port, and region 4, which says whether the host can boot
// from the adapter.
#include <algorithm>

#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/RegionMailbox.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/boot/BootSwitch.h"
#include "rmapi/config/port/FwParamFeatures.h"

// ---- Region 0

// Reads the names and the hard AL_PA of the port with the command MBX_READ_NV, and not from region 0.
RM_STATUS BFS_ReadNvParms(int board, NvParams* image)
{
    RegionMailbox mailbox{};
    mailbox.command() = MBX_READ_NV;
    if (const RM_STATUS failed = convertRegionStatus(mailbox.send(board), mailbox))
        return failed;
    memcpy(image, mailbox.data(), sizeof *image);
    return RM_STATUS_OK;
}

// Writes the names and the hard AL_PA of the port.
RM_STATUS BFS_WriteNvParms(int board, const NvParams* image)
{
    // A newer Fibre Channel adapter must always have names. So an empty image is not written.
    constexpr NvParams EMPTY{};
    if (isSli4FcAdapter(board) && memcmp(image, &EMPTY, sizeof EMPTY) == 0)
        return RM_STATUS_ERROR_PARAM_VALUE;
    RegionMailbox mailbox{};
    mailbox.command() = MBX_WRITE_NV;
    memcpy(mailbox.data(), image, sizeof *image);
    return convertRegionStatus(mailbox.send(board), mailbox);
}

static bool hasPortName(const NvParams& image)
{
    return std::any_of(image.wwpn, std::end(image.wwpn), [](uint8_t byte) { return byte != 0; });
}

// Reads the names of the port from region 0. Without this region, reads the names that a newer Fibre Channel adapter is
// using. Volatile names must not be written to flash.
static RM_STATUS readNvParams(int board, NvParams& image, bool& namesMayBeVolatile)
{
    namesMayBeVolatile = false;
    if (IsDrusselUsingBoardNum(board))  // converged adapters do not have this region, so the image does not change
        return RM_STATUS_OK;
    const RM_STATUS status = readWholeRegion(board, REGION_NV_PARAMS, &image, sizeof image, sizeof image);
    const bool isAbsent = status == RM_STATUS_ERROR_NOT_SUPPORTED || status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED ||
                          (status == RM_STATUS_OK && !hasPortName(image));
    namesMayBeVolatile = isAbsent && isSli4FcAdapter(board);
    return namesMayBeVolatile ? BFS_ReadNvParms(board, &image) : status;
}

// Reads the names and the hard AL_PA of the port.
RM_STATUS BFS_ReadConfigRegion0(int board, NvParams* image)
{
    bool namesMayBeVolatile;  // matters only if the names are written to the flash
    return readNvParams(board, *image, namesMayBeVolatile);
}

// Stores the names in the image, in the byte order of the adapter.
static void copyNamesToNvParams(int board, const HBA_NAME& wwpn, const HBA_NAME& wwnn, NvParams& image)
{
    const bool sli4 = RizIsSli4(board);
    const HBA_NAME port = convertWwnByteOrder(sli4, &wwpn), node = convertWwnByteOrder(sli4, &wwnn);
    memcpy(image.wwpn, &port, sizeof port);
    memcpy(image.wwnn, &node, sizeof node);
}

// Fills an image for region 0 with the current port name, and with a node name that is derived from it.
void BFS_InitConfigRegion0Data(int board, NvParams* image)
{
    constexpr uint8_t NODE_NAME_FORMAT = 0x20;
    // The option FILLBYTE in rm.conf defines the value of all bytes that are not set below.
    memset(image, Options.fillByte, sizeof *image);
    HBA_NAME wwpn;
    if (IsDrusselUsingBoardNum(board))  // converged adapters store their names elsewhere, and never use this image
        return;
    if (RizGetWwpn(board, &wwpn) != 0)
        return;
    rm_printf("\n Using current wwpn.");
    HBA_NAME wwnn = wwpn;
    wwnn.wwn[0] = NODE_NAME_FORMAT;
    copyNamesToNvParams(board, wwpn, wwnn, *image);
}

// Checks whether the names that the port is using may be written to flash. The image contains these names. Returns
// RM_STATUS_ERROR_REGION_UNREADABLE if they are not the names from the factory, because they may be volatile.
static RM_STATUS checkWwnsAreFromFactory(int board, const NvParams& image)
{
    if (!hasPortName(image))
        return RM_STATUS_OK;
    HBA_NAME wwpn, wwnn;
    if (ReadAdapterWWN(board, RIZ_READ_WWN_DEFAULT, &wwpn, &wwnn) != RM_STATUS_OK)
        return RM_STATUS_ERROR_REGION_UNREADABLE;
    NvParams factory = image;
    copyNamesToNvParams(board, wwpn, wwnn, factory);
    const bool isEqual = memcmp(&factory, &image, sizeof image) == 0;
    return isEqual ? RM_STATUS_OK : RM_STATUS_ERROR_REGION_UNREADABLE;
}

RM_STATUS fillDefaultNvParams(int board, NvParams& image)
{
    BFS_InitConfigRegion0Data(board, &image);
    if (IsDrusselUsingBoardNum(board))  // converged adapters do not have this region, so the image contains no names
        return RM_STATUS_OK;
    return checkWwnsAreFromFactory(board, image);
}

// Creates an image that the caller can write to region 0, to change the hard AL_PA of the port. The image also contains
// the names of the port.
RM_STATUS BFS_BuildConfigRegion0(int board, uint8_t alPa, NvParams* image)
{
    *image = {};
    bool namesMayBeVolatile;
    RM_STATUS status = readNvParams(board, *image, namesMayBeVolatile);
    if (status == RM_STATUS_OK && namesMayBeVolatile)
        status = checkWwnsAreFromFactory(board, *image);
    // The caller can write the image even if the region was never written. So the image needs the AL_PA after
    // RM_STATUS_ERROR_REGION_NOT_INITIALIZED too.
    if (status == RM_STATUS_OK || status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED)
        image->alPa = alPa;
    return status;
}

// Writes the names and the hard AL_PA of the port. Creates region 0 if it is missing.
RM_STATUS BFS_WriteConfigRegion0(int board, const NvParams* image)
{
    constexpr uint32_t REGION_LENGTH = 60;  // NvParams is only the first part of the region
    if (IsDrusselUsingBoardNum(board))      // converged adapters do not have this region
        return RM_STATUS_OK;
    HBA_NAME port;
    if (const int failed = RizGetWwpn(board, &port))
        return static_cast<RM_STATUS>(failed);

    // If the fabric has assigned the name of the port, the image can contain this name, which must not get into the
    // flash. So write the names that the flash already contains.
    NvParams written = *image;
    uint8_t fromFabric = 0;
    if (CRM_GetFwParamFaPwwn(port, &fromFabric) == RM_STATUS_OK && fromFabric) {
        HBA_NAME wwpn, wwnn;
        if (ReadAdapterWWN(board, RIZ_READ_WWN_NON_VOLATILE, &wwpn, &wwnn) != RM_STATUS_OK)
            return RM_STATUS_ERROR_REGION_UNREADABLE;
        copyNamesToNvParams(board, wwpn, wwnn, written);
    }
    const RM_STATUS status = BFS_WriteNvParms(board, &written);
    if (status != RM_STATUS_ERROR_REGION_NOT_INITIALIZED)
        return status;
    if (const RM_STATUS failed = BFS_ReconstructRegion(board, REGION_NV_PARAMS, REGION_LENGTH))
        return failed;
    return BFS_WriteNvParms(board, &written);
}

// Changes the hard AL_PA of the port, which region 0 contains together with the names of the port.
RM_STATUS BFS_UpdateConfigRegion0(int board, uint8_t alPa)
{
    NvParams image{};
    bool namesMayBeVolatile;
    const RM_STATUS status = readNvParams(board, image, namesMayBeVolatile);
    if (status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED || status == RM_STATUS_ERROR_REGION_MISSING) {
        // There are no names in the flash yet. So use the current names of the port, unless they may be volatile.
        if (const RM_STATUS failed = fillDefaultNvParams(board, image))
            return alPa ? failed : RM_STATUS_OK;  // without this region, there is no hard AL_PA to remove
        // The region must exist before it is written. The result is ignored: BFS_WriteConfigRegion0() tries to create a
        // missing region once more, and returns the failure.
        BFS_ReconstructRegion(board, REGION_NV_PARAMS, sizeof image);
    } else {
        if (status != RM_STATUS_OK || image.alPa == alPa)
            return status;
        // The AL_PA can be written only together with the names. Volatile names must not get into the flash.
        if (namesMayBeVolatile)
            if (const RM_STATUS failed = checkWwnsAreFromFactory(board, image))
                return failed;
    }
    image.alPa = alPa;
    return BFS_WriteConfigRegion0(board, &image);
}

// ---- Region 4

RM_STATUS BFS_ReadWakeupParams(int board, void* image)
{
    constexpr size_t BOOT_PROGRAM = 14;  // offset of a byte that is not 0 if the host can boot from the adapter
    constexpr uint8_t BOOTS = 255;
    if (IsDrusselUsingBoardNum(board))  // converged adapters store this setting elsewhere
        return RM_STATUS_OK;
    if (!isSli4FcAdapter(board))
        return readWholeRegion(board, REGION_WAKEUP, image, REGION_SIZE_WAKEUP, REGION_SIZE_WAKEUP);
    // Newer Fibre Channel adapters have no wake-up record, but a command that reads the boot setting.
    uint8_t enabled = 0;
    const RM_STATUS status = SC_PerformCommonGetBootConfig(board, &enabled);
    if (status == RM_STATUS_OK && enabled)
        static_cast<uint8_t*>(image)[BOOT_PROGRAM] = BOOTS;
    return status;
}

// Enables or disables booting from the adapter. Before booting is enabled, the expansion ROM is made visible to the
// host, because it contains the boot code.
static RM_STATUS enableOrDisableBooting(int board, int enable)
{
    uint8_t enabled = 0;
    if (const RM_STATUS failed = SC_PerformCommonGetBootConfig(board, &enabled))
        return failed;
    if (enable) {
        if (const RM_STATUS failed = makeBootRomVisibleToHost(board))
            return failed;
    }
    return enabled == enable ? RM_STATUS_OK : SC_PerformCommonSetBootConfig(board, static_cast<uint32_t>(enable));
}

// Enables or disables booting from the adapter. An older adapter stores this setting in its wake-up record. The caller
// must hold the semaphore of the port.
RM_STATUS BFS_UpdateWakeupParams(int board, int enable)
{
    uint32_t family = 0;
    if (IsDrusselUsingBoardNum(board) || IsSilvar(board, &family))  // they have no such setting
        return RM_STATUS_OK;
    if (isSli4FcAdapter(board))
        return enableOrDisableBooting(board, enable);
    HBA_NAME port;
    if (const int failed = RizGetWwpn(board, &port))
        return static_cast<RM_STATUS>(failed);
    return setBootBiosStateOfLockedPort(port, static_cast<uint32_t>(enable));
}
