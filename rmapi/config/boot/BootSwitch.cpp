#include "rmapi/config/boot/BootSwitch.h"

#include <algorithm>

#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/Learned.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/port/NicSettings.h"

// Checks whether the expansion ROM must be shown to the host, or hidden if `show` is false. `needsChange` is also false
// if the adapter does not allow this.
static RM_STATUS checkRomNeedsChange(int board, bool show, bool& needsChange)
{
    // If the port has no such setting, SC_GetXROMPresentation() does not write to these two variables. Their first
    // values mean that no change is needed.
    uint8_t isShown = show, isFixed = 0;
    bool isSupported;
    const RM_STATUS failed =
        checkSupportBySendingCommand(isSupported, [&] { return SC_GetXROMPresentation(board, &isShown, &isFixed); });
    needsChange = isSupported && !isFixed && isShown != show;
    return failed;
}

// The boot code is in the expansion ROM. So the host cannot boot from the adapter if the ROM is hidden.
RM_STATUS makeBootRomVisibleToHost(int board)
{
    constexpr bool SHOW = true;
    bool isHidden;
    const RM_STATUS failed = checkRomNeedsChange(board, SHOW, isHidden);
    if (failed || !isHidden)
        return failed;
    uint32_t function = 0;
    const RM_STATUS status = RizGetFCAttrInt32ByBoardNum(board, PciFunctionNumber, &function);
    return status != RM_STATUS_OK ? status : SC_SetXROMPresentation(board, function, SHOW);
}

// Enables or disables the boot code of an SLI-4 adapter. The boot code is in the expansion ROM, so this function also
// shows the ROM to the host, or hides it.
static RM_STATUS setBootCodeEnabledAndRomVisible(int board, bool enable)
{
    uint8_t isEnabled = 0;
    if (const RM_STATUS failed = SC_PerformCommonGetBootConfig(board, &isEnabled))
        return failed;
    if (isEnabled == enable) {
        // The setting is already right. But an earlier call may have failed after it changed the setting, so that the
        // ROM is still in the old state.
        bool needsChange;
        const RM_STATUS failed = checkRomNeedsChange(board, enable, needsChange);
        if (failed || !needsChange)
            return failed;
    }
    // This read can fail, so it comes before the first change.
    uint32_t function = 0;
    RM_STATUS status = RizGetFCAttrInt32ByBoardNum(board, PciFunctionNumber, &function);
    if (status == RM_STATUS_OK && isEnabled != enable)
        status = SC_PerformCommonSetBootConfig(board, enable);
    return status != RM_STATUS_OK ? status : SC_SetXROMPresentation(board, function, enable);
}

// Enables the boot BIOS of an SLI-3 adapter: writes the id of this program into the wake-up record, so that the adapter
// loads the program when it starts.
static RM_STATUS enableBootProgram(int board)
{
    enum { INACTIVE = 0, ACTIVE = 1 };  // values of `state`, which is 2 if the flash contains no boot BIOS
    WakeupRecord wakeup;
    if (ReadWakeupParms(board, &wakeup) != 0)  // only checks whether the record can be read
        return RM_STATUS_ERROR_READ_WAKEUP;
    BootBiosImages images{};
    int state;
    if (readBootBiosState(board, state, images) != 0)
        return RM_STATUS_ERROR_READ_WAKEUP;
    if (state == ACTIVE)
        return RM_STATUS_OK;
    // Find a boot BIOS in the flash that is not enabled yet.
    auto* end = images.images + images.enabledCount + images.disabledCount;
    const auto* image = std::find_if(images.images, end, [](const BootBiosImage& candidate) {
        return candidate.id.type() == PROGRAM_BOOT_BIOS && !candidate.enabled;
    });
    if (state != INACTIVE || image == end)
        return RM_STATUS_ERROR_NO_BOOT_BIOS;
    return UpdateWakeupParms(board, &image->id) == 0 ? RM_STATUS_OK : RM_STATUS_ERROR_UPDATE_WAKEUP;
}

// Enables or disables the boot code. SLI-4 adapters have a command for this. On SLI-3 adapters, the wake-up record says
// which boot program the adapter loads.
static RM_STATUS setBootBiosEnabled(int board, bool enable)
{
    if (isDirezovFC(board) || isZevude(board) || isDirezovCnaUsingBoardNum(board))
        return setBootCodeEnabledAndRomVisible(board, enable);
    if (enable)
        return enableBootProgram(board);
    return DisableBootBios(board) == 0 ? RM_STATUS_OK : RM_STATUS_ERROR_DISABLE_BOOT_BIOS;
}

static RM_STATUS acquireSemaphoreAndSetBootBiosEnabled(int board, bool enable)
{
    trace(TRACE_SEMAPHORE, "SetBootBiosState: calling acquireHbaSemaphore: ");
    const AdapterLock lock(board);
    if (!lock) {
        trace(TRACE_SEMAPHORE, "SetBootBiosState: acquireHbaSemaphore failed ");
        return RM_STATUS_ERROR_HBA_BUSY;
    }
    const RM_STATUS status = setBootBiosEnabled(board, enable);
    trace(TRACE_SEMAPHORE, "SetBootBiosState: calling releaseHbaSemaphore: ");
    return status;
}

// Checks whether the boot code of the port can be enabled and disabled, and then calls `setOnBoard`. For a NIC
// function, the management service carries out the change.
static RM_STATUS checkPortAndSetBootEnabled(HBA_NAME port, uint32_t state,
                                            RM_STATUS (*setOnBoard)(int board, bool enable))
{
    const bool enable = state & 1;  // only the lowest bit of the state has a meaning, the others are ignored
    if (hasFeature(port, FEATURE_CNA_NIC))
        return CRM_NIC_SetBootEnabled(port, enable);
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    if (lacksFeature(port, FEATURE_BOOTFROMSAN) || lacksFeature(port, FEATURE_ENABLEBFS))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (IsTargetModeUsingBoardNum(board))
        return RM_STATUS_ERROR_TARGET_MODE;
    return setOnBoard(board, enable);
}

RM_STATUS SetBootBiosState(HBA_NAME port, uint32_t state)
{
    return checkPortAndSetBootEnabled(port, state, acquireSemaphoreAndSetBootBiosEnabled);
}

RM_STATUS setBootBiosStateOfLockedPort(HBA_NAME port, uint32_t state)
{
    return checkPortAndSetBootEnabled(port, state, setBootBiosEnabled);
}

RM_STATUS SetNetbootParams(HBA_NAME port, uint32_t enable, const char* method)
{
    // Only converged adapters (CNA) can boot from the network.
    uint32_t isDirezovCna = 0;
    const RM_STATUS status = _IntGetHBAFeature(port, FEATURE_DIREZOV_CNA, &isDirezovCna);
    if (hasFeature(port, FEATURE_CNA_NIC) || (status == RM_STATUS_OK && isDirezovCna == 1))
        return CRM_NIC_SetNetbootParams(port, int(enable), method);
    // If the feature could not be read, return this failure.
    return status != RM_STATUS_OK ? status : RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}
