// Signed firmware, as far as the file tells: the key that it was prepared for, and the adapter that boot code is for.
// Whether a signature is good only the adapter can tell.
//
// A signed image or program holds a block of 264 bytes: a word that is not 0, and from byte 112 the name of its key.
// The functions count from just behind the header of the image or program, where the file has to stand.
#pragma once

#include "rmapi/firmware/checks/ImageFile.h"

constexpr uint32_t KEY_FAILED = 93;  // a key is not known, or the adapter cannot be brought to hold it
constexpr uint32_t KEY_ID_SIZE = 152;

constexpr bool isSignatureFailure(uint32_t result)
{
    return result == KEY_FAILED || result == IMAGE_NOT_SIGNED || result == RM_STATUS_ERROR_FW_SIGNATURE;
}

// A key-encryption key. They form a chain, along which an adapter is given one after the other.
struct KekEntry {
    static constexpr uint32_t ROOT = 1;

    uint32_t flags;
    uint32_t predecessor;
    uint8_t parameters[8];  // these two are secrets of the installation, and empty in the table
    uint8_t key[40];
    uint32_t idLength;
    char id[64];

    bool isPrefixOf(std::string_view text) const { return text.starts_with({id, idLength}); }
};
constexpr uint32_t KEK_COUNT = 3;
extern const KekEntry gADL_KEK_Data[KEK_COUNT];
const KekEntry* findKek(std::string_view id);  // the first with whose id it begins, or null

// The block at this distance from the position, which it leaves behind it. idOut has room for *length bytes, at least
// KEY_ID_SIZE, and may be full. The flag is set for a signed block and never cleared.
uint32_t ReadKekIdFromImage(FILE* file, char* idOut, uint32_t* length, int32_t offset, uint8_t* signedFlag);
// 0 when that block names a known key, else KEY_FAILED. From here on the position stays.
uint32_t ValidateKekIdFromImage(FILE* file, int32_t offset, uint8_t* signedFlag);

// Where the block lies: 0 with its distance; IMAGE_NOT_SIGNED when there is none inside the image or program; 4; a
// failure to read. With the short form the file stands 4 bytes before the end of the program's header.
uint32_t findKeyBlock(const Aif_header* awc, int32_t& offset);
uint32_t findKeyBlock(const Image_header* program, bool shortForm, int32_t& offset);
uint32_t findKeyBlockOfFwc(FILE* file, int32_t& offset);

// 0 when it is signed for a known key, else as above.
uint32_t IsAuthenticated_AWC(FILE* file, const Aif_header* header, uint8_t* signedFlag);
uint32_t IsAuthenticated_PRG(FILE* file, const Image_header* header, uint8_t* signedFlag, uint8_t shortForm);
uint32_t IsAuthenticated_FWC(FILE* file, uint8_t* signedFlag);

// The PCI data structure of the expansion ROM at the position, which it leaves behind it. 1: it is no such ROM.
constexpr size_t PCI_DATA_SIZE = 28;
uint32_t ReadBootImagePciHeader(FILE* file, uint8_t out[PCI_DATA_SIZE]);
// Boot code for FAMILY_QUENOR goes to it alone, and it takes no other: 0, IMAGE_INCOMPATIBLE, or as above.
uint32_t ValidatePellixOrQuenorBootProgId(FILE* file, uint32_t family);

// Early firmware of FAMILY_QUENOR, which leaves no room in flash for a second set of programs.
bool IsLargeSizeQuenorDwcPrg(ProgramId id);
