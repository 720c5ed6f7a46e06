// Describes a firmware file for the older adapters (SLI-3) by an Sra (see RmFirmware.h). The arguments and status codes
// are those of RM_GetSra(). The read position of the file must be 0.
#pragma once

#include "RmFirmware.h"
#include "rmapi/adapters/flash/Wakeup.h"

// Fills in the description of a file with absolute images (see ImageFile.h), for a family whose adapters have an
// expansion ROM. The caller must check the family before the call.
RM_STATUS VerifyOskeltFile(FILE* file, int fileKind, int checksumKind, uint32_t family, Sra* out,
                           const char* vpdProgType, uint8_t* fVerified);
// Fills in the description of a file with one absolute image, for a family whose adapters have no expansion ROM. The
// caller must check the family before the call.
RM_STATUS VerifyAwcDwc(FILE* file, Sra* out, uint32_t family);
// Fills in the description of a file with a single program.
RM_STATUS VerifyPrg(FILE* file, Sra* out, uint32_t family, const char* vpdProgType, uint8_t* fVerified);

// Creates a wake-up record that contains the programs of an absolute image. Returns 1 after a success, and 0 if the
// image contains no programs.
int FwBuildWakeupParms(FILE* file, Aif_header* headerOut, WakeupRecord* recordOut);

// Returns whether adapters of this family accept a firmware file. An Sra is the description of a file (see
// RmFirmware.h).
bool isFileForFamily(uint32_t family, const Sra& sra);
