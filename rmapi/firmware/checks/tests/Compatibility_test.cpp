#include "rmapi/firmware/checks/Compatibility.h"

#include <gtest/gtest.h>

#include "rmapi/firmware/checks/BootCode.h"
#include "rmapi/firmware/checks/ImageSummary.h"
#include "simulation/images/Images.h"
#include "simulation/testing/TestFolder.h"

namespace {

using enum sim::ProgramType;
using sim::image::createAwcImage, sim::image::createBwcImage, sim::image::joinImages, sim::image::createFlatDwcImage,
    sim::image::createFwcImage;

const std::string V = "3.21a5";

std::string prg(sim::ProgramType type, uint8_t id, sim::image::KeyIndex key = {}, uint16_t device = 0)
{
    return sim::image::createPrgImage({type, id, V, 1024, key, device});
}

std::string dwc(uint8_t id, const std::vector<sim::image::Program>& programs)
{
    return sim::image::createDwcImage(id, V, programs);
}

std::string withWord(std::string file, size_t offset, uint32_t word)
{
    storeBe(&file[offset], word);
    return file;
}

// Returns a signed program whose header contains another end of the signed data, and a correct checksum.
std::string withSignedEnd(uint32_t end)
{
    constexpr size_t SIGNED_END_OFFSET = 32, FIRST_CHECKED = 4, CHECKED_SIZE = 44;
    std::string file = withWord(prg(Firmware, 0x72, 1), SIGNED_END_OFFSET, end);
    sim::image::updateChecksum(file, FIRST_CHECKED, CHECKED_SIZE);
    return file;
}

}  // namespace

