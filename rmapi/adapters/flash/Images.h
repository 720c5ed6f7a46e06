// Reads firmware image files, and the ids of the programs that they contain.
//
// The files contain big-endian words. Headers in memory have host byte order. Unless their comment says otherwise,
// functions return 0 or one of the codes below.
#pragma once

#include <cstdio>

#include "RmTypes.h"

constexpr uint32_t IMAGE_CHECKSUM_UNREADABLE = 0xFFF90000;
constexpr uint32_t IMAGE_FILE_ERROR = 0xFFF90001;
constexpr uint32_t IMAGE_END_OF_FILE = 0xFFF90002;
constexpr uint32_t IMAGE_BAD_CHECKSUM = 0xFFF80000;
constexpr uint32_t IMAGE_CANNOT_OPEN = 0xFFFA0000;
constexpr uint32_t IMAGE_WRONG_BASE = 0xFFF90004;
constexpr uint32_t IMAGE_UNKNOWN_PROGRAM = 0xFFF70000;
constexpr uint32_t IMAGE_INCOMPATIBLE = 0xFFF70001;
constexpr uint32_t IMAGE_TOO_NEW = 0xFFF70002;
constexpr uint32_t IMAGE_NO_FLASH_SPACE = 0xFFF60000;
constexpr uint32_t KERNEL_VERSION_UNREADABLE = 0xFFEE0000;
constexpr uint32_t FLASH_STUCK = 0xFFEC0000;  // the adapter makes no progress with erasing or writing
constexpr uint32_t IMAGE_NOT_SIGNED = 0xFFEB0000;
constexpr uint32_t IMAGE_BAD_SIGNATURE = 0xFFEA0000;  // the adapter has found that the signature is wrong
constexpr uint32_t IMAGE_UNKNOWN_KIND = 6;

constexpr bool isInternalResultCode(uint32_t result)
{
    return result >> 24 == 0xFF;
}

constexpr uint32_t NOP_IMAGE_TYPE = 0xE1A00000;
// The kinds of absolute images (see ImageShape). The member zinit_br of the header contains the kind.
enum AifKind : uint32_t {
    FILE_TYPE_AWC = 0xE1A01001,  // kernel
    FILE_TYPE_DWC = 0xE1A02002,  // programs
    FILE_TYPE_BWC = 0xE1A03003,  // boot code
    FILE_TYPE_FWC = 0xE1A04004,  // other firmware
};

struct Aif_header {
    uint32_t compress_br;
    uint32_t reloc_br;
    uint32_t zinit_br;
    uint32_t entry_br;
    uint32_t exit_swi;
    uint32_t rosize;
    uint32_t rwsize;
    uint32_t dbgsize;
    uint32_t zinitsize;
    uint32_t dbgtype;
    uint32_t imagebase;
    uint32_t Area_Size;
    uint32_t address_mode;
    uint32_t data_base;
    uint32_t AVersion;
    uint32_t reserved[17];
};
static_assert(sizeof(Aif_header) == 128);

enum ProgramType : uint8_t {
    PROGRAM_TEST = 0,
    PROGRAM_UTILITY = 1,
    PROGRAM_FIRMWARE = 2,
    PROGRAM_BOOT_BIOS = 3,
    PROGRAM_CONFIGURATION = 4,
    PROGRAM_SEQUENCER = 5,
    PROGRAM_SLI1 = 6,
    PROGRAM_SLI2 = 7,
    PROGRAM_GASKET = 8,
    PROGRAM_HARDWARE = 9,
    PROGRAM_SLI3 = 11,
    PROGRAM_UNUSED = 12,
};

struct ProgramId {
    uint32_t words[2];

    uint8_t type() const { return uint8_t(words[0] >> 24); }
    // The lower 3 bits of the result are the kind of image. So programs of one family can have different results.
    uint8_t family() const { return uint8_t(words[0] >> 16); }
    bool operator==(const ProgramId&) const = default;
};

struct Image_header {
    uint32_t length;  // 0xFFFFFFFF in erased space
    ProgramId id;
    uint32_t flags;
    uint32_t reserved[3];
    uint32_t linkAddress;
    uint32_t signedDataEnd;
    uint32_t reserved2[2];
    uint32_t checksum;
};
static_assert(sizeof(Image_header) == 48);

