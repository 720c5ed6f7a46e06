// Checks whether an image or a program was built for one of the older adapters. The list in the product data of the
// adapter decides. If the adapter has no list, the table in ImageFamilies.cpp decides.
//
// The functions return 0, IMAGE_INCOMPATIBLE, IMAGE_TOO_NEW, IMAGE_NOT_SIGNED, or a failure to read the file.
#pragma once

#include <string>

#include "rmapi/firmware/checks/ImageFile.h"

enum ListVerdict : uint8_t { NO_LIST = 0, LISTED = 1, NOT_LISTED = 2 };
constexpr uint8_t OEM_PLATFORM = 3;  // the OEM flag of ports with FEATURE_ZOV_VORSTA

struct ListResult {
    ListVerdict verdict;
    bool isRefused;  // true if the adapter must not receive the program
    bool needsTable() const { return verdict != LISTED && !isRefused; }
};
// Looks for a program in the list of the adapter. If the list does not contain the program, it is refused. There are
// two exceptions, for which the table decides: programs for adapters of an OEM, and test programs.
ListResult checkVpdProgramList(const char* vpdProgType, const ProgramId& id, bool oem);

// ---- Checks by the table only. For an unknown family, all images are refused, but all programs are accepted.

uint32_t CheckAWCImageType(int family, int imageType, char variant, char oemFlag);
uint32_t CheckDWCImageType(int family, int id, char oemFlag);
uint32_t CheckBWCImageType(int family, int id);
uint32_t CheckFWCImageType(int family, int id);
// `id` points to the first word of a program id, in little-endian order. If `id` is null, these functions return
// RM_STATUS_ERROR_INVALID_ARG.
uint32_t CheckFuncFwPrg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckBootBiosPrg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckSli1Prg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckSli2Prg(int family, const uint8_t* id, char oemFlag);
uint32_t CheckSli3Prg(int family, const uint8_t* id, char oemFlag);
// Calls the function above that belongs to the type of the program. Returns IMAGE_UNKNOWN_PROGRAM if there is no such
// function.
uint32_t checkProgramByTable(int family, const ProgramId& id, char oemFlag);

// ---- Checks of files. Before the call, *fVerified is the OEM flag. After the call, it is the ListVerdict of the last
// program or image that was checked.

// Checks the image whose header was just read from the file. Does not change the position of the file.
uint32_t CheckAbsImageFile(int family, FILE* file, const Aif_header* header, const char* vpdProgType,
                           uint8_t* fVerified);
// If extKind is KIND_ALL, checks all images of the chain and the checksum of the file. Sets *bootState to
// CHAIN_WITH_BWC or CHAIN_WITHOUT_BWC. For other kinds, checks only the image at the position of the file.
uint32_t CheckOskeltImageFile(int family, int extKind, FILE* file, int checksumType, int* bootState,
                              const char* vpdProgType, uint8_t* fVerified);
constexpr int CHAIN_WITHOUT_BWC = 1, CHAIN_WITH_BWC = 2;
