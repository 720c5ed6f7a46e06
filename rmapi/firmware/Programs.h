// Single programs in the flash of the older adapters: writing one, and deleting those that are not needed. The caller
// holds the port's semaphore.
//
// Results: 0, a code of Images.h or Keys.h, FLASH_NO_ROOM, FLASH_BAD_SIGNATURE, or the failure of a mailbox.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "rmapi/adapters/flash/Wakeup.h"

using ProgramList = std::vector<ProgramId>;

// The programs that an adapter takes by its product data. Empty when these name none.
RM_STATUS readVpdProgramList(int board, std::string& list);

// What decides whether firmware fits an adapter. A download reads it once, so that it writes what it has checked.
struct FitRules {
    explicit FitRules(int board);

    int board;
    uint32_t family;
    uint8_t oemFlag = 0;
    std::string vpdList;
    bool areComplete = false;  // else nobody can tell what fits
};

// Of the program at this offset: that it is whole, and that it was built for the adapter. Neither changes anything.
uint32_t checkProgramIsWhole(FILE* file, uint64_t offset, const Image_header& header);
uint32_t checkProgramFits(const FitRules& rules, FILE* file, uint64_t offset, const Image_header& header);

constexpr int ERASE_FIRST = 2, DATA_AS_WORDS = 1;
// Writes the program at the file's position and makes it the active one of its type. A temporary one is only entered in
// the caller's record and list. Without doProgram nothing is written: it is checked, and entered. The flag is set when
// the adapter's security data are to be zeroized after the download.
uint32_t StartRelativeDownload(const FitRules& rules, int eraseMode, int dataMode, FILE* file,
                               WakeupRecord* wakeupRecord, bool temporary, ProgramList* programList, bool doProgram,
                               uint8_t* securityFlag);

// These give 1 for a flash without programs.
uint32_t DeleteImageType(int board, uint8_t type);
// Leaves what the wake-up record names, and one test program.
uint32_t CleanFlash(int board);
// Deletes all but these. Nothing when the flash cannot be read; one that cannot be deleted stays.
void DeleteOldPRGs(int board, std::span<const ProgramId> keepList);
ProgramList listRecordPrograms(const WakeupRecord& record);
