#include "rmapi/config/boot/BootRules.h"

#include <algorithm>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/boot/BootFromSan.h"
#include "rmapi/config/port/PortControl.h"

// ---- Kinds of adapters

bool supportsOnlyPointToPoint(int board)
{
    return isDirezovG6(board) || isZevude(board);
}

bool usesPellixSpeedCodes(int board)
{
    return IsPellixEnterprise(board) || isPellixBlade(board);
}

bool supportsFabricAssignedBootLun(int board)
{
    return RizIsSli4(board);
}

RM_STATUS readNvmeBootSupport(int board, bool& isSupported)
{
    isSupported = false;
    HBA_NAME port;
    // If the name of the port cannot be read, the port counts as a port without NVMe. So the caller can still read and
    // write all other boot settings.
    return RizGetWwpn(board, &port) == RM_STATUS_OK
               ? checkIfFeatureIsSupported(port, FEATURE_NVMEBOOTFROMSAN, isSupported)
               : RM_STATUS_OK;
}

// ---- State of the boot code

// The bytes 12 to 19 of region 4 contain the id of the boot program. All of them are zero if booting is disabled.
constexpr size_t BOOT_PROGRAM = 12, BOOT_PROGRAM_END = 20;

RM_STATUS readBootState(int board, uint8_t* bootState)
{
    // These adapters do not use region 4. Their command returns 1 if booting is enabled, or else 0. isBootEnabled()
    // expects this number in place of the program id.
    if (isDirezovCnaUsingBoardNum(board) && !IsDrusselUsingBoardNum(board))
        return SC_PerformCommonGetBootConfig(board, bootState + BOOT_PROGRAM);
    return BFS_ReadWakeupParams(board, bootState);
}

bool isBootEnabled(int board, const uint8_t* bootState)
{
    // `bootState` contains the id of the boot program, or only zeros if booting is disabled. Converged adapters do not
    // have this id.
    const bool isConverged = IsDrusselUsingBoardNum(board);
    if (!isConverged)
        return std::any_of(bootState + BOOT_PROGRAM, bootState + BOOT_PROGRAM_END,
                           [](uint8_t byte) { return byte != 0; });
    // Users can disable the boot code of a converged adapter only if it belongs to the Direzov family. On all other
    // converged adapters, the boot code is always enabled.
    const bool isConvergedDirezov = isDirezov(board) && !isDirezovFC(board);
    if (!isConvergedDirezov)
        return true;
    uint8_t enabled = 0;
    return SC_PerformCommonGetBootConfig(board, &enabled) == RM_STATUS_OK && enabled;
}

// ---- Addresses in a loop

const uint8_t BFS_ValidAlpaTable[127] = {
    0x00, 0x01, 0x02, 0x04, 0x08, 0x0F, 0x10, 0x17, 0x18, 0x1B, 0x1D, 0x1E, 0x1F, 0x23, 0x25, 0x26, 0x27, 0x29, 0x2A,
    0x2B, 0x2C, 0x2D, 0x2E, 0x31, 0x32, 0x33, 0x34, 0x35, 0x36, 0x39, 0x3A, 0x3C, 0x43, 0x45, 0x46, 0x47, 0x49, 0x4A,
    0x4B, 0x4C, 0x4D, 0x4E, 0x51, 0x52, 0x53, 0x54, 0x55, 0x56, 0x59, 0x5A, 0x5C, 0x63, 0x65, 0x66, 0x67, 0x69, 0x6A,
    0x6B, 0x6C, 0x6D, 0x6E, 0x71, 0x72, 0x73, 0x74, 0x75, 0x76, 0x79, 0x7A, 0x7C, 0x80, 0x81, 0x82, 0x84, 0x88, 0x8F,
    0x90, 0x97, 0x98, 0x9B, 0x9D, 0x9E, 0x9F, 0xA3, 0xA5, 0xA6, 0xA7, 0xA9, 0xAA, 0xAB, 0xAC, 0xAD, 0xAE, 0xB1, 0xB2,
    0xB3, 0xB4, 0xB5, 0xB6, 0xB9, 0xBA, 0xBC, 0xC3, 0xC5, 0xC6, 0xC7, 0xC9, 0xCA, 0xCB, 0xCC, 0xCD, 0xCE, 0xD1, 0xD2,
    0xD3, 0xD4, 0xD5, 0xD6, 0xD9, 0xDA, 0xDC, 0xE0, 0xE1, 0xE2, 0xE4, 0xE8, 0xEF,
};

int isValidAlpa(uint32_t value)
{
    return std::ranges::binary_search(BFS_ValidAlpaTable, value);
}

bool isValidDid(uint32_t did)
{
    // The last byte of a D_ID is the address of the port in its loop, or 0 if the port is not in a loop.
    return isValidAlpa(did & 0xFF);
}

