// Whether a file for the older adapters brings boot code, which the system log tells of an update. Only a boot BIOS
// program counts, alone or in a DWC image.
#pragma once

#include "rmapi/firmware/checks/ImageFile.h"

// 0 when the outputs tell it; 1 for a file that is not examined or a program that is no boot code; IMAGE_CANNOT_OPEN,
// IMAGE_FILE_ERROR.
uint32_t LegacyDownloadLog(const char* path, int* fileKind, char* isAbsolute, char* hasBootCode);

// Its steps for a chain, one of its images and a DWC image: 0 or why the file cannot be read. They only set the flag.
uint32_t ALLImageBootCodeCheck(int fileKind, FILE* file, int checksumType, char* hasBootCode);
uint32_t ProcessLoadAreaAbs2MbForDWCBootBios(int fileKind, int bootState, FILE* file, uint64_t imageOffset,
                                             int checksumType, char* hasBootCode);
uint32_t FindBootBiosInDWC(uint64_t imageOffset, const Aif_header* header, FILE* file, char* hasBootCode);
