// The readers that condense a file for the older adapters into an Sra, and the rule by which a family accepts one.
// Arguments and statuses as RM_GetSra; the file stands at its begin.
#pragma once

#include "RmFirmware.h"
#include "rmapi/adapters/flash/Wakeup.h"

// Absolute images, for families with an expansion ROM and for the others; programs.
RM_STATUS VerifyOskeltFile(FILE* file, int fileKind, int checksumKind, uint32_t family, Sra* out,
                           const char* vpdProgType, uint8_t* fVerified);
RM_STATUS VerifyAwcDwc(FILE* file, Sra* out, uint32_t family);
RM_STATUS VerifyPrg(FILE* file, Sra* out, uint32_t family, const char* vpdProgType, uint8_t* fVerified);

// As BuildWakeupParms, but of the file alone: 1 with a record that holds nothing but its programs, else 0.
int FwBuildWakeupParms(FILE* file, Aif_header* headerOut, WakeupRecord* recordOut);

bool acceptsSra(uint32_t family, const Sra& sra);
