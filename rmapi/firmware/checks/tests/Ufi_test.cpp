#include "rmapi/firmware/checks/Ufi.h"

#include <gtest/gtest.h>

#include "simulation/images/Images.h"
#include "simulation/testing/TestFolder.h"

using sim::image::createUfiImage;

TEST(Ufi, EachGenerationHasItsRule)
{
    constexpr uint32_t VENDOR = 0xFD1F, SECOND = 0x0704, THIRD = 0x0714, FOURTH = 0x0724;
    const std::string withDirectory = createUfiImage({"2 2.7", VENDOR, 0x0700, 0, {THIRD, 0x0212}});
    std::string misplaced = withDirectory, atTheEnd = createUfiImage({"2 2.7", VENDOR, 0x0700});
    misplaced.insert(200, 4, '\0').resize(withDirectory.size());
    atTheEnd.replace(atTheEnd.size() - 64, 32, withDirectory, 512, 32);
    const struct {
        uint32_t device, revision;
        std::string file;
        RM_STATUS status;
    } rows[] = {
        {SECOND, 0, createUfiImage({"2 2.7", VENDOR, SECOND}), 0},
        {SECOND, 0, createUfiImage({"1.7", VENDOR, SECOND}), 0},
        {SECOND, 0, createUfiImage({"2 2.7", VENDOR + 1, SECOND}), 194},
        {SECOND, 0, createUfiImage({"3 2.7", VENDOR, SECOND}), 194},
        {SECOND, 0, withDirectory, 0},
        {0, 0, withDirectory, 0},
        {SECOND, 0, createUfiImage({"2 2.7", VENDOR, 0x0700, 0, {THIRD}}), 194},
        {SECOND, 0, misplaced, 200},
        {SECOND, 0, atTheEnd, 1},
        {THIRD, 15, createUfiImage({"3 4.0", 0, 0, 2}), 0},
        {THIRD, 16, createUfiImage({"3 4.0", 0, 0, 15}), 194},
        {THIRD, 16, createUfiImage({"3 4.0", 0, 0, 16}), 0},
        {THIRD, 16, createUfiImage({"3 4.0", 0, 0, 17}), 0},
        {THIRD, 17, createUfiImage({"3 4.0", 0, 0, 16}), 194},
        {THIRD, 18, createUfiImage({"3 4.0", 0, 0, 17}), 0},
        {THIRD, 0, createUfiImage({""}), 194},
        {THIRD, 0, createUfiImage({"5 4.0"}), 194},
        {FOURTH, 16, createUfiImage({"4 10.6.228.0-of-full-width", 0, 0, 16}), 0},
        {FOURTH, 17, createUfiImage({"4 10.6", 0, 0, 16}), 194},
        {FOURTH, 0, createUfiImage({"4 10.6"}) + "x", 196},
        {FOURTH, 0, createUfiImage({"4 10.6"}).substr(0, 4095), 197},
        {FOURTH, 0, createUfiImage({"4 10.6"}).substr(0, 95), 197},
    };
    const TestFolder folder;
    for (const auto& row : rows)
        EXPECT_EQ(VerifyCNAFirmware(row.device, VENDOR, 0, 0, row.revision, folder.write("a.ufi", row.file).c_str()),
                  row.status)
            << &row - rows;
    EXPECT_EQ(VerifyCNAFirmware(THIRD, VENDOR, 0, 0, 0, folder.write("a.bin", createUfiImage({"3 4.0"})).c_str()),
              194u);
    EXPECT_EQ(VerifyCNAFirmware(THIRD, VENDOR, 0, 0, 0, folder.path("none.ufi").c_str()), 199u);
}
