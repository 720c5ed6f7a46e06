// Writes and deletes single programs in the flash of the older adapters (SLI-3). The caller must hold the semaphore of
// the port.
//
// Unless its comment says otherwise, a function returns 0 after a success. After a failure, it returns a code of
// Images.h, KEY_FAILED (Signatures.h), FLASH_NO_SPACE or FLASH_BAD_SIGNATURE (FlashCommands.h), or the failure of a
// mailbox command (Mailbox.h).
#pragma once

#include <span>
#include <string>
#include <vector>

#include "rmapi/adapters/flash/Wakeup.h"

using ProgramList = std::vector<ProgramId>;

// Reads the list of accepted programs from the product data of an adapter. `list` is empty if the product data do not
// contain this list.
RM_STATUS readAcceptedProgramsFromVpd(int board, std::string& list);

// The properties of an adapter that decide which firmware it accepts. A download reads these properties only once, so
// that all its checks use the same values.
struct FirmwareRules {
    explicit FirmwareRules(int board);

    int board;
    uint32_t family;
    uint8_t oemFlag = 0;  // OEM_PLATFORM for an adapter that was made for a server manufacturer, otherwise 0
    std::string vpdList;  // see readAcceptedProgramsFromVpd()
    // False if the properties could not be read. Then no firmware may be written.
    bool areUsable = false;
};

// Checks that the program at the offset is complete, and that its checksums are correct.
uint32_t checkProgramIsComplete(FILE* file, uint64_t offset, const Image_header& header);
// Checks that the adapter accepts the program at the offset. Does not change the adapter.
uint32_t checkAdapterAcceptsProgram(const FirmwareRules& rules, FILE* file, uint64_t offset,
                                    const Image_header& header);

constexpr int ERASE_FREE_SPACE = 2;  // a value for eraseMode: first erases the space for the new program
constexpr int DATA_AS_WORDS = 1;     // a value for dataMode: the file contains big-endian words
constexpr bool WRITE_PROGRAM = true, ONLY_CHECK_PROGRAM = false;  // the values for writesProgram

// Checks the program at the read position of the file, and writes it to flash. If the program is signed, first sends
// the key that it needs to the adapter, and sets signedFlag to 1. Then the caller must call ZeroizeSecurityData() after
// the download.
//
// If `temporary` is true, the adapter does not start with the program yet: it is entered only in wakeupRecord and
// programList, and not in the record of the adapter.
//
// If writesProgram is false, the program is not written, because the caller then writes the whole image.
uint32_t StartRelativeDownload(const FirmwareRules& rules, int eraseMode, int dataMode, FILE* file,
                               WakeupRecord* wakeupRecord, bool temporary, ProgramList* programList, bool writesProgram,
                               uint8_t* signedFlag);

// Deletes all programs of a type. Returns 1 if the flash contains no programs.
uint32_t DeleteImageType(int board, uint8_t type);
// Deletes most programs. Keeps the programs in the wake-up record and, for an unknown reason, the first test program
// with the id 0xF8. Returns 1 if the flash contains no programs.
uint32_t CleanFlash(int board);
// Deletes all programs that are not in keepList. Ignores all failures. If the programs in flash cannot be listed,
// deletes nothing.
void DeleteOldPRGs(int board, std::span<const ProgramId> keepList);
ProgramList listProgramsInWakeupRecord(const WakeupRecord& record);
