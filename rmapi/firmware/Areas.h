// Writing absolute images to the older adapters. The caller holds the port's semaphore; results as in Programs.h.
// Nothing is erased, and no key is changed, before all that will be written has been found whole and fitting.
#pragma once

#include "rmapi/firmware/Programs.h"

// ---- Adapters without an expansion ROM: one image, from a fixed base on. The file stands at its begin.

uint32_t StartAbsDownload(int board, FILE* file, int checksumKind);

// ---- Adapters with one: a chain of images, each for an area of flash.
//
// A robust download writes the programs of a DWC image one by one beside the old ones, then the wake-up record, and
// only then deletes what is no longer needed: the adapter can start at any moment. Where they do not fit side by side
// the image is written over them.

// The list gets the programs that the file has brought.
uint32_t StartAbsDownload2Mb(const FitRules& rules, int fileKind, FILE* file, int checksumKind,
                             ProgramList* programList, uint8_t* securityFlag);
// One image of it. What it brings is entered in the record.
uint32_t ProcessLoadAreaAbs2Mb(const FitRules& rules, int fileKind, int unused, FILE* file, uint64_t headerOffset,
                               int checksumKind, WakeupRecord* wakeupRecord, ProgramList* programList, bool robust,
                               uint8_t* securityFlag);
// The programs of the DWC image behind whose header the file stands. Those for other adapters and of unknown types are
// left out; IMAGE_INCOMPATIBLE when that leaves none.
uint32_t ProcessDWCviaPRGs(const FitRules& rules, FILE* file, const Aif_header* header, WakeupRecord* wakeupRecord,
                           ProgramList* programList, bool doProgram, uint8_t* securityFlag);
// 0 when AWC images of this type are the adapter's, so that one of the version that runs need not be written; else 1.
int SkipAWC(int board, uint32_t imageFamily);

// ---- Their boot BIOS and expansion ROM

uint32_t GetBootBiosImages(int board, ProgramList* table);  // the first ten in flash
// Copy the program in flash that the record's expansion-ROM slot names into the ROM, and write the record. DWC1 leaves
// the boot BIOS switched off, DWC2 switches it on; without such a program they change nothing. BWC leaves the switch as
// it is, and takes the boot area with this version when there is no such program.
uint32_t maintainBootBios_DWC1(int board, WakeupRecord* record, int* changed);
uint32_t maintainBootBios_DWC2(int board, WakeupRecord* record, int* changed);
uint32_t maintainBootBios_BWC(int board, WakeupRecord* record, int* changed, uint32_t version);
// Enters a BWC image that was written in the record: 1, or a failure that is never 1.
uint32_t BuildWakeupParms2Mb_BWC(int board, int fileKind, FILE* file, uint64_t headerOffset, const Aif_header* header,
                                 WakeupRecord* record);
// The adapter's record with the programs of the DWC image at the offset: 1 when that has set a slot, else 0 or such a
// failure. Its boot BIOS counts for a .dwc file and with mode 1.
RM_API uint32_t BuildWakeupParms2Mb_DWC(int board, int fileKind, int mode, FILE* file, uint32_t offset, int unused,
                                        WakeupRecord* out);
