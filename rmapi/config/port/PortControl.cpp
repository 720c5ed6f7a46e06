// Takes ports out of service, and puts them back into service. While a Fibre Channel port is out of service, the driver
// keeps its link down, even after a restart of the host.
#include "rmapi/config/port/PortControl.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "rmapi/firmware/Download.h"

// ---- State of a port

static std::optional<uint32_t> findNumberInBlock(const PortAttributeBlock& block, uint16_t tag)
{
    Attribute entry;
    if (!block.find(tag, entry))
        return std::nullopt;
    uint32_t value = 0;
    memcpy(&value, entry.value, std::min<size_t>(entry.length, sizeof value));
    return value;
}

RM_STATUS CRM_GetPhysPortState(HBA_NAME port, uint8_t* state)
{
    PortKind kind;
    readPortKindAndRefreshAttributes(port, CNA_GROUP_LINK, kind);
    HBA_PORTATTRIBUTES attributes{};
    HBA_HANDLE handle;
    // The HBA API reports the state of Fibre Channel and FCoE ports.
    if (!isNicOrIscsi(kind))
        if (const RM_STATUS failed = readPortAttributes(port, kind, handle, attributes))
            return failed;
    uint32_t value = attributes.PortState;
    // For all ports of converged adapters, the right state comes from the inventory (RizGetCNAAttrInt32()). If it
    // cannot be read there, the result is 0 (unknown).
    if (kind != PortKind::Fc && RizGetCNAAttrInt32(port, PhysicalPortState, &value) != RM_STATUS_OK)
        value = 0;
    *state = uint8_t(value);
    return RM_STATUS_OK;
}

// Reads the state of a Fibre Channel port. The caller must hold the semaphore of the port. Also fails if the features
// of the driver cannot be read, because updateFCPortState() needs them.
static RM_STATUS readFcPortState(const HBA_NAME& port, int board, uint32_t& state)
{
    uint64_t features = 0;
    if (RizGetFCAttrInt64ByWwn(port, DriverFeatureList, &features) != RM_STATUS_OK ||
        readPortState(board, state) != RM_STATUS_OK)
        return RM_STATUS_ERROR_LIBKDL;
    const RM_STATUS status = updateFCPortState(port, &state);
    // RM_STATUS_ERROR_NOT_SUPPORTED means that the driver cannot keep the link down. Then `state` is already right.
    return status == RM_STATUS_ERROR_NOT_SUPPORTED || status == RM_STATUS_OK ? RM_STATUS_OK : RM_STATUS_ERROR_LIBKDL;
}

// Confirms that the boot BIOS of an SLI-3 port is not enabled. The attribute block is not sufficient for this, because
// its entry for the boot BIOS is also missing after a failed read.
static RM_STATUS checkBootBiosIsNotEnabled(const HBA_NAME& port)
{
    const int board = RizGetBoardNumber(&port);
    const AdapterLock lock(board);
    if (!lock)
        return lock.status();
    KdlDrvInfo driver;
    WakeupRecord record;
    if (readDriverAndPortInfo(board, driver) != KDL_OK || driver.sliMode == KDL_SLI_4 ||
        ReadWakeupParms(board, &record) != 0)
        return RM_STATUS_ERROR_LIBKDL;
    // If the adapter has an expansion ROM, an enabled boot BIOS must also be in this ROM (see UpdateWakeupParms()).
    const bool hasExpansionRom = HasExpansionRom(AdapterFamily(board)) == HAS_EXPANSION_ROM;
    const bool romIsEmpty = hasExpansionRom && record.expansionRom.words[0] == 0;
    const bool isNotEnabled = record.bootBios.words[0] == 0 || romIsEmpty;
    return isNotEnabled ? RM_STATUS_OK : RM_STATUS_ERROR_LIBKDL;
}

RM_STATUS CRM_isBootEnabled(HBA_NAME port, uint8_t* boot)
{
    constexpr uint32_t ENABLED = 1;
    if (hasFeature(port, FEATURE_CNA))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    const PortAttributeBlock block(buildHbaAttributes, port);
    if (const RM_STATUS failed = block.status())
        return failed;
    const std::optional<uint32_t> state = findNumberInBlock(block, BootBiosState);
    // SLI-4 ports have other function types than FUNCTION_TYPE_FC.
    const bool isBelowSli4 = findNumberInBlock(block, FunctionType).value_or(FUNCTION_TYPE_FC) == FUNCTION_TYPE_FC;
    if (isBelowSli4) {
        // If the block does not say that the boot BIOS is enabled, its state may only have been unreadable. So check
        // this on the adapter.
        if (state != ENABLED)
            if (const RM_STATUS failed = checkBootBiosIsNotEnabled(port))
                return failed;
    } else if (!state) {  // every SLI-4 port has a boot BIOS, so its state could not be read
        return RM_STATUS_ERROR_LIBKDL;
    }
    *boot = state == ENABLED;
    return RM_STATUS_OK;
}

// ---- The setting of the driver

