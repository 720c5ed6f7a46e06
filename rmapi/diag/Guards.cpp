#include "rmapi/diag/Guards.h"

#include "common/Log.h"
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/boards/HbaApi.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/firmware/chip/ChipCommands.h"
#include "rmapi/firmware/chip/ChipSession.h"

sigset_t blockEndingSignals()
{
    sigset_t signals, before;
    sigemptyset(&signals);
    for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM})
        sigaddset(&signals, signal);
    pthread_sigmask(SIG_BLOCK, &signals, &before);
    return before;
}

static bool isKnownOnline(int board)
{
    uint32_t state = HBA_PORTSTATE_UNKNOWN;
    return readPortState(board, state) == RM_STATUS_OK && state == HBA_PORTSTATE_ONLINE;
}

// Marks may be old: the port may have come back in another way, or a reloaded driver have given its number to another
// one. So, unlike the guards, this never resets, and does not end a loopback on a port that carries traffic.
void bringPortBack(int board, uint8_t states)
{
    LogMessage2(LogFp, "bringPortBack: a process has ended with board %d out of service; states=%x\n", board, states);
    bool isBack = true;
    if (states & IN_DUMP_ENVIRONMENT)
        isBack &= KDL_SetDumpEnv(board, KDL_ENV_ONLINE) == KDL_ENV_ONLINE;
    if (states & IN_LOOPBACK && !isKnownOnline(board))
        isBack &= KDL_EndLoopback(board) == KDL_OK;
    if (states & IN_CHIP_MAINTENANCE)
        isBack &= CRM_ZozoviCmd_SetMode(board, CHIP_NORMAL) == RM_STATUS_OK;
    if (!isBack)
        LogMessage2(LogFp, "bringPortBack: board %d has not come back and may need a reset\n", board);
}

RM_STATUS PortGuard::reset() const
{
    return KDL_ResetAdapter(m_board, KDL_RESET_PORT) == KDL_OK ? RM_STATUS_OK : RM_STATUS_ERROR_LIBKDL;
}

// ---- Dump environment

int DumpEnvironment::enter(uint32_t mode)
{
    markHeldPort(m_board, IN_DUMP_ENVIRONMENT);
    return KDL_SetDumpEnv(m_board, mode);
}

RM_STATUS DumpEnvironment::end()
{
    if (!disarm())
        return RM_STATUS_OK;
    m_online = KDL_SetDumpEnv(m_board, KDL_ENV_ONLINE);
    return m_online == KDL_ENV_ONLINE ? RM_STATUS(RM_STATUS_OK) : reset();
}

// ---- Loopback

int LoopbackMode::enter(uint32_t mode)
{
    constexpr uint32_t TIMEOUT = 15;  // seconds
    markHeldPort(m_board, IN_LOOPBACK);
    return m_link ? KDL_ConfigLoopbackV2(m_board, *m_link, mode, TIMEOUT) : KDL_ConfigLoopback(m_board, mode, TIMEOUT);
}

RM_STATUS LoopbackMode::end()
{
    if (!disarm())
        return RM_STATUS_OK;
    if (m_link)
        m_ending.link = enter(KDL_LOOPBACK_OFF);
    m_ending.mode = KDL_EndLoopback(m_board);
    if (m_ending.mode != KDL_OK)
        m_ending.reset = KDL_ResetAdapter(m_board, KDL_RESET_PORT);
    return m_ending.reset == KDL_OK ? RM_STATUS_OK : RM_STATUS_ERROR_LIBKDL;
}

// ---- Link diagnostic state

RM_STATUS LinkDiagnosticState::enter()
{
    const RM_STATUS status = SC_Perform_FcoeSetLinkDiagState(m_board, ENTER);
    if (status != RM_STATUS_OK && disarm())
        m_left = SC_Perform_FcoeSetLinkDiagState(m_board, LEAVE);
    return status;
}

RM_STATUS LinkDiagnosticState::end(bool resetAnyway)
{
    if (!disarm())
        return RM_STATUS_OK;
    m_left = SC_Perform_FcoeSetLinkDiagState(m_board, LEAVE);
    return m_left != RM_STATUS_OK || resetAnyway ? reset() : m_left;
}

// ---- Maintenance mode of the chip

RM_STATUS ChipMaintenance::enter()
{
    markHeldPort(m_board, IN_CHIP_MAINTENANCE);
    return CRM_ZozoviCmd_SetMode(m_board, CHIP_MAINTENANCE);
}

RM_STATUS ChipMaintenance::end()
{
    if (!disarm())
        return RM_STATUS_OK;
    return m_way == BY_RESET ? CRM_ZozoviCmd_Reset(m_board, CHIP_OPERATIONAL_IMAGE)
                             : CRM_ZozoviCmd_SetMode(m_board, CHIP_NORMAL);
}

// ---- Firmware log

int StoppedFirmwareLog::enter(KdlFwLogConfig& config)
{
    config = {.action = KDL_FW_LOG_STOP};
    const int result = KDL_FwLogConfig(m_board, &config);
    if (result == KDL_OK)
        m_level = config.level;
    return result;
}

int StoppedFirmwareLog::end()
{
    KdlFwLogConfig config{.action = KDL_FW_LOG_START, .level = m_level};
    return disarm() ? KDL_FwLogConfig(m_board, &config) : KDL_OK;
}
