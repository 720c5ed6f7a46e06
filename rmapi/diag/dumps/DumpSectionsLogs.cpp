// Writes the sections of a dump with the logs of some older adapters: the logs of the FCoE chip, and the event log in
// flash.
#include <algorithm>

#include "common/Log.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/diag/dumps/DumpSections.h"
#include "rmapi/diag/dumps/DumpWriters.h"
#include "rmapi/fcoechip/ChipLogs.h"

// ---- The FCoE chip

namespace {

RM_STATUS writeText(FILE* file, const std::string& text)
{
    return Dump_WritePureStringToTxtFileNoLegend(file, text.c_str());
}

std::string formatTitle(const std::string& title)
{
    return "\n\n" + title + "\n" + std::string(75, '-');
}

std::string formatChipLogEntries(const ChipLog& log)
{
    std::string text;
    for (const ChipLogEntry& entry : log.entries)
        text += formatText("\n%3d: %s", entry.index, entry.text.c_str());
    return text;
}

std::string formatRegisters(const ZozoviPanicLog& panic)
{
    std::string text = formatText("\nType         = %x\nRegsEpc      = %08x\nRegsCp0Cause = %08x\nRegsCp0Stat  = %08x",
                                  panic.Type, panic.RegsEpc, panic.RegsCp0Cause, panic.RegsCp0Stat);
    for (size_t i = 0; i < std::size(panic.RegsGp); ++i)
        text += formatText("\nRegsGp[%02zx]   = %08x", i, panic.RegsGp[i]);
    return text + formatText("\nLogPresent   = %08x\nNumEntries   = %08x\nEntrySize    = %d.\nHead Entry   = %d.",
                             panic.LogPresent, panic.NumEntries, panic.EntrySize, panic.HeadEntry);
}

// The numbers of the buffers for the replies to the commands. They only appear in the library's log.
enum BufferNumber { NO_BUFFER = 0, LOG_TABLE_BUFFER = 1, LOG_BUFFER = 2, PANIC_LOG_BUFFER = 3 };

// Logs a failed command, and returns its status. If the reason is missing memory, logs the number of the buffer.
RM_STATUS logIfFailed(RM_STATUS status, const char* command, BufferNumber bufferNumber)
{
    if (status == RM_STATUS_ERROR_MEMORY)
        rm_fprintf(LogFp, "\nDump_TamrelLogs_v2: Malloc Error(%d)", bufferNumber);
    else if (status != RM_STATUS_OK)
        rm_fprintf(LogFp, "\nMMI %s Error; RmStatus=%d", command, status);
    return status;
}

}  // namespace

// Writes the logs of the FCoE chip, which only Tamrel adapters have. If there is not enough memory for the reply to a
// command, the library's log contains the number of the buffer, for example LOG_BUFFER.
RM_STATUS Dump_TamrelLogs_v2(int board, FILE* file)
{
    ZozoviConfig config{};
    if (const RM_STATUS failed = logIfFailed(CRM_ZozoviCmd_GetConfig(board, &config), "GetConfig", NO_BUFFER))
        return failed;
    std::vector<ChipLogInfo> logs;
    if (const RM_STATUS failed = logIfFailed(readChipLogTable(board, config, logs), "GetLogConfig", LOG_TABLE_BUFFER))
        return failed;
    Dump_WriteStringToTxtFile(file, "", "Converged Enhanced Ethernet (CEE) Log", "");
    writeText(file, "LogId   Entries   Size   Name\n-----   -------   ----   ----");
    for (const ChipLogInfo& info : logs)
        writeText(file,
                  formatText("\n %2d      %4d    %4d    %s", info.id, info.entries, info.entrySize, info.name.c_str()));

    ChipLog log;
    for (uint32_t index = 0; index < logs.size(); ++index) {
        trace(TRACE_DUMP, "\nIssuing MMI GetLogData, Board=%d", board);
        if (const RM_STATUS failed = logIfFailed(readChipLog(board, index, logs[index], log), "GetLogData", LOG_BUFFER))
            return failed;
        writeText(file,
                  formatTitle(formatText("Log %d: %s", index, logs[index].name.c_str())) + formatChipLogEntries(log));
    }

    writeText(file, formatTitle("Panic Log Registers"));
    ZozoviPanicLog panic{};
    const RM_STATUS status = logIfFailed(readChipPanicLog(board, config, panic, log), "GetPanicLog", PANIC_LOG_BUFFER);
    // Only missing memory is a failure. If the chip does not return its panic log, the section stays empty.
    if (status == RM_STATUS_ERROR_MEMORY)
        return status;
    if (status == RM_STATUS_OK)
        writeText(file, formatRegisters(panic) + formatTitle("Panic Log Entries") + formatChipLogEntries(log));
    return writeText(file, "\n\n");
}

// ---- The event log in the flash

