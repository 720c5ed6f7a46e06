#include "rmapi/firmware/checks/Compatibility.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>

#include "rmapi/firmware/checks/BootCode.h"
#include "rmapi/firmware/checks/ImageSummary.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterKinds.h"
#include "simulation/testing/TestFolder.h"

namespace {

using enum sim::ProgramType;
using sim::image::createCompleteFirmwareFile, sim::image::createAwcImage, sim::image::createBootCodeImage,
    sim::image::joinImages, sim::image::createDwcImageForFlashWithoutAreas, sim::image::createLoaderImage;

const std::string VERSION = "3.21a5";

// Each program and each image contains an id for certain adapters. The id is the second argument of createPrgFile(),
// and the first argument of the functions for images.

// Returns a .prg file, which contains one program.
std::string createPrgFile(sim::ProgramType type, uint8_t id, sim::image::KeyIndex key = {}, uint16_t device = 0)
{
    return sim::image::createPrgImage({type, id, VERSION, 1024, key, device});
}

// Returns a .dwc file, which contains an image with several programs.
std::string createDwcFile(uint8_t id, const std::vector<sim::image::Program>& programs)
{
    return sim::image::createDwcImage(id, VERSION, programs);
}

// Returns the file with another word at the offset. The checksums keep their values, and so become wrong.
std::string replaceWord(std::string file, size_t offset, uint32_t word)
{
    storeBe(&file[offset], word);
    return file;
}

// Returns a signed program whose header says that the signed data end at this offset. The library uses this offset to
// find the key block, which is near the end of the signed data.
std::string createProgramWithEndOfSignedData(uint32_t end)
{
    constexpr uint8_t ID = 0x72;                       // the id of firmware for PELLIX_S
    constexpr size_t KEY = 1, SIGNED_END_OFFSET = 32;  // the number of the key, and an offset in the header
    std::string file = replaceWord(createPrgFile(Firmware, ID, KEY), SIGNED_END_OFFSET, end);
    constexpr size_t SECOND_WORD = 4, CHECKED_SIZE = 44;  // the header's checksum does not include the first word
    sim::image::updateChecksum(file, SECOND_WORD, CHECKED_SIZE);
    return file;
}

constexpr char WITHOUT_LIST[] = "";
constexpr bool OEM = true;

struct Adapter {
    uint32_t family;
    const char* programList = WITHOUT_LIST;  // the list of accepted programs in the product data of the adapter
    bool isOem = false;
};

// Returns whether a file fits an adapter, in the same way as a download checks it.
RM_STATUS checkFile(const Adapter& adapter, const char* name, const std::string& file)
{
    const TestFolder folder;
    Sra sra;  // the description of the file
    // RM_GetSra() expects the OEM flag of the adapter in this variable, and replaces the flag with its verdict.
    uint8_t verdict = adapter.isOem ? OEM_PLATFORM : 0;
    const RM_STATUS status =
        RM_GetSra(folder.write(name, file).c_str(), adapter.family, &sra, adapter.programList, &verdict);
    if (status == RM_STATUS_OK && verdict != LISTED && !isFileForFamily(adapter.family, sra))
        return RM_STATUS_ERROR_INCOMP_IMAGE;
    return status;
}

}  // namespace

