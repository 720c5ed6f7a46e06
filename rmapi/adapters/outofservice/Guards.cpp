#include "rmapi/adapters/outofservice/Guards.h"

#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/inventory/Capabilities.h"

void PortGuard::markPortAsOutOfService()
{
    m_hasMarked = true;
    addCrashRecoveryMarks(m_board, m_mark);
}

// After this call, end() does nothing. If this guard has marked the port as out of service, the mark is cleared.
void PortGuard::leavePortAsItIs()
{
    const bool wasEnabled = isEndEnabled();
    disableEnd();
    if (wasEnabled && m_hasMarked)
        clearOutOfServiceMark();
}

RM_STATUS PortGuard::clearOutOfServiceMarkOnSuccess(RM_STATUS status) const
{
    if (status == RM_STATUS_OK)
        clearOutOfServiceMark();
    return status;
}

static RM_STATUS convertKdlResult(int kdlResult)
{
    return kdlResult == KDL_OK ? RM_STATUS_OK : RM_STATUS_ERROR_LIBKDL;
}

// ---- Dump environment

// Puts the adapter into a mode (KDL_ENV_*), and returns the mode that the adapter has reached.
int DumpEnvironment::enterMode(uint32_t mode)
{
    markPortAsOutOfService();
    return KDL_SetDumpEnv(m_board, mode);
}

RM_STATUS DumpEnvironment::end()
{
    if (!isEndEnabled())
        return RM_STATUS_OK;
    disableEnd();  // a second call of end() must do nothing
    m_onlineResult = repeatUntilResultIs(KDL_ENV_ONLINE, [this] { return KDL_SetDumpEnv(m_board, KDL_ENV_ONLINE); });
    if (m_onlineResult == KDL_ENV_ONLINE) {
        clearOutOfServiceMark();
        return RM_STATUS_OK;
    }
    if (m_reset == Reset::Never)
        return RM_STATUS_ERROR_LIBKDL;
    return clearOutOfServiceMarkOnSuccess(convertKdlResult(resetPort(m_board)));
}

// ---- Exclusive access

int ExclusiveAccess::enter()
{
    if (!canRestartOrLogReason(m_board)) {
        disableEnd();  // the adapter was not taken away from the driver, so end() must not return it
        return KDL_NOT_SUPPORTED;
    }
    // Mark the port before the change. If this process is killed, the next holder of the port sees the mark.
    markPortAsOutOfService();
    return SetBrdEnv(m_board, KDL_BOARD_EXCLUSIVE);
}

RM_STATUS ExclusiveAccess::end()
{
    if (!isEndEnabled())
        return RM_STATUS_OK;
    disableEnd();  // a second call of end() must do nothing
    const int result = returnAdapterToDriver(m_board, m_attempts);
    return clearOutOfServiceMarkOnSuccess(convertKdlResult(result));
}

// ---- Loopback

int LoopbackMode::enter(uint32_t mode)
{
    constexpr uint32_t TIMEOUT = 15;  // seconds
    markPortAsOutOfService();
    // If m_link has a value, only this link of a trunk changes its mode. Otherwise the whole port does.
    return m_link ? KDL_ConfigLoopbackV2(m_board, *m_link, mode, TIMEOUT) : KDL_ConfigLoopback(m_board, mode, TIMEOUT);
}

RM_STATUS LoopbackMode::end()
{
    if (!isEndEnabled())
        return RM_STATUS_OK;
    disableEnd();  // a second call of end() must do nothing
    // If only one link of a trunk is in loopback mode, this link leaves the mode first. KDL_EndLoopback() then ends the
    // loopback mode of the whole port.
    if (m_link)
        m_endResults.link = enter(KDL_LOOPBACK_OFF);
    m_endResults.mode = KDL_EndLoopback(m_board);
    if (m_endResults.mode == KDL_OK) {
        clearOutOfServiceMark();
        return RM_STATUS_OK;
    }
    if (m_reset == Reset::Never)
        return RM_STATUS_ERROR_LIBKDL;
    m_endResults.reset = resetPort(m_board);
    return clearOutOfServiceMarkOnSuccess(convertKdlResult(m_endResults.reset));
}

// ---- Link diagnostic state

RM_STATUS LinkDiagnosticState::enter()
{
    markPortAsOutOfService();
    const RM_STATUS status = SC_Perform_FcoeSetLinkDiagState(m_board, ENTER);
    if (status == RM_STATUS_OK || !isEndEnabled())
        return status;
    // A command that reports a failure may still have changed the state. So leave the state here, and not in end(),
    // which could also reset the port.
    disableEnd();
    m_leaveResult = clearOutOfServiceMarkOnSuccess(SC_Perform_FcoeSetLinkDiagState(m_board, LEAVE));
    if (!RizIsSli4(m_board))
        clearOutOfServiceMark();  // older adapters do not support this state, and so they cannot be in it
    return status;
}

RM_STATUS LinkDiagnosticState::end(bool resetAnyway)
{
    if (!isEndEnabled())
        return RM_STATUS_OK;
    disableEnd();  // a second call of end() must do nothing
    m_leaveResult = SC_Perform_FcoeSetLinkDiagState(m_board, LEAVE);
    const bool needsReset = m_leaveResult != RM_STATUS_OK || resetAnyway;
    // Without a reset, the port is already back in service.
    return clearOutOfServiceMarkOnSuccess(needsReset ? convertKdlResult(resetPort(m_board)) : RM_STATUS_OK);
}

// ---- Firmware log

int FirmwareLogPause::enter(KdlFwLogConfig& config)
{
    config = {.action = KDL_FW_LOG_STOP};
    const int result = KDL_FwLogConfig(m_board, &config);
    if (result == KDL_OK)
        m_logLevel = config.level;  // end() restores this level
    return result;
}

// Starts the firmware log again. If the driver fails, tries it once more, because the log would stay stopped.
int FirmwareLogPause::end()
{
    if (!isEndEnabled())
        return KDL_OK;
    disableEnd();  // a second call of end() must do nothing
    const auto start = [this] {
        KdlFwLogConfig config{.action = KDL_FW_LOG_START, .level = m_logLevel};
        return KDL_FwLogConfig(m_board, &config);
    };
    const int result = start();
    return result == KDL_OK ? result : start();
}
