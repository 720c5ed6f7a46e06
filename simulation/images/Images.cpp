#include "simulation/images/Images.h"

#include <algorithm>
#include <stdexcept>

namespace sim::image {

// Returns pseudo-random bytes, which depend on `seed`. Each image uses a different seed, so that tests can see which
// image has been written.
static std::string makeRandomBytes(size_t size, uint32_t seed)
{
    std::string bytes(size, '\0');
    for (char& byte : bytes) {
        seed = seed * 1664525 + 1013904223;
        byte = static_cast<char>(seed >> 24);
    }
    return bytes;
}

static void putWord(std::string& bytes, size_t offset, size_t value)
{
    storeBe(&bytes.at(offset), static_cast<uint32_t>(value));
}

static std::string makeBigEndianWord(uint32_t value)
{
    std::string bytes(4, '\0');
    putWord(bytes, 0, value);
    return bytes;
}

static uint32_t makeProgramIdWord(ProgramType type, uint8_t id, const std::string& version)
{
    return static_cast<uint32_t>(type) << 24 | static_cast<uint32_t>(id) << 16 | encodeVersion(version);
}

void updateChecksum(std::string& file, size_t offset, size_t size)
{
    const std::string_view bytes = std::string_view(file).substr(offset, size);
    const size_t checksumAt = bytes.size() - 4;  // the last word is the checksum of the words before it
    putWord(file, offset + checksumAt, calculateImageChecksum(bytes.substr(0, checksumAt)));
}

// Writes the checksum into the last four bytes. If there is a key, also writes a digest of the firmware and the name of
// the key before the checksum.
static void writeSignatureAndChecksum(std::string& bytes, KeyIndex key)
{
    if (key) {
        constexpr uint32_t KEY_BLOCK_VERSION = 1;
        const size_t block = getKeyBlockOffset(bytes);
        ByteWriter out(&bytes.at(block), KEY_BLOCK_SIZE);
        out.u32be(KEY_BLOCK_VERSION);
        out.u32be(calculateDigest({bytes.data(), block}));
        out.seek(KEY_BLOCK_NAME_AT);
        out.text(DOWNLOAD_KEYS.at(*key).name, KEY_BLOCK_SIZE - KEY_BLOCK_NAME_AT);
    }
    updateChecksum(bytes);
}

// Writes the header of a PCI expansion ROM. The PCI standard defines little-endian words for this header. But in
// firmware images, the header has big-endian words, like the rest of the image.
static void putRomHeader(std::string& bytes, size_t offset, uint32_t id, uint16_t device)
{
    constexpr size_t POINTER_AT = 0x18, STRUCTURE_AT = 0x40;
    constexpr uint32_t ROM_SIGNATURE = 0x0040AA55, MAKER = 0xFD0F;
    putWord(bytes, offset, ROM_SIGNATURE);
    putWord(bytes, offset + BOOT_ID_AT, id);
    putWord(bytes, offset + POINTER_AT, STRUCTURE_AT);
    putWord(bytes, offset + STRUCTURE_AT, loadLe<uint32_t>("PCIR"));
    putWord(bytes, offset + STRUCTURE_AT + 4, static_cast<uint32_t>(device) << 16 | MAKER);
}

// ---- Programs

ProgramId getProgramId(const Program& program)
{
    const uint32_t first = makeProgramIdWord(program.type, program.id, program.version);
    const uint32_t second = first ^ 0x5A5A5A5A;  // an invented value, which is different for each program
    return {first, second};
}

// Creates a program. If the program is signed, the signed data include the first `signedKeyBytes` bytes of its key
// block.
static std::string createProgramBytes(const Program& program, size_t signedKeyBytes)
{
    const ProgramId id = getProgramId(program);
    std::string bytes =
        std::string(PROGRAM_HEADER_SIZE, '\0') + makeRandomBytes(program.size - PROGRAM_HEADER_SIZE, id.first);
    constexpr size_t SIZE_AT = 0;
    putWord(bytes, SIZE_AT, program.size);
    putWord(bytes, PROGRAM_ID_AT, id.first);  // the id consists of two words
    putWord(bytes, PROGRAM_ID_AT + 4, id.second);
    if (program.key) {
        putWord(bytes, PROGRAM_FLAGS_AT, PROGRAM_SIGNED);
        putWord(bytes, PROGRAM_SIGNED_END_AT, getKeyBlockOffset(bytes) + signedKeyBytes);
    }
    updateChecksum(bytes, PROGRAM_ID_AT, PROGRAM_HEADER_SIZE - PROGRAM_ID_AT);  // the header has its own checksum
    if (program.type == ProgramType::BootBios)
        putRomHeader(bytes, PROGRAM_HEADER_SIZE, id.first, program.deviceId);
    writeSignatureAndChecksum(bytes, program.key);
    return bytes;
}

// Creates the content of a .prg file, which is a single program.
std::string createPrgImage(const Program& program)
{
    constexpr size_t SIGNED_KEY_BYTES =
        220;  // the format requires this number; createLoaderImage() uses a different one
    return createProgramBytes(program, SIGNED_KEY_BYTES);
}

// Creates all programs, without gaps between them. After the last program, there is a word that looks like erased
// flash.
static std::string joinPrograms(const std::vector<Program>& programs)
{
    constexpr uint32_t END = 0xFFFFFFFF;
    std::string bytes;
    for (const Program& program : programs)
        bytes += createPrgImage(program);
    return bytes + makeBigEndianWord(END);
}

// ---- Images of flash areas

// Creates the image of an area: a header, the content of the area (`body`) and a checksum. `flashAddress` is the
// address of the area in the flash.
static std::string createFlashAreaImage(Area area, uint32_t flashAddress, uint32_t version, const std::string& body)
{
    constexpr size_t FILE_TYPE_AT = 8, EXIT_AT = 16, BODY_SIZE_AT = 20, FLASH_ADDRESS_AT = 40, AREA_SIZE_AT = 44,
                     VERSION_AT = 56;
    // Some words of the header are ARM instructions, because the format was designed for executable files. Here, they
    // only serve as marks. The instruction at FILE_TYPE_AT copies a register to itself, so it contains the number of
    // the area twice.
    constexpr uint32_t NO_OPERATION = 0xE1A00000, EXIT_INSTRUCTION = 0xEF000000;
    constexpr size_t FLASH_BLOCK = 0x10000;
    const auto areaNumber = static_cast<uint32_t>(area);
    std::string file = std::string(HEADER_SIZE, '\0') + body + makeBigEndianWord(0);
    putWord(file, 0, NO_OPERATION);
    putWord(file, FILE_TYPE_AT, NO_OPERATION | areaNumber << 12 | areaNumber);
    putWord(file, EXIT_AT, EXIT_INSTRUCTION | areaNumber);
    putWord(file, BODY_SIZE_AT, body.size());
    putWord(file, FLASH_ADDRESS_AT, flashAddress);
    putWord(file, AREA_SIZE_AT, (body.size() / FLASH_BLOCK + 1) * FLASH_BLOCK);
    putWord(file, VERSION_AT, version);
    updateChecksum(file);
    return file;
}

static constexpr uint32_t KERNEL_FLASH_ADDRESS = 0;  // the kernel is at the beginning of the flash

static std::string createKernelBytes(uint32_t version, KeyIndex key, size_t size)
{
    std::string body = makeRandomBytes(size, version);
    putWord(body, KERNEL_ID_AT, version);
    writeSignatureAndChecksum(body, key);
    return body;
}

// Creates the content of a .awc file, which contains the kernel of the firmware.
std::string createAwcImage(uint8_t id, const std::string& version, KeyIndex key, size_t size)
{
    const uint32_t word = makeProgramIdWord(ProgramType::Utility, id, version);
    return createFlashAreaImage(Area::Kernel, KERNEL_FLASH_ADDRESS, word, createKernelBytes(word, key, size));
}

// Creates the content of a .dwc file, which contains programs.
std::string createDwcImage(uint8_t id, const std::string& version, const std::vector<Program>& programs)
{
    constexpr uint32_t FLASH_ADDRESS = 0x120000;
    // These images have an additional word before the first program. Its highest bit is set, so that readers do not
    // take the word for the length of a program.
    constexpr uint32_t ADDITIONAL_WORD = 0xFF00001F;
    // The header of the image always contains the type of SLI-2 programs, whatever programs follow.
    const uint32_t typeIdAndVersion = makeProgramIdWord(ProgramType::Sli2, id, version);
    return createFlashAreaImage(Area::Programs, FLASH_ADDRESS, typeIdAndVersion,
                                makeBigEndianWord(ADDITIONAL_WORD) + joinPrograms(programs));
}

// Creates the content of a .bwc file, which contains the boot code.
std::string createBootCodeImage(uint8_t id, const std::string& version, uint16_t device, size_t size)
{
    constexpr uint32_t FLASH_ADDRESS = 0x80000;
    const uint32_t word = makeProgramIdWord(ProgramType::BootBios, id, version);
    // A boot program with the same id uses the seed `word`. Tests must be able to tell the two images apart.
    const uint32_t seed = ~word;
    std::string body = makeRandomBytes(size, seed);
    putRomHeader(body, 0, word, device);
    updateChecksum(body);
    return createFlashAreaImage(Area::Boot, FLASH_ADDRESS, word, body);
}

// Creates the content of a .fwc file, which contains the loader.
std::string createLoaderImage(uint8_t id, const std::string& version, KeyIndex key)
{
    constexpr uint32_t FLASH_ADDRESS = 0x100000;
    constexpr size_t SIGNED_KEY_BYTES = 216;  // the format requires this number; createPrgImage() uses a different one
    const Program loader{.type = ProgramType::Utility, .id = id, .version = version, .key = key};
    const uint32_t typeIdAndVersion = getProgramId(loader).first;
    return createFlashAreaImage(Area::Loader, FLASH_ADDRESS, typeIdAndVersion,
                                createProgramBytes(loader, SIGNED_KEY_BYTES));
}

// Creates the content of a .all file, which contains several images.
std::string joinImages(const std::vector<std::string>& images)
{
    std::string file;
    for (const std::string& image : images)
        file += image;
    return file + makeBigEndianWord(calculateImageChecksum(file));
}

// Creates a .dwc file for adapters whose flash is not divided into areas. Unlike a normal .dwc file, it has no version
// of its own.
std::string createDwcImageForFlashWithoutAreas(const std::vector<Program>& programs, uint32_t programsAddress)
{
    constexpr uint32_t NO_VERSION = 0;
    return createFlashAreaImage(Area::Programs, programsAddress, NO_VERSION, joinPrograms(programs));
}

// Creates a .awc file for adapters whose flash is not divided into areas. There, the programs follow the kernel
// directly, so this file contains both.
std::string createKernelAndProgramsImage(uint8_t id, const std::string& version, const std::vector<Program>& programs,
                                         uint32_t programsAddress)
{
    const uint32_t word = makeProgramIdWord(ProgramType::Utility, id, version);
    constexpr KeyIndex NOT_SIGNED;
    const uint32_t kernelSize = programsAddress;  // the kernel begins at address 0, and the programs follow directly
    return createFlashAreaImage(Area::Kernel, KERNEL_FLASH_ADDRESS, word,
                                createKernelBytes(word, NOT_SIGNED, kernelSize) + joinPrograms(programs));
}

// ---- Families

const FamilyIds& getProgramIdBytes(uint16_t family)
{
    // clang-format off
    static constexpr FamilyIds FAMILIES[] = {
        // 0 means that the family has no such program.
        //       kernel firmware boot  SLI-1 SLI-2 SLI-3 loader
        {0xF800, 0x20,  0x21,    0x22, 0x21, 0x21, 0x21, 0},
        {0xF900, 0x40,  0x41,    0x43, 0x41, 0x41, 0x41, 0},
        {0xF980, 0x60,  0x63,    0x61, 0x63, 0x63, 0x63, 0},
        {0xF100, 0x78,  0x78,    0x79, 0,    0x73, 0x73, 0},
        {0xF180, 0x72,  0x72,    0x79, 0,    0x73, 0x72, 0x30},
        {0xE100, 0,     0xA1,    0xA1, 0,    0xA1, 0xA1, 0},
        {0xFE00, 0xE0,  0xE3,    0xE1, 0xE3, 0xE3, 0xE3, 0},
        {0xFE0D, 0xE0,  0xE1,    0xE1, 0xE1, 0xE1, 0xE1, 0},
        {0xFE05, 0x58,  0x50,    0x59, 0,    0x53, 0x53, 0},
        {0xFED5, 0x58,  0x50,    0x59, 0,    0x59, 0x59, 0},
    };
    // clang-format on
    const auto found = std::ranges::find(FAMILIES, family, &FamilyIds::family);
    if (found == std::end(FAMILIES))
        throw std::out_of_range("no firmware is made for this family");
    return *found;
}

// Returns true for adapters of the oldest generation, Draxil. Their flash has no areas: the kernel is at its beginning,
// and the programs follow.
static bool hasFlashWithoutAreas(uint16_t family)
{
    constexpr uint16_t DRAXIL = 0xF800, LATER_DRAXIL = 0xF900;
    return family == DRAXIL || family == LATER_DRAXIL;
}

Program getProgramOfFamily(uint16_t family, ProgramType type, const Release& release)
{
    const FamilyIds& ids = getProgramIdBytes(family);
    uint8_t id = ids.firmware;
    if (type == ProgramType::BootBios)
        id = ids.bootBios;
    else if (type == ProgramType::Sli1)
        id = ids.sli1;
    else if (type == ProgramType::Sli2)
        id = ids.sli2;
    else if (type == ProgramType::Sli3)
        id = ids.sli3;
    const std::string& version = type == ProgramType::BootBios ? release.bootVersion : release.version;
    return {type, id, version, release.programSize, release.key, family};
}

std::vector<Program> getProgramsOfFamily(uint16_t family, const Release& release)
{
    using enum ProgramType;
    std::vector<Program> programs;
    for (const ProgramType type : {Firmware, Sli1, Sli2, Sli3, BootBios}) {
        Program program = getProgramOfFamily(family, type, release);
        const bool exists = program.id != 0 && !program.version.empty();
        if (exists)
            programs.push_back(std::move(program));
    }
    return programs;
}

// Creates the content of a .awc file, which contains the kernel of the firmware.
std::string createAwcImage(uint16_t family, const Release& release)
{
    return createAwcImage(getProgramIdBytes(family).kernel, release.version, release.key);
}

// Creates the content of a .dwc file, which contains all programs of the family.
std::string createDwcImage(uint16_t family, const Release& release)
{
    const std::vector<Program> programs = getProgramsOfFamily(family, release);
    if (hasFlashWithoutAreas(family))
        return createDwcImageForFlashWithoutAreas(programs);
    const uint8_t imageId = getProgramIdBytes(family).sli2;  // the image has the same id as its SLI-2 program
    return createDwcImage(imageId, release.version, programs);
}

// Creates a .all file, which contains the complete firmware of an adapter: an image for each area of its flash.
std::string createCompleteFirmwareFile(uint16_t family, const Release& release)
{
    const FamilyIds& ids = getProgramIdBytes(family);
    if (hasFlashWithoutAreas(family))  // one image contains the complete firmware
        return joinImages(
            {createKernelAndProgramsImage(ids.kernel, release.version, getProgramsOfFamily(family, release))});
    const std::string kernel = ids.kernel ? createAwcImage(family, release) : "";
    const std::string loader = ids.loader ? createLoaderImage(ids.loader, release.version, release.key) : "";
    const std::string programs = createDwcImage(family, release);
    const std::string bootCode =
        release.bootVersion.empty() ? "" : createBootCodeImage(ids.bootBios, release.bootVersion, family);
    return joinImages({kernel, loader, programs, bootCode});
}

// ---- Other files

// Creates the content of a .grp file, which is the firmware of an SLI-4 adapter.
std::string createSli4FirmwareImage(uint16_t device, const std::string& version, size_t size)
{
    const uint32_t seed = calculateDigest(version);  // a different number for each version
    const size_t bodySize = size - OBJECT_HEADER_SIZE - OBJECT_TRAILER_SIZE;
    return createFlashObject(device, version, makeRandomBytes(bodySize, seed));
}

// Creates the content of a .ufi file, which is the firmware of a converged adapter.
std::string createUfiImage(const UfiContent& content)
{
    constexpr size_t SIZE = 4096, SIZE_AT = 56, BUILD_AT = 72, MAX_BUILD_SIZE = 24, ASIC_REVISION_AT = 96,
                     DIRECTORY_AT = 512, CONTROLLERS_AT = DIRECTORY_AT + 48;
    std::string file(SIZE, '\0');
    ByteWriter out(file.data(), file.size());
    out.text("Dovove converged firmware", 40);
    out.u32le(content.vendor);
    out.u32le(content.device);
    out.seek(SIZE_AT);
    out.u32le(SIZE);
    out.seek(BUILD_AT);
    out.bytes(content.build.data(), std::min(content.build.size(), MAX_BUILD_SIZE));
    out.seek(ASIC_REVISION_AT);
    out.u8(content.asicRevision);
    if (content.controllerIds.empty())
        return file;

    out.seek(DIRECTORY_AT);
    // The mark of the directory consists of two fields with 16 bytes each.
    out.text("*** QK FLAS", 16);
    out.bytes("H DIRECTORY *** ", 16);
    out.seek(CONTROLLERS_AT);
    for (const uint32_t device : content.controllerIds) {
        out.u32le(content.vendor);
        out.u32le(device);
        out.zeros(8);
    }
    return file;
}

static constexpr size_t CHIP_TRAILER_SIZE = 16;

void updateFcoeChipImageChecksum(std::string& file)
{
    uint32_t sum = 0;
    for (size_t i = 0; i + CHIP_TRAILER_SIZE < file.size(); i += 4)
        sum ^= loadLe<uint32_t>(&file[i]);
    storeLe(&file[file.size() - 4], sum);  // the last word of the trailer
}

std::string createFcoeChipImage(const ChipContent& content)
{
    constexpr size_t VERSION_AT = 8, CHECKSUM_OFFSET_AT = 28;
    const auto size = static_cast<uint32_t>(content.size);
    // The padding is between the image and its trailer. It needs no content of its own: like the image, it consists of
    // random bytes.
    const uint32_t paddingSize = content.padded ? 12 : 0;
    const uint32_t sizeWithoutTrailer = size - uint32_t{CHIP_TRAILER_SIZE} - paddingSize;
    const uint32_t seed = content.version;
    std::string file = makeRandomBytes(size, seed);
    ByteWriter out(file.data(), size);
    out.seek(VERSION_AT);
    out.u32le(content.version);
    out.u32le(size);
    out.u32le(sizeWithoutTrailer);
    out.seek(CHECKSUM_OFFSET_AT);
    out.u32le(size - 4);
    out.seek(size - CHIP_TRAILER_SIZE);
    out.u32le(content.padded);
    out.u32le(content.type);
    out.u32le(content.version);
    updateFcoeChipImageChecksum(file);
    return file;
}

// Creates a .dpv file, which contains driver parameters. Each entry is the name and the value of a parameter, for
// example "link-speed=8".
std::string createDriverParameterFile(const std::vector<std::string>& entries)
{
    constexpr size_t DPV_HEADER_SIZE = 64;
    std::string file(DPV_HEADER_SIZE, '\0');
    ByteWriter out(file.data(), file.size());
    out.text("DPV", 4);
    out.text("Linux", 16);
    out.text("frfc", 16);         // name of the driver
    out.text("14.0.326.24", 20);  // version of the driver
    out.text(std::to_string(entries.size()), 8);
    for (const std::string& entry : entries)
        file += (&entry == entries.data() ? "" : ",") + entry;
    return file;
}

}  // namespace sim::image
