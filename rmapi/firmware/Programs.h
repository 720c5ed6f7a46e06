// Writes and deletes single programs in the flash of the older adapters. The caller holds the semaphore of the port.
//
// The functions return 0, a code of Images.h or Keys.h, FLASH_NO_SPACE, FLASH_BAD_SIGNATURE, or the failure of a
// mailbox command.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "rmapi/adapters/flash/Wakeup.h"

using ProgramList = std::vector<ProgramId>;

// Reads the list of programs that an adapter accepts, from its product data. The list is empty if the product data have
// none.
RM_STATUS readVpdProgramList(int board, std::string& list);

// The properties of an adapter that decide which firmware fits. A download reads them once, so that it checks and
// writes by the same rules.
struct FitRules {
    explicit FitRules(int board);

    int board;
    uint32_t family;
    uint8_t oemFlag = 0;  // OEM_PLATFORM or 0
    std::string vpdList;
    bool areComplete = false;  // false if the product data could not be read; then no firmware may be written
};

// These functions check the program at the offset: whether it is complete, and whether it was built for the adapter.
// They do not change the adapter.
uint32_t checkProgramIsWhole(FILE* file, uint64_t offset, const Image_header& header);
uint32_t checkProgramFits(const FitRules& rules, FILE* file, uint64_t offset, const Image_header& header);

constexpr int ERASE_FIRST = 2, DATA_AS_WORDS = 1;  // for eraseMode and dataMode
// Checks the program at the file's position, writes it, and makes it the program with which the adapter starts.
//
// @param temporary True: the adapter does not start with the program yet. It is only entered in wakeupRecord and
//        programList.
// @param doProgram False: the program is checked and entered, but not written.
// @param securityFlag Becomes 1 if the security data of the adapter must be deleted after the download.
uint32_t StartRelativeDownload(const FitRules& rules, int eraseMode, int dataMode, FILE* file,
                               WakeupRecord* wakeupRecord, bool temporary, ProgramList* programList, bool doProgram,
                               uint8_t* securityFlag);

// Deletes all programs of a type. Returns 1 if the flash contains no programs.
uint32_t DeleteImageType(int board, uint8_t type);
// Deletes all programs except those in the wake-up record and one test program. Returns 1 if the flash contains no
// programs.
uint32_t CleanFlash(int board);
// Deletes all programs that are not in the list. Deletes nothing if the flash cannot be read, and ignores failures to
// delete a program.
void DeleteOldPRGs(int board, std::span<const ProgramId> keepList);
ProgramList listRecordPrograms(const WakeupRecord& record);
