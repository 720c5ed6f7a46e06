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

// With the block outside the program, and the header's checksum good.
std::string withSignedEnd(uint32_t end)
{
    std::string file = withWord(prg(Firmware, 0x72, 1), 32, end);
    sim::image::updateChecksum(file, 4, 44);
    return file;
}

}  // namespace

TEST(Compatibility, FamilyListAndOemFlagDecide)
{
    constexpr bool OEM = true;
    const sim::image::Program signedOverlay{Sli2, 0x73, V, 1024, 1};
    const struct {
        uint32_t family;
        const char* list;
        bool oem;
        const char* name;
        std::string file;
        RM_STATUS verdict;
    } rows[] = {
        // Programs by the table, its OEM lists and its exceptions
        {0xF100, "", false, "a.prg", prg(Firmware, 0x78), 0},
        {0xF100, "", false, "a.prg", prg(Firmware, 0x73), 194},
        {0xF100, "", false, "a.prg", prg(Sli1, 0x73), 194},
        {0xF100, "", false, "a.prg", prg(sim::ProgramType::Test, 0xF8), 194},
        {0xFD00, "", false, "a.prg", prg(Sli3, 0xCD), 194},
        {0xFD00, "", OEM, "a.prg", prg(Sli3, 0xCD), 0},
        {0xF185, "", false, "a.prg", prg(Sli2, 0x39), 0},
        {0xF185, "", false, "a.prg", prg(Sli2, 0x31), 194},
        {0xF912, "", false, "a.prg", prg(Firmware, 0xD0), 0},
        {0xF802, "", false, "a.prg", prg(Sli2, 0x2A), 0},
        {0xF98D, "", false, "a.prg", prg(BootBios, 0x64), 0},
        {0xFC00, "", false, "a.prg", prg(Sli3, 0x8C), 0},
        {0xFC00, "", false, "a.prg", prg(BootBios, 0x81), 194},
        {0xFB00, "", false, "a.prg", prg(Firmware, 0xA0), 194},
        {0xF100, "", false, "a.prg", withWord(prg(Firmware, 0x78), 16, 1), 195},
        {0xF100, "", false, "a.prg", prg(Firmware, 0x78).substr(0, 47), 197},
        {0xF100, "", false, "a.prg", "abc", 199},
        {0xF100, "", false, "a.ufi", prg(Firmware, 0x78), 194},
        // A list goes before the table; the table is asked again only on an OEM's adapter
        {0xF100, "T2:0X55", false, "a.prg", prg(Firmware, 0x55), 0},
        {0xF100, "T2:0X55", false, "a.prg", prg(Firmware, 0x78), 194},
        {0xF100, "T2:0X55", OEM, "a.prg", prg(Firmware, 0x78), 0},
        {0xF100, "T2:0X55", OEM, "a.prg", prg(Firmware, 0x56), 194},
        {0xF100, "T7:55 T2:56", false, "a.dwc", dwc(0x55, {{Firmware, 0x56, V}}), 0},
        {0xF100, "T7:55 T2:56", false, "a.dwc", dwc(0x55, {{Firmware, 0x56, V}, {Sli3, 0x73, V}}), 194},
        {0xF100, "T7:55", OEM, "a.dwc", dwc(0x73, {{Firmware, 0x78, V}}), 0},
        {0xFE00, "T7:55", OEM, "a.dwc", dwc(0xE3, {{Sli1, 0x11, V}}), 0},
        {0xFE00, "", OEM, "a.dwc", dwc(0xE3, {{Sli1, 0x11, V}}), 194},
        {0xF100, "T3:55", OEM, "a.bwc", createBwcImage(0x79, V, 0xF100), 194},
        {0xF100, "T3:55", false, "a.bwc", createBwcImage(0x55, V, 0xF100), 0},
        {0xF100, "TFF:55", false, "a.awc", createAwcImage(0x55, V), 0},
        {0xF100, "TFF:55", false, "a.awc", createAwcImage(0x78, V), 0},
        // Images by the table, and the variant byte
        {0xF980, "", false, "a.dwc", dwc(0x6B, {{Sli2, 0x6B, V}}), 0},
        {0xF980, "", false, "a.dwc", dwc(0x61, {{Sli2, 0x6B, V}}), 194},
        {0xF980, "", false, "a.dwc", dwc(0x6B, {{Sli2, 0x6B, V}, {BootBios, 0x79, V}}), 194},
        {0xF100, "", false, "a.fwc", createFwcImage(0x30, V, 1), 194},
        {0xFD00, "", false, "a.awc", createAwcImage(0xCA, V), 0},
        {0xFD00, "", OEM, "a.awc", createAwcImage(0xCA, V), 194},
        {0xFD00, "", OEM, "a.awc", createAwcImage(0xC0, V), 0},
        {0xFE04, "", false, "a.awc", createAwcImage(0xEA, V), 194},
        {0xFE04, "", false, "a.awc", createAwcImage(0xE0, V), 0},
        {0xFC10, "", false, "a.awc", createAwcImage(0xE0, V), 194},
        {0xFB00, "", false, "a.awc", createAwcImage(0xA0, V), 194},
        // Chains: each image, the checksum, and no walk into the next image
        {0xF100, "", false, "a.all", sim::image::createAllFile(0xF100, {V, V}), 0},
        {0xF100, "", false, "a.all", joinImages({createAwcImage(0x78, V), createBwcImage(0x55, V, 0xF100)}), 194},
        {0xF100, "", false, "a.all", withWord(sim::image::createAllFile(0xF100, {V, V}), 1000, 0), 194},
        {0xF100, "", false, "a.dwc", withWord(dwc(0x73, {{Sli2, 0x73, V}}), 132, 0), 0},
        {0xF100, "", false, "a.dwc", dwc(0x73, {{Sli2, 0x73, V}}) + prg(Firmware, 0x11), 0},
        // Adapters without an expansion ROM
        {0xF902, "", false, "a.awc", createAwcImage(0x40, V), 0},
        {0xF902, "", false, "a.awc", createAwcImage(0x20, V), 194},
        {0xF900, "", false, "a.dwc", createFlatDwcImage({{Firmware, 0x42, V}}), 0},
        {0xF900, "", false, "a.dwc", createFlatDwcImage({{Firmware, 0x63, V}}), 194},
        {0xF900, "", false, "a.dwc", createFlatDwcImage({{sim::ProgramType::Test, 0xF8, V}}), 199},
        {0xF900, "", false, "a.dwc", createFlatDwcImage({{Firmware, 0x41, V}}, 0x40000), 194},
        {0xF900, "", false, "a.dwc", createFlatDwcImage({{Firmware, 0x41, V}}, 0x30000), 198},
        {0xF900, "", false, "a.dwc", createFlatDwcImage({{Firmware, 0x41, V}}).substr(0, 900), 197},
        // Signatures, also of what a list names; and the PCI header of boot code
        {0xF180, "", false, "a.all", sim::image::createAllFile(0xF180, {V, V, 2}), 0},
        {0xF180, "", false, "a.prg", prg(Firmware, 0x72, 0), 0},
        {0xF180, "", false, "a.prg", prg(Firmware, 0x72), 245},
        {0xF180, "T2:72", false, "a.prg", prg(Firmware, 0x72), 245},
        {0xF180, "", false, "a.prg", withWord(prg(Firmware, 0x72, 1), 756, 0), 245},
        {0xF180, "", false, "a.prg", withWord(prg(Firmware, 0x72, 1), 756 + 112, 0x41424344), 245},
        {0xF180, "", false, "a.prg", withSignedEnd(756 + 220 + 1024) + prg(Firmware, 0x72, 1), 245},
        {0xF180, "", false, "a.prg", withSignedEnd(0), 245},
        {0xF180, "", false, "a.awc", createAwcImage(0x72, V), 245},
        {0xF180, "TFF:72", false, "a.awc", createAwcImage(0x72, V), 245},
        {0xF180, "TFF:72", false, "a.awc", createAwcImage(0x72, V, 1), 0},
        {0xF180, "", false, "a.fwc", createFwcImage(0x30, V, 1), 0},
        {0xF180, "", false, "a.fwc", createFwcImage(0x30, V), 245},
        {0xF180, "", false, "a.fwc", createFwcImage(0x31, V, 1), 194},
        {0xF180, "", false, "a.dwc", dwc(0x73, {signedOverlay, signedOverlay}), 0},
        {0xF180, "", false, "a.dwc", dwc(0x73, {signedOverlay, {Sli3, 0x72, V}}), 245},
        {0xF180, "", false, "a.dwc", dwc(0x73, {{Sli2, 0x73, "2.02a1", 1024, 1}}), 194},
        {0xF180, "", false, "a.prg", prg(BootBios, 0x79, {}, 0xF180), 0},
        {0xF180, "", false, "a.prg", prg(BootBios, 0x79, {}, 0xF100), 194},
        {0xF180, "", false, "a.prg", withWord(prg(BootBios, 0x79, {}, 0xF180), 48 + 0x40, 0), 194},
    };
    const TestFolder folder;
    for (const auto& row : rows) {
        Sra sra;
        uint8_t verdict = row.oem ? OEM_PLATFORM : 0;
        RM_STATUS status = RM_GetSra(folder.write(row.name, row.file).c_str(), row.family, &sra, row.list, &verdict);
        if (status == 0 && verdict != LISTED && !acceptsSra(row.family, sra))
            status = 194;
        EXPECT_EQ(status, row.verdict) << "row " << &row - rows;
    }
}

