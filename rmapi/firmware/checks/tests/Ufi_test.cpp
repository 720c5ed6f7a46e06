#include "rmapi/firmware/checks/Ufi.h"

#include <gtest/gtest.h>

#include "simulation/images/Images.h"
#include "simulation/testing/TestFolder.h"

using sim::image::createUfiImage;

TEST(Ufi, AcceptsOnlyFilesForTheAdapter)
{
    // The device ids of adapters of each generation
    constexpr uint32_t SECOND = 0x0704, THIRD = 0x0714, FOURTH = 0x0724;
    constexpr uint32_t VENDOR = 0xFD1F, OTHER_DEVICE = 0x0700;
    constexpr size_t DIRECTORY_OFFSET = 512, COOKIE_SIZE = 32;
    const std::string withDirectory = createUfiImage({"2 2.7", VENDOR, OTHER_DEVICE, 0, {THIRD, 0x0212}});
    // The flash directory does not begin at a multiple of 32 bytes.
    std::string misplaced = withDirectory;
    misplaced.insert(200, 4, '\0').resize(withDirectory.size());
    // The file ends in the middle of the flash directory.
    std::string atTheEnd = createUfiImage({"2 2.7", VENDOR, OTHER_DEVICE});
    atTheEnd.replace(atTheEnd.size() - 64, COOKIE_SIZE, withDirectory, DIRECTORY_OFFSET, COOKIE_SIZE);
    const struct {
        uint32_t device, revision;
        std::string file;
        RM_STATUS status;
    } rows[] = {
        // Generation 2: the vendor, and the device or the flash directory must fit.
        {SECOND, 0, createUfiImage({"2 2.7", VENDOR, SECOND}), RM_STATUS_OK},
        {SECOND, 0, createUfiImage({"1.7", VENDOR, SECOND}), RM_STATUS_OK},
        {SECOND, 0, createUfiImage({"2 2.7", VENDOR + 1, SECOND}), RM_STATUS_ERROR_INCOMP_IMAGE},
        {SECOND, 0, createUfiImage({"3 2.7", VENDOR, SECOND}), RM_STATUS_ERROR_INCOMP_IMAGE},
        {SECOND, 0, withDirectory, RM_STATUS_OK},
        {0, 0, withDirectory, RM_STATUS_OK},
        {SECOND, 0, createUfiImage({"2 2.7", VENDOR, OTHER_DEVICE, 0, {THIRD}}), RM_STATUS_ERROR_INCOMP_IMAGE},
        {SECOND, 0, misplaced, RM_STATUS_ERROR_OPENING_RESOURCE},
        {SECOND, 0, atTheEnd, RM_STATUS_ERROR},
        // Generation 3: from revision 16 on, the revision in the file must fit.
        {THIRD, 15, createUfiImage({"3 4.0", 0, 0, 2}), RM_STATUS_OK},
        {THIRD, 16, createUfiImage({"3 4.0", 0, 0, 15}), RM_STATUS_ERROR_INCOMP_IMAGE},
        {THIRD, 16, createUfiImage({"3 4.0", 0, 0, 16}), RM_STATUS_OK},
        {THIRD, 16, createUfiImage({"3 4.0", 0, 0, 17}), RM_STATUS_OK},
        {THIRD, 17, createUfiImage({"3 4.0", 0, 0, 16}), RM_STATUS_ERROR_INCOMP_IMAGE},
        {THIRD, 18, createUfiImage({"3 4.0", 0, 0, 17}), RM_STATUS_OK},
        {THIRD, 0, createUfiImage({""}), RM_STATUS_ERROR_INCOMP_IMAGE},
        {THIRD, 0, createUfiImage({"5 4.0"}), RM_STATUS_ERROR_INCOMP_IMAGE},
        // Generation 4: the revision in the file must not be lower than that of the adapter.
        {FOURTH, 16, createUfiImage({"4 10.6.228.0-of-full-width", 0, 0, 16}), RM_STATUS_OK},
        {FOURTH, 17, createUfiImage({"4 10.6", 0, 0, 16}), RM_STATUS_ERROR_INCOMP_IMAGE},
        // Files with a wrong length
        {FOURTH, 0, createUfiImage({"4 10.6"}) + "x", RM_STATUS_ERROR_LONG_FWIMAGE},
        {FOURTH, 0, createUfiImage({"4 10.6"}).substr(0, 4095), RM_STATUS_ERROR_SHORT_FWIMAGE},
        {FOURTH, 0, createUfiImage({"4 10.6"}).substr(0, 95), RM_STATUS_ERROR_SHORT_FWIMAGE},
    };
    const TestFolder folder;
    for (const auto& row : rows)
        EXPECT_EQ(VerifyCNAFirmware(row.device, VENDOR, 0, 0, row.revision, folder.write("a.ufi", row.file).c_str()),
                  row.status)
            << &row - rows;
    EXPECT_EQ(VerifyCNAFirmware(THIRD, VENDOR, 0, 0, 0, folder.write("a.bin", createUfiImage({"3 4.0"})).c_str()),
              RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(VerifyCNAFirmware(THIRD, VENDOR, 0, 0, 0, folder.path("none.ufi").c_str()),
              RM_STATUS_ERROR_READING_RESOURCE);
}
