#include "rmapi/diag/dumps/DumpSteps.h"

#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/cna/mal/FirmwareLog.h"
#include "rmapi/diag/dumps/DumpWriters.h"
#include "rmapi/diag/dumps/Dumps.h"

// ---- Information about the adapter

RM_STATUS DumpedPort::readAttributes(const LocalAdapterHandle& handle, bool withAdditional)
{
    constexpr uint32_t FIRST_PORT = 0;
    if (!handle)
        return RM_STATUS_ERROR_WWN_FORMAT;
    const HBA_HANDLE number = handle.handle();
    if (const HBA_STATUS failed =
            readAndRefreshIfStale(number, [&] { return HBA_GetAdapterAttributes(number, &adapter); }))
        return failed;
    const HBA_STATUS status = readAndRefreshIfStale(
        number, [&] { return HBA_GetAdapterPortAttributes(number, FIRST_PORT, &portAttributes); });
    // If the port attributes are still stale after a refresh, the dump contains the stale values.
    if (status != HBA_STATUS_OK && status != HBA_STATUS_ERROR_STALE_DATA)
        return status;
    // getAddlHbaAttributes() acquires the semaphore of the port, so this function does not need to.
    return withAdditional ? getAddlHbaAttributes(&name, number, &additionalAttributes, nullptr) : RM_STATUS_OK;
}

void DumpedPort::writeRevisionsAndAttributes(const DumpFileSet& files) const
{
    Dump_RevisionInfo(name, &adapter, files.text, files.records, kind);
    Dump_HbaInfo(name, board, &adapter, &additionalAttributes, &portAttributes, files.text, files.records, kind);
}

DumpAdapterKind getDumpAdapterKind(int board)
{
    if (isDirezovFC(board))
        return DUMP_DIREZOV_FC;
    if (isDirezovFCoEUsingBoardNum(board))
        return DUMP_DIREZOV_CNA;
    return isZevude(board) ? DUMP_ZEVUDE : DUMP_OLDER_FC;
}

// Not supported: writes nothing and returns 0 (see Dumps.h).
uint32_t Dump_DizaReport(uint32_t unused, FILE* text)
{
    return Dmp_DizaReport(unused, text);
}

// Writes nothing, and returns 0, like Dump_DizaReport().
uint32_t CRM_DumpDizaReport(uint32_t unused, void* text)
{
    return Dump_DizaReport(unused, static_cast<FILE*>(text));
}

void writeDizaReportSection(FILE* text)
{
    constexpr uint32_t UNUSED = 0;
    Dump_WritePureStringToTxtFileNoLegend(text, "---------------\nDIZA Report:\n");
    const uint32_t nodes = Dump_DizaReport(UNUSED, text);
    Dump_WritePureStringToTxtFileNoLegend(text, formatText("\nTotal Reported Nodes: %d\n\n", nodes).c_str());
}

// ---- Steps on the adapter

// Switches the adapter to a mode, unless it is already in this mode. traceFormat is the format of the line in the
// trace.
bool switchAdapterMode(DumpEnvironment& environment, uint32_t mode, const char* traceFormat)
{
    constexpr uint32_t PAUSE = 1000;  // in microseconds; the adapter needs this time after a change of its mode
    // KDL_ENV_QUERY does not change the mode, and returns the present one.
    int reachedMode = environment.enterMode(KDL_ENV_QUERY);
    if (reachedMode != int(mode)) {
        reachedMode = environment.enterMode(mode);
        trace(TRACE_DUMP, traceFormat, reachedMode);
    }
    riz_usleep(PAUSE);
    return reachedMode == int(mode);
}

RM_STATUS logStepIfFailed(RM_STATUS status, const char* caller, const char* step)
{
    if (status != RM_STATUS_OK)
        LogMessage2(LogFp, "%s: %s error: status=0x%x", caller, step, status);
    return status;
}

RM_STATUS saveDumpObject(int board, DumpFileSet& files, DumpInitiator initiator, const char* caller)
{
    const RM_STATUS failed = Dump_GetFFSDump(board, files.image, initiator);
    return logStepIfFailed(failed ? failed : files.flushImageToDisk(), caller, "Dump_GetFFSDump");
}

bool enterMaintenanceAndWriteChipLogs(int board, ChipMaintenance& maintenance, FILE* chipLog)
{
    if (logStepIfFailed(maintenance.enter(), "Dump", "CRM_ZozoviCmd_SetMode(ENABLE)") != RM_STATUS_OK)
        return false;
    logStepIfFailed(Dump_TamrelLogs_v2(board, chipLog), "Dump", "Dump_TamrelLogs_v2");
    return true;  // the chip is in maintenance mode, whether or not its logs could be read
}
