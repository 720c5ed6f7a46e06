#include "rmapi/fcoechip/ChipSession.h"

#include <cstring>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/fcoechip/ChipCommands.h"

RM_STATUS checkChipFeature(int board, uint32_t feature)
{
    // If the port has no name, its features cannot be read. Then assume that the feature is supported: the chip can
    // still refuse the command.
    HBA_NAME port;
    const bool isUnsupported =
        !IsTamrel(board) || (RizGetWwpn(board, &port) == RM_STATUS_OK && lacksFeature(port, feature));
    return isUnsupported ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_OK;
}

RM_STATUS readChipChannelNumber(int board, uint32_t& channel)
{
    KdlVpdInfo vpd{.version = 1};
    if (TVXKDLGetVPD(board, &vpd, sizeof vpd) != KDL_OK)
        return RM_STATUS_ERROR;
    // Channel 1 belongs to the port that has the number "1" in the product data. Channel 0 belongs to the other port.
    channel = strncmp(vpd.port, "1", sizeof vpd.port) == 0;
    return RM_STATUS_OK;
}

RM_STATUS ChipMaintenance::enter()
{
    // Mark the port first: if this process ends too early, another process finds the mark, and ends maintenance mode.
    markPortAsOutOfService();
    return CRM_ZozoviCmd_SetMode(m_board, CHIP_MAINTENANCE);
}

RM_STATUS ChipMaintenance::end()
{
    if (!isEndEnabled())  // end() or leavePortAsItIs() has already been called
        return RM_STATUS_OK;
    disableEnd();  // later calls of end() do nothing
    // If the command succeeds, also remove the mark that says that the port is in maintenance mode.
    return clearOutOfServiceMarkOnSuccess(m_returnMethod == BY_RESET
                                              ? CRM_ZozoviCmd_Reset(m_board, CHIP_OPERATIONAL_IMAGE)
                                              : CRM_ZozoviCmd_SetMode(m_board, CHIP_NORMAL));
}

// `portState` receives the state of the port, which shows the caller whether maintenance mode was necessary.
RM_STATUS SetZozoviModeForCmd(int board, uint32_t* portState)
{
    if (const RM_STATUS failed = readPortState(board, *portState))
        return failed;
    if (*portState == HBA_PORTSTATE_ONLINE)  // the settings of an online port can be used without maintenance mode
        return RM_STATUS_OK;
    // The mark shows other processes that maintenance mode must be ended, in case this process ends too early.
    addCrashRecoveryMarks(board, IN_CHIP_MAINTENANCE);
    return CRM_ZozoviCmd_SetMode(board, CHIP_MAINTENANCE);
}

RM_STATUS leaveMaintenance(int board, ChipMaintenance& maintenance)
{
    // ChipMaintenance::end() sends its command only once. If the command has failed, a second object sends it again,
    // although this object has not entered maintenance mode itself.
    return maintenance.end() == RM_STATUS_OK ? RM_STATUS_OK : ChipMaintenance(board).end();
}

ChipSession::ChipSession(int board) : m_board(board), m_port(board), m_maintenance(board)
{
    uint32_t stateBeforeLock = HBA_PORTSTATE_UNKNOWN;
    m_status = m_port ? readPortState(board, stateBeforeLock) : RM_STATUS_ERROR;
    bool canBeInMaintenance = false;
    if (m_status == RM_STATUS_OK && stateBeforeLock != HBA_PORTSTATE_ONLINE) {
        // While this constructor waits for the semaphores of all ports, the port can come online. So
        // SetZozoviModeForCmd() reads its state again, and only enters maintenance mode if the port is still not
        // online.
        uint32_t stateAfterLock = HBA_PORTSTATE_ONLINE;
        m_status = lockAllPorts() ? SetZozoviModeForCmd(board, &stateAfterLock) : RM_STATUS_ERROR;
        canBeInMaintenance = stateAfterLock != HBA_PORTSTATE_ONLINE;
    }
    // The destructor must only end maintenance mode if the chip can be in this mode.
    if (!canBeInMaintenance)
        m_maintenance.leavePortAsItIs();
}

bool ChipSession::lockAllPorts()
{
    m_port.release();  // m_allPorts acquires the semaphore of this port again
    HBA_NAME port;
    if (RizGetWwpn(m_board, &port) != RM_STATUS_OK)
        return false;
    m_allPorts.emplace(port);
    return bool(*m_allPorts);
}