TEST(Compatibility, AcceptsOnlyFilesForTheAdapter)
{
    constexpr bool OEM = true, NO_OEM = false;
    constexpr RM_STATUS OK = RM_STATUS_OK, WRONG_ADAPTER = RM_STATUS_ERROR_INCOMP_IMAGE,
                        BAD_CHECKSUM = RM_STATUS_ERROR_CHECKSUM, TOO_SHORT = RM_STATUS_ERROR_SHORT_FWIMAGE,
                        UNREADABLE = RM_STATUS_ERROR_READING_RESOURCE, WRONG_BASE = RM_STATUS_ERROR_FW_IMAGE_BASE,
                        NOT_SIGNED = RM_STATUS_ERROR_FW_SIGNATURE;
    constexpr size_t PRG_RESERVED = 16, DWC_FIRST_PROGRAM = 132;   // offsets in the files
    constexpr size_t KEY_BLOCK = 756, KEY_NAME = KEY_BLOCK + 112;  // offsets in a signed program
    constexpr size_t PCI_HEADER = 48 + 0x40;                       // offset in a boot BIOS program
    const sim::image::Program signedOverlay{Sli2, 0x73, V, 1024, 1};
    const struct {
        uint32_t family;
        const char* list;
        bool oem;
        const char* name;
        std::string file;
        RM_STATUS status;
    } rows[] = {
        // Single programs are checked by the table of families.
        {0xF100, "", NO_OEM, "a.prg", prg(Firmware, 0x78), OK},
        {0xF100, "", NO_OEM, "a.prg", prg(Firmware, 0x73), WRONG_ADAPTER},
        {0xF100, "", NO_OEM, "a.prg", prg(Sli1, 0x73), WRONG_ADAPTER},
        {0xF100, "", NO_OEM, "a.prg", prg(sim::ProgramType::Test, 0xF8), WRONG_ADAPTER},
        {0xFD00, "", NO_OEM, "a.prg", prg(Sli3, 0xCD), WRONG_ADAPTER},
        {0xFD00, "", OEM, "a.prg", prg(Sli3, 0xCD), OK},
        {0xF185, "", NO_OEM, "a.prg", prg(Sli2, 0x39), OK},
        {0xF185, "", NO_OEM, "a.prg", prg(Sli2, 0x31), WRONG_ADAPTER},
        {0xF912, "", NO_OEM, "a.prg", prg(Firmware, 0xD0), OK},
        {0xF802, "", NO_OEM, "a.prg", prg(Sli2, 0x2A), OK},
        {0xF98D, "", NO_OEM, "a.prg", prg(BootBios, 0x64), OK},
        {0xFC00, "", NO_OEM, "a.prg", prg(Sli3, 0x8C), OK},
        {0xFC00, "", NO_OEM, "a.prg", prg(BootBios, 0x81), WRONG_ADAPTER},
        {0xFB00, "", NO_OEM, "a.prg", prg(Firmware, 0xA0), WRONG_ADAPTER},
        {0xF100, "", NO_OEM, "a.prg", withWord(prg(Firmware, 0x78), PRG_RESERVED, 1), BAD_CHECKSUM},
        {0xF100, "", NO_OEM, "a.prg", prg(Firmware, 0x78).substr(0, 47), TOO_SHORT},
        {0xF100, "", NO_OEM, "a.prg", "abc", UNREADABLE},
        {0xF100, "", NO_OEM, "a.ufi", prg(Firmware, 0x78), WRONG_ADAPTER},
        // The list of the adapter has priority over the table. The table is only used for adapters of an OEM.
        {0xF100, "T2:0X55", NO_OEM, "a.prg", prg(Firmware, 0x55), OK},
        {0xF100, "T2:0X55", NO_OEM, "a.prg", prg(Firmware, 0x78), WRONG_ADAPTER},
        {0xF100, "T2:0X55", OEM, "a.prg", prg(Firmware, 0x78), OK},
        {0xF100, "T2:0X55", OEM, "a.prg", prg(Firmware, 0x56), WRONG_ADAPTER},
        {0xF100, "T7:55 T2:56", NO_OEM, "a.dwc", dwc(0x55, {{Firmware, 0x56, V}}), OK},
        {0xF100, "T7:55 T2:56", NO_OEM, "a.dwc", dwc(0x55, {{Firmware, 0x56, V}, {Sli3, 0x73, V}}), WRONG_ADAPTER},
        {0xF100, "T7:55", OEM, "a.dwc", dwc(0x73, {{Firmware, 0x78, V}}), OK},
        {0xFE00, "T7:55", OEM, "a.dwc", dwc(0xE3, {{Sli1, 0x11, V}}), OK},
        {0xFE00, "", OEM, "a.dwc", dwc(0xE3, {{Sli1, 0x11, V}}), WRONG_ADAPTER},
        {0xF100, "T3:55", OEM, "a.bwc", createBwcImage(0x79, V, 0xF100), WRONG_ADAPTER},
        {0xF100, "T3:55", NO_OEM, "a.bwc", createBwcImage(0x55, V, 0xF100), OK},
        {0xF100, "TFF:55", NO_OEM, "a.awc", createAwcImage(0x55, V), OK},
        {0xF100, "TFF:55", NO_OEM, "a.awc", createAwcImage(0x78, V), OK},
        // Images are checked by the table, and AWC images also by their variant byte.
        {0xF980, "", NO_OEM, "a.dwc", dwc(0x6B, {{Sli2, 0x6B, V}}), OK},
        {0xF980, "", NO_OEM, "a.dwc", dwc(0x61, {{Sli2, 0x6B, V}}), WRONG_ADAPTER},
        {0xF980, "", NO_OEM, "a.dwc", dwc(0x6B, {{Sli2, 0x6B, V}, {BootBios, 0x79, V}}), WRONG_ADAPTER},
        {0xF100, "", NO_OEM, "a.fwc", createFwcImage(0x30, V, 1), WRONG_ADAPTER},
        {0xFD00, "", NO_OEM, "a.awc", createAwcImage(0xCA, V), OK},
        {0xFD00, "", OEM, "a.awc", createAwcImage(0xCA, V), WRONG_ADAPTER},
        {0xFD00, "", OEM, "a.awc", createAwcImage(0xC0, V), OK},
        {0xFE04, "", NO_OEM, "a.awc", createAwcImage(0xEA, V), WRONG_ADAPTER},
        {0xFE04, "", NO_OEM, "a.awc", createAwcImage(0xE0, V), OK},
        {0xFC10, "", NO_OEM, "a.awc", createAwcImage(0xE0, V), WRONG_ADAPTER},
        {0xFB00, "", NO_OEM, "a.awc", createAwcImage(0xA0, V), WRONG_ADAPTER},
        // In a chain, each image and the checksum of the file are checked. Programs are only searched in their image.
        {0xF100, "", NO_OEM, "a.all", sim::image::createAllFile(0xF100, {V, V}), OK},
        {0xF100, "", NO_OEM, "a.all", joinImages({createAwcImage(0x78, V), createBwcImage(0x55, V, 0xF100)}),
         WRONG_ADAPTER},
        {0xF100, "", NO_OEM, "a.all", withWord(sim::image::createAllFile(0xF100, {V, V}), 1000, 0), WRONG_ADAPTER},
        {0xF100, "", NO_OEM, "a.dwc", withWord(dwc(0x73, {{Sli2, 0x73, V}}), DWC_FIRST_PROGRAM, 0), OK},
        {0xF100, "", NO_OEM, "a.dwc", dwc(0x73, {{Sli2, 0x73, V}}) + prg(Firmware, 0x11), OK},
        // Adapters without an expansion ROM
        {0xF902, "", NO_OEM, "a.awc", createAwcImage(0x40, V), OK},
        {0xF902, "", NO_OEM, "a.awc", createAwcImage(0x20, V), WRONG_ADAPTER},
        {0xF900, "", NO_OEM, "a.dwc", createFlatDwcImage({{Firmware, 0x42, V}}), OK},
        {0xF900, "", NO_OEM, "a.dwc", createFlatDwcImage({{Firmware, 0x63, V}}), WRONG_ADAPTER},
        {0xF900, "", NO_OEM, "a.dwc", createFlatDwcImage({{sim::ProgramType::Test, 0xF8, V}}), UNREADABLE},
        {0xF900, "", NO_OEM, "a.dwc", createFlatDwcImage({{Firmware, 0x41, V}}, 0x40000), WRONG_ADAPTER},
        {0xF900, "", NO_OEM, "a.dwc", createFlatDwcImage({{Firmware, 0x41, V}}, 0x30000), WRONG_BASE},
        {0xF900, "", NO_OEM, "a.dwc", createFlatDwcImage({{Firmware, 0x41, V}}).substr(0, 900), TOO_SHORT},
        // The family 0xF180 needs signatures, also for files in the list, and its own boot code.
        {0xF180, "", NO_OEM, "a.all", sim::image::createAllFile(0xF180, {V, V, 2}), OK},
        {0xF180, "", NO_OEM, "a.prg", prg(Firmware, 0x72, 0), OK},
        {0xF180, "", NO_OEM, "a.prg", prg(Firmware, 0x72), NOT_SIGNED},
        {0xF180, "T2:72", NO_OEM, "a.prg", prg(Firmware, 0x72), NOT_SIGNED},
        {0xF180, "", NO_OEM, "a.prg", withWord(prg(Firmware, 0x72, 1), KEY_BLOCK, 0), NOT_SIGNED},
        {0xF180, "", NO_OEM, "a.prg", withWord(prg(Firmware, 0x72, 1), KEY_NAME, 0x41424344), NOT_SIGNED},
        {0xF180, "", NO_OEM, "a.prg", withSignedEnd(KEY_BLOCK + 220 + 1024) + prg(Firmware, 0x72, 1), NOT_SIGNED},
        {0xF180, "", NO_OEM, "a.prg", withSignedEnd(0), NOT_SIGNED},
        {0xF180, "", NO_OEM, "a.awc", createAwcImage(0x72, V), NOT_SIGNED},
        {0xF180, "TFF:72", NO_OEM, "a.awc", createAwcImage(0x72, V), NOT_SIGNED},
        {0xF180, "TFF:72", NO_OEM, "a.awc", createAwcImage(0x72, V, 1), OK},
        {0xF180, "", NO_OEM, "a.fwc", createFwcImage(0x30, V, 1), OK},
        {0xF180, "", NO_OEM, "a.fwc", createFwcImage(0x30, V), NOT_SIGNED},
        {0xF180, "", NO_OEM, "a.fwc", createFwcImage(0x31, V, 1), WRONG_ADAPTER},
        {0xF180, "", NO_OEM, "a.dwc", dwc(0x73, {signedOverlay, signedOverlay}), OK},
        {0xF180, "", NO_OEM, "a.dwc", dwc(0x73, {signedOverlay, {Sli3, 0x72, V}}), NOT_SIGNED},
        {0xF180, "", NO_OEM, "a.dwc", dwc(0x73, {{Sli2, 0x73, "2.02a1", 1024, 1}}), WRONG_ADAPTER},
        {0xF180, "", NO_OEM, "a.prg", prg(BootBios, 0x79, {}, 0xF180), OK},
        {0xF180, "", NO_OEM, "a.prg", prg(BootBios, 0x79, {}, 0xF100), WRONG_ADAPTER},
        {0xF180, "", NO_OEM, "a.prg", withWord(prg(BootBios, 0x79, {}, 0xF180), PCI_HEADER, 0), WRONG_ADAPTER},
    };
    const TestFolder folder;
    for (const auto& row : rows) {
        Sra sra;
        uint8_t verdict = row.oem ? OEM_PLATFORM : 0;
        RM_STATUS status = RM_GetSra(folder.write(row.name, row.file).c_str(), row.family, &sra, row.list, &verdict);
        if (status == RM_STATUS_OK && verdict != LISTED && !acceptsSra(row.family, sra))
            status = RM_STATUS_ERROR_INCOMP_IMAGE;
        EXPECT_EQ(status, row.status) << "row " << &row - rows;
    }
}

