// Finds out whether a firmware file for the older adapters (SLI-3) contains boot code. The lines that a download writes
// to the system log depend on this.
//
// Only a boot BIOS program counts as boot code, and not an image for the boot area of the flash (BWC image).
#pragma once

#include "rmapi/firmware/checks/ImageFile.h"

// Examines a .all or .prg file. Sets *hasBootCode to 1 if the file contains boot code, and *isAbsolute to 1 if it
// contains absolute images (see ImageFile.h). Otherwise, the flags become 0. *fileKind receives the FileKind of the
// path.
//
// Callers must ignore the returned value, which is a failure even for an undamaged program without boot code.
uint32_t LegacyDownloadLog(const char* path, int* fileKind, char* isAbsolute, char* hasBootCode);

// These functions do the work of LegacyDownloadLog() for parts of a file. They set *hasBootCode to 1 if they find boot
// code, and otherwise do not change it. They return 0, or a code of Images.h.
uint32_t ALLImageBootCodeCheck(int fileKind, FILE* file, int checksumType, char* hasBootCode);
uint32_t ProcessLoadAreaAbs2MbForDWCBootBios(int unused, int unused2, FILE* file, uint64_t imageOffset,
                                             int checksumType, char* hasBootCode);
uint32_t FindBootBiosInDWC(uint64_t imageOffset, const Aif_header* header, FILE* file, char* hasBootCode);