TEST(Compatibility, AcceptsOnlyFilesForTheAdapter)
{
    constexpr RM_STATUS OK = RM_STATUS_OK, WRONG_ADAPTER = RM_STATUS_ERROR_INCOMP_IMAGE,
                        BAD_CHECKSUM = RM_STATUS_ERROR_CHECKSUM, TOO_SHORT = RM_STATUS_ERROR_SHORT_FWIMAGE,
                        UNREADABLE = RM_STATUS_ERROR_READING_RESOURCE, WRONG_BASE = RM_STATUS_ERROR_FW_IMAGE_BASE,
                        NOT_SIGNED = RM_STATUS_ERROR_FW_SIGNATURE;

    // The first argument of checkFile() describes the adapter: its family, then optionally its list of accepted
    // programs and its OEM flag. With the status WRONG_ADAPTER, the file contains an id of another family, unless a
    // comment names another reason.

    // ---- Single programs. Each family accepts certain ids for each type of program. For the family PELLIX, these are:
    constexpr uint8_t PELLIX_FIRMWARE = 0x78, PELLIX_SLI2 = 0x73, PELLIX_SLI3 = 0x73, PELLIX_BOOT = 0x79;
    EXPECT_EQ(checkFile({PELLIX}, "a.prg", createPrgFile(Firmware, PELLIX_FIRMWARE)), OK);
    EXPECT_EQ(checkFile({PELLIX}, "a.prg", createPrgFile(Firmware, PELLIX_SLI2)), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({PELLIX}, "a.prg", createPrgFile(Sli1, PELLIX_SLI2)), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({PELLIX}, "a.prg", createPrgFile(sim::ProgramType::Test, 0xF8)), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({0xFB00}, "a.prg", createPrgFile(Firmware, 0xA0)), WRONG_ADAPTER)
        << "this family has no programs";

    // Only adapters that were made for a server manufacturer (OEM) accept the id 0xCD.
    EXPECT_EQ(checkFile({0xFD00}, "a.prg", createPrgFile(Sli3, 0xCD)), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({0xFD00, WITHOUT_LIST, OEM}, "a.prg", createPrgFile(Sli3, 0xCD)), OK);

    // In some families, a single program (.prg file) needs another id than the same program in an image with several
    // programs. These are the ids for single programs.
    EXPECT_EQ(checkFile({0xF185}, "a.prg", createPrgFile(Sli2, 0x39)), OK);
    EXPECT_EQ(checkFile({0xF185}, "a.prg", createPrgFile(Sli2, 0x31)), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({0xF912}, "a.prg", createPrgFile(Firmware, 0xD0)), OK);
    EXPECT_EQ(checkFile({0xF802}, "a.prg", createPrgFile(Sli2, 0x2A)), OK);
    EXPECT_EQ(checkFile({0xF98D}, "a.prg", createPrgFile(BootBios, 0x64)), OK);
    EXPECT_EQ(checkFile({0xFC00}, "a.prg", createPrgFile(Sli3, 0x8C)), OK);
    EXPECT_EQ(checkFile({0xFC00}, "a.prg", createPrgFile(BootBios, 0x81)), WRONG_ADAPTER);

    // These files are refused: a program with a changed word, a program that ends in its header, a file without a
    // program, and a program in a file with a wrong extension.
    constexpr size_t PRG_HEADER_SIZE = 48, PRG_RESERVED_OFFSET = 16;
    EXPECT_EQ(
        checkFile({PELLIX}, "a.prg", replaceWord(createPrgFile(Firmware, PELLIX_FIRMWARE), PRG_RESERVED_OFFSET, 1)),
        BAD_CHECKSUM);
    EXPECT_EQ(checkFile({PELLIX}, "a.prg", createPrgFile(Firmware, PELLIX_FIRMWARE).substr(0, PRG_HEADER_SIZE - 1)),
              TOO_SHORT);
    EXPECT_EQ(checkFile({PELLIX}, "a.prg", "abc"), UNREADABLE);
    EXPECT_EQ(checkFile({PELLIX}, "a.ufi", createPrgFile(Firmware, PELLIX_FIRMWARE)), WRONG_ADAPTER);

    // ---- An adapter can have a list of accepted programs: "T2:0X55" is the type 2 (firmware) with the id 0x55.
    // Adapters of an OEM also accept the ids of their family.
    EXPECT_EQ(checkFile({PELLIX, "T2:0X55"}, "a.prg", createPrgFile(Firmware, 0x55)), OK);
    EXPECT_EQ(checkFile({PELLIX, "T2:0X55"}, "a.prg", createPrgFile(Firmware, PELLIX_FIRMWARE)), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({PELLIX, "T2:0X55", OEM}, "a.prg", createPrgFile(Firmware, PELLIX_FIRMWARE)), OK);
    EXPECT_EQ(checkFile({PELLIX, "T2:0X55", OEM}, "a.prg", createPrgFile(Firmware, 0x56)), WRONG_ADAPTER);

    // If an image contains programs (.dwc file), the adapter's list must contain the image itself (type 7), and each
    // program.
    EXPECT_EQ(checkFile({PELLIX, "T7:55 T2:56"}, "a.dwc", createDwcFile(0x55, {{Firmware, 0x56, VERSION}})), OK);
    EXPECT_EQ(checkFile({PELLIX, "T7:55 T2:56"}, "a.dwc",
                        createDwcFile(0x55, {{Firmware, 0x56, VERSION}, {Sli3, PELLIX_SLI3, VERSION}})),
              WRONG_ADAPTER);
    EXPECT_EQ(
        checkFile({PELLIX, "T7:55", OEM}, "a.dwc", createDwcFile(PELLIX_SLI2, {{Firmware, PELLIX_FIRMWARE, VERSION}})),
        OK);

    // SLI-1 overlays in an image are an exception: their id is only checked if the adapter has no list.
    EXPECT_EQ(checkFile({CASKEL, "T7:55", OEM}, "a.dwc", createDwcFile(0xE3, {{Sli1, 0x11, VERSION}})), OK);
    EXPECT_EQ(checkFile({CASKEL, WITHOUT_LIST, OEM}, "a.dwc", createDwcFile(0xE3, {{Sli1, 0x11, VERSION}})),
              WRONG_ADAPTER);

    // For boot images (type 3), even adapters of an OEM accept only the ids in their list. A kernel (type FF) can also
    // have the id of the family.
    EXPECT_EQ(checkFile({PELLIX, "T3:55", OEM}, "a.bwc", createBootCodeImage(PELLIX_BOOT, VERSION, PELLIX)),
              WRONG_ADAPTER);
    EXPECT_EQ(checkFile({PELLIX, "T3:55"}, "a.bwc", createBootCodeImage(0x55, VERSION, PELLIX)), OK);
    EXPECT_EQ(checkFile({PELLIX, "TFF:55"}, "a.awc", createAwcImage(0x55, VERSION)), OK);
    EXPECT_EQ(checkFile({PELLIX, "TFF:55"}, "a.awc", createAwcImage(PELLIX_FIRMWARE, VERSION)), OK);

    // ---- Images for adapters without a list. The id of the image, which is the first argument of createDwcFile(), and
    // the ids of its programs must be ids of the family.
    EXPECT_EQ(checkFile({OSKELT}, "a.dwc", createDwcFile(0x6B, {{Sli2, 0x6B, VERSION}})), OK);
    EXPECT_EQ(checkFile({OSKELT}, "a.dwc", createDwcFile(0x61, {{Sli2, 0x6B, VERSION}})), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({OSKELT}, "a.dwc", createDwcFile(0x6B, {{Sli2, 0x6B, VERSION}, {BootBios, 0x79, VERSION}})),
              WRONG_ADAPTER);
    EXPECT_EQ(checkFile({PELLIX}, "a.fwc", createLoaderImage(0x30, VERSION, 1)), WRONG_ADAPTER)
        << "this family has no loader";

    // The family 0xFD00 accepts kernels with any id from 0xC0 to 0xCF, but adapters of an OEM accept only 0xC0. The
    // family 0xFE04 accepts only the id 0xE0.
    EXPECT_EQ(checkFile({0xFD00}, "a.awc", createAwcImage(0xCA, VERSION)), OK);
    EXPECT_EQ(checkFile({0xFD00, WITHOUT_LIST, OEM}, "a.awc", createAwcImage(0xCA, VERSION)), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({0xFD00, WITHOUT_LIST, OEM}, "a.awc", createAwcImage(0xC0, VERSION)), OK);
    EXPECT_EQ(checkFile({0xFE04}, "a.awc", createAwcImage(0xEA, VERSION)), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({0xFE04}, "a.awc", createAwcImage(0xE0, VERSION)), OK);
    // These kernels have ids of other families.
    EXPECT_EQ(checkFile({0xFC10}, "a.awc", createAwcImage(0xE0, VERSION)), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({0xFB00}, "a.awc", createAwcImage(0xA0, VERSION)), WRONG_ADAPTER);

    // ---- In a chain of images (.all), each image and the checksum of the file are checked. A wrong checksum has the
    // same status here as a file for another adapter.
    const std::string chain = createCompleteFirmwareFile(PELLIX, {VERSION, VERSION});
    EXPECT_EQ(checkFile({PELLIX}, "a.all", chain), OK);
    EXPECT_EQ(
        checkFile({PELLIX}, "a.all",
                  joinImages({createAwcImage(PELLIX_FIRMWARE, VERSION), createBootCodeImage(0x55, VERSION, PELLIX)})),
        WRONG_ADAPTER);
    constexpr size_t WORD_OF_KERNEL = 1000;  // offset of any word in the first image
    EXPECT_EQ(checkFile({PELLIX}, "a.all", replaceWord(chain, WORD_OF_KERNEL, 0)), WRONG_ADAPTER);

    // The search for the programs of an image ends at a program with the length 0, and at the end of the image. So the
    // unsuitable programs in these two files are not checked.
    constexpr size_t LENGTH_OF_FIRST_PROGRAM = 132;  // offset in a DWC image
    EXPECT_EQ(
        checkFile({PELLIX}, "a.dwc",
                  replaceWord(createDwcFile(PELLIX_SLI2, {{Sli2, PELLIX_SLI2, VERSION}}), LENGTH_OF_FIRST_PROGRAM, 0)),
        OK);
    EXPECT_EQ(checkFile({PELLIX}, "a.dwc",
                        createDwcFile(PELLIX_SLI2, {{Sli2, PELLIX_SLI2, VERSION}}) + createPrgFile(Firmware, 0x11)),
              OK);

    // ---- Adapters without an expansion ROM. For a kernel, the id of the image must fit. For programs, only the id of
    // the firmware must fit.
    EXPECT_EQ(checkFile({0xF902}, "a.awc", createAwcImage(0x40, VERSION)), OK);
    EXPECT_EQ(checkFile({0xF902}, "a.awc", createAwcImage(0x20, VERSION)), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({DRAXIL}, "a.dwc", createDwcImageForFlashWithoutAreas({{Firmware, 0x42, VERSION}})), OK);
    EXPECT_EQ(checkFile({DRAXIL}, "a.dwc", createDwcImageForFlashWithoutAreas({{Firmware, 0x63, VERSION}})),
              WRONG_ADAPTER);
    EXPECT_EQ(
        checkFile({DRAXIL}, "a.dwc", createDwcImageForFlashWithoutAreas({{sim::ProgramType::Test, 0xF8, VERSION}})),
        UNREADABLE)
        << "an image without firmware";

    // These adapters write an image to the address that its header contains. The address 0x40000 is for another family,
    // and the address 0x30000 is for no family. The last image is cut short.
    EXPECT_EQ(checkFile({DRAXIL}, "a.dwc", createDwcImageForFlashWithoutAreas({{Firmware, 0x41, VERSION}}, 0x40000)),
              WRONG_ADAPTER);
    EXPECT_EQ(checkFile({DRAXIL}, "a.dwc", createDwcImageForFlashWithoutAreas({{Firmware, 0x41, VERSION}}, 0x30000)),
              WRONG_BASE);
    EXPECT_EQ(
        checkFile({DRAXIL}, "a.dwc", createDwcImageForFlashWithoutAreas({{Firmware, 0x41, VERSION}}).substr(0, 900)),
        TOO_SHORT);

    // ---- One family accepts only signed firmware. The last argument of createPrgFile() is the number of the key that
    // the signed program needs.
    EXPECT_EQ(checkFile({PELLIX_S}, "a.all", createCompleteFirmwareFile(PELLIX_S, {VERSION, VERSION, 2})), OK);
    EXPECT_EQ(checkFile({PELLIX_S}, "a.prg", createPrgFile(Firmware, 0x72, 0)), OK);
    EXPECT_EQ(checkFile({PELLIX_S}, "a.prg", createPrgFile(Firmware, 0x72)), NOT_SIGNED);
    EXPECT_EQ(checkFile({PELLIX_S, "T2:72"}, "a.prg", createPrgFile(Firmware, 0x72)), NOT_SIGNED);

    // A signed program contains a key block. Here, the block has no signature, or the name of the key is unknown.
    constexpr size_t KEY_BLOCK = 756, KEY_NAME = KEY_BLOCK + 112;  // offsets in the file
    EXPECT_EQ(checkFile({PELLIX_S}, "a.prg", replaceWord(createPrgFile(Firmware, 0x72, 1), KEY_BLOCK, 0)), NOT_SIGNED);
    EXPECT_EQ(checkFile({PELLIX_S}, "a.prg", replaceWord(createPrgFile(Firmware, 0x72, 1), KEY_NAME, 0x41424344)),
              NOT_SIGNED);

    // The header of the program leads to the key block of the next program, or to no key block.
    constexpr uint32_t PROGRAM_SIZE = 1024, KEY_BLOCK_TO_SIGNED_END = 220;
    constexpr uint32_t SIGNED_END_IN_NEXT_PROGRAM = PROGRAM_SIZE + KEY_BLOCK + KEY_BLOCK_TO_SIGNED_END, NO_DATA = 0;
    EXPECT_EQ(
        checkFile({PELLIX_S}, "a.prg",
                  createProgramWithEndOfSignedData(SIGNED_END_IN_NEXT_PROGRAM) + createPrgFile(Firmware, 0x72, 1)),
        NOT_SIGNED);
    EXPECT_EQ(checkFile({PELLIX_S}, "a.prg", createProgramWithEndOfSignedData(NO_DATA)), NOT_SIGNED);

    // Kernels and loaders must be signed, too.
    EXPECT_EQ(checkFile({PELLIX_S}, "a.awc", createAwcImage(0x72, VERSION)), NOT_SIGNED);
    EXPECT_EQ(checkFile({PELLIX_S, "TFF:72"}, "a.awc", createAwcImage(0x72, VERSION)), NOT_SIGNED);
    EXPECT_EQ(checkFile({PELLIX_S, "TFF:72"}, "a.awc", createAwcImage(0x72, VERSION, 1)), OK);
    EXPECT_EQ(checkFile({PELLIX_S}, "a.fwc", createLoaderImage(0x30, VERSION, 1)), OK);
    EXPECT_EQ(checkFile({PELLIX_S}, "a.fwc", createLoaderImage(0x30, VERSION)), NOT_SIGNED);
    EXPECT_EQ(checkFile({PELLIX_S}, "a.fwc", createLoaderImage(0x31, VERSION, 1)), WRONG_ADAPTER);

    // Each program of an image must be signed. Early firmware (2.0) is refused, because it is too large for the flash.
    const sim::image::Program signedOverlay{.type = Sli2, .id = 0x73, .version = VERSION, .key = 1};
    const sim::image::Program earlyOverlay{.type = Sli2, .id = 0x73, .version = "2.02a1", .key = 1};
    EXPECT_EQ(checkFile({PELLIX_S}, "a.dwc", createDwcFile(0x73, {signedOverlay, signedOverlay})), OK);
    EXPECT_EQ(checkFile({PELLIX_S}, "a.dwc", createDwcFile(0x73, {signedOverlay, {Sli3, 0x72, VERSION}})), NOT_SIGNED);
    EXPECT_EQ(checkFile({PELLIX_S}, "a.dwc", createDwcFile(0x73, {earlyOverlay})), WRONG_ADAPTER);

    // Boot code is not signed. But it contains a PCI device id, which must be that of this family.
    constexpr size_t PCI_DATA = PRG_HEADER_SIZE + 0x40;  // offset in a boot BIOS program
    constexpr sim::image::KeyIndex NO_KEY = {};
    EXPECT_EQ(checkFile({PELLIX_S}, "a.prg", createPrgFile(BootBios, 0x79, NO_KEY, PELLIX_S)), OK);
    EXPECT_EQ(checkFile({PELLIX_S}, "a.prg", createPrgFile(BootBios, 0x79, NO_KEY, PELLIX)), WRONG_ADAPTER);
    EXPECT_EQ(checkFile({PELLIX_S}, "a.prg", replaceWord(createPrgFile(BootBios, 0x79, NO_KEY, PELLIX_S), PCI_DATA, 0)),
              WRONG_ADAPTER);
}

