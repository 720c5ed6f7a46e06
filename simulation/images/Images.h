// Creates firmware files for simulated adapters. Each function returns the content of a file:
//
//     folder.write("new.all", sim::image::createCompleteFirmwareFile(0xF100, {.version = "2.10a3"}));
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "simulation/images/Layout.h"

namespace sim::image {

// ---- Adapters below SLI-4: files whose content the caller chooses. The parameter `id` is the byte in the id of a
// program that identifies the family of adapters.

using KeyIndex = std::optional<size_t>;  // index in DOWNLOAD_KEYS; no value if the firmware is not signed

struct Program {
    ProgramType type;
    uint8_t id;
    std::string version;
    size_t size = 1024;  // a multiple of 4; at least 512 if the program is signed
    KeyIndex key;
    uint16_t deviceId = 0;  // PCI device id in the header of a boot BIOS
};
ProgramId getProgramId(const Program& program);
std::string createPrgImage(const Program& program);  // creates a .prg file, which contains a single program

// Each of these images contains an area of the flash: the kernel (AWC), the programs (DWC), the boot code (BWC), or the
// loader (FWC).
inline constexpr size_t HEADER_SIZE = 128;
std::string createAwcImage(uint8_t id, const std::string& version, KeyIndex key = {}, size_t size = 2048);
std::string createDwcImage(uint8_t id, const std::string& version, const std::vector<Program>& programs);
std::string createBootCodeImage(uint8_t id, const std::string& version, uint16_t device, size_t size = 1024);
std::string createLoaderImage(uint8_t id, const std::string& version, KeyIndex key = {});
std::string joinImages(const std::vector<std::string>& images);  // creates a .all file

// Some families have a flash without areas, in which all programs follow the kernel. Their DWC images contain only the
// programs, and their AWC images contain the kernel and the programs.
std::string createDwcImageForFlashWithoutAreas(const std::vector<Program>& programs,
                                               uint32_t programsAddress = 0x20000);
std::string createKernelAndProgramsImage(uint8_t id, const std::string& version, const std::vector<Program>& programs,
                                         uint32_t programsAddress = 0x20000);

// Tests that change bytes of a file must call this function to correct the checksum. The checksum is the last word of
// the range that `offset` and `size` define.
void updateChecksum(std::string& file, size_t offset = 0, size_t size = std::string::npos);

// ---- Adapters below SLI-4: files like those of a real release for a family of adapters. These functions throw
// std::out_of_range if the family is unknown.

// Each program contains a byte that identifies its family. The programs of one family can have different bytes.
struct FamilyIds {
    uint16_t family;
    uint8_t kernel, firmware, bootBios, sli1, sli2, sli3, loader;  // 0 if the family has no such program
};
const FamilyIds& getProgramIdBytes(uint16_t family);

struct Release {
    std::string version;
    std::string bootVersion;  // empty if the release has no boot code
    KeyIndex key;
    size_t programSize = 1024;
};
Program getProgramOfFamily(uint16_t family, ProgramType type, const Release& release);
// Returns the firmware, the SLI programs and the boot BIOS, as far as the family and the release have them.
std::vector<Program> getProgramsOfFamily(uint16_t family, const Release& release);
std::string createAwcImage(uint16_t family, const Release& release);  // creates a .awc file, which contains the kernel
std::string createDwcImage(uint16_t family, const Release& release);  // creates a .dwc file, see getProgramsOfFamily()
std::string createCompleteFirmwareFile(uint16_t family,
                                       const Release& release);  // the .all file contains the images of all areas

// ---- SLI-4 adapters, whose firmware files have the extension .grp. `device` is the PCI device id of the adapter.

std::string createSli4FirmwareImage(uint16_t device, const std::string& version, size_t size = 4096);

// ---- Converged adapters, whose firmware files have the extension .ufi

struct UfiContent {
    std::string build;  // the generation of the adapter, and the version, for example "3 10.6.228.0"
    uint32_t vendor = 0, device = 0;
    uint8_t asicRevision = 0;
    std::vector<uint32_t> controllerIds;  // device ids in the flash directory; if empty, the file has no directory
};
std::string createUfiImage(const UfiContent& content);

// ---- The converged FCoE chip, whose images have little-endian words

struct ChipContent {
    uint32_t version;
    uint32_t type = 1;
    size_t size = 1024;
    bool padded = false;  // whether there are additional bytes between the image and its trailer
};
std::string createFcoeChipImage(const ChipContent& content);
void updateFcoeChipImageChecksum(std::string& file);  // corrects the checksum after a test has changed the file

// ---- Files with driver parameters, which have the extension .dpv

// Each entry contains the name and the value of a parameter, for example "link-speed=8".
std::string createDriverParameterFile(const std::vector<std::string>& entries);

}  // namespace sim::image
