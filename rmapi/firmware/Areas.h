// Writes absolute images (images for a fixed address in flash) to the older adapters.
//
// The caller holds the semaphore of the port. Results are as in Programs.h. A download first checks all images of the
// file. Only then it erases flash or changes a key.
#pragma once

#include "rmapi/firmware/Programs.h"

// ---- Adapters without an expansion ROM: the file contains one image, for a fixed address

// Writes the image to flash. The position of the file must be 0.
uint32_t StartAbsDownload(int board, FILE* file, int checksumKind);

// ---- Adapters with an expansion ROM: the file contains a chain of images, each for its own area of flash
//
// Programs are in DWC images. There are two ways to write such an image:
//
// - A robust download writes each program beside the old programs, then writes the wake-up record, and then deletes
//   the programs that are no longer needed. So the adapter can start at any moment.
// - If the flash is too small for this, the download replaces the whole area.

// Writes all images of the file. Adds the programs that are now in flash to the list.
uint32_t StartAbsDownload2Mb(const FitRules& rules, int fileKind, FILE* file, int checksumKind,
                             ProgramList* programList, uint8_t* securityFlag);
// Writes one image of the file, and enters its programs in the wake-up record of the caller.
uint32_t ProcessLoadAreaAbs2Mb(const FitRules& rules, int fileKind, int unused, FILE* file, uint64_t headerOffset,
                               int checksumKind, WakeupRecord* wakeupRecord, ProgramList* programList, bool robust,
                               uint8_t* securityFlag);
// Writes the programs of a DWC image one by one. The position of the file must be directly behind the header of the
// image. Skips programs of unknown types and for other adapters. Returns IMAGE_INCOMPATIBLE if no program is left. If
// doProgram is false, the function only checks the programs and enters them in the record and the list.
uint32_t ProcessDWCviaPRGs(const FitRules& rules, FILE* file, const Aif_header* header, WakeupRecord* wakeupRecord,
                           ProgramList* programList, bool doProgram, uint8_t* securityFlag);
// Returns 0 if the adapter uses AWC images of this type, and 1 otherwise. A download then skips an AWC image whose
// version the adapter already runs.
int SkipAWC(int board, uint32_t imageFamily);

// ---- Boot BIOS and expansion ROM of adapters with a chain of images

// Lists the boot BIOS programs in flash, at most ten.
uint32_t GetBootBiosImages(int board, ProgramList* table);
// Each of these functions copies a boot BIOS from flash to the expansion ROM, and then writes the wake-up record. The
// boot BIOS is the program that the record names for the expansion ROM. If this program is not in flash, DWC1 and DWC2
// change nothing, and BWC enters the boot area with the given version instead.
// - DWC1 leaves the boot BIOS disabled.
// - DWC2 enables the boot BIOS.
// - BWC leaves the boot BIOS enabled or disabled, as it was.
uint32_t maintainBootBios_DWC1(int board, WakeupRecord* record, int* changed);
uint32_t maintainBootBios_DWC2(int board, WakeupRecord* record, int* changed);
uint32_t maintainBootBios_BWC(int board, WakeupRecord* record, int* changed, uint32_t version);
// Enters the boot area of a BWC image, which is already in flash, in the record. Returns 1, or a failure that is never
// 1.
uint32_t BuildWakeupParms2Mb_BWC(int board, int fileKind, FILE* file, uint64_t headerOffset, const Aif_header* header,
                                 WakeupRecord* record);
// Reads the wake-up record of the adapter, and enters the programs of the DWC image at the offset. A boot BIOS is only
// entered if the file is a .dwc file or if mode is 1. Returns 1 if the record has changed, 0 if it has not, or a
// failure that is never 1.
RM_API uint32_t BuildWakeupParms2Mb_DWC(int board, int fileKind, int mode, FILE* file, uint32_t offset, int unused,
                                        WakeupRecord* out);
