// Firmware files as their maker would ship them, for tests and for the program makeimage. Each function returns the
// bytes of a file:
//
//     folder.write("new.all", sim::image::all(0xF100, {.version = "2.10a3"}));
//     folder.write("new.grp", sim::image::grp(0xE200, "14.2.1.7"));
//     folder.write("odd.dwc", sim::image::dwc(0x73, "2.10a3", {{sim::ProgramType::Sli2, 0x73, "2.10a3"}}));
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "simulation/images/Layout.h"

namespace sim::image {

// ---- Older adapters, piece by piece. An id is the byte that tells the family; a key is one of DOWNLOAD_KEYS.

using KeyIndex = std::optional<size_t>;  // none: not signed

struct Program {
    ProgramType type;
    uint8_t id;
    std::string version;
    size_t size = 1024;  // a multiple of 4, at least 512 when it is signed
    KeyIndex key;
    uint16_t deviceId = 0;  // that the PCI header of a boot BIOS names
};
ProgramId programIdOf(const Program& program);
std::string createPrgImage(const Program& program);

// Absolute images, with their checksum.
inline constexpr size_t HEADER_SIZE = 128;
std::string createAwcImage(uint8_t id, const std::string& version, KeyIndex key = {}, size_t size = 2048);
std::string createDwcImage(uint8_t id, const std::string& version, const std::vector<Program>& programs);
std::string createBwcImage(uint8_t id, const std::string& version, uint16_t device, size_t size = 1024);
std::string createFwcImage(uint8_t id, const std::string& version, KeyIndex key = {});
std::string joinImages(const std::vector<std::string>& images);  // a .all file
// For adapters that keep their programs from a fixed base on: only those, and the kernel with them.
std::string createFlatDwcImage(const std::vector<Program>& programs, uint32_t base = 0x20000);
std::string createFlatAwcImage(uint8_t id, const std::string& version, const std::vector<Program>& programs,
                               uint32_t base = 0x20000);

// Makes the last word of these bytes of a file their checksum, after a test has changed others.
void updateChecksum(std::string& file, size_t offset = 0, size_t size = std::string::npos);

// ---- Older adapters, by family. std::out_of_range for one that is not in the table.

struct FamilyIds {
    uint16_t family;
    uint8_t kernel, firmware, bootBios, sli1, sli2, sli3, loader;  // 0: the family has none
};
const FamilyIds& familyIdsOf(uint16_t family);

struct Release {
    std::string version;
    std::string bootVersion;  // empty: without boot code
    KeyIndex key;
    size_t programSize = 1024;
};
Program programOf(uint16_t family, ProgramType type, const Release& release);
std::vector<Program> programsOf(uint16_t family, const Release& release);  // firmware, overlays and boot BIOS
std::string createAwcImage(uint16_t family, const Release& release);
std::string createDwcImage(uint16_t family, const Release& release);
std::string createAllFile(uint16_t family, const Release& release);  // all that the family takes

// ---- Newer adapters, by PCI device id

std::string createGrpImage(uint16_t device, const std::string& version, size_t size = 4096);

// ---- Converged adapters

struct UfiContent {
    std::string build;  // begins with the generation: "3 10.6.228.0"
    uint32_t vendor = 0, device = 0;
    uint8_t asicRevision = 0;
    std::vector<uint32_t> controllerIds;  // device ids of the flash directory; none: there is no directory
};
std::string createUfiImage(const UfiContent& content);

// ---- The FCoE chip. Its words are little-endian.

struct ChipContent {
    uint32_t version;
    uint32_t type = 1;
    size_t size = 1024;
    bool padded = false;
};
std::string createChipImage(const ChipContent& content);
void updateChipChecksum(std::string& file);  // after a test has changed it

// ---- Driver parameters, such as "link-speed=8"

std::string createDpvFile(const std::vector<std::string>& entries);

}  // namespace sim::image
