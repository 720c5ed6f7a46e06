// The program makeimage writes a firmware file for simulated adapters. The format of the file depends on the extension
// of its name.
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
    "       makeimage FILE.ufi BUILD VENDOR DEVICE ASIC-REVISION                     '3 10.6.228.0' 0xFD1F 0x0714 17\n"
    "       makeimage FILE.bin VERSION     (for the FCoE chip)                       0x04026105, which means 4.2a5\n"
    "       makeimage FILE.dpv NAME=VALUE...\n"
    "In a version such as 2.10a3, the digit before the letter is at most 3.\n";

template <typename T>
static T parseNumber(const Arguments& arguments, size_t index)
{
    const std::string& text = arguments.at(index);
    size_t length = 0;
    const unsigned long number = std::stoul(text, &length, 0);
    if (length != text.size())
        throw std::invalid_argument("not a number");
    return static_cast<T>(number);
}

// Returns a version of SLI-3 firmware, such as "2.10a3". Throws an exception if a firmware file cannot contain this
// version: the file would then contain another one, for example 2.91a1 instead of 2.99a1.
static const std::string& getSli3Version(const Arguments& arguments, size_t index)
{
    const std::string& version = arguments.at(index);
    if (sim::decodeVersion(sim::encodeVersion(version)) != version)
        throw std::invalid_argument("not a version");
    return version;
}

// Creates a firmware file for adapters with the command interface SLI-3. USAGE lists the arguments for each extension.
static std::string createSli3FirmwareFile(const std::string& extension, const Arguments& arguments)
{
    const auto family = parseNumber<uint16_t>(arguments, 0);
    if (extension == ".bwc")
        return createBootCodeImage(getProgramIdBytes(family).bootBios, getSli3Version(arguments, 1), family);
    if (extension == ".fwc")
        return createLoaderImage(getProgramIdBytes(family).loader, getSli3Version(arguments, 1),
                                 parseNumber<size_t>(arguments, 2));

    Release release{.version = getSli3Version(arguments, 1)};
    if (arguments.size() > 2 && !arguments[2].empty())  // a signed release without boot code has an empty text
        release.bootVersion = getSli3Version(arguments, 2);
    if (arguments.size() > 3)
        release.key = parseNumber<size_t>(arguments, 3);
    if (extension == ".all")
        return createCompleteFirmwareFile(family, release);
    if (extension == ".awc")
        return createAwcImage(family, release);
    if (extension == ".dwc")
        return createDwcImage(family, release);
    if (extension == ".prg")
        return createPrgImage(getProgramOfFamily(family, sim::ProgramType::Firmware, release));
    throw std::invalid_argument("no such kind of file");
}

static std::string createFileContent(const std::string& extension, const Arguments& arguments)
{
    // USAGE lists the arguments that each kind of file needs.
    if (extension == ".grp" && arguments.size() > 2)  // with a size
        return createSli4FirmwareImage(parseNumber<uint16_t>(arguments, 0), arguments[1],
                                       parseNumber<size_t>(arguments, 2));
    if (extension == ".grp")
        return createSli4FirmwareImage(parseNumber<uint16_t>(arguments, 0), arguments.at(1));
    if (extension == ".ufi")
        return createUfiImage({arguments.at(0), parseNumber<uint32_t>(arguments, 1),
                               parseNumber<uint32_t>(arguments, 2), parseNumber<uint8_t>(arguments, 3)});
    if (extension == ".bin")
        return createFcoeChipImage({parseNumber<uint32_t>(arguments, 0)});
    if (extension == ".dpv")
        return createDriverParameterFile(arguments);
    return createSli3FirmwareFile(extension, arguments);
}

int main(int count, char** words)
{
    std::string content;
    try {
        const Arguments arguments(words + 1, words + count);
        const std::string extension = std::filesystem::path(arguments.at(0)).extension();
        content = createFileContent(extension, {arguments.begin() + 1, arguments.end()});
    } catch (const std::exception&) {
        fputs(USAGE, stderr);
        return 2;
    }
    std::ofstream file(words[1], std::ios::binary);
    if (!(file << content << std::flush)) {
        perror(words[1]);
        return 1;
    }
    return 0;
}
