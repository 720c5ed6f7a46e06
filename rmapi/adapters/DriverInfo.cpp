// The driver of a port and its parameters, booting from a port, and the names of all ports.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "common/Log.h"
#include "common/Semaphores.h"
#include "rmapi/adapters/AdapterUtil.h"
#include "rmapi/adapters/AttributeBlocks.h"
#include "rmapi/adapters/BoardMap.h"
#include "rmapi/adapters/Capabilities.h"
#include "rmapi/adapters/Families.h"
#include "rmapi/adapters/NicSettings.h"
#include "rmapi/adapters/SliConfig.h"
#include "rmapi/config/DriverParams.h"
#include "rmapi/firmware/Wakeup.h"

// ---- Driver type

RM_STATUS GetDriverType(HBA_NAME port, HBA_HANDLE handle, uint32_t* type)
{
    return GetLinuxDriverType(port, handle, type);
}

RM_STATUS GetLinuxDriverType(HBA_NAME port, HBA_HANDLE, uint32_t* type)
{
    constexpr size_t VERSION_LIMIT = 64;
    constexpr int LAST_LEGACY_MAJOR = 7;
    *type = LINUX_UP_TO_7;
    // The older type is already stored at this point, so the caller has a usable value even when
    // the version cannot be read and an error is returned.
    const PortBlock block(buildDriverVersion, port);
    if (block.status() != RM_STATUS_OK) {
        trace(TRACE_DETAIL, "error back from  buildHbaAttributes; status = %x\n", block.status());
        return block.status();
    }
    Attribute version;
    // A driver that reports no version counts as an older one, and that is not an error.
    if (!block.find(DriverVersion, version))
        return RM_STATUS_OK;
    // The value is copied with a limited length because it need not end with a zero.
    const std::string text(reinterpret_cast<const char*>(version.value),
                           std::min<size_t>(version.length, VERSION_LIMIT));
    // atoi stops at the first dot, so "8.0.1" gives 8 and the newer type, while "7.9" gives 7 and
    // keeps the older one. A text without a dot is not taken for a version.
    if (text.find('.') != std::string::npos && atoi(text.c_str()) > LAST_LEGACY_MAJOR)
        *type = LINUX_FROM_8;
    return RM_STATUS_OK;
}

RM_STATUS GetDriverTypeByBoard(int, uint32_t* type)
{
    *type = LINUX_UP_TO_7;
    return RM_STATUS_OK;
}

// ---- Driver parameters

// Drivers and users write the names with either character.
static std::string withHyphens(std::string name)
{
    std::replace(name.begin(), name.end(), '_', '-');
    return name;
}

RM_STATUS GetDriverParamValue(HBA_NAME port, const char* name, uint32_t* value)
{
    uint32_t type = 0;
    {
        // The inner block closes the adapter again before the parameters are read.
        const LocalAdapter adapter(port);
        if (!adapter)
            return RM_STATUS_ERROR_WWN_FORMAT;
        if (const RM_STATUS failed = GetDriverType(port, adapter.handle(), &type))
            return failed;
    }
    std::vector<RM_DriverParam> params(MAX_DRIVER_PARAMS);
    // Goes in as the room in the vector and comes back as the number of parameters.
    uint32_t count = MAX_DRIVER_PARAMS;
    if (GetCfgParamUnix(-1, port, params.data(), &count) != RM_STATUS_OK)
        return RM_STATUS_ERROR;
    // The minimum keeps a reported count above the room from adding empty parameters to the
    // search.
    params.resize(std::min<size_t>(count, params.size()));

    const std::string wanted = withHyphens(name);
    const auto param = std::find_if(params.begin(), params.end(), [&](const RM_DriverParam& candidate) {
        // Both sides are converted, so "log_verbose" and "log-verbose" match whichever of them the
        // driver uses. The length is limited because a name may fill its field without a
        // terminating zero.
        return withHyphens({candidate.name, strnlen(candidate.name, sizeof candidate.name)}) == wanted;
    });
    if (param == params.end())
        return RM_STATUS_ERROR_PARAM_INTERNAL;
    *value = param->current;
    return RM_STATUS_OK;
}

// ---- Booting

// SLI-4 adapters have a setting for it, which the expansion ROM that they show to the host follows.
static RM_STATUS switchBootSetting(int board, bool enable)
{
    uint8_t enabled = 0;
    RM_STATUS status = SC_PerformCommonGetBootConfig(board, &enabled);
    // If the setting is already as wanted, this returns the good status without writing to the
    // adapter.
    if (status != RM_STATUS_OK || enabled == enable)
        return status;
    status = SC_PerformCommonSetBootConfig(board, enable);
    if (status != RM_STATUS_OK)
        return status;
    // The ROM is switched per PCI function, so its number is needed. This comes after the setting
    // has been written; a failure from here on leaves the new setting in place.
    uint32_t function = 0;
    status = RizGetFCAttrInt32ByBoardNum(board, PciFunctionNumber, &function);
    return status != RM_STATUS_OK ? status : SC_SetXROMPresentation(board, function, enable);
}

