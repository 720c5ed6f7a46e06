// Whether an image or a program was built for an adapter of the older families. The list in the adapter's product data
// decides; where there is none, the table of the families.
//
// Results: 0, IMAGE_INCOMPATIBLE, IMAGE_TOO_NEW, IMAGE_NOT_SIGNED, or a failure to read the file.
#pragma once

#include <string>

#include "rmapi/firmware/checks/ImageFile.h"

enum ListVerdict : uint8_t { NO_LIST = 0, LISTED = 1, NOT_LISTED = 2 };
constexpr uint8_t OEM_PLATFORM = 3;  // as the flag of ports with FEATURE_ZOV_VORSTA

struct ListResult {
    ListVerdict verdict;
    bool isRefused;  // the list has the last word, and it is no
    bool needsTable() const { return verdict != LISTED && !isRefused; }
};
// On an OEM's adapter, and for test programs, the table decides what the list does not name.
ListResult checkVpdProgramList(const char* vpdProgType, const ProgramId& id, bool oem);

// ---- The table alone. Images are refused for a family that it does not know, programs are accepted.

uint32_t CheckAWCImageType(int family, int imageType, char variant, char oemFlag);
uint32_t CheckDWCImageType(int family, int id, char oemFlag);
uint32_t CheckBWCImageType(int family, int id);
uint32_t CheckFWCImageType(int family, int id);
// id: the bytes of a program id's first word, the lowest first; 4 without one.
uint32_t CheckFuncFwPrg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckBootBiosPrg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckSli1Prg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckSli2Prg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckSli3Prg(int family, const uint8_t* id, char oemFlag);
// The one of these for the program's type; IMAGE_UNKNOWN_PROGRAM when there is none.
uint32_t checkProgramByTable(int family, const ProgramId& id, char oemFlag);

// ---- Files. fVerified: the OEM flag on the way in, the ListVerdict of what was looked at last on the way out.

// The image whose header was just read; the position stays.
uint32_t CheckAbsImageFile(int family, FILE* file, const Aif_header* header, const char* vpdProgType,
                           uint8_t* fVerified);
// With KIND_ALL every image of the chain and its checksum, else the image at the file's position. For a chain bootState
// becomes 1, or 2 when it holds a BWC image.
uint32_t CheckOskeltImageFile(int family, int extKind, FILE* file, int checksumType, int* bootState,
                              const char* vpdProgType, uint8_t* fVerified);
constexpr int CHAIN_WITHOUT_BWC = 1, CHAIN_WITH_BWC = 2;
