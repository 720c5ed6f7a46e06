#include "rmapi/config/boot/BootItems.h"

#include <bit>
#include <cstring>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/config/boot/BootFromSan.h"

// ---- Fields

// Returns the size of the mask in bytes. Zero bytes above its highest bit do not count.
static size_t getMaskSizeInBytes(uint32_t mask)
{
    return (std::bit_width(mask) + 7) / 8;
}

// Reads the value of a setting from the image of a region.
int32_t ImageField::load(const uint8_t* image) const
{
    uint32_t bits = 0;
    memcpy(&bits, image + offset, getMaskSizeInBytes(mask));
    bits &= mask;
    if (kind == NUMBER)
        return int32_t(bits >> std::countr_zero(mask));
    if (kind != CODE)  // a flag
        return bits != 0;
    const auto row = std::ranges::find(codeTable->rows, bits, &CodeTable::Row::code);
    return row == codeTable->rows.end() ? codeTable->defaultValue : row->value;
}

// Returns the bits that stand for this value of the setting in the flash region. They are already at the position of
// `field.mask`.
static uint32_t convertValueToFieldBits(const ImageField& field, int32_t value)
{
    if (field.kind == ImageField::CODE) {
        const auto row = std::ranges::find(field.codeTable->rows, value, &CodeTable::Row::value);
        return row == field.codeTable->rows.end() ? field.codeTable->defaultCode : row->code;
    }
    const uint32_t number = field.kind == ImageField::FLAG ? value != 0 : uint32_t(value);
    const int positionOfMask = std::countr_zero(field.mask);
    return (number << positionOfMask) & field.mask;
}

// Writes the value of a setting into the image of a region.
void ImageField::storeInImage(uint8_t* image, int32_t value) const
{
    // The bits of this field are still zero in the image. The bytes can also contain bits of other fields, so keep
    // them.
    for (size_t byte = 0; byte < getMaskSizeInBytes(mask); ++byte) {
        const uint32_t bits = convertValueToFieldBits(*this, value);
        image[offset + byte] |= uint8_t(bits >> (8 * byte));  // the image is little-endian
    }
}

// ---- Images

constexpr size_t SIGNATURE_SIZE = 4;

bool hasSignature(const uint8_t* image, const char* signature)
{
    return memcmp(image, signature, SIGNATURE_SIZE) == 0;
}

void initRegionImageWithSignature(uint8_t* image, size_t size, const char* signature, uint8_t fill)
{
    memset(image, fill, size);
    memcpy(image, signature, SIGNATURE_SIZE);
}

// Copies a WWPN between the image of a region and a record, and converts its byte order. A WWPN consists of two 32-bit
// words. SwapDataBlock() reverses the 4 bytes of each word.
void BFS_SwapLEWwpnParam(void* to, const void* from)
{
    SwapDataBlock(to, from, sizeof(HBA_NAME));
}

// Copies an 8-byte LUN, of which only the first two bytes are used. Swaps these two bytes, and sets the other six bytes
// to zero.
void BFS_SwapEfiLunParam(void* to, const void* from)
{
    storeLe<uint64_t>(to, loadBe<uint16_t>(from));
}
