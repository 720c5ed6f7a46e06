#include "rmapi/diag/Guards.h"

#include "common/Log.h"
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
void bringPortBack(int board, uint8_t marks)
{
    const uint8_t states = marks & (IN_DUMP_ENVIRONMENT | IN_LOOPBACK | IN_CHIP_MAINTENANCE);
    if (!states)
        return;
    LogMessage2(LogFp, "bringPortBack: board %d was left out of service; marks=%x\n", board, marks);
    uint8_t left = 0;
    if (states & IN_DUMP_ENVIRONMENT && KDL_SetDumpEnv(board, KDL_ENV_ONLINE) != KDL_ENV_ONLINE)
        left |= IN_DUMP_ENVIRONMENT;
    if (states & IN_LOOPBACK && !isKnownOnline(board) && KDL_EndLoopback(board) != KDL_OK)
        left |= IN_LOOPBACK;
    if (states & IN_CHIP_MAINTENANCE && CRM_ZozoviCmd_SetMode(board, CHIP_NORMAL) != RM_STATUS_OK)
        left |= IN_CHIP_MAINTENANCE;
    clearHeldPort(board, states & ~left);
    if (left)
        LogMessage2(LogFp, "bringPortBack: board %d has not come back and may need a reset\n", board);
}

void PortGuard::setMark()
{
    m_hasMarked = true;
    markHeldPort(m_board, m_mark);
}

void PortGuard::dismiss()
{
    if (disarm() && m_hasMarked)
        clearHeldPort(m_board, m_mark);
}

RM_STATUS PortGuard::ended(RM_STATUS status) const
{
    if (status == RM_STATUS_OK)
        clearHeldPort(m_board, m_mark);
    return status;
}

RM_STATUS PortGuard::reset() const
{
    return KDL_ResetAdapter(m_board, KDL_RESET_PORT) == KDL_OK ? RM_STATUS_OK : RM_STATUS_ERROR_LIBKDL;
}

// ---- Dump environment

int DumpEnvironment::enter(uint32_t mode)
{
    setMark();
    return KDL_SetDumpEnv(m_board, mode);
}

RM_STATUS DumpEnvironment::end()
{
    if (!disarm())
        return RM_STATUS_OK;
    m_online = KDL_SetDumpEnv(m_board, KDL_ENV_ONLINE);
    return ended(m_online == KDL_ENV_ONLINE ? RM_STATUS(RM_STATUS_OK) : reset());
}

// ---- Loopback

int LoopbackMode::enter(uint32_t mode)
{
    constexpr uint32_t TIMEOUT = 15;  // seconds
    setMark();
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
    return ended(m_ending.reset == KDL_OK ? RM_STATUS_OK : RM_STATUS_ERROR_LIBKDL);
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
    return ended(m_left != RM_STATUS_OK || resetAnyway ? reset() : m_left);
}

// ---- Maintenance mode of the chip

RM_STATUS ChipMaintenance::enter()
{
    setMark();
    return CRM_ZozoviCmd_SetMode(m_board, CHIP_MAINTENANCE);
}

RM_STATUS ChipMaintenance::end()
{
    if (!disarm())
        return RM_STATUS_OK;
    return ended(m_way == BY_RESET ? CRM_ZozoviCmd_Reset(m_board, CHIP_OPERATIONAL_IMAGE)
                                   : CRM_ZozoviCmd_SetMode(m_board, CHIP_NORMAL));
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
