// The functions of the maintenance console that print the chip's logs (see ChipConsole.h).
#include "common/Log.h"
#include "rmapi/fcoechip/ChipConsole.h"
#include "rmapi/fcoechip/ChipLogs.h"

// Prints a message if `status` is RM_STATUS_ERROR_MEMORY. `test` is the name of the calling function. Returns `status`
// unchanged.
static RM_STATUS printIfOutOfMemory(RM_STATUS status, const char* test = __builtin_FUNCTION())
{
    if (status == RM_STATUS_ERROR_MEMORY)
        rm_printf("\n%s: ERROR: Malloc Error", test);
    return status;
}

static RM_STATUS readChipConfiguration(int board, ZozoviConfig& config)
{
    rm_printf("\nIssuing GetConfig, Board=%d\n", board);
    const RM_STATUS status = CRM_ZozoviCmd_GetConfig(board, &config);
    if (status == RM_STATUS_OK)
        rm_printf("\nSuccess\n");
    return status;
}

static RM_STATUS readLogTable(int board, std::vector<ChipLogInfo>& logs)
{
    ZozoviConfig config;
    if (const RM_STATUS failed = readChipConfiguration(board, config))
        return failed;
    rm_printf("\nIssuing GetLogConfig, Board=%d\n", board);
    return readChipLogTable(board, config, logs);
}

static void printLogEntries(const ChipLog& log)
{
    constexpr size_t RULE_WIDTH = 75;
    rm_printf("\n%s", std::string(RULE_WIDTH, '-').c_str());
    for (const ChipLogEntry& entry : log.entries)
        rm_printf("\n%3d: %s", entry.index, entry.text.c_str());
    rm_printf("\n");
}

RM_STATUS CRM_ZozoviTest_GetDiagLog(int board)
{
    rm_printf("\nIssuing GetDiagLog, Board=%d\n", board);
    ZozoviDiagLog log;
    if (const RM_STATUS failed = CRM_ZozoviCmd_GetDiagLog(board, &log))
        return failed;
    DumpWords(log.words, std::size(log.words));
    return RM_STATUS_OK;
}

// Prints a table of the logs that the chip has, with the number of entries of each log.
RM_STATUS CRM_ZozoviTest_GetLogConfig(int board)
{
    std::vector<ChipLogInfo> logs;
    if (const RM_STATUS failed = readLogTable(board, logs))
        return printIfOutOfMemory(failed);
    rm_printf("\nLogId   Entries   Size   Name");
    rm_printf("\n-----   -------   ----   ----");
    for (const ChipLogInfo& log : logs)
        rm_printf("\n %2d      %4d    %4d    %s", log.id, log.entries, log.entrySize, log.name.c_str());
    rm_printf("\n");
    return RM_STATUS_OK;
}

// Prints the entries of one log, or of all logs if `index` is 99.
RM_STATUS CRM_ZozoviTest_GetLogData(int board, uint32_t index)
{
    constexpr uint32_t ALL_LOGS = 99;
    std::vector<ChipLogInfo> logs;
    if (const RM_STATUS failed = readLogTable(board, logs))
        return printIfOutOfMemory(failed);
    rm_printf("\nSuccess\n");
    if (index >= logs.size() && index != ALL_LOGS)
        return RM_STATUS_ERROR_PARAM_VALUE;

    for (uint32_t current = 0; current < logs.size(); ++current) {
        if (current != index && index != ALL_LOGS)
            continue;
        rm_printf("\nIssuing GetLogData, Board=%d\n", board);
        ChipLog log;
        if (const RM_STATUS failed = readChipLog(board, current, logs[current], log))
            return printIfOutOfMemory(failed);
        rm_printf("\nLog %d: %s", current, logs[current].name.c_str());
        printLogEntries(log);
    }
    return RM_STATUS_OK;
}

// Prints the beginning of the panic log: the registers of the chip after a crash, and the size of the log.
static void printPanicLogHeader(const ZozoviPanicLog& panic)
{
    rm_printf("\nType         = %08x", panic.Type);
    rm_printf("\nRegsEpc      = %08x", panic.RegsEpc);
    rm_printf("\nRegsCp0Cause = %08x", panic.RegsCp0Cause);
    rm_printf("\nRegsCp0Stat  = %08x", panic.RegsCp0Stat);
    for (uint32_t number = 0; number < std::size(panic.RegsGp); ++number)
        rm_printf("\nRegsGp[%02x]   = %08x", number, panic.RegsGp[number]);
    rm_printf("\nLogPresent   = %08x", panic.LogPresent);
    rm_printf("\nNumEntries   = %08x", panic.NumEntries);
    rm_printf("\nEntrySize    = %d.", panic.EntrySize);
    rm_printf("\nHead Entry   = %d.", panic.HeadEntry);
}

// Prints the panic log: the registers of the chip after a crash, and the entries of the log.
RM_STATUS CRM_ZozoviTest_GetPanicLog(int board)
{
    ZozoviConfig config;
    if (const RM_STATUS failed = readChipConfiguration(board, config))
        return failed;
    rm_printf("\nIssuing GetPanicLog, Board=%d\n", board);
    ZozoviPanicLog panic;
    ChipLog log;
    if (const RM_STATUS failed = readChipPanicLog(board, config, panic, log))
        return printIfOutOfMemory(failed);
    printPanicLogHeader(panic);
    rm_printf("\n\nPanic Log");
    printLogEntries(log);
    return RM_STATUS_OK;
}
