#include "simulation/images/Images.h"

#include <algorithm>
#include <stdexcept>

namespace sim::image {

// Bytes that differ from place to place and from image to image.
static std::string filling(size_t size, uint32_t seed)
{
    std::string bytes(size, '\0');
    for (char& byte : bytes) {
        seed = seed * 1664525 + 1013904223;
        byte = static_cast<char>(seed >> 24);
    }
    return bytes;
}

static void put(std::string& bytes, size_t offset, size_t word)
{
    storeBe(&bytes.at(offset), static_cast<uint32_t>(word));
}

static std::string word(uint32_t value)
{
    std::string bytes(4, '\0');
    put(bytes, 0, value);
    return bytes;
}

static uint32_t idWord(ProgramType type, uint8_t id, const std::string& version)
{
    return static_cast<uint32_t>(type) << 24 | static_cast<uint32_t>(id) << 16 | encodeVersion(version);
}

void updateChecksum(std::string& file, size_t offset, size_t size)
{
    const std::string_view bytes = std::string_view(file).substr(offset, size);
    put(file, offset + bytes.size() - 4, imageChecksumOf(bytes.substr(0, bytes.size() - 4)));
}

static void signAndSeal(std::string& bytes, KeyIndex key)
{
    if (key) {
        const size_t block = keyBlockOffsetOf(bytes);
        ByteWriter out(&bytes.at(block), KEY_BLOCK_SIZE);
        out.u32be(1);
        out.u32be(digestOf({bytes.data(), block}));
        out.seek(KEY_BLOCK_NAME_AT);
        out.text(DOWNLOAD_KEYS.at(*key).name, KEY_BLOCK_SIZE - KEY_BLOCK_NAME_AT);
    }
    updateChecksum(bytes);
}

// The head of a PCI expansion ROM, whose little-endian words are stored as all others are.
static void putRom(std::string& bytes, size_t offset, uint32_t id, uint16_t device)
{
    constexpr size_t POINTER_AT = 0x18, STRUCTURE_AT = 0x40;
    constexpr uint32_t MAKER = 0xFD0F;
    put(bytes, offset, 0x0040AA55);
    put(bytes, offset + BOOT_ID_AT, id);
    put(bytes, offset + POINTER_AT, STRUCTURE_AT);
    put(bytes, offset + STRUCTURE_AT, loadLe<uint32_t>("PCIR"));
    put(bytes, offset + STRUCTURE_AT + 4, static_cast<uint32_t>(device) << 16 | MAKER);
}

// ---- Programs

ProgramId programIdOf(const Program& program)
{
    const uint32_t first = idWord(program.type, program.id, program.version);
    return {first, first ^ 0x5A5A5A5A};
}

// The header tells where the signed data end: so many bytes behind the begin of the key block.
static std::string programWith(const Program& program, size_t signedEnd)
{
    const ProgramId id = programIdOf(program);
    std::string bytes = std::string(PROGRAM_HEADER_SIZE, '\0') + filling(program.size - PROGRAM_HEADER_SIZE, id.first);
    put(bytes, 0, program.size);
    put(bytes, PROGRAM_ID_AT, id.first);
    put(bytes, PROGRAM_ID_AT + 4, id.second);
    if (program.key) {
        put(bytes, PROGRAM_FLAGS_AT, PROGRAM_SIGNED);
        put(bytes, PROGRAM_SIGNED_END_AT, keyBlockOffsetOf(bytes) + signedEnd);
    }
    updateChecksum(bytes, 4, PROGRAM_HEADER_SIZE - 4);
    if (program.type == ProgramType::BootBios)
        putRom(bytes, PROGRAM_HEADER_SIZE, id.first, program.deviceId);
    signAndSeal(bytes, program.key);
    return bytes;
}

std::string createPrgImage(const Program& program)
{
    return programWith(program, 220);
}

// Back to back, with erased flash behind them.
static std::string joined(const std::vector<Program>& programs)
{
    std::string bytes;
    for (const Program& program : programs)
        bytes += createPrgImage(program);
    return bytes + word(0xFFFFFFFF);
}

// ---- Absolute images

static std::string absolute(Area area, uint32_t base, uint32_t version, const std::string& body)
{
    constexpr size_t BLOCK = 0x10000;
    const auto number = static_cast<uint32_t>(area);
    std::string file = std::string(HEADER_SIZE, '\0') + body + word(0);
    put(file, 0, 0xE1A00000);
    put(file, 8, 0xE1A00000 + number * 0x1001);
    put(file, 16, 0xEF000000 | number);
    put(file, 20, body.size());
    put(file, 40, base);
    put(file, 44, (body.size() / BLOCK + 1) * BLOCK);
    put(file, 56, version);
    updateChecksum(file);
    return file;
}

static std::string kernel(uint32_t version, KeyIndex key, size_t size)
{
    std::string body = filling(size, version);
    put(body, KERNEL_ID_AT, version);
    signAndSeal(body, key);
    return body;
}

std::string createAwcImage(uint8_t id, const std::string& version, KeyIndex key, size_t size)
{
    const uint32_t word = idWord(ProgramType::Utility, id, version);
    return absolute(Area::Kernel, 0, word, kernel(word, key, size));
}

std::string createDwcImage(uint8_t id, const std::string& version, const std::vector<Program>& programs)
{
    constexpr uint32_t BASE = 0x120000, PAD = 0xFF00001F;
    return absolute(Area::Programs, BASE, idWord(ProgramType::Sli2, id, version), word(PAD) + joined(programs));
}

std::string createBwcImage(uint8_t id, const std::string& version, uint16_t device, size_t size)
{
    constexpr uint32_t BASE = 0x80000;
    const uint32_t word = idWord(ProgramType::BootBios, id, version);
    std::string body = filling(size, ~word);
    putRom(body, 0, word, device);
    updateChecksum(body);
    return absolute(Area::Boot, BASE, word, body);
}

std::string createFwcImage(uint8_t id, const std::string& version, KeyIndex key)
{
    constexpr uint32_t BASE = 0x100000;
    const Program loader{.type = ProgramType::Utility, .id = id, .version = version, .key = key};
    return absolute(Area::Loader, BASE, programIdOf(loader).first, programWith(loader, 216));
}

std::string joinImages(const std::vector<std::string>& images)
{
    std::string file;
    for (const std::string& image : images)
        file += image;
    return file + word(imageChecksumOf(file));
}

std::string createFlatDwcImage(const std::vector<Program>& programs, uint32_t base)
{
    return absolute(Area::Programs, base, 0, joined(programs));
}

std::string createFlatAwcImage(uint8_t id, const std::string& version, const std::vector<Program>& programs,
                               uint32_t base)
{
    const uint32_t word = idWord(ProgramType::Utility, id, version);
    return absolute(Area::Kernel, 0, word, kernel(word, {}, base) + joined(programs));
}

// ---- Families

const FamilyIds& familyIdsOf(uint16_t family)
{
    // clang-format off
    static constexpr FamilyIds FAMILIES[] = {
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

static bool isFlat(uint16_t family)
{
    return family == 0xF800 || family == 0xF900;
}

Program programOf(uint16_t family, ProgramType type, const Release& release)
{
    const FamilyIds& ids = familyIdsOf(family);
    const bool boots = type == ProgramType::BootBios;
    const uint8_t id = boots                       ? ids.bootBios
                       : type == ProgramType::Sli1 ? ids.sli1
                       : type == ProgramType::Sli2 ? ids.sli2
                       : type == ProgramType::Sli3 ? ids.sli3
                                                   : ids.firmware;
    return {type, id, boots ? release.bootVersion : release.version, release.programSize, release.key, family};
}

std::vector<Program> programsOf(uint16_t family, const Release& release)
{
    using enum ProgramType;
    std::vector<Program> programs;
    for (const ProgramType type : {Firmware, Sli1, Sli2, Sli3, BootBios}) {
        if (Program program = programOf(family, type, release); program.id && !program.version.empty())
            programs.push_back(std::move(program));
    }
    return programs;
}

std::string createAwcImage(uint16_t family, const Release& release)
{
    return createAwcImage(familyIdsOf(family).kernel, release.version, release.key);
}

std::string createDwcImage(uint16_t family, const Release& release)
{
    const std::vector<Program> programs = programsOf(family, release);
    return isFlat(family) ? createFlatDwcImage(programs)
                          : createDwcImage(familyIdsOf(family).sli2, release.version, programs);
}

std::string createAllFile(uint16_t family, const Release& release)
{
    const FamilyIds& ids = familyIdsOf(family);
    if (isFlat(family))
        return joinImages({createFlatAwcImage(ids.kernel, release.version, programsOf(family, release))});
    return joinImages({
        ids.kernel ? createAwcImage(family, release) : "",
        ids.loader ? createFwcImage(ids.loader, release.version, release.key) : "",
        createDwcImage(family, release),
        release.bootVersion.empty() ? "" : createBwcImage(ids.bootBios, release.bootVersion, family),
    });
}

// ---- Other files

std::string createGrpImage(uint16_t device, const std::string& version, size_t size)
{
    return frameObject(device, version, filling(size - OBJECT_HEADER_SIZE - OBJECT_TRAILER_SIZE, digestOf(version)));
}

std::string createUfiImage(const UfiContent& content)
{
    constexpr size_t SIZE = 4096, DIRECTORY_AT = 512, CONTROLLERS_AT = DIRECTORY_AT + 48;
    std::string file(SIZE, '\0');
    ByteWriter out(file.data(), file.size());
    out.text("Dovove converged firmware", 40);
    out.u32le(content.vendor);
    out.u32le(content.device);
    out.seek(56);
    out.u32le(SIZE);
    out.seek(72);
    out.bytes(content.build.data(), std::min<size_t>(content.build.size(), 24));
    out.seek(96);
    out.u8(content.asicRevision);
    if (content.controllerIds.empty())
        return file;

    out.seek(DIRECTORY_AT);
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

void updateChipChecksum(std::string& file)
{
    uint32_t sum = 0;
    for (size_t i = 0; i + CHIP_TRAILER_SIZE < file.size(); i += 4)
        sum ^= loadLe<uint32_t>(&file[i]);
    storeLe(&file[file.size() - 4], sum);
}

std::string createChipImage(const ChipContent& content)
{
    constexpr uint32_t PADDING = 12;
    const auto size = static_cast<uint32_t>(content.size);
    std::string file = filling(size, content.version);
    ByteWriter out(file.data(), size);
    out.seek(8);
    out.u32le(content.version);
    out.u32le(size);
    out.u32le(size - uint32_t{CHIP_TRAILER_SIZE} - (content.padded ? PADDING : 0));
    out.seek(28);
    out.u32le(size - 4);
    out.seek(size - CHIP_TRAILER_SIZE);
    out.u32le(content.padded);
    out.u32le(content.type);
    out.u32le(content.version);
    updateChipChecksum(file);
    return file;
}

std::string createDpvFile(const std::vector<std::string>& entries)
{
    std::string file(64, '\0');
    ByteWriter out(file.data(), file.size());
    out.text("DPV", 4);
    out.text("Linux", 16);
    out.text("frfc", 16);
    out.text("14.0.326.24", 20);
    out.text(std::to_string(entries.size()), 8);
    for (const std::string& entry : entries)
        file += (&entry == entries.data() ? "" : ",") + entry;
    return file;
}

}  // namespace sim::image
