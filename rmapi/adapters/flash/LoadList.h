// The programs in an older adapter's flash and RAM, chained in its memory.
#pragma once

#include <vector>

#include "rmapi/adapters/flash/Images.h"

constexpr uint32_t LOAD_LIST_ENTRIES = 20;
constexpr uint32_t FLASH_LIST_HEAD = 0x79C;  // in adapter memory

struct LoadList {
    uint8_t reserved[8];
    uint32_t count;
    LoadListEntry entries[LOAD_LIST_ENTRIES];
};

// 0, 1 for an empty chain, or a read error, with the entries up to there. A list ends when it is full, and where its
// chain comes back to a node that it has passed.
uint32_t ReadFlashLoadList(int board, LoadList* list);
uint32_t ReadRamLoadList(int board, LoadList* list);
// The same for the ids alone, however many there are.
uint32_t readFlashProgramIds(int board, std::vector<ProgramId>& ids);
// 0 with the next entry, 1 empty chain, 2 end, or a read error. The cursor starts at 0. It does not know what it has
// passed: whoever walks on bounds the number of steps.
uint32_t GetNextFlashEntry(int board, LoadListEntry* entry, uint32_t* cursor);
uint32_t GetNextRamEntry(int board, LoadListEntry* entry, uint32_t* cursor);
