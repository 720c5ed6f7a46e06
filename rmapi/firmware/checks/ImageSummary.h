// Describes a firmware file for the older adapters as an Sra, and checks whether a family of adapters accepts the
// described file. Arguments and status codes are those of RM_GetSra(). The position of the file must be 0.
#pragma once

#include "RmFirmware.h"
#include "rmapi/adapters/flash/Wakeup.h"

// Describes a file with absolute images, for families with an expansion ROM.
RM_STATUS VerifyOskeltFile(FILE* file, int fileKind, int checksumKind, uint32_t family, Sra* out,
                           const char* vpdProgType, uint8_t* fVerified);
// Describes a file with an absolute image, for families without an expansion ROM.
RM_STATUS VerifyAwcDwc(FILE* file, Sra* out, uint32_t family);
// Describes a file with a single program.
RM_STATUS VerifyPrg(FILE* file, Sra* out, uint32_t family, const char* vpdProgType, uint8_t* fVerified);

// Like BuildWakeupParms(), but does not read the adapter. Returns 1 and a record that contains only the programs of the
// file, or 0 if the file has none.
int FwBuildWakeupParms(FILE* file, Aif_header* headerOut, WakeupRecord* recordOut);

bool acceptsSra(uint32_t family, const Sra& sra);