TEST(Compatibility, DescribesKindAndAdapterTypeOfAFile)
{
    const TestFolder folder;
    const auto readSra = [&](uint32_t family, const char* name, const std::string& file) {
        Sra sra;
        uint8_t verdict = 0;
        EXPECT_EQ(RM_GetSra(folder.write(name, file).c_str(), family, &sra, "", &verdict), RM_STATUS_OK);
        return loadLe<uint64_t>(&sra);
    };
    // The low byte is always 1. Then follow the type of the program, the kind of the file and the type of the adapter.
    EXPECT_EQ(readSra(0xFC00, "a.prg", prg(BootBios, 0x84)), 0x00001C00'00040201u);
    EXPECT_EQ(readSra(0xFC00, "a.prg", prg(Sli2, 0x81)), 0x00000F00'00040801u);
    EXPECT_EQ(readSra(0xF100, "a.all", sim::image::createAllFile(0xF100, {V, V})), 0x00002700'00100001u);
}

TEST(Compatibility, ChecksIdAndRevisionOfPrograms)
{
    constexpr uint32_t ACCEPTED = 0;
    const auto check = [](auto function, int family, uint32_t id) {
        return function(family, reinterpret_cast<uint8_t*>(&id), 0);
    };
    // Only the family 0xF800 refuses new revisions, and only of some types.
    EXPECT_EQ(check(CheckFuncFwPrg, 0xF800, 0x02213800), IMAGE_TOO_NEW);
    EXPECT_EQ(check(CheckSli2Prg, 0xF800, 0x07214900), IMAGE_TOO_NEW);
    EXPECT_EQ(check(CheckFuncFwPrg, 0xF800, 0x02213000), ACCEPTED);
    EXPECT_EQ(check(CheckFuncFwPrg, 0xF800, 0x02212800), ACCEPTED);
    EXPECT_EQ(check(CheckBootBiosPrg, 0xF800, 0x03213800), ACCEPTED);
    EXPECT_EQ(check(CheckFuncFwPrg, 0xF802, 0x02213800), ACCEPTED);

    // Other ids are refused, unless the family is unknown or accepts all ids.
    EXPECT_EQ(check(CheckSli2Prg, 0xF802, 0x072A1000), IMAGE_INCOMPATIBLE);
    EXPECT_EQ(check(CheckSli1Prg, 0xF100, 0x06991000), ACCEPTED);
    EXPECT_EQ(check(CheckSli3Prg, 0x1234, 0x0B991000), ACCEPTED);
    EXPECT_EQ(check(CheckFuncFwPrg, 0xF185, 0x02991000), ACCEPTED);
    EXPECT_EQ(CheckSli3Prg(0xF100, nullptr, 0), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(CheckDWCImageType(0x1234, 0x73, 0), IMAGE_INCOMPATIBLE);
}

TEST(Compatibility, FindsBootCodeInAFile)
{
    constexpr uint32_t EXAMINED = RM_STATUS_OK, NOT_EXAMINED = RM_STATUS_ERROR;
    const std::string whole = sim::image::createAllFile(0xF100, {V, V});
    const struct {
        const char* name;
        std::string file;
        uint32_t result;
        char isAbsolute, hasBootCode;
    } rows[] = {
        {"a.all", whole, EXAMINED, 1, 1},
        {"a.all.bak", whole, EXAMINED, 1, 1},
        {"a.All", whole, NOT_EXAMINED, 0, 0},
        {"a.prg", whole, NOT_EXAMINED, 1, 0},
        {"a.all", whole + std::string(128, 'x'), NOT_EXAMINED, 1, 0},
        {"a.all", whole.substr(0, 3000), NOT_EXAMINED, 1, 0},
        {"a.all", joinImages({sim::image::createDwcImage(0xF100, {V}), createBwcImage(0x79, V, 0xF100)}), EXAMINED, 1,
         0},
        {"a.prg", prg(BootBios, 0x79), EXAMINED, 0, 1},
        {"a.prg", prg(Firmware, 0x78), NOT_EXAMINED, 0, 0},
        {"a.prg", "too short", EXAMINED, 0, 1},
        {"a.prg", "", IMAGE_FILE_ERROR, 0, 0},
    };
    const TestFolder folder;
    for (const auto& row : rows) {
        int kind = 0;
        char isAbsolute = 9, hasBootCode = 9;
        const uint32_t result =
            LegacyDownloadLog(folder.write(row.name, row.file).c_str(), &kind, &isAbsolute, &hasBootCode);
        EXPECT_EQ(std::tuple(result, isAbsolute, hasBootCode), std::tuple(row.result, row.isAbsolute, row.hasBootCode))
            << "row " << &row - rows;
    }
}