namespace {

constexpr char EVENT_LOG[] = "Non-Volatile Log Data";
constexpr uint8_t READ_EVENT_LOG_STATUS = 0x37, READ_EVENT_LOG = 0x38;
// In the mailbox command and in the records of a dump, the size of the log has only 3 bytes.
constexpr uint32_t MAX_EVENT_LOG_SIZE = 0xFFFFFF;

int sendEventLogCommand(int board, SliMailbox& mailbox)
{
    constexpr uint32_t RETRIES = 3, DELAY_MS = 300;
    return KDL_IssueMboxWithRetry(board, &mailbox, SHORT_MAILBOX_WORDS, SHORT_MAILBOX_WORDS, RETRIES, DELAY_MS);
}

// Reads the size of the event log. Returns null after a success. Otherwise, returns a text for the dump, which says why
// the log is missing.
const char* readEventLogSize(int board, uint32_t& size)
{
    constexpr int ATTEMPTS = 10;
    constexpr size_t SIZE_WORD = 2;
    constexpr uint16_t UNKNOWN_TO_DRIVER = 0x12;
    static constexpr char UNREADABLE[] = "Error in getting NV Log status";
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        SliMailbox mailbox{};
        mailbox.command() = READ_EVENT_LOG_STATUS;
        const int result = sendEventLogCommand(board, mailbox);
        size = mailbox.word(SIZE_WORD);
        if (result == KDL_OK)
            return size <= MAX_EVENT_LOG_SIZE ? nullptr : UNREADABLE;
        const uint16_t status = mailbox.status();
        rm_fprintf(LogFp,
                   "\nDump_PellixNVLog: KDL_IssueMboxWithRetry failed(MBX_READ_EVENT_LOG_STATUS). returnStat=%d, "
                   "mbx.mbxStatus=0x%x, mbx.Command=0x%x\n",
                   result, status, mailbox.command());
        if (status == UNKNOWN_TO_DRIVER || status == MAILBOX_STATUS_HARD_FAILURE)
            return "NV Log not supported by the driver";
        if (status != MAILBOX_STATUS_BUSY_RETRY && status != MAILBOX_STATUS_DRIVER_BUSY)
            break;
    }
    return UNREADABLE;
}

// Reads a part of the event log with one command. The adapter writes this part directly into the memory of the host.
int readEventLogPiece(int board, uint8_t* log, uint32_t offset, uint32_t size, SliMailbox& mailbox)
{
    enum Word { DESTINATION = 1, OFFSET = 2, SIZE = 3 };
    constexpr uint32_t HOST_MEMORY = 0x80000000;
    constexpr size_t ADDRESS_OFFSET = 16;
    mailbox = {};
    mailbox.command() = READ_EVENT_LOG;
    mailbox.setWord(DESTINATION, HOST_MEMORY);
    mailbox.setWord(OFFSET, offset);
    mailbox.setWord(SIZE, size);
    storeLe<uint64_t>(mailbox.bytes + ADDRESS_OFFSET, uintptr_t(log + offset));
    return sendEventLogCommand(board, mailbox);
}

// Tries to read the whole event log with one command. If this command fails, reads the log in blocks of 1 KB. Returns
// false if one of the blocks cannot be read.
bool readEventLog(int board, uint8_t* log, uint32_t size)
{
    constexpr uint32_t START = 0, BLOCK_SIZE = 1024;
    SliMailbox mailbox;
    int result = readEventLogPiece(board, log, START, size, mailbox);
    if (result == KDL_OK)
        return true;
    rm_fprintf(LogFp,
               "\nDump_PellixNVLog: MBX_READ_EVENT_LOG failed error %d, mbx.Status: 0x%x, mbx.Command: 0x%x, logSize: "
               "0x%x. Use 1K approach\n",
               result, mailbox.status(), mailbox.command(), size);
    for (uint32_t offset = 0; offset < size; offset += BLOCK_SIZE) {
        const uint32_t blockSize = std::min(size - offset, BLOCK_SIZE);
        result = readEventLogPiece(board, log, offset, blockSize, mailbox);
        if (result == KDL_OK)
            continue;
        rm_fprintf(LogFp,
                   "\nDump_PellixNVLog: MBX_READ_EVENT_LOG failed error %d, mbx.Status=0x%x, mbx.Command=0x%x, "
                   "block_size=0x%x, offset=0x%x\n",
                   result, mailbox.status(), mailbox.command(), blockSize, offset);
        return false;
    }
    return true;
}

}  // namespace

// Writes the event log that a Pellix adapter stores in flash ("NV" stands for "non-volatile").
RM_STATUS Dump_PellixNVLog(int board, FILE* text, FILE* records)
{
    uint32_t size = 0;
    if (const char* reason = readEventLogSize(board, size)) {
        Dump_WriteStringToTxtFile(text, "Non-Volatile Log Dump is not included in the DMP file", EVENT_LOG, reason);
        return RM_STATUS_ERROR;
    }
    const DumpBuffer log = allocateDumpBuffer(size);
    if (!log) {
        rm_fprintf(LogFp, "\nDump_PellixNVLog: Memory allocation error.\n");
        return RM_STATUS_ERROR_MEMORY;
    }
    if (!readEventLog(board, log.get(), size))
        return RM_STATUS_ERROR;
    trace(TRACE_DUMP, "\nDump_PellixNVLog: MBX_READ_EVENT_LOG successful. LogSize: %d (0x%x)\n", size, size);
    if (isTracing(TRACE_DUMP))
        DumpBytesAscii(log.get(), size);
    Dump_WriteStringToTxtFile(text, "Non-Volatile Log Dump is included in the DMP file", EVENT_LOG, "");
    return Dump_WriteHostBlockToDmpFile(records, log.get(), size, SID_EVENT_LOG, EVENT_LOG, "", NO_SWAP);
}
