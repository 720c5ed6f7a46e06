// Writes absolute images, which have fixed addresses in flash, to the older adapters (SLI-3). A download checks all
// images of the file before it changes the adapter.
//
// The caller must hold the semaphore of the port. The functions return the same codes as the functions in Programs.h.
#pragma once

#include "rmapi/firmware/Programs.h"

// ---- Adapters without an expansion ROM: the file contains one image

// Writes the image to flash. The read position of the file must be 0.
uint32_t StartAbsDownload(int board, FILE* file, int checksumKind);

// ---- Adapters with an expansion ROM: the file contains one or more images, each for its own area of flash
//
// In the names of functions, "2Mb" stands for these adapters.
//
// There are two ways to write programs, which are in DWC images:
//
// - Normally, writesBesideOldPrograms is true. The download writes the new programs beside the old ones, then writes
//   the wake-up record, and at last deletes the old programs. The adapter can start at any time, also if the download
//   is interrupted. The trace calls this a robust download.
// - If the flash has no space for both, or if an interrupted download has left the area incomplete, the download first
//   erases the whole area.

// Writes all images of the file. Adds the new programs to programList.
uint32_t StartAbsDownload2Mb(const FirmwareRules& rules, int fileKind, FILE* file, int checksumKind,
                             ProgramList* programList, uint8_t* signedFlag);
// Writes one image of the file. Enters its programs in wakeupRecord, but does not write this record to the adapter.
uint32_t ProcessLoadAreaAbs2Mb(const FirmwareRules& rules, int fileKind, int unused, FILE* file, uint64_t headerOffset,
                               int checksumKind, WakeupRecord* wakeupRecord, ProgramList* programList,
                               bool writesBesideOldPrograms, uint8_t* signedFlag);
// Writes the programs of a DWC image one by one, and enters them in wakeupRecord and programList. If writesPrograms is
// false, checks the programs instead of writing them.
//
// Skips programs of unknown types, and programs for other adapters. Returns IMAGE_INCOMPATIBLE if no program is left.
// The read position of the file must be after the header of the image.
uint32_t ProcessDWCviaPRGs(const FirmwareRules& rules, FILE* file, const Aif_header* header, WakeupRecord* wakeupRecord,
                           ProgramList* programList, bool writesPrograms, uint8_t* signedFlag);
// Returns 0 if a download can skip an AWC image, and otherwise 1. The caller has already found that the adapter has a
// kernel with the same version. This function compares the family. imageType is the result of GetAbsImageType().
int SkipAWC(int board, uint32_t imageType);

// ---- Boot BIOS and expansion ROM

// Lists the boot BIOS programs in flash. The list has at most ten programs.
uint32_t GetBootBiosImages(int board, ProgramList* table);
// These functions copy boot code from flash to the expansion ROM, and then write the wake-up record to the adapter. The
// entry `expansionRom` of the record names the boot code: a boot BIOS program, or the boot area of the flash.
//
// If the flash does not contain this program, DWC1 and DWC2 change nothing. BWC uses the boot area, and enters its
// version instead of a program id.
//
// The entry `bootBios` names the enabled boot BIOS. Its first word is 0 if the boot BIOS is disabled.
// - DWC1 does not change this entry.
// - DWC2 enters the same boot code as in `expansionRom`.
// - BWC does this, too, but only if the boot BIOS is already enabled.
uint32_t maintainBootBios_DWC1(int board, WakeupRecord* record, int* changed);
uint32_t maintainBootBios_DWC2(int board, WakeupRecord* record, int* changed);
uint32_t maintainBootBios_BWC(int board, WakeupRecord* record, int* changed, uint32_t version);
// Enters a BWC image in the record. The image must already be in flash. Returns 1 after a success, and any other value
// after a failure.
uint32_t BuildWakeupParms2Mb_BWC(int board, int fileKind, FILE* file, uint64_t headerOffset, const Aif_header* header,
                                 WakeupRecord* record);
constexpr int ALWAYS_UPDATE_BOOT_BIOS = 1;  // a value for `mode`
// Copies the wake-up record of the adapter to `out`, and enters the programs of the DWC image at `offset`. For a .dwc
// file, or if `mode` is ALWAYS_UPDATE_BOOT_BIOS, the function can also update the boot BIOS in the expansion ROM.
//
// Returns 1 if the record has changed, 0 if not, and any other value after a failure.
RM_API uint32_t BuildWakeupParms2Mb_DWC(int board, int fileKind, int mode, FILE* file, uint32_t offset, int unused,
                                        WakeupRecord* out);
