// Checks whether one of the older adapters (SLI-3) accepts an image or a single program. The argument `family` is the
// family code of the adapter.
//
// The product data of most adapters contain a list of the accepted programs. If there is no such list, the table in
// ImageFamilies.cpp decides.
//
// Unless its comment says otherwise, a function returns 0 if the adapter accepts the image or program, and
// IMAGE_INCOMPATIBLE, IMAGE_TOO_NEW or IMAGE_NOT_SIGNED if not. Other codes of Images.h mean that the file cannot be
// read.
#pragma once

#include <string>

#include "rmapi/firmware/checks/ImageFile.h"

enum ListVerdict : uint8_t { NO_LIST = 0, LISTED = 1, NOT_LISTED = 2 };
constexpr uint8_t OEM_PLATFORM = 3;  // the OEM flag of adapters that were made for a server manufacturer

struct ListResult {
    ListVerdict verdict;
    bool isRefused;
    bool needsCheckByFamilyTable() const { return verdict != LISTED && !isRefused; }
};
// Refuses a program that is missing in the list of the adapter. But the table in ImageFamilies.cpp decides about test
// programs, and for adapters that were made for a server manufacturer (OEM).
ListResult checkProgramByVpdList(const char* vpdProgType, const ProgramId& id, bool isOem);

// ---- Checks that use only the table. For an unknown family, they refuse all images, but accept all programs.

uint32_t CheckAWCImageType(int family, int imageType, char variant, char oemFlag);
uint32_t CheckDWCImageType(int family, int id, char oemFlag);
uint32_t CheckBWCImageType(int family, int id);
uint32_t CheckFWCImageType(int family, int id);
// These functions check a program of one type. `id` points to the first word of the program's id, in little-endian byte
// order. They return RM_STATUS_ERROR_INVALID_ARG if `id` is null.
uint32_t CheckFuncFwPrg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckBootBiosPrg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckSli1Prg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckSli2Prg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckSli3Prg(int family, const uint8_t* id, char oemFlag);
// Checks a program of any type for which there is a function above. Returns IMAGE_UNKNOWN_PROGRAM for all other types.
uint32_t checkProgramByFamilyTable(int family, const ProgramId& id, char oemFlag);

// ---- Checks of files
//
// Before the call, *fVerified must contain the OEM flag of the adapter: OEM_PLATFORM or 0. Afterwards, it contains the
// ListVerdict for the last program or image that was checked.

// Checks one image. The read position of the file must be at the first byte after the header of the image, and does not
// change.
uint32_t CheckAbsImageFile(int family, FILE* file, const Aif_header* header, const char* vpdProgType,
                           uint8_t* fVerified);
// For a .all file (KIND_ALL), checks all images and the checksum of the file, and sets *bootState to CHAIN_WITH_BWC or
// CHAIN_WITHOUT_BWC. For any other extKind, checks only the image at the read position of the file.
uint32_t CheckOskeltImageFile(int family, int extKind, FILE* file, int checksumType, int* bootState,
                              const char* vpdProgType, uint8_t* fVerified);
constexpr int CHAIN_WITHOUT_BWC = 1, CHAIN_WITH_BWC = 2;