static RM_STATUS checkDriverCanHoldLinkDown(int board)
{
    KdlDrvInfo driver;
    if (readDriverAndPortInfo(board, driver) != KDL_OK)
        return RM_STATUS_ERROR_LIBKDL;
    return driver.features & KDL_FEATURE_PERSIST_LINK_DOWN ? RM_STATUS_OK : RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Makes the driver keep the link of a port down, or let the link come up at the next reset of the port.
static RM_STATUS setLinkHeldDown(int board, bool holdDown)
{
    return convertKdlResultOfLinkSetting(KDL_SetPersistLinkDown(board, holdDown), RM_STATUS_ERROR_LIBKDL);
}

// ---- Taking a port out of service, and putting it back into service

// Like CRM_SetPortEnabled(), for a function of a converged adapter. If the port already has the requested setting,
// `activation` keeps its value.
static RM_STATUS setConvergedPortEnabled(const HBA_NAME& function, bool enable, uint8_t* activation)
{
    uint8_t state = 0;
    if (const RM_STATUS failed = CRM_GetPhysPortState(function, &state))
        return failed;
    const bool isEnabled = state != FC_PORT_HELD_DOWN;
    if (enable == isEnabled)
        return RM_STATUS_OK;
    const RM_STATUS status = RIZ_CNA_SetPortEnabled(function, enable);
    if (status == RM_STATUS_OK)
        *activation = PARAM_AT_ONCE;
    return status;
}

// Returns RM_STATUS_OK if the port is not enabled for booting, and RM_STATUS_ERROR_BOOT_ENABLED if it is.
static RM_STATUS checkNotBootPort(const HBA_NAME& port)
{
    uint8_t boots = 0;
    const RM_STATUS failed = CRM_isBootEnabled(port, &boots);
    return !failed && boots ? RM_STATUS_ERROR_BOOT_ENABLED : failed;
}

// Lets the link of a port come up, and resets the port. If this process is killed in between, the mark RESET_DUE makes
// another process reset the port.
static RM_STATUS bringLinkUp(int board, uint8_t* activation)
{
    constexpr bool LET_LINK_COME_UP = false;
    addCrashRecoveryMarks(board, RESET_DUE);
    if (const RM_STATUS failed = setLinkHeldDown(board, LET_LINK_COME_UP)) {
        // The command can have changed the setting, although it failed. Then the mark must remain.
        uint8_t isHeldDown = 0;
        if (CRM_GetPersistLinkDownCfg(board, &isHeldDown) == RM_STATUS_OK && isHeldDown)
            clearCrashRecoveryMarks(board, RESET_DUE);
        return failed;
    }
    constexpr uint32_t UNUSED_CONTROL = 1;
    const RMDL_ResetRequest request{.board = uint32_t(board), .control = UNUSED_CONTROL};
    const bool isReset = RMDL_Reset(&request) == RM_STATUS_OK;
    if (isReset)
        clearCrashRecoveryMarks(board, RESET_DUE);
    *activation = isReset ? PARAM_AT_ONCE : PARAM_AFTER_RESET;
    return RM_STATUS_OK;  // the setting has changed, even if the port could not be reset
}

// Takes a port out of service, or puts it back into service. The caller must hold the semaphore of the port.
static RM_STATUS enableOrDisablePortLink(int board, bool enable, uint32_t state, uint8_t* activation)
{
    if (const RM_STATUS refused = checkDriverCanHoldLinkDown(board))
        return refused;
    if (enable && state == FC_PORT_HELD_DOWN)
        return bringLinkUp(board, activation);
    // A disabled port keeps its link until the next reset. If `enable` is true, this reset has not happened yet, so the
    // port is enabled at once.
    const RM_STATUS status = setLinkHeldDown(board, !enable);
    if (status == RM_STATUS_OK)
        *activation = enable ? PARAM_AT_ONCE : PARAM_AFTER_RESET;
    return status;
}

// Does the work of CRM_SetPortEnabled() for a Fibre Channel port. If the port already has the requested setting,
// `activation` does not change.
static RM_STATUS setFcPortEnabled(const HBA_NAME& port, bool enable, uint8_t* activation)
{
    constexpr char CALL[] = "CRM_SetPortEnabled";
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_NOT_FOUND;
    // checkNotBootPort() acquires the semaphore of the port, so it must be called before `lock` acquires the same
    // semaphore. The result does not matter if the port is already out of service.
    const RM_STATUS refusal = enable ? RM_STATUS_OK : checkNotBootPort(port);

    PortLock lock(board, CALL);
    if (!lock)
        return lock.status();
    uint32_t state = 0;
    RM_STATUS status = readFcPortState(port, board, state);
    const bool isEnabled = !isOutOfService(state);
    const bool needsChange = enable != isEnabled;
    if (status == RM_STATUS_OK && needsChange)
        status = refusal ? refusal : enableOrDisablePortLink(board, enable, state, activation);
    trace(TRACE_SEMAPHORE, "%s: calling releaseHbaSemaphoreByBoardNumber", CALL);
    if (lock.release() != RM_STATUS_OK)
        trace(TRACE_SEMAPHORE, "%s: error, unable to release HBA semaphore ", CALL);
    return status;
}

RM_STATUS CRM_SetPortEnabled(HBA_NAME port, int enable, uint8_t* activation)
{
    if (lacksFeature(port, FEATURE_PORTDISABLE))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    *activation = 0;  // this value means that nothing has changed
    const auto setEnabled = hasFeature(port, FEATURE_CNA) ? setConvergedPortEnabled : setFcPortEnabled;
    return setEnabled(port, enable != 0, activation);
}