TEST(Compatibility, DescribesKindAndAdapterTypeOfAFile)
{
    // RM_GetSra() describes a firmware file in an Sra. The description says what the file contains, and for which
    // adapters it was built.
    const TestFolder folder;
    using Bytes = std::array<uint8_t, sizeof(Sra)>;
    const auto readSra = [&](uint32_t family, const char* name, const std::string& file) {
        Sra sra;
        uint8_t verdict = 0;
        EXPECT_EQ(RM_GetSra(folder.write(name, file).c_str(), family, &sra, "", &verdict), RM_STATUS_OK);
        return std::bit_cast<Bytes>(sra);
    };
    // An Sra consists of 8 bytes. Bytes 1, 2 and 5 contain the type of the program, the kind of the file and the type
    // of the adapter.
    const auto createSra = [](uint8_t programType, uint8_t fileKind, uint8_t adapterType) {
        return Bytes{1, programType, fileKind, 0, 0, adapterType, 0, 0};
    };
    constexpr uint8_t NO_PROGRAM = 0, BOOT_BIOS_PROGRAM = 2, SLI2_PROGRAM = 8;
    constexpr uint8_t PRG_FILE = 4, BWC_IMAGE = 16;
    constexpr uint8_t BOOT_BIOS_ID = 0x84, SLI2_ID = 0x81;  // the ids of programs for the family 0xFC00
    // This family has a different adapter type for its boot BIOS than for its other programs.
    constexpr uint8_t FC00_BOOT_BIOS_TYPE = 0x1C, FC00_TYPE = 0x0F, PELLIX_TYPE = 0x27;
    EXPECT_EQ(readSra(0xFC00, "a.prg", createPrgFile(BootBios, BOOT_BIOS_ID)),
              createSra(BOOT_BIOS_PROGRAM, PRG_FILE, FC00_BOOT_BIOS_TYPE));
    EXPECT_EQ(readSra(0xFC00, "a.prg", createPrgFile(Sli2, SLI2_ID)), createSra(SLI2_PROGRAM, PRG_FILE, FC00_TYPE));

    // A .all file contains several images. The last image, which is the boot code, determines the description.
    EXPECT_EQ(readSra(PELLIX, "a.all", createCompleteFirmwareFile(PELLIX, {VERSION, VERSION})),
              createSra(NO_PROGRAM, BWC_IMAGE, PELLIX_TYPE));
}

