// Finds out whether a file for the older adapters contains boot code, for the texts that a download writes to the
// system log. Only a boot BIOS program counts as boot code, either as a single file or in a DWC image.
#pragma once

#include "rmapi/firmware/checks/ImageFile.h"

// Examines a .all or .prg file. Returns
// - 0 if the file was examined: then hasBootCode is the result,
// - RM_STATUS_ERROR for other files, for a program that is not boot code, and for a damaged .all file,
// - IMAGE_CANNOT_OPEN or IMAGE_FILE_ERROR if the file cannot be read.
uint32_t LegacyDownloadLog(const char* path, int* fileKind, char* isAbsolute, char* hasBootCode);

// The steps of LegacyDownloadLog(): for a chain of images, for one image of a chain, and for a DWC image. They return
// 0, or the reason why the file cannot be read. They set hasBootCode to 1 if they find boot code, and otherwise do not
// change it.
uint32_t ALLImageBootCodeCheck(int fileKind, FILE* file, int checksumType, char* hasBootCode);
uint32_t ProcessLoadAreaAbs2MbForDWCBootBios(int fileKind, int bootState, FILE* file, uint64_t imageOffset,
                                             int checksumType, char* hasBootCode);
uint32_t FindBootBiosInDWC(uint64_t imageOffset, const Aif_header* header, FILE* file, char* hasBootCode);
