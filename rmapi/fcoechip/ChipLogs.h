// Reads and parses the logs of the FCoE chip.
//
// The chip may have crashed. If its numbers contradict each other, the functions return RM_STATUS_ERROR_BAD_DATA. They
// return RM_STATUS_ERROR_MEMORY if there is too little memory, and otherwise the status of the command.
#pragma once

#include <string>
#include <vector>

#include "rmapi/fcoechip/ChipCommands.h"

// An entry of the table that lists the chip's logs.
struct ChipLogInfo {
    uint16_t id;
    uint16_t entries;
    uint16_t entrySize;
    std::string name;
};

struct ChipLogEntry {
    uint16_t index;
    std::string text;
};

// The entries of a log. The chip stores them in a ring, where a new entry replaces the oldest one.
struct ChipLog {
    uint16_t head = 0;                  // the index of the entry that the chip writes next
    std::vector<ChipLogEntry> entries;  // from the oldest to the newest
};

// The beginning of the panic log: the chip's registers after a crash. The entries of the log follow this record.
struct ZozoviPanicLog {
    uint32_t status;
    uint32_t value;
    uint32_t Type;
    uint32_t RegsEpc;
    uint32_t RegsCp0Cause;
    uint32_t RegsCp0Stat;
    uint32_t RegsGp[32];
    uint16_t LogPresent;
    uint16_t NumEntries;
    uint16_t EntrySize;
    uint16_t HeadEntry;
};
static_assert(sizeof(ZozoviPanicLog) == 160);

// Lists the logs of the chip. The caller must first read `config` with CRM_ZozoviCmd_GetConfig(), because `config`
// contains the size of the list.
RM_STATUS readChipLogTable(int board, const ZozoviConfig& config, std::vector<ChipLogInfo>& logs);
// Reads one log. `info` is an element of the list that readChipLogTable() has filled, and `index` is the position of
// this element.
RM_STATUS readChipLog(int board, uint32_t index, const ChipLogInfo& info, ChipLog& log);
// Reads the panic log. `config` contains the size of this log.
RM_STATUS readChipPanicLog(int board, const ZozoviConfig& config, ZozoviPanicLog& panic, ChipLog& log);
