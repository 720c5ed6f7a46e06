// The logs of the FCoE chip, read with the commands of ChipCommands.h and taken apart. Their sizes, counts and indexes
// come from a chip that may have crashed: 188 for a log or a table that does not fit its buffer. 35 without memory,
// else the status of the command.
#pragma once

#include <string>
#include <vector>

#include "rmapi/fcoechip/ChipCommands.h"

// An entry of the table of logs (ZozoviLogConfig).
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

// A log is a ring (ZozoviLogData).
struct ChipLog {
    uint16_t head = 0;                  // the entry that is written next
    std::vector<ChipLogEntry> entries;  // the oldest first
};

// What stands before the entries of the panic log.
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

RM_STATUS readChipLogTable(int board, const ZozoviConfig& config, std::vector<ChipLogInfo>& logs);
RM_STATUS readChipLog(int board, uint32_t index, const ChipLogInfo& info, ChipLog& log);  // index: in the table
RM_STATUS readChipPanicLog(int board, const ZozoviConfig& config, ZozoviPanicLog& panic, ChipLog& log);
