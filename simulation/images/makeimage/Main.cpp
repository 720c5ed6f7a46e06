// makeimage: writes a firmware file for simulated adapters. The file's ending tells its kind.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "simulation/images/Images.h"

using namespace sim::image;
using Arguments = std::vector<std::string>;

static constexpr char USAGE[] =
    "usage: makeimage FILE.all|.awc|.dwc|.prg FAMILY VERSION [BOOT-VERSION [KEY]]    0xF100 2.10a3 5.40a1\n"
    "       makeimage FILE.bwc FAMILY BOOT-VERSION\n"
    "       makeimage FILE.fwc FAMILY VERSION KEY\n"
    "       makeimage FILE.grp DEVICE VERSION [SIZE]                                 0xE200 14.2.1.7\n"
    "       makeimage FILE.ufi BUILD VENDOR DEVICE ASIC-REVISION\n"
    "       makeimage FILE.bin VERSION                                               for the FCoE chip\n"
    "       makeimage FILE.dpv NAME=VALUE...\n";

template <typename T>
static T number(const Arguments& arguments, size_t index)
{
    return static_cast<T>(std::stoul(arguments.at(index), nullptr, 0));
}

static std::string olderFirmware(const std::string& ending, const Arguments& arguments)
{
    const auto family = number<uint16_t>(arguments, 0);
    if (ending == ".bwc")
        return createBwcImage(familyIdsOf(family).bootBios, arguments.at(1), family);
    if (ending == ".fwc")
        return createFwcImage(familyIdsOf(family).loader, arguments.at(1), number<size_t>(arguments, 2));

    Release release{.version = arguments.at(1), .bootVersion = arguments.size() > 2 ? arguments[2] : ""};
    if (arguments.size() > 3)
        release.key = number<size_t>(arguments, 3);
    if (ending == ".all")
        return createAllFile(family, release);
    if (ending == ".awc")
        return createAwcImage(family, release);
    if (ending == ".dwc")
        return createDwcImage(family, release);
    if (ending == ".prg")
        return createPrgImage(programOf(family, sim::ProgramType::Firmware, release));
    throw std::invalid_argument("no such kind of file");
}

static std::string contentOf(const std::string& ending, const Arguments& arguments)
{
    if (ending == ".grp" && arguments.size() > 2)
        return createGrpImage(number<uint16_t>(arguments, 0), arguments[1], number<size_t>(arguments, 2));
    if (ending == ".grp")
        return createGrpImage(number<uint16_t>(arguments, 0), arguments.at(1));
    if (ending == ".ufi")
        return createUfiImage({arguments.at(0), number<uint32_t>(arguments, 1), number<uint32_t>(arguments, 2),
                               number<uint8_t>(arguments, 3)});
    if (ending == ".bin")
        return createChipImage({number<uint32_t>(arguments, 0)});
    if (ending == ".dpv")
        return createDpvFile(arguments);
    return olderFirmware(ending, arguments);
}

int main(int count, char** words)
{
    std::string content;
    try {
        const Arguments arguments(words + 1, words + count);
        const std::string ending = std::filesystem::path(arguments.at(0)).extension();
        content = contentOf(ending, {arguments.begin() + 1, arguments.end()});
    } catch (const std::exception&) {
        fputs(USAGE, stderr);
        return 2;
    }
    if (!(std::ofstream(words[1], std::ios::binary) << content << std::flush)) {
        perror(words[1]);
        return 1;
    }
    return 0;
}
