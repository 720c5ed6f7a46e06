#include "rmapi/firmware/checks/Grp.h"

#include <unistd.h>

#include "common/Bytes.h"
#include "common/security/FirmwareFiles.h"
#include "rmapi/adapters/flash/ObjectStore.h"

namespace {

// The values that identify a generation in the second and the third word of the header
struct Generation {
    uint32_t magicNumbers[2];  // the second word has one of these two values, which are equal for most generations
    uint16_t family;           // in the upper half of the third word
};
constexpr Generation G5 = {{0xFEAA0001, 0xFEAA0001}, 0xF7A2}, G6 = {{0xFEAA0003, 0xFEAA0003}, 0xF70C},
                     ZEVUDE = {{0xFEAA0005, 0xFEAA0005}, 0xF7A4}, ZEVUDE_PLUS = {{0xFEAA0020, 0xFEAA0010}, 0xF7A5};

RM_STATUS checkGrpFileHeader(const char* path, const Generation& generation)
{
    // The path may contain symbolic links of other users (see FilesLinks.h), because the function only reads the file.
    constexpr bool FOLLOWS_FOREIGN_LINKS = true;
    const Descriptor file = openFirmwareFile(path ? path : "", FOLLOWS_FOREIGN_LINKS);
    if (!file)
        return RM_STATUS_ERROR_READING_RESOURCE;
    _GRP_HEADER header{};
    if (read(file.get(), &header, sizeof header) != sizeof header)
        return RM_STATUS_ERROR_SHORT_FWIMAGE;
    SwapGRPHeaderForBigEndian(&header);
    const uint32_t magicNumber = header.words[1], family = header.words[2] >> 16;
    if (magicNumber != generation.magicNumbers[0] && magicNumber != generation.magicNumbers[1])
        return RM_STATUS_ERROR_INCOMP_IMAGE;
    // Here, RM_STATUS_ERROR_FW_SIGNATURE means a wrong family code. The function checks no digital signature.
    return family == generation.family ? RM_STATUS_OK : RM_STATUS_ERROR_FW_SIGNATURE;
}

}  // namespace

// "BigEndian" in the name of the function refers to the file, and not to the host.
void SwapGRPHeaderForBigEndian(_GRP_HEADER* header)
{
    if (isBigEndian())
        return;
    constexpr int CONVERTED_WORDS = 3;  // checkGrpFileHeader() does not use the other words
    for (int i = 0; i < CONVERTED_WORDS; ++i)
        SwapSizeN(reinterpret_cast<uint8_t*>(&header->words[i]), sizeof header->words[i]);
}

// Checks that a .grp file is for adapters of the generation Direzov G5. The names of functions for adapters that store
// their firmware as an object in flash begin with "FFS".
RM_STATUS FFS_VerifyFirmware(void* /* unused */, const char* path)
{
    return checkGrpFileHeader(path, G5);
}

// Checks that a .grp file is for adapters of the generation Direzov G5. "V2" is the second version of the function,
// without the unused argument.
RM_STATUS FFS_VerifyFirmwareV2(const char* path)
{
    return checkGrpFileHeader(path, G5);
}

// Checks that a .grp file is for adapters of the generation Direzov G6.
RM_STATUS FFS_VerifyFirmwareG6(const char* path)
{
    return checkGrpFileHeader(path, G6);
}

RM_STATUS FFS_VerifyFirmwareZevude(const char* path)
{
    return checkGrpFileHeader(path, ZEVUDE);
}

RM_STATUS FFS_VerifyFirmwareZevudePlus(const char* path)
{
    return checkGrpFileHeader(path, ZEVUDE_PLUS);
}