// Older adapters start the boot image that their wake-up parameters name.
static RM_STATUS enableBootImage(int board)
{
    enum { INACTIVE = 0, ACTIVE = 1 };
    RM_WAKEUP_PARAMS wakeup;
    if (ReadWakeupParms(board, &wakeup) != 0)
        return RM_STATUS_ERROR_READ_WAKEUP;
    BootBiosImages images{};
    const int state = IsBootBiosEnabled(board, &images);
    if (state == ACTIVE)
        return RM_STATUS_OK;
    // Enabled and disabled images share one array, so the search has to cover both counts: 1
    // enabled and 2 disabled make 3 entries.
    auto* end = images.images + images.enabledCount + images.disabledCount;
    const auto* image = std::find_if(images.images, end, [](const BootBiosImage& candidate) {
        return candidate.id.type() == PROGRAM_BOOT_BIOS && !candidate.enabled;
    });
    // Any state besides the two known ones is treated like a missing image, even if the search
    // found something.
    if (state != INACTIVE || image == end)
        return RM_STATUS_ERROR_NO_BOOT_BIOS;
    // The id points into the local list of images, which lives until the call returns.
    return UpdateWakeupParms(board, &image->id) == 0 ? RM_STATUS_OK : RM_STATUS_ERROR_UPDATE_WAKEUP;
}

static RM_STATUS switchBootBios(int board, bool enable)
{
    // These adapters are switched through their setting in both directions; for the rest, enabling
    // and disabling take different paths.
    if (isDirezovFC(board) || isZevude(board) || isDirezovCnaUsingBoardNum(board))
        return switchBootSetting(board, enable);
    if (enable)
        return enableBootImage(board);
    return DisableBootBios(board) == 0 ? RM_STATUS_OK : RM_STATUS_ERROR_DISABLE_BOOT_BIOS;
}

RM_STATUS SetBootBiosState(HBA_NAME port, uint32_t state)
{
    // The higher bits are ignored: 3 enables and 2 disables.
    const bool enable = state & 1;
    // Network functions are handled before the board lookup and without taking the semaphore here.
    if (hasFeature(port, FEATURE_CNA_NIC))
        return CRM_NIC_SetBootEnabled(port, enable);
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    // These refusals come before the lock, so a port that cannot boot the host is never reported
    // as busy.
    if (lacksFeature(port, FEATURE_BOOTFROMSAN) || lacksFeature(port, FEATURE_ENABLEBFS))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (IsTargetModeUsingBoardNum(board))
        return RM_STATUS_ERROR_TARGET_MODE;

    trace(TRACE_SEMAPHORE, "SetBootBiosState: calling acquireHbaSemaphore: ");
    // Held until the function returns, so that reading and changing the boot settings is one step
    // for others who take the same semaphore.
    const AdapterLock lock(board);
    if (!lock) {
        trace(TRACE_SEMAPHORE, "SetBootBiosState: acquireHbaSemaphore failed ");
        return RM_STATUS_ERROR_HBA_BUSY;
    }
    const RM_STATUS status = switchBootBios(board, enable);
    trace(TRACE_SEMAPHORE, "SetBootBiosState: calling releaseHbaSemaphore: ");
    return status;
}

RM_STATUS SetNetbootParams(HBA_NAME port, uint32_t enable, const char* method)
{
    uint32_t isDirezov = 0;
    const RM_STATUS status = _IntGetHBAFeature(port, FEATURE_DIREZOV_CNA, &isDirezov);
    // A port with the network feature is accepted even if the second query failed.
    if (hasFeature(port, FEATURE_CNA_NIC) || (status == RM_STATUS_OK && isDirezov == 1))
        return CRM_NIC_SetNetbootParams(port, int(enable), method);
    // A failed query is passed on as it is; "not supported" is returned only when the query
    // succeeded and the answer was no.
    return status != RM_STATUS_OK ? status : RM_STATUS(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

// ---- Link speed

RM_STATUS getForcedLinkSpeedSupport(HBA_NAME port, uint8_t* supported)
{
    *supported = 0;
    uint32_t isSli4 = 0;
    const RM_STATUS status = _IntGetHBAFeature(port, FEATURE_IS_SLI4_FC_ADAPTER, &isSli4);
    // An adapter that is not SLI-4 gives a good status with 0 as the answer; only a failed query
    // gives an error.
    if (status != RM_STATUS_OK || isSli4 != 1)
        return status;
    // The presence of the attribute is the answer; its value is not looked at.
    const PortBlock block(buildPortAttributes, port);
    Attribute speed;
    *supported = block.status() == RM_STATUS_OK && block.find(ForcedLinkSpeed, speed);
    return block.status();
}

// ---- Names

RM_STATUS GetAllNodeAddr(HBA_NAME, RM_NodeAddrList* list)
{
    uint32_t count = GetLocalDovovePortCount();
    // Reads the caller's room and stores the needed count in one step. With room for 2 and 3
    // ports, the list's count becomes 3 and the call fails without touching the entries.
    if (std::exchange(list->count, count) < count)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    std::vector<uint32_t> boards(count + 1);  // a host without ports asks with room, too
    const RM_STATUS status = GetAllLocalHBAInstances(&count, boards.data());
    if (status != RM_STATUS_OK)
        return status;
    // The count now holds what the call reported, which drops the spare element and boards that
    // have gone since the first count.
    boards.resize(count);
    // From here the count is the index of the next free entry. It ends at the number of names
    // stored, which is lower than the number of boards if some were passed over.
    list->count = 0;
    for (uint32_t board : boards) {
        HBA_NAME name;
        if (RizGetWwpn(int(board), &name) == RM_STATUS_OK && !(name == HBA_NAME{}))  // zero: it could not be read
            list->ports[list->count++] = name;
    }
    return RM_STATUS_OK;
}
