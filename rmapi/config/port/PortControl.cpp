// Ports that are taken out of service: their links are held down, also after a restart.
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

static std::optional<uint32_t> numberIn(const PortAttributeBlock& block, uint16_t tag)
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
    readPortKindAndRefresh(port, CNA_GROUP_LINK, kind);
    HBA_PORTATTRIBUTES attributes{};
    HBA_HANDLE handle;
    if (!isNicOrIscsi(kind))
        if (const RM_STATUS failed = readPortAttributes(port, kind, handle, attributes))
            return failed;
    uint32_t value = attributes.PortState;
    if (kind != PortKind::Fc && RizGetCNAAttrInt32(port, PhysicalPortState, &value) != RM_STATUS_OK)
        value = 0;
    *state = uint8_t(value);
    return RM_STATUS_OK;
}

// That state of an FC port, for who holds the port. One that could not be read is none of a port in service. Until the
// driver has told what it can do, nobody knows of its setting.
static RM_STATUS readStateLocked(const HBA_NAME& port, int board, uint32_t& state)
{
    uint64_t features = 0;
    if (RizGetFCAttrInt64ByWwn(port, DriverFeatureList, &features) != RM_STATUS_OK ||
        readPortState(board, state) != RM_STATUS_OK)
        return RM_STATUS_ERROR_LIBKDL;
    const RM_STATUS status = updateFCPortState(port, &state);
    return status == RM_STATUS_ERROR_NOT_SUPPORTED || status == RM_STATUS_OK ? RM_STATUS_OK : RM_STATUS_ERROR_LIBKDL;
}

// Below SLI-4 the block lacks a boot BIOS that could not be read, and shows one as missing when the list of programs
// leads nowhere. The wake-up record tells for sure.
static RM_STATUS confirmNoBoot(const HBA_NAME& port)
{
    const int board = RizGetBoardNumber(&port);
    const AdapterLock lock(board);
    if (!lock)
        return lock.status();
    KdlDrvInfo driver;
    WakeupRecord record;
    if (readDriverRecord(board, driver) != KDL_OK || driver.sliMode == KDL_SLI_4 || ReadWakeupParms(board, &record) != 0)
        return RM_STATUS_ERROR_LIBKDL;
    const bool romIsEmpty = HasExpansionRom(AdapterFamily(board)) == 0 && record.expansionRom.words[0] == 0;
    return record.bootBios.words[0] == 0 || romIsEmpty ? RM_STATUS_OK : RM_STATUS_ERROR_LIBKDL;
}

RM_STATUS CRM_isBootEnabled(HBA_NAME port, uint8_t* boot)
{
    constexpr uint32_t ENABLED = 1;
    if (hasFeature(port, FEATURE_CNA))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    const PortAttributeBlock block(buildHbaAttributes, port);
    if (const RM_STATUS failed = block.status())
        return failed;
    const std::optional<uint32_t> state = numberIn(block, BootBiosState);
    const bool isBelowSli4 = numberIn(block, FunctionType).value_or(FUNCTION_TYPE_FC) == FUNCTION_TYPE_FC;
    if (isBelowSli4 && state != ENABLED) {
        if (const RM_STATUS doubt = confirmNoBoot(port))
            return doubt;
    } else if (!state) {  // newer ports all have one, which the block leaves out when it cannot be read
        return RM_STATUS_ERROR_LIBKDL;
    }
    *boot = state == ENABLED;
    return RM_STATUS_OK;
}

// ---- The driver's setting

static RM_STATUS checkDriver(int board)
{
    KdlDrvInfo driver;
    if (readDriverRecord(board, driver) != KDL_OK)
        return RM_STATUS_ERROR_LIBKDL;
    return driver.features & KDL_FEATURE_PERSIST_LINK_DOWN ? RM_STATUS_OK : RM_STATUS_ERROR_NOT_SUPPORTED;
}

static RM_STATUS holdLinkDown(int board, bool hold)
{
    return convertSettingStatus(KDL_SetPersistLinkDown(board, hold), RM_STATUS_ERROR_LIBKDL);
}

// ---- Out of service and back

static RM_STATUS setConvergedPortEnabled(const HBA_NAME& function, bool enable, uint8_t* activation)
{
    uint8_t state = 0;
    if (const RM_STATUS failed = CRM_GetPhysPortState(function, &state))
        return failed;
    if (enable != (state == FC_PORT_HELD_DOWN))
        return RM_STATUS_OK;  // as it is
    const RM_STATUS status = RIZ_CNA_SetPortEnabled(function, enable);
    if (status == RM_STATUS_OK)
        *activation = PARAM_AT_ONCE;
    return status;
}

static RM_STATUS refuseBootPort(const HBA_NAME& port)
{
    uint8_t boots = 0;
    const RM_STATUS failed = CRM_isBootEnabled(port, &boots);
    return !failed && boots ? RM_STATUS_ERROR_BOOT_ENABLED : failed;
}

// Between the change of the setting and the reset nothing else would tell that the link has to come up.
static RM_STATUS releaseLink(int board, uint8_t* activation)
{
    addPortMarks(board, RESET_DUE);
    if (const RM_STATUS failed = holdLinkDown(board, false)) {
        uint8_t isHeld = 0;
        if (CRM_GetPersistLinkDownCfg(board, &isHeld) == RM_STATUS_OK && isHeld)
            clearPortMarks(board, RESET_DUE);
        return failed;
    }
    const RMDL_ResetRequest request{.board = uint32_t(board), .control = 1};
    const bool isReset = RMDL_Reset(&request) == RM_STATUS_OK;
    if (isReset)
        clearPortMarks(board, RESET_DUE);
    *activation = isReset ? PARAM_AT_ONCE : PARAM_AFTER_RESET;
    return RM_STATUS_OK;  // the setting has changed in any case
}

static RM_STATUS changeLocked(int board, bool enable, uint32_t state, uint8_t* activation)
{
    if (const RM_STATUS refused = checkDriver(board))
        return refused;
    if (enable && state == FC_PORT_HELD_DOWN)
        return releaseLink(board, activation);
    const RM_STATUS status = holdLinkDown(board, !enable);
    if (status == RM_STATUS_OK)
        *activation = enable ? PARAM_AT_ONCE : PARAM_AFTER_RESET;
    return status;
}

static RM_STATUS setFcPortEnabled(const HBA_NAME& port, bool enable, uint8_t* activation)
{
    constexpr char CALL[] = "CRM_SetPortEnabled";
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_NOT_FOUND;
    // This takes the port itself. It counts only if something changes.
    const RM_STATUS refused = enable ? RM_STATUS_OK : refuseBootPort(port);

    PortLock lock(board, CALL);
    if (!lock)
        return lock.status();
    uint32_t state = 0;
    RM_STATUS status = readStateLocked(port, board, state);
    if (status == RM_STATUS_OK && enable == isOutOfService(state))
        status = refused ? refused : changeLocked(board, enable, state, activation);
    trace(TRACE_SEMAPHORE, "%s: calling releaseHbaSemaphoreByBoardNumber", CALL);
    if (lock.release() != RM_STATUS_OK)
        trace(TRACE_SEMAPHORE, "%s: error, unable to release HBA semaphore ", CALL);
    return status;
}

RM_STATUS CRM_SetPortEnabled(HBA_NAME port, int enable, uint8_t* activation)
{
    if (lacksFeature(port, FEATURE_PORTDISABLE))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    *activation = 0;
    const auto setEnabled = hasFeature(port, FEATURE_CNA) ? setConvergedPortEnabled : setFcPortEnabled;
    return setEnabled(port, uint8_t(enable) != 0, activation);
}
