// Creates firmware files for simulated adapters. Tests and the program makeimage use these functions. Each function
// returns the contents of a file:
//
//     folder.write("new.all", sim::image::createAllFile(0xF100, {.version = "2.10a3"}));
//     folder.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.1.7"));
//     folder.write("odd.dwc", sim::image::createDwcImage(0x73, "2.10a3", {{sim::ProgramType::Sli2, 0x73, "2.10a3"}}));
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "simulation/images/Layout.h"

namespace sim::image {

// ---- Older adapters: files with any contents. The parameter id is the byte of a program's id that identifies the
// family of adapters.

using KeyIndex = std::optional<size_t>;  // index in DOWNLOAD_KEYS; no value if the firmware is not signed

struct Program {
    ProgramType type;
    uint8_t id;
    std::string version;
    size_t size = 1024;  // a multiple of 4; at least 512 if the program is signed
    KeyIndex key;
    uint16_t deviceId = 0;  // PCI device id in the header of a boot BIOS
};
ProgramId programIdOf(const Program& program);
std::string createPrgImage(const Program& program);

// Images of a whole area of the flash: the kernel (AWC), the programs (DWC), the boot code (BWC) or the loader (FWC).
inline constexpr size_t HEADER_SIZE = 128;
std::string createAwcImage(uint8_t id, const std::string& version, KeyIndex key = {}, size_t size = 2048);
std::string createDwcImage(uint8_t id, const std::string& version, const std::vector<Program>& programs);
std::string createBwcImage(uint8_t id, const std::string& version, uint16_t device, size_t size = 1024);
std::string createFwcImage(uint8_t id, const std::string& version, KeyIndex key = {});
std::string joinImages(const std::vector<std::string>& images);  // creates a .all file
// Images for adapters that store their programs from a fixed address on. The DWC image has only the programs, the AWC
// image has the kernel and the programs.
std::string createFlatDwcImage(const std::vector<Program>& programs, uint32_t base = 0x20000);
std::string createFlatAwcImage(uint8_t id, const std::string& version, const std::vector<Program>& programs,
                               uint32_t base = 0x20000);

// Updates the checksum after a test has changed bytes of a file. The checksum is the last word of the given range.
void updateChecksum(std::string& file, size_t offset = 0, size_t size = std::string::npos);

// ---- Older adapters: files with the usual contents for a family. These functions throw std::out_of_range if the
// family is unknown.

struct FamilyIds {
    uint16_t family;
    uint8_t kernel, firmware, bootBios, sli1, sli2, sli3, loader;  // 0 if the family has no such program
};
const FamilyIds& familyIdsOf(uint16_t family);

struct Release {
    std::string version;
    std::string bootVersion;  // empty if the release has no boot code
    KeyIndex key;
    size_t programSize = 1024;
};
Program programOf(uint16_t family, ProgramType type, const Release& release);
std::vector<Program> programsOf(uint16_t family, const Release& release);  // firmware, overlays and boot BIOS
std::string createAwcImage(uint16_t family, const Release& release);
std::string createDwcImage(uint16_t family, const Release& release);
std::string createAllFile(uint16_t family, const Release& release);  // contains the images of all areas

// ---- Newer adapters, by PCI device id

std::string createGrpImage(uint16_t device, const std::string& version, size_t size = 4096);

// ---- Converged adapters

struct UfiContent {
    std::string build;  // begins with the generation of the adapter, for instance "3 10.6.228.0"
    uint32_t vendor = 0, device = 0;
    uint8_t asicRevision = 0;
    std::vector<uint32_t>
        controllerIds;  // device ids in the flash directory; the file has no directory if this is empty
};
std::string createUfiImage(const UfiContent& content);

// ---- The converged FCoE chip, whose images have little-endian words

struct ChipContent {
    uint32_t version;
    uint32_t type = 1;
    size_t size = 1024;
    bool padded = false;
};
std::string createChipImage(const ChipContent& content);
void updateChipChecksum(std::string& file);  // must be called after a test has changed the file

// ---- Files with driver parameters

// Each entry is a parameter and its value, such as "link-speed=8".
std::string createDpvFile(const std::vector<std::string>& entries);

}  // namespace sim::image
