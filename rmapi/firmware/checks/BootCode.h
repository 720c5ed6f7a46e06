// Finds out whether a firmware file for the older adapters (SLI-3) contains boot code. The lines that a download writes
// to the system log depend on this.
//
// Only a boot BIOS program counts as boot code. It can be a single program in a .prg file, or one of the programs in a
// DWC image. An image for the boot area of the flash (BWC image) does not count.
#pragma once

#include "rmapi/firmware/checks/ImageFile.h"

// Examines a .all or .prg file. Sets *hasBootCode to 1 if the file contains boot code, and to 0 if not. Sets
// *isAbsolute to 1 if the file contains absolute images (see ImageFile.h), and to 0 if not. Sets *fileKind to the
// FileKind of the path.
//
// Callers must ignore the returned value. The function returns 0 for most files, but RM_STATUS_ERROR for a program
// without boot code. It also returns a failure if the file is damaged, cannot be read, or is neither a .all file nor a
// .prg file.
uint32_t LegacyDownloadLog(const char* path, int* fileKind, char* isAbsolute, char* hasBootCode);

// These functions do the work of LegacyDownloadLog() for a .all file, for one of its images, and for the programs of a
// DWC image. They set *hasBootCode to 1 if they find boot code. Otherwise, the flag keeps its value. They return 0, or
// a code of Images.h if the file is damaged or cannot be read.
uint32_t ALLImageBootCodeCheck(int fileKind, FILE* file, int checksumType, char* hasBootCode);
uint32_t ProcessLoadAreaAbs2MbForDWCBootBios(int unused, int unused2, FILE* file, uint64_t imageOffset,
                                             int checksumType, char* hasBootCode);
uint32_t FindBootBiosInDWC(uint64_t imageOffset, const Aif_header* header, FILE* file, char* hasBootCode);
