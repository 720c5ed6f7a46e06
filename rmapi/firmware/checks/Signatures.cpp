#include "rmapi/firmware/checks/Signatures.h"

#include <algorithm>
#include <climits>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/firmware/checks/ImageFamilies.h"

const KekEntry gADL_KEK_Data[KEK_COUNT] = {
    {.flags = KekEntry::ROOT, .idLength = 27, .id = "DOVOVE DEFAULT DOWNLOAD KEK"},
    {.predecessor = 0, .idLength = 21, .id = "DOVOVE DOWNLOAD KEK 1"},
    {.predecessor = 1, .idLength = 21, .id = "DOVOVE DOWNLOAD KEK 2"},
};

const KekEntry* findKeyEncryptionKey(std::string_view id)
{
    // The text `id` may be longer than the name of the key. The characters after the name are ignored.
    const auto found =
        std::ranges::find_if(gADL_KEK_Data, [&](const KekEntry& entry) { return entry.isNamePrefixOf(id); });
    return found == std::end(gADL_KEK_Data) ? nullptr : found;
}

// ---- The key block

namespace {

struct KeyBlock {
    uint32_t isSigned;
    uint8_t signature[108];
    char id[KEY_ID_SIZE];
};
static_assert(sizeof(KeyBlock) == 264);

}  // namespace

uint32_t ReadKekIdFromImage(FILE* file, char* idOut, uint32_t* length, int32_t offset, uint8_t* signedFlag)
{
    if (!file || !idOut || !length || !signedFlag || *length < KEY_ID_SIZE)
        return KEY_FAILED;
    if (fseeko(file, offset, SEEK_CUR) != 0) {
        trace(TRACE_ADAPTER, "[ReadKekIdFromPRG] Failed seeking file pointer\n");
        return IMAGE_FILE_ERROR;
    }
    KeyBlock block;
    if (const uint32_t failed = readImageWords(file, &block, sizeof block))
        return failed;
    if (block.isSigned)
        *signedFlag = 1;
    SwapDataBlock(idOut, block.id, KEY_ID_SIZE);
    *length = static_cast<uint32_t>(strnlen(idOut, KEY_ID_SIZE));
    return 0;
}

uint32_t ValidateKekIdFromImage(FILE* file, int32_t offset, uint8_t* signedFlag)
{
    if (!file || !signedFlag)
        return KEY_FAILED;
    return readKeepingPosition(file, [&]() -> uint32_t {
        char id[KEY_ID_SIZE];
        uint32_t length = sizeof id;
        if (ReadKekIdFromImage(file, id, &length, offset, signedFlag))
            return KEY_FAILED;
        if (findKeyEncryptionKey({id, length}))
            return 0;
        trace(TRACE_ADAPTER, "[ValidateKekIdFromImage] Error: Target KEK ID for download was not known.\n");
        return KEY_FAILED;
    });
}

// Sets `offset` to blockStart if the key block is inside of an image or program with this size. Otherwise, returns
// IMAGE_NOT_SIGNED.
static uint32_t checkKeyBlockIsInside(int64_t blockStart, uint32_t size, int32_t& offset)
{
    if (blockStart < 0 || blockStart > INT32_MAX || blockStart + int64_t{sizeof(KeyBlock)} > size)
        return IMAGE_NOT_SIGNED;
    offset = static_cast<int32_t>(blockStart);
    return 0;
}

// Finds the key block of a program, which begins distanceFromEnd bytes before the end of the signed data. The offset
// counts from the start of the program.
static uint32_t findKeyBlockBeforeSignedDataEnd(const Image_header& header, int64_t distanceFromEnd, int32_t& offset)
{
    constexpr uint32_t SIGNED = 0x10;
    if (!(header.flags & SIGNED))
        return IMAGE_NOT_SIGNED;
    return checkKeyBlockIsInside(header.signedDataEnd - distanceFromEnd, header.length, offset);
}

