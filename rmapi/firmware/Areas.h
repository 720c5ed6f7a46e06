// Writes absolute images to the older adapters. Each absolute image is written to a fixed address in flash.
//
// The caller must hold the semaphore of the port. The functions return the same codes as the functions in Programs.h.
//
// A download checks all images of the file before it erases flash or changes a key of the adapter.
#pragma once

#include "rmapi/firmware/Programs.h"

// ---- Adapters without an expansion ROM: the file contains one image

// Writes the image to flash. The read position of the file must be 0.
uint32_t StartAbsDownload(int board, FILE* file, int checksumKind);

// ---- Adapters with an expansion ROM: the file contains one or more images, each for its own area of flash
//
// Programs are in DWC images. There are two ways to write such an image:
//
// - A robust download writes the new programs to free flash and leaves the old programs there. Then it writes the
//   wake-up record, and deletes the old programs. The adapter can start at any time, also if the download is
//   interrupted.
// - If the flash has no space for both the old and the new programs, the download erases the whole area first. It also
//   does this if an interrupted download has left the area incomplete.

// Writes all images of the file. Adds the new programs to programList.
uint32_t StartAbsDownload2Mb(const FirmwareRules& rules, int fileKind, FILE* file, int checksumKind,
                             ProgramList* programList, uint8_t* signedFlag);
// Writes one image of the file. Enters its programs in wakeupRecord, but does not write this record to the adapter.
uint32_t ProcessLoadAreaAbs2Mb(const FirmwareRules& rules, int fileKind, int unused, FILE* file, uint64_t headerOffset,
                               int checksumKind, WakeupRecord* wakeupRecord, ProgramList* programList, bool robust,
                               uint8_t* signedFlag);
// Writes the programs of a DWC image one by one, and enters them in wakeupRecord and programList. If doProgram is
// false, the function checks the programs instead of writing them.
//
// The function skips programs of unknown types, and programs for other adapters. If no program is left, it returns
// IMAGE_INCOMPATIBLE. The read position of the file must be at the first byte after the header of the image.
uint32_t ProcessDWCviaPRGs(const FirmwareRules& rules, FILE* file, const Aif_header* header, WakeupRecord* wakeupRecord,
                           ProgramList* programList, bool doProgram, uint8_t* signedFlag);
// Decides whether a download skips an AWC image that has the same version as the kernel of the adapter. Returns 0
// (skip) if imageFamily is the type of the AWC images for this adapter, and 1 (do not skip) if not.
int SkipAWC(int board, uint32_t imageFamily);

// ---- Boot BIOS and expansion ROM

// Lists the boot BIOS programs in flash. The list has at most ten programs.
uint32_t GetBootBiosImages(int board, ProgramList* table);
// These functions copy a boot BIOS from flash to the expansion ROM, and write the wake-up record to the adapter. They
// copy the program that the record names for the expansion ROM. If this program is not in flash, DWC1 and DWC2 change
// nothing, and BWC enters `version`, the version of the boot area, in the record.
//
// The functions differ in the entry `bootBios` of the record, which enables the boot BIOS:
// - DWC1 does not change this entry.
// - DWC2 enters the program that it has copied.
// - BWC enters the program that it has copied if the boot BIOS is already enabled.
uint32_t maintainBootBios_DWC1(int board, WakeupRecord* record, int* changed);
uint32_t maintainBootBios_DWC2(int board, WakeupRecord* record, int* changed);
uint32_t maintainBootBios_BWC(int board, WakeupRecord* record, int* changed, uint32_t version);
// Enters a BWC image in the record. The image must already be in flash. Returns 1 after a success, and any other value
// after a failure.
uint32_t BuildWakeupParms2Mb_BWC(int board, int fileKind, FILE* file, uint64_t headerOffset, const Aif_header* header,
                                 WakeupRecord* record);
// Copies the wake-up record of the adapter to `out`, and enters the programs of a DWC image in this copy. The image
// begins at `offset` in the file. The function enters a boot BIOS only if the file is a .dwc file or if mode is 1.
//
// Returns 1 if the record has changed, 0 if it has not changed, and any other value after a failure.
RM_API uint32_t BuildWakeupParms2Mb_DWC(int board, int fileKind, int mode, FILE* file, uint32_t offset, int unused,
                                        WakeupRecord* out);
