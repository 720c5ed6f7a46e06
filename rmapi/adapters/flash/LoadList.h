// Lists the programs in the flash and in the RAM of an older adapter.
// The adapter's memory contains them as two linked lists.
#pragma once

#include <vector>

#include "rmapi/adapters/flash/Images.h"

constexpr uint32_t LOAD_LIST_ENTRIES = 20;
constexpr uint32_t FLASH_LIST_HEAD = 0x79C;  // address in the adapter's memory

struct LoadList {
    uint8_t reserved[8];
    uint32_t count;
    LoadListEntry entries[LOAD_LIST_ENTRIES];
};

// These functions read up to LOAD_LIST_ENTRIES programs. They return 0, 1 if the adapter's list is empty, or the
// failure of DumpMemory() or GetProgramDescription(). After a failure, the list contains the programs that were read
// before.
uint32_t ReadFlashLoadList(int board, LoadList* list);
uint32_t ReadRamLoadList(int board, LoadList* list);
// Like ReadFlashLoadList, but returns only the ids, and has no limit of LOAD_LIST_ENTRIES.
uint32_t readFlashProgramIds(int board, std::vector<ProgramId>& ids);
// These functions read the next program of a list. They return 0, 1 if the list is empty, 2 at its end, or a failure
// like ReadFlashLoadList(). The cursor must be 0 at the first call. Limit the number of calls, because a damaged list
// can contain a loop.
uint32_t GetNextFlashEntry(int board, LoadListEntry* entry, uint32_t* cursor);
uint32_t GetNextRamEntry(int board, LoadListEntry* entry, uint32_t* cursor);