// Finds the key block of a kernel (AWC image). The offset counts from the start of the read-only data, which follow the
// header.
uint32_t findKeyBlockOfKernelImage(const Aif_header* awc, int32_t& offset)
{
    // The key block ends 4 bytes before the end of the read-only data.
    constexpr int64_t DISTANCE_FROM_END = sizeof(KeyBlock) + 4;
    if (!awc)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (awc->rosize == 0) {
        trace(TRACE_ADAPTER, "[AuthenticateAWC] Failed reading KEK from AWC image\n");
        return IMAGE_FILE_ERROR;
    }
    return checkKeyBlockIsInside(awc->rosize - DISTANCE_FROM_END, awc->rosize, offset);
}

// The offset counts from the read position of the file: the first byte after the header, or the last word of the header
// if isReadPositionInHeader is true.
uint32_t findKeyBlockOfProgram(const Image_header* program, bool isReadPositionInHeader, int32_t& offset)
{
    constexpr int64_t DISTANCE_FROM_END = 220;  // from the start of the key block to the end of the signed data
    if (!program)
        return RM_STATUS_ERROR_INVALID_ARG;
    int32_t offsetFromStart = 0;
    if (const uint32_t notFound = findKeyBlockBeforeSignedDataEnd(*program, DISTANCE_FROM_END, offsetFromStart))
        return notFound;
    constexpr int32_t HEADER_SIZE = sizeof *program, WORD_SIZE = 4;
    const int32_t readPosition = isReadPositionInHeader ? HEADER_SIZE - WORD_SIZE : HEADER_SIZE;
    offset = offsetFromStart - readPosition;
    return 0;
}

// Finds the key block of an FWC image, which contains one program. The program begins at the read position of the file,
// and the offset counts from this position.
uint32_t findKeyBlockOfFwcImage(FILE* file, int32_t& offset)
{
    constexpr int64_t DISTANCE_FROM_END = 216;  // from the key block to the end of the signed data; elsewhere 220
    Image_header program;
    if (const uint32_t failed = readKeepingPosition(file, [&] { return readHeader(file, program); }))
        return failed;
    return findKeyBlockBeforeSignedDataEnd(program, DISTANCE_FROM_END, offset);
}

// Returns 0 if the key block that findBlock(offset) finds is signed, and contains the name of a known key. `signedFlag`
// becomes 1 if the key block is signed, and 0 if not.
template <typename FindBlock>
static uint32_t checkImageHasKnownKey(FILE* file, uint8_t* signedFlag, FindBlock findBlock)
{
    if (!file || !signedFlag)
        return RM_STATUS_ERROR_INVALID_ARG;
    int32_t offset = 0;
    if (const uint32_t notFound = findBlock(offset))
        return notFound;
    *signedFlag = 0;  // ValidateKekIdFromImage() can only set the flag to 1, and never to 0
    return ValidateKekIdFromImage(file, offset, signedFlag) == 0 && *signedFlag ? 0 : IMAGE_NOT_SIGNED;
}

// Returns 0 if the AWC image is signed, and names a known key. Otherwise, returns a failure.
uint32_t IsAuthenticated_AWC(FILE* file, const Aif_header* header, uint8_t* signedFlag)
{
    return checkImageHasKnownKey(file, signedFlag,
                                 [&](int32_t& offset) { return findKeyBlockOfKernelImage(header, offset); });
}

// Returns 0 if the program is signed, and names a known key. Otherwise, returns a failure.
uint32_t IsAuthenticated_PRG(FILE* file, const Image_header* header, uint8_t* signedFlag,
                             uint8_t isReadPositionInHeader)
{
    return checkImageHasKnownKey(file, signedFlag, [&](int32_t& offset) {
        return findKeyBlockOfProgram(header, isReadPositionInHeader, offset);
    });
}

// Returns 0 if the FWC image is signed, and names a known key. Otherwise, returns a failure.
uint32_t IsAuthenticated_FWC(FILE* file, uint8_t* signedFlag)
{
    return checkImageHasKnownKey(file, signedFlag,
                                 [&](int32_t& offset) { return findKeyBlockOfFwcImage(file, offset); });
}

// ---- Boot code

