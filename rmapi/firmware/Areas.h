// Writes absolute images to the older adapters (SLI-3). Each absolute image is written to a fixed address in flash.
//
// The caller must hold the semaphore of the port. The functions return the same codes as the functions in Programs.h.
//
// A download checks all images of the file before it erases flash, or sends the adapter a key for signed firmware.
#pragma once

#include "rmapi/firmware/Programs.h"

// ---- Adapters without an expansion ROM: the file contains one image

// Writes the image to flash. The read position of the file must be 0.
uint32_t StartAbsDownload(int board, FILE* file, int checksumKind);

// ---- Adapters with an expansion ROM: the file contains one or more images, each for its own area of flash
//
// In the names of functions, "2Mb" stands for these adapters.
//
// Programs are in DWC images. There are two ways to write such an image:
//
// - Normally, a download writes the new programs beside the old programs, to free flash. Then it writes the wake-up
//   record, which lists the programs that the adapter loads when it starts. At the end, it deletes the old programs.
//   The adapter can start at any time, also if the download is interrupted.
// - If the flash has no space for both the old and the new programs, the download erases the whole area first. It also
//   does this if an interrupted download has left the area incomplete.
//
// In the first case, the argument writesBesideOldPrograms is true. The trace calls this a robust download.

// Writes all images of the file. Adds the new programs to programList.
uint32_t StartAbsDownload2Mb(const FirmwareRules& rules, int fileKind, FILE* file, int checksumKind,
                             ProgramList* programList, uint8_t* signedFlag);
// Writes one image of the file. Enters its programs in wakeupRecord, but does not write this record to the adapter.
uint32_t ProcessLoadAreaAbs2Mb(const FirmwareRules& rules, int fileKind, int unused, FILE* file, uint64_t headerOffset,
                               int checksumKind, WakeupRecord* wakeupRecord, ProgramList* programList,
                               bool writesBesideOldPrograms, uint8_t* signedFlag);
// Writes the programs of a DWC image one by one, and enters them in wakeupRecord and programList. If writesPrograms is
// false, the function checks the programs instead of writing them.
//
// The function skips programs of unknown types, and programs for other adapters. If no program is left, it returns
// IMAGE_INCOMPATIBLE. The read position of the file must be at the first byte after the header of the image.
uint32_t ProcessDWCviaPRGs(const FirmwareRules& rules, FILE* file, const Aif_header* header, WakeupRecord* wakeupRecord,
                           ProgramList* programList, bool writesPrograms, uint8_t* signedFlag);
// Decides whether a download can skip an AWC image. The caller has already found that the image has the same version as
// the kernel of the adapter. If the image is also for the family of the adapter, both are the same kernel. Then the
// function returns 0 (skip), and otherwise 1 (do not skip). imageType is the result of GetAbsImageType().
int SkipAWC(int board, uint32_t imageType);

// ---- Boot BIOS and expansion ROM

// Lists the boot BIOS programs in flash. The list has at most ten programs.
uint32_t GetBootBiosImages(int board, ProgramList* table);
// These functions update the boot code in the expansion ROM, and then write the wake-up record to the adapter. The
// record has two entries for boot code:
// - `expansionRom` names the boot code in the expansion ROM: a boot BIOS program, or the boot area of the flash.
// - `bootBios` names the enabled boot BIOS. The first word of this entry is 0 if the boot BIOS is disabled.
//
// The functions copy the program in the entry `expansionRom` from flash to the expansion ROM. If the flash does not
// contain this program, DWC1 and DWC2 change nothing. In the same case, BWC changes the entry to the boot area: it
// enters the version of the boot area instead of a program id.
//
// The functions differ in what they do with the entry `bootBios`:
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
// Copies the wake-up record of the adapter to `out`, and enters the programs of an image (DWC) in this copy. The record
// lists the programs that the adapter loads when it starts. The image begins at `offset` in the file.
//
// If the image contains a boot BIOS, the function can also update the expansion ROM. It does this for a .dwc file, and
// for any file if `mode` is ALWAYS_UPDATE_BOOT_BIOS.
//
// Returns 1 if the record has changed, 0 if it has not changed, and any other value after a failure.
RM_API uint32_t BuildWakeupParms2Mb_DWC(int board, int fileKind, int mode, FILE* file, uint32_t offset, int unused,
                                        WakeupRecord* out);