// ---- Speeds

constexpr int SPEEDS_UNKNOWN = -1;

// The result of reading the attributes of a port. This number is written to the log.
enum SpeedReading { REFRESH_FAILED = 1, STALE_WITHOUT_NAME = 2, READ_FAILED = 3, SPEEDS_READ = 4 };

// Reads the attributes of a port, which contain its speeds. Accepts outdated attributes if they contain the name of the
// port.
static SpeedReading readPortAttributes(HBA_HANDLE handle, HBA_PORTATTRIBUTES& attributes)
{
    int reads = 0;
    const HBA_STATUS status = readAndRefreshIfStale(handle, [&] {
        ++reads;
        return HBA_GetAdapterPortAttributes(handle, 0, &attributes);
    });
    if (status == HBA_STATUS_ERROR_STALE_DATA)
        return toHbaName(attributes.PortWWN) == HBA_NAME{} ? STALE_WITHOUT_NAME : SPEEDS_READ;
    if (status == HBA_STATUS_OK)
        return SPEEDS_READ;
    const bool wasRefreshed = reads > 1;  // readAndRefreshIfStale() reads again only after a refresh
    return wasRefreshed ? REFRESH_FAILED : READ_FAILED;
}

int GetSupportedLinkSpeedv2(HBA_NAME port)
{
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return SPEEDS_UNKNOWN;
    trace(TRACE_SEMAPHORE, "GetSupportedLinkSpeedv2: calling acquireHbaSemaphore: ");
    const AdapterLock lock(RizGetBoardNumber(&port));
    if (!lock) {
        trace(TRACE_SEMAPHORE, "GetSupportedLinkSpeedv2: ERROR: could not acquire semaphore: handle=%x",
              adapter.handle());
        return SPEEDS_UNKNOWN;
    }
    HBA_PORTATTRIBUTES attributes{};
    const SpeedReading reading = readPortAttributes(adapter.handle(), attributes);
    trace(TRACE_SEMAPHORE, "GetSupportedLinkSpeedv2: calling releaseHbaSemaphore(%d): ", reading);
    return reading == SPEEDS_READ ? int(attributes.PortSupportedSpeed) : SPEEDS_UNKNOWN;
}

RM_STATUS ValidateLinkSpeed(int supported, int speed)
{
    // The speeds in Gbit/s, and their bits in the mask `supported`
    static constexpr struct Speed {
        int speed;
        int bit;
    } BITS[] = {{1, 0x1},   {2, 0x2},   {4, 0x8},     {8, 0x10},   {16, 0x20},
                {32, 0x40}, {64, 0x80}, {128, 0x100}, {256, 0x200}};
    constexpr int AUTOMATIC = 0;
    constexpr int MAX_IF_UNKNOWN = 16;  // the limit if the supported speeds of the port cannot be read
    if (speed == AUTOMATIC)
        return RM_STATUS_OK;
    const Speed* found = std::ranges::find(BITS, speed, &Speed::speed);
    const bool isFibreChannelSpeed = found != std::end(BITS);
    if (supported == SPEEDS_UNKNOWN)
        return isFibreChannelSpeed && speed <= MAX_IF_UNKNOWN ? RM_STATUS_OK : RM_STATUS_ERROR;
    const bool isSupported = isFibreChannelSpeed && (supported & found->bit) != 0;
    return isSupported ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_VALUE;
}

// Converged adapters have neither a speed nor a topology. A remote port can belong to such an adapter, and only the
// remote host can check this.
static bool canOmitSpeedAndTopology(HBA_NAME port)
{
    const int board = RizGetBoardNumber(&port);
    return board < 0 || IsDrusselUsingBoardNum(board);
}

bool areValidLinkSettings(HBA_NAME port, int32_t alPa, int32_t speed, int32_t topology)
{
    // BOOT_NOT_APPLICABLE means that the port does not support loops. For an unknown reason, every speed and every
    // topology is then valid.
    if (alPa == BOOT_NOT_APPLICABLE)
        return true;
    if (!isValidAlpa(uint32_t(alPa)))
        return false;
    // Converged adapters have neither a speed nor a topology.
    if (speed == BOOT_NOT_APPLICABLE && topology == BOOT_NOT_APPLICABLE && canOmitSpeedAndTopology(port))
        return true;
    if (uint32_t(topology) > TOPOLOGY_POINT_TO_POINT)
        return false;
    // For an unknown reason, every speed is valid if users can set the speed of the link with CRM_SetForcedLinkSpeed().
    uint8_t canForceSpeed = 0;
    if (getForcedLinkSpeedSupport(port, &canForceSpeed) == RM_STATUS_OK && canForceSpeed)
        return true;
    return ValidateLinkSpeed(GetSupportedLinkSpeedv2(port), speed) == RM_STATUS_OK;
}