uint32_t ReadBootImagePciHeader(FILE* file, uint8_t out[PCI_DATA_SIZE])
{
    constexpr uint16_t ROM_SIGNATURE = 0xAA55;
    constexpr uint64_t POINTER_OFFSET = 0x18;  // where the image contains the offset of the PCI data structure
    if (!file || !out)
        return RM_STATUS_ERROR;
    trace(TRACE_ADAPTER, "[ReadBootImagePciHeader] Enter\n");
    const uint64_t start = getReadPosition(file);
    const auto readAt = [&](uint64_t offset, void* to, size_t size) {
        return seekTo(file, start + offset) ? readImageWords(file, to, size) : IMAGE_FILE_ERROR;
    };

    uint32_t word = 0;
    if (const uint32_t failed = readAt(0, &word, sizeof word))
        return failed;
    if (static_cast<uint16_t>(word) != ROM_SIGNATURE) {
        trace(TRACE_ADAPTER, "[ReadBootImagePciHeader] Error: ImageSignature is invalid.  Signature is 0x%x\n",
              static_cast<uint16_t>(word));
        return RM_STATUS_ERROR;
    }
    if (const uint32_t failed = readAt(POINTER_OFFSET, &word, sizeof word))
        return failed;
    if (word == 0)
        return RM_STATUS_ERROR;
    // The structure must begin in the first 256 bytes of the boot code, because only the lowest byte of the pointer is
    // used.
    const auto structureOffset = static_cast<uint8_t>(word);
    if (const uint32_t failed = readAt(structureOffset, out, PCI_DATA_SIZE))
        return failed;
    if (memcmp(out, "PCIR", 4) == 0)
        return 0;
    trace(TRACE_ADAPTER, "[ReadBootImagePciHeader] Error: pPciHeader->Signature is invalid.  Signature is %c%c%c%c\n",
          out[0], out[1], out[2], out[3]);
    return RM_STATUS_ERROR;
}

uint32_t ValidatePellixOrQuenorBootProgId(FILE* file, uint32_t family)
{
    // Pellix adapters and Quenor adapters (FAMILY_QUENOR) need different boot code. For other families, nothing is
    // checked.
    constexpr uint32_t CHECKED_FAMILIES[] = {0xF100, 0xF104, 0xF10B, 0xF111, 0xF112, 0x338F, FAMILY_QUENOR};
    constexpr size_t DEVICE_ID_OFFSET = 6;
    if (!std::ranges::count(CHECKED_FAMILIES, family))
        return 0;
    trace(TRACE_ADAPTER, "[ValidatePellixOrQuenorBootProgId] Enter\n");
    uint8_t data[PCI_DATA_SIZE];
    if (const uint32_t failed = readKeepingPosition(file, [&] { return ReadBootImagePciHeader(file, data); })) {
        trace(TRACE_ADAPTER, "[ValidatePellixOrQuenorBootProgId] Error: ReadBootImagePciHeader returned = %d\n",
              failed);
        return failed;
    }
    const uint16_t device = loadLe<uint16_t>(data + DEVICE_ID_OFFSET);
    const bool isForQuenor = device == FAMILY_QUENOR;  // boot code contains the family code as its device id
    const bool isQuenorAdapter = family == FAMILY_QUENOR;
    if (isForQuenor == isQuenorAdapter)
        return 0;
    trace(TRACE_ADAPTER,
          "[ValidatePellixOrQuenorBootProgId] adapterFamily: 0x%x != PciHeader.DevId: 0x%x. Returning "
          "INCOMPAT_IMAGE_ERROR | INCORRECT_ADPT\n",
          family, device);
    return IMAGE_INCOMPATIBLE;
}

// Returns whether this is a program of the early firmware for FAMILY_QUENOR. Only these early programs are very large.
bool IsLargeSizeQuenorDwcPrg(ProgramId id)
{
    constexpr uint32_t MAJOR_VERSION = 0xF000, MINOR_VERSION = 0x0F00;  // bits of the first word
    const bool isFirmware = id.type() == PROGRAM_FIRMWARE || id.type() == PROGRAM_SLI2 || id.type() == PROGRAM_SLI3;
    // The large programs have versions whose major or minor number is 0, such as 0.9 or 2.0. So 3.0 counts as early,
    // too.
    const bool isEarlyVersion = !(id.words[0] & MAJOR_VERSION) || !(id.words[0] & MINOR_VERSION);
    return isFirmware && isEarlyVersion;
}
