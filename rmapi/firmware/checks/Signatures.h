// Signatures of firmware files. A file only shows for which key it was signed, and for which adapter its boot code was
// built. Only the adapter itself can check whether a signature is correct.
//
// A signed image or program contains a key block of 264 bytes. The first word of the block is not 0, and the name of
// the key begins at byte 112. For all functions, the position of the file must be directly behind the header of the
// image or program. Offsets count from this position.
#pragma once

#include "rmapi/firmware/checks/ImageFile.h"

constexpr uint32_t KEY_FAILED = 93;  // the key is unknown, or the adapter has not accepted it
constexpr uint32_t KEY_ID_SIZE = 152;

constexpr bool isSignatureFailure(uint32_t result)
{
    return result == KEY_FAILED || result == IMAGE_NOT_SIGNED || result == RM_STATUS_ERROR_FW_SIGNATURE;
}

// A key-encryption key. The keys form a chain. An adapter must receive them in this order, without a gap.
struct KekEntry {
    static constexpr uint32_t ROOT = 1;

    uint32_t flags;
    uint32_t predecessor;
    uint8_t parameters[8];  // parameters and key are secrets of the installation, and are empty in the table
    uint8_t key[40];
    uint32_t idLength;
    char id[64];

    bool isPrefixOf(std::string_view text) const { return text.starts_with({id, idLength}); }
};
constexpr uint32_t KEK_COUNT = 3;
extern const KekEntry gADL_KEK_Data[KEK_COUNT];
const KekEntry* findKek(std::string_view id);  // the first key with whose id the text begins, or null

// Reads the name of the key from the block at the offset. idOut must have at least KEY_ID_SIZE bytes, and *length must
// say how many. The name can fill idOut, and then has no terminating zero. signedFlag becomes 1 if the block is signed,
// and otherwise does not change. Afterwards the position of the file is behind the block.
uint32_t ReadKekIdFromImage(FILE* file, char* idOut, uint32_t* length, int32_t offset, uint8_t* signedFlag);
// Returns 0 if the block at the offset names a known key, and KEY_FAILED otherwise. This function and those below do
// not change the position of the file.
uint32_t ValidateKekIdFromImage(FILE* file, int32_t offset, uint8_t* signedFlag);

// These functions find the offset of the key block. They return
// - 0 if they have found the block,
// - IMAGE_NOT_SIGNED if the image or program contains no block,
// - RM_STATUS_ERROR_INVALID_ARG if the header is null,
// - a failure to read the file.
// If shortForm is true, the position of the file is 4 bytes before the end of the program's header.
uint32_t findKeyBlock(const Aif_header* awc, int32_t& offset);
uint32_t findKeyBlock(const Image_header* program, bool shortForm, int32_t& offset);
uint32_t findKeyBlockOfFwc(FILE* file, int32_t& offset);

// These functions return 0 if the image or program is signed for a known key. Otherwise they return IMAGE_NOT_SIGNED or
// a failure of findKeyBlock().
uint32_t IsAuthenticated_AWC(FILE* file, const Aif_header* header, uint8_t* signedFlag);
uint32_t IsAuthenticated_PRG(FILE* file, const Image_header* header, uint8_t* signedFlag, uint8_t shortForm);
uint32_t IsAuthenticated_FWC(FILE* file, uint8_t* signedFlag);

// Reads the PCI data structure of the expansion ROM at the position of the file. Afterwards the position is behind this
// structure. Returns RM_STATUS_ERROR if there is no expansion ROM at the position.
constexpr size_t PCI_DATA_SIZE = 28;
uint32_t ReadBootImagePciHeader(FILE* file, uint8_t out[PCI_DATA_SIZE]);
// Checks whether boot code fits an adapter. FAMILY_QUENOR needs its own boot code, which no other family accepts.
// Returns 0, IMAGE_INCOMPATIBLE or a failure of ReadBootImagePciHeader().
uint32_t ValidatePellixOrQuenorBootProgId(FILE* file, uint32_t family);

// Returns whether the id belongs to early firmware of FAMILY_QUENOR. This firmware is so large that the flash cannot
// hold a second set of programs.
bool IsLargeSizeQuenorDwcPrg(ProgramId id);
