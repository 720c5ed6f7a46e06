// The format of firmware images, which Images.cpp creates, and the simulated adapters check. All words are big-endian.
//
// The product has its own definitions, and must not use this header. Otherwise no test could find a wrong definition.
#pragma once

#include <array>
#include <bit>
#include <cstdio>
#include <string>
#include <string_view>

#include "common/Bytes.h"

namespace sim {

// ---- Programs

enum class ProgramType : uint8_t { Test = 0, Utility = 1, Firmware = 2, BootBios = 3, Sli1 = 6, Sli2 = 7, Sli3 = 11 };

struct ProgramId {
    // Bits 24 to 31 are the type, bits 16 to 23 the family of adapters (see image::FamilyIds), and bits 0 to 15 the
    // version.
    uint32_t first;
    uint32_t second;
    bool operator==(const ProgramId&) const = default;
    ProgramType type() const { return static_cast<ProgramType>(first >> 24); }
};

// Byte offsets in the header of a program.
inline constexpr size_t PROGRAM_ID_AT = 4, PROGRAM_FLAGS_AT = 12, PROGRAM_SIGNED_END_AT = 32, PROGRAM_HEADER_SIZE = 48;
inline constexpr uint32_t PROGRAM_SIGNED = 0x10;

// The parts of a version. For the text "2.82a4", they are 2, 8, 2, 'a' and 4.
struct Version {
    unsigned major, minor, third;
    char kind;  // one of RELEASE_KINDS
    unsigned release;
};
inline constexpr std::string_view RELEASE_KINDS = "nabx";

// Parses a text such as "2.82a4". If the text ends after the third digit, as in "2.82", the kind is 'n'.
inline Version parseVersion(const std::string& text)
{
    Version version{.kind = 'n'};
    sscanf(text.c_str(), "%u.%1u%1u%c%u", &version.major, &version.minor, &version.third, &version.kind,
           &version.release);
    return version;
}

// Converts the text of a version to the lower 16 bits of a program id.
inline uint16_t encodeVersion(const std::string& text)
{
    const Version version = parseVersion(text);
    const auto kind = static_cast<unsigned>(RELEASE_KINDS.find(version.kind));
    return static_cast<uint16_t>((version.major & 0xF) << 12 | (version.minor & 0xF) << 8 | (version.third & 0x3) << 6 |
                                 (kind & 0x3) << 4 | (version.release & 0xF));
}

// Converts the lower 16 bits of a program id to the text of the version.
inline std::string decodeVersion(uint32_t id)
{
    char text[16];
    snprintf(text, sizeof text, "%u.%u%u%c%u", id >> 12 & 0xF, id >> 8 & 0xF, id >> 6 & 0x3,
             RELEASE_KINDS[id >> 4 & 0x3], id & 0xF);
    return text;
}

// ---- Areas of the flash. Each area has its own kind of image: AWC for the kernel, DWC for the programs, BWC for the
// boot code, and FWC for the loader.

enum class Area : uint8_t { Kernel = 1, Programs = 2, Boot = 3, Loader = 4 };
// An image consists of a header and a body. The adapter receives only the body, so the body also contains the id of the
// program, at these offsets.
inline constexpr size_t KERNEL_ID_AT = 496, BOOT_ID_AT = 8;

// ---- Checksums

// Calculates the checksum that must follow these words.
inline uint32_t calculateImageChecksum(std::string_view words)
{
    uint32_t sum = 0x55555555;
    for (size_t i = 0; i + 4 <= words.size(); i += 4)
        sum = std::rotl(sum ^ loadBe<uint32_t>(&words[i]), 1);
    return sum;
}

// Returns whether the last word is the right checksum for the words before it.
inline bool hasValidChecksum(std::string_view words)
{
    return calculateImageChecksum(words) == 0;
}

// ---- Signatures. Signed firmware ends with a key block and a checksum word.

inline constexpr size_t KEY_BLOCK_SIZE = 264, KEY_BLOCK_DIGEST_AT = 4, KEY_BLOCK_NAME_AT = 112;

inline size_t getKeyBlockOffset(std::string_view signedBytes)
{
    return signedBytes.size() - 4 - KEY_BLOCK_SIZE;
}

// Calculates the digest that a key block contains: the FNV-1a hash of all bytes before the key block.
inline uint32_t calculateDigest(std::string_view bytes)
{
    constexpr uint32_t FNV_OFFSET_BASIS = 0x811C9DC5, FNV_PRIME = 0x01000193;
    uint32_t digest = FNV_OFFSET_BASIS;
    for (const char byte : bytes)
        digest = (digest ^ static_cast<uint8_t>(byte)) * FNV_PRIME;
    return digest;
}

// The keys for signed firmware. At first, an adapter has the first of these keys. A command replaces the key of the
// adapter by the next one in this list.
struct DownloadKey {
    const char* name;
    // The values of DownloadKekN and DownloadKekNParams in the file SECRET_SETTINGS_FILE (common/Settings.h), in
    // hexadecimal digits. An adapter needs both to replace its key by this one.
    const char* key;
    const char* parameters;
};
inline constexpr std::array<DownloadKey, 3> DOWNLOAD_KEYS = {{
    {"DOVOVE DEFAULT DOWNLOAD KEK", "", ""},
    {"DOVOVE DOWNLOAD KEK 1", "5e81c7d2a49b03f61872e5cd3ab0964f7d21c8e35a6f90b4d713ec28a5406b9f82d1375ce4a90b6d",
     "1a2b3c4d5e6f7081"},
    {"DOVOVE DOWNLOAD KEK 2", "c30f6a95d8127be4409dc3a76e1f52b89a04e7713dc6285fb1e8437a0cd9962e57fb14a063c8bd39",
     "92a3b4c5d6e7f809"},
}};

// ---- Flash objects of SLI-4 adapters, and their firmware files: a header, a body, and the checksum of the body. The
// header begins with the length.

inline constexpr size_t OBJECT_MAGIC_AT = 4, OBJECT_FAMILY_AT = 8, OBJECT_VERSION_AT = 16, OBJECT_VERSION_SIZE = 32;
inline constexpr size_t OBJECT_HEADER_SIZE = 140, OBJECT_TRAILER_SIZE = 4;

// The magic number and the family in the flash objects of a device.
struct ObjectMark {
    uint16_t deviceId;
    uint32_t magic;
    uint16_t family;
};

// Returns the magic number and the family that the flash objects of this device must contain. Both are 0 if the device
// has no flash objects.
inline ObjectMark getFlashObjectMagicAndFamily(uint16_t deviceId)
{
    constexpr ObjectMark MARKS[] = {
        {0xE200, 0xFEAA0001, 0xF7A2}, {0xE208, 0xFEAA0001, 0xF7A2}, {0xE260, 0xFEAA0001, 0xF7A2},
        {0xE268, 0xFEAA0001, 0xF7A2}, {0xE300, 0xFEAA0003, 0xF70C}, {0xF400, 0xFEAA0005, 0xF7A4},
        {0xF500, 0xFEAA0020, 0xF7A5},
    };
    for (const ObjectMark& mark : MARKS) {
        if (mark.deviceId == deviceId)
            return mark;
    }
    return {};
}

inline uint32_t calculateObjectChecksum(std::string_view body)
{
    uint32_t sum = 0;
    for (const char byte : body)
        sum += static_cast<uint8_t>(byte);
    return sum;
}

// Creates a flash object. It consists of a header, the body, and the checksum of the body.
inline std::string createFlashObject(uint16_t deviceId, std::string_view version, std::string_view body)
{
    std::string object(OBJECT_HEADER_SIZE + body.size() + OBJECT_TRAILER_SIZE, '\0');
    const ObjectMark mark = getFlashObjectMagicAndFamily(deviceId);
    ByteWriter out(object.data(), object.size());
    out.u32be(static_cast<uint32_t>(object.size()));
    out.u32be(mark.magic);
    out.u16be(mark.family);
    out.seek(OBJECT_VERSION_AT);
    out.text(version, OBJECT_VERSION_SIZE);
    out.seek(OBJECT_HEADER_SIZE);
    out.bytes(body.data(), body.size());
    out.u32be(calculateObjectChecksum(body));
    return object;
}

}  // namespace sim
