// Reads the signatures of firmware files for the older adapters (SLI-3). Only the adapter itself can check whether a
// signature is correct.
//
// A signed image or program contains a key block of 264 bytes, with the name of the key that the adapter needs.
//
// Before each call, the read position of the file must be after the header of the image or program. Offsets count from
// this position.
#pragma once

#include "rmapi/firmware/checks/ImageFile.h"

constexpr uint32_t KEY_FAILED = 93;  // the key is unknown, or the adapter has refused it
constexpr uint32_t KEY_ID_SIZE = 152;

constexpr bool isSignatureFailure(uint32_t result)
{
    return result == KEY_FAILED || result == IMAGE_NOT_SIGNED || result == RM_STATUS_ERROR_FW_SIGNATURE;
}

// A key for signed firmware (KEK, key-encryption key). The keys form a chain: an adapter accepts a new key only if it
// has the predecessor of this key.
struct KekEntry {
    static constexpr uint32_t ROOT = 1;  // the value of `flags` for the first key of the chain

    uint32_t flags;
    uint32_t predecessor;  // index in gADL_KEK_Data
    // The parameters and the key are secret, so gADL_KEK_Data does not contain them. getSecretKey() (Secrets.h) reads
    // them from a settings file.
    uint8_t parameters[8];  // a 64-bit number that the adapter receives with the key
    uint8_t key[40];
    uint32_t idLength;
    char id[64];  // the name of the key

    bool isNamePrefixOf(std::string_view text) const { return text.starts_with({id, idLength}); }
};
constexpr uint32_t KEK_COUNT = 3;
extern const KekEntry gADL_KEK_Data[KEK_COUNT];
// Returns the first key whose name is the start of the text. Returns null if there is no such key.
const KekEntry* findKeyEncryptionKey(std::string_view id);

// Reads the name of the key from the key block at the offset. Before the call, *length is the size of idOut, which must
// be at least KEY_ID_SIZE, and afterwards the length of the name. A name of KEY_ID_SIZE bytes has no terminating zero.
//
// If the block is signed, signedFlag becomes 1. Otherwise, it keeps its value. The read position of the file changes.
uint32_t ReadKekIdFromImage(FILE* file, char* idOut, uint32_t* length, int32_t offset, uint8_t* signedFlag);
// Returns 0 if the key block at the offset contains the name of a known key, and KEY_FAILED if not. Does not change the
// read position of the file.
uint32_t ValidateKekIdFromImage(FILE* file, int32_t offset, uint8_t* signedFlag);

// These functions find the offset of the key block. They do not change the read position of the file. They return
// - 0 if they have found the block,
// - IMAGE_NOT_SIGNED if the image or program contains no block,
// - RM_STATUS_ERROR_INVALID_ARG if the header is null,
// - any other value if the file cannot be read.
//
// For a program, the read position can also be the last word of the header. Then isReadPositionInHeader must be true.
constexpr bool AFTER_HEADER = false;  // a value for isReadPositionInHeader
uint32_t findKeyBlockOfKernelImage(const Aif_header* awc, int32_t& offset);
uint32_t findKeyBlockOfProgram(const Image_header* program, bool isReadPositionInHeader, int32_t& offset);
uint32_t findKeyBlockOfFwcImage(FILE* file, int32_t& offset);

// These functions return 0 if an image or program is signed, and its key block contains the name of a known key. They
// do not change the read position of the file.
uint32_t IsAuthenticated_AWC(FILE* file, const Aif_header* header, uint8_t* signedFlag);
uint32_t IsAuthenticated_PRG(FILE* file, const Image_header* header, uint8_t* signedFlag,
                             uint8_t isReadPositionInHeader);
uint32_t IsAuthenticated_FWC(FILE* file, uint8_t* signedFlag);

constexpr size_t PCI_DATA_SIZE = 28;
// Reads the PCI data structure of a boot code image, which must begin at the read position of the file. Returns
// RM_STATUS_ERROR if there is no such image. Changes the read position.
uint32_t ReadBootImagePciHeader(FILE* file, uint8_t out[PCI_DATA_SIZE]);
// Checks that an adapter of this family accepts the boot code. FAMILY_QUENOR needs its own boot code, which no other
// family accepts. Returns 0, IMAGE_INCOMPATIBLE or a failure of ReadBootImagePciHeader().
uint32_t ValidatePellixOrQuenorBootProgId(FILE* file, uint32_t family);

// Returns whether a program with this id is an early version of the firmware for FAMILY_QUENOR. These programs are so
// large that the flash has no space for a second set of programs.
bool IsLargeSizeQuenorDwcPrg(ProgramId id);