TEST(Compatibility, ChecksIdAndRevisionOfPrograms)
{
    constexpr uint32_t ACCEPTED = 0;
    constexpr int FAMILY_WITH_REVISION_RULE = 0xF800, SIMILAR_FAMILY = 0xF802, FAMILY_THAT_ACCEPTS_ALL_IDS = 0xF185,
                  UNKNOWN_FAMILY = 0x1234;
    constexpr uint8_t ID = 0x21;  // both the family with the rule and the similar family accept this id
    constexpr uint8_t ID_OF_OTHER_FAMILY = 0x2A, UNKNOWN_ID = 0x99, IMAGE_ID_OF_PELLIX = 0x73;
    constexpr char NO_OEM = 0;
    const auto check = [](auto function, int family, const sim::image::Program& program) {
        uint32_t id = sim::image::getProgramId(program).first;
        return function(family, reinterpret_cast<uint8_t*>(&id), NO_OEM);
    };

    // One family refuses new revisions: from version 3 on, those with the digit 8 or 9 after the point. But it accepts
    // all revisions of a boot BIOS.
    EXPECT_EQ(check(CheckFuncFwPrg, FAMILY_WITH_REVISION_RULE, {Firmware, ID, "3.80n0"}), IMAGE_TOO_NEW);
    EXPECT_EQ(check(CheckSli2Prg, FAMILY_WITH_REVISION_RULE, {Sli2, ID, "4.90n0"}), IMAGE_TOO_NEW);
    EXPECT_EQ(check(CheckFuncFwPrg, FAMILY_WITH_REVISION_RULE, {Firmware, ID, "3.00n0"}), ACCEPTED);
    EXPECT_EQ(check(CheckFuncFwPrg, FAMILY_WITH_REVISION_RULE, {Firmware, ID, "2.80n0"}), ACCEPTED);
    EXPECT_EQ(check(CheckBootBiosPrg, FAMILY_WITH_REVISION_RULE, {BootBios, ID, "3.80n0"}), ACCEPTED);
    EXPECT_EQ(check(CheckFuncFwPrg, SIMILAR_FAMILY, {Firmware, ID, "3.80n0"}), ACCEPTED);

    // Programs with ids of other families are refused, unless the family is unknown or accepts all ids. The family
    // PELLIX accepts all ids of SLI-1 programs, but not of other programs.
    EXPECT_EQ(check(CheckSli2Prg, SIMILAR_FAMILY, {Sli2, ID_OF_OTHER_FAMILY, "1.00n0"}), IMAGE_INCOMPATIBLE);
    EXPECT_EQ(check(CheckSli1Prg, PELLIX, {Sli1, UNKNOWN_ID, "1.00n0"}), ACCEPTED);
    EXPECT_EQ(check(CheckSli3Prg, UNKNOWN_FAMILY, {Sli3, UNKNOWN_ID, "1.00n0"}), ACCEPTED);
    EXPECT_EQ(check(CheckFuncFwPrg, FAMILY_THAT_ACCEPTS_ALL_IDS, {Firmware, UNKNOWN_ID, "1.00n0"}), ACCEPTED);
    EXPECT_EQ(CheckSli3Prg(PELLIX, nullptr, NO_OEM), RM_STATUS_ERROR_INVALID_ARG);

    // Unlike single programs, images with several programs (DWC) are refused if the family is unknown.
    EXPECT_EQ(CheckDWCImageType(UNKNOWN_FAMILY, IMAGE_ID_OF_PELLIX, NO_OEM), IMAGE_INCOMPATIBLE);
}