TEST(Compatibility, RecordNamesKindAndType)
{
    const TestFolder folder;
    const auto sraOf = [&](uint32_t family, const char* name, const std::string& file) {
        Sra sra;
        uint8_t verdict = 0;
        EXPECT_EQ(RM_GetSra(folder.write(name, file).c_str(), family, &sra, "", &verdict), 0u);
        return loadLe<uint64_t>(&sra);
    };
    EXPECT_EQ(sraOf(0xFC00, "a.prg", prg(BootBios, 0x84)), 0x00001C00'00040201u);
    EXPECT_EQ(sraOf(0xFC00, "a.prg", prg(Sli2, 0x81)), 0x00000F00'00040801u);
    EXPECT_EQ(sraOf(0xF100, "a.all", sim::image::createAllFile(0xF100, {V, V})), 0x00002700'00100001u);
}

TEST(Compatibility, ProgramsForADownload)
{
    const auto check = [](auto function, int family, uint32_t id) {
        return function(family, reinterpret_cast<uint8_t*>(&id), 0);
    };
    EXPECT_EQ(check(CheckFuncFwPrg, 0xF800, 0x02213800), IMAGE_TOO_NEW);
    EXPECT_EQ(check(CheckSli2Prg, 0xF800, 0x07214900), IMAGE_TOO_NEW);
    EXPECT_EQ(check(CheckFuncFwPrg, 0xF800, 0x02213000), 0u);
    EXPECT_EQ(check(CheckFuncFwPrg, 0xF800, 0x02212800), 0u);
    EXPECT_EQ(check(CheckBootBiosPrg, 0xF800, 0x03213800), 0u);
    EXPECT_EQ(check(CheckFuncFwPrg, 0xF802, 0x02213800), 0u);
    EXPECT_EQ(check(CheckSli2Prg, 0xF802, 0x072A1000), IMAGE_INCOMPATIBLE);
    EXPECT_EQ(check(CheckSli1Prg, 0xF100, 0x06991000), 0u);
    EXPECT_EQ(check(CheckSli3Prg, 0x1234, 0x0B991000), 0u);
    EXPECT_EQ(check(CheckFuncFwPrg, 0xF185, 0x02991000), 0u);
    EXPECT_EQ(CheckSli3Prg(0xF100, nullptr, 0), 4u);
    EXPECT_EQ(CheckDWCImageType(0x1234, 0x73, 0), IMAGE_INCOMPATIBLE);
}

TEST(Compatibility, BootCodeIsFoundInAFile)
{
    const std::string whole = sim::image::createAllFile(0xF100, {V, V});
    const struct {
        const char* name;
        std::string file;
        uint32_t result;
        char absolute, bootCode;
    } rows[] = {
        {"a.all", whole, 0, 1, 1},
        {"a.all.bak", whole, 0, 1, 1},
        {"a.All", whole, 1, 0, 0},
        {"a.prg", whole, 1, 1, 0},
        {"a.all", whole + std::string(128, 'x'), 1, 1, 0},
        {"a.all", whole.substr(0, 3000), 1, 1, 0},
        {"a.all", joinImages({sim::image::createDwcImage(0xF100, {V}), createBwcImage(0x79, V, 0xF100)}), 0, 1, 0},
        {"a.prg", prg(BootBios, 0x79), 0, 0, 1},
        {"a.prg", prg(Firmware, 0x78), 1, 0, 0},
        {"a.prg", "too short", 0, 0, 1},
        {"a.prg", "", IMAGE_FILE_ERROR, 0, 0},
    };
    const TestFolder folder;
    for (const auto& row : rows) {
        int kind = 0;
        char absolute = 9, bootCode = 9;
        const uint32_t result =
            LegacyDownloadLog(folder.write(row.name, row.file).c_str(), &kind, &absolute, &bootCode);
        EXPECT_EQ(std::tuple(result, absolute, bootCode), std::tuple(row.result, row.absolute, row.bootCode))
            << &row - rows;
    }
}