// A program in an adapter's flash or RAM.
struct LoadListEntry {
    uint32_t words[4];  // address of the next node, unused, address and length of the program
    ProgramId id;
    char description[24];
};
static_assert(sizeof(LoadListEntry) == 48);

// Reads the next words of a file and converts them to host byte order. Words beyond the end of the file are 0. Returns
// 0, IMAGE_END_OF_FILE or IMAGE_FILE_ERROR.
uint32_t readImageWords(FILE* file, void* words, size_t size);

constexpr uint32_t KERNEL_ID_OFFSET = 624;  // position of the kernel's program id in a file with an absolute image

// An absolute image contains the whole flash of an adapter, a relative image contains single programs.
enum ImageShape : uint32_t { IMAGE_ABSOLUTE = 1, IMAGE_RELATIVE = 2 };
// Returns an ImageShape, or IMAGE_FILE_ERROR. Does not change the position in the file.
RM_API uint32_t GetImageType(FILE* file);
// Returns the family for which an absolute image was built, or the word of the file that should identify an unknown
// family. Sets "variant" only if there are two variants.
RM_API uint32_t GetAbsImageType(FILE* file, uint8_t* variant);
// Returns 2 (no checksums) if the text after the first dot of the whole path is "aif" or "AIF", and 1 for all other
// files.
RM_API int GetFileChecksumType(const char* name);
// These functions return 0 if a checksum is correct. ValidateFileChecksum() reads lastIndex + 1 words of the file, and
// then restores the position.
RM_API uint32_t ValidateFileChecksum(FILE* file, unsigned lastIndex);
RM_API uint32_t ValidateChecksum(const uint32_t* first, const uint32_t* last);
// Reads the next 48 bytes of the file as an Image_header.
RM_API uint32_t ReadPRGImageHeader(FILE* file, uint8_t header[48]);

// These functions convert a program id to a text of up to 32 bytes. "id" and "revision" point to the first word of a
// ProgramId. GetProgramTypeString() writes the type, such as "Functional Firmware". show_encoded_rev1() writes family
// and version: "SB2.11A1". The other functions write only the version: "2.11a1".
RM_API int GetProgramTypeString(const uint32_t* id, char* out);
RM_API int GetVersionString(const uint8_t* revision, char* out);
RM_API void ShowEncodedRevHelper(const uint32_t* id, char* out);
// Writes nothing if the id contains no version. The parameter board is not used.
RM_API void ShowEncodedRev(const uint32_t* id, char* out, int board);
RM_API void show_encoded_rev1(const uint8_t* id, char* out);

// Reads the description of a program from the adapter's memory. Returns -1 if the program contains an invalid pointer,
// and a failure of DumpMemory if the memory cannot be read.
RM_API int GetProgramDescription(int board, short fromFlash, LoadListEntry* entry);
// Copies groups of 4 bytes, and reverses the bytes of each group. The length is in bytes. If it is not a multiple of 4,
// the last bytes are not copied.
RM_API void SwapBytes(const uint8_t* source, uint8_t* destination, unsigned short length);
RM_API void setOnline(int board);

// The first word of a program contains its length. If this bit is set in the word, the space is erased or unused.
constexpr uint32_t NO_LENGTH_BIT = 0x80000000;

// Finds the programs in a file, which follow each other without gaps. The walk ends at "end", at the end of the file,
// and at an invalid length or program.
class ProgramWalker {
public:
    ProgramWalker(FILE* file, uint64_t start, uint64_t end = UINT64_MAX);
    bool next(Image_header& header);
    uint64_t offset() const { return m_offset; }  // the position of the last program that next() returned
    // The reason why the walk has ended: IMAGE_END_OF_FILE if a program is shorter than its header or longer than the
    // file, IMAGE_FILE_ERROR if the file cannot be read, and otherwise 0.
    uint32_t failure() const { return m_failure; }

private:
    uint32_t read(Image_header& header);

    FILE* m_file;
    uint64_t m_offset = 0;
    uint64_t m_next;
    uint64_t m_end;
    uint32_t m_failure = 0;
};