namespace {

// What LegacyDownloadLog() has found in a file. Despite its name, this function writes no log: it finds out whether a
// file contains images and boot code.
struct Examination {
    uint32_t result;
    int isImage;  // 1 if the file contains images, even if they are damaged; 0 if it contains a single program
    int hasBootCode;

    bool operator==(const Examination&) const = default;
};

void PrintTo(const Examination& examination, std::ostream* out)
{
    *out << "result " << examination.result << ", is an image: " << examination.isImage
         << ", has boot code: " << examination.hasBootCode;
}

Examination examineFile(const char* name, const std::string& file)
{
    constexpr char UNCHANGED = 9;  // LegacyDownloadLog() must replace this value by 0 or 1
    const TestFolder folder;
    int kind = 0;
    char isImage = UNCHANGED, hasBootCode = UNCHANGED;
    const uint32_t result = LegacyDownloadLog(folder.write(name, file).c_str(), &kind, &isImage, &hasBootCode);
    return {.result = result, .isImage = isImage, .hasBootCode = hasBootCode};
}

}  // namespace

TEST(Compatibility, FindsBootCodeInAFile)
{
    // examineFile() returns the result of LegacyDownloadLog(). This is RM_STATUS_ERROR for refused files, but also for
    // a single program without boot code.
    constexpr Examination WITH_BOOT_CODE = {.result = RM_STATUS_OK, .isImage = 1, .hasBootCode = 1};
    constexpr Examination REFUSED_IMAGE = {.result = RM_STATUS_ERROR, .isImage = 1, .hasBootCode = 0};
    constexpr Examination NO_IMAGE_OR_BOOT_CODE = {.result = RM_STATUS_ERROR, .isImage = 0, .hasBootCode = 0};
    constexpr uint8_t BOOT_ID = 0x79, FIRMWARE_ID = 0x78;  // ids of programs for the family PELLIX

    // A chain of images is only accepted if its name contains ".all". The content of "a.All" is not even read, because
    // this extension is unknown.
    const std::string chain = createCompleteFirmwareFile(PELLIX, {VERSION, VERSION});
    EXPECT_EQ(examineFile("a.all", chain), WITH_BOOT_CODE);
    EXPECT_EQ(examineFile("a.all.bak", chain), WITH_BOOT_CODE);
    EXPECT_EQ(examineFile("a.All", chain), NO_IMAGE_OR_BOOT_CODE);
    EXPECT_EQ(examineFile("a.prg", chain), REFUSED_IMAGE);

    // The chain is followed by other data, or is cut short.
    constexpr size_t HEADER_SIZE = 128, PART_OF_CHAIN = 3000;
    EXPECT_EQ(examineFile("a.all", chain + std::string(HEADER_SIZE, 'x')), REFUSED_IMAGE);
    EXPECT_EQ(examineFile("a.all", chain.substr(0, PART_OF_CHAIN)), REFUSED_IMAGE);

    // The first image contains programs, but no boot BIOS program. The second image is for the boot area of the flash,
    // and does not count as boot code.
    const std::string programs = sim::image::createDwcImage(PELLIX, {VERSION}),
                      bootArea = createBootCodeImage(BOOT_ID, VERSION, PELLIX);
    EXPECT_EQ(examineFile("a.all", joinImages({programs, bootArea})),
              (Examination{.result = RM_STATUS_OK, .isImage = 1, .hasBootCode = 0}));

    // Single programs. If the program is too short to contain its type, it is taken for boot code.
    constexpr Examination BOOT_PROGRAM = {.result = RM_STATUS_OK, .isImage = 0, .hasBootCode = 1};
    EXPECT_EQ(examineFile("a.prg", createPrgFile(BootBios, BOOT_ID)), BOOT_PROGRAM);
    EXPECT_EQ(examineFile("a.prg", createPrgFile(Firmware, FIRMWARE_ID)), NO_IMAGE_OR_BOOT_CODE);
    EXPECT_EQ(examineFile("a.prg", "too short"), BOOT_PROGRAM);
    EXPECT_EQ(examineFile("a.prg", ""), (Examination{.result = IMAGE_FILE_ERROR, .isImage = 0, .hasBootCode = 0}));
}
