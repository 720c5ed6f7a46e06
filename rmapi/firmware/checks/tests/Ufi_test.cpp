#include "rmapi/firmware/checks/Ufi.h"

#include <gtest/gtest.h>

#include "simulation/images/Images.h"
#include "simulation/testing/TestFolder.h"

using sim::image::createUfiImage;

TEST(Ufi, AcceptsOnlyFilesForTheAdapter)
{
    // UFI files contain firmware for converged adapters. Each of the three generations of these adapters has its own
    // rules for the files that it accepts.
    constexpr RM_STATUS OK = RM_STATUS_OK, WRONG_ADAPTER = RM_STATUS_ERROR_INCOMP_IMAGE;
    constexpr uint32_t VENDOR = 0xFD1F;
    const TestFolder folder;
    const auto verifyNamedFile = [&](const char* name, uint32_t device, uint32_t revision, const std::string& file) {
        constexpr uint32_t NO_SUBSYSTEM = 0;
        return VerifyCNAFirmware(device, VENDOR, NO_SUBSYSTEM, NO_SUBSYSTEM, revision,
                                 folder.write(name, file).c_str());
    };
    // Checks a file for an adapter with this device id and hardware revision.
    const auto verify = [&](uint32_t device, uint32_t revision, const std::string& file) {
        return verifyNamedFile("a.ufi", device, revision, file);
    };

    // Device ids of the three generations. A file contains the generation as the first digit of its build text.
    constexpr uint32_t SECOND = 0x0704, ALSO_SECOND = 0x0212, THIRD = 0x0714, FOURTH = 0x0724, OTHER_DEVICE = 0x0700;
    constexpr uint32_t ANY_REVISION = 0;
    constexpr uint32_t UNKNOWN_DEVICE = 0;  // counts as generation 2

    // ---- Generation 2: the vendor and the device must fit. A build text that begins with 1 also counts as
    // generation 2.
    const auto createSecond = [](const char* build, uint32_t vendor) {
        return createUfiImage({.build = build, .vendor = vendor, .device = SECOND});
    };
    EXPECT_EQ(verify(SECOND, ANY_REVISION, createSecond("2 2.7", VENDOR)), OK);
    EXPECT_EQ(verify(SECOND, ANY_REVISION, createSecond("1.7", VENDOR)), OK);
    EXPECT_EQ(verify(SECOND, ANY_REVISION, createSecond("2 2.7", VENDOR + 1)), WRONG_ADAPTER);
    EXPECT_EQ(verify(SECOND, ANY_REVISION, createSecond("3 2.7", VENDOR)), WRONG_ADAPTER);

    // If the device does not fit, the flash directory of the file must contain a device of this generation.
    const auto createFileWithDirectory = [](const std::vector<uint32_t>& devices) {
        return createUfiImage({.build = "2 2.7", .vendor = VENDOR, .device = OTHER_DEVICE, .controllerIds = devices});
    };
    const std::string withDirectory = createFileWithDirectory({THIRD, ALSO_SECOND});
    EXPECT_EQ(verify(SECOND, ANY_REVISION, withDirectory), OK);
    EXPECT_EQ(verify(UNKNOWN_DEVICE, ANY_REVISION, withDirectory), OK);
    EXPECT_EQ(verify(SECOND, ANY_REVISION, createFileWithDirectory({THIRD})), WRONG_ADAPTER);

    // A flash directory must begin at a multiple of 32 bytes. Here, the directory is four bytes after such an offset,
    // so the library does not find it.
    const auto moveDirectoryByFourBytes = [](std::string file) {
        constexpr size_t BEFORE_THE_DIRECTORY = 200;  // any offset between the header and the directory
        const size_t size = file.size();
        file.insert(BEFORE_THE_DIRECTORY, 4, '\0');
        file.resize(size);
        return file;
    };
    EXPECT_EQ(verify(SECOND, ANY_REVISION, moveDirectoryByFourBytes(withDirectory)), RM_STATUS_ERROR_OPENING_RESOURCE);

    // The library finds a directory by its first 32 bytes, the cookie. This file contains only a cookie near its end,
    // so the file ends before the directory is complete.
    const auto createFileWithCookieNearEnd = [&] {
        constexpr size_t DIRECTORY_OFFSET = 512, COOKIE_SIZE = 32;
        const std::string cookie = withDirectory.substr(DIRECTORY_OFFSET, COOKIE_SIZE);
        std::string withCookie = createFileWithDirectory({});
        withCookie.replace(withCookie.size() - 2 * COOKIE_SIZE, COOKIE_SIZE, cookie);
        return withCookie;
    };
    EXPECT_EQ(verify(SECOND, ANY_REVISION, createFileWithCookieNearEnd()), RM_STATUS_ERROR);

    // ---- Generation 3: an adapter up to revision 15 accepts all files. A revision 16 adapter accepts files for the
    // revisions 16 and 17, and later adapters accept only files for revision 17.
    const auto createThird = [](uint8_t revision) {
        return createUfiImage({.build = "3 4.0", .asicRevision = revision});
    };
    EXPECT_EQ(verify(THIRD, 15, createThird(2)), OK);
    EXPECT_EQ(verify(THIRD, 16, createThird(15)), WRONG_ADAPTER);
    EXPECT_EQ(verify(THIRD, 16, createThird(16)), OK);
    EXPECT_EQ(verify(THIRD, 16, createThird(17)), OK);
    EXPECT_EQ(verify(THIRD, 17, createThird(16)), WRONG_ADAPTER);
    EXPECT_EQ(verify(THIRD, 18, createThird(17)), OK);

    // A file is refused if it has no build text, or if it is for a generation that does not exist.
    EXPECT_EQ(verify(THIRD, ANY_REVISION, createUfiImage({.build = ""})), WRONG_ADAPTER);
    EXPECT_EQ(verify(THIRD, ANY_REVISION, createUfiImage({.build = "5 4.0"})), WRONG_ADAPTER);

    // ---- Generation 4: the revision in the file must not be lower than the revision of the adapter. The first build
    // text fills its whole field, and has no terminating zero.
    const std::string longText = "4 10.6.228.0-of-full-width";
    EXPECT_EQ(verify(FOURTH, 16, createUfiImage({.build = longText, .asicRevision = 16})), OK);
    EXPECT_EQ(verify(FOURTH, 17, createUfiImage({.build = "4 10.6", .asicRevision = 16})), WRONG_ADAPTER);

    // ---- Damaged files of all generations: a file that is longer than its header says, a file that is shorter, and a
    // file that ends in its header
    constexpr size_t FILE_SIZE = 4096, HEADER_SIZE = 96;
    const std::string file = createUfiImage({.build = "4 10.6"});
    EXPECT_EQ(verify(FOURTH, ANY_REVISION, file + "x"), RM_STATUS_ERROR_LONG_FWIMAGE);
    EXPECT_EQ(verify(FOURTH, ANY_REVISION, file.substr(0, FILE_SIZE - 1)), RM_STATUS_ERROR_SHORT_FWIMAGE);
    EXPECT_EQ(verify(FOURTH, ANY_REVISION, file.substr(0, HEADER_SIZE - 1)), RM_STATUS_ERROR_SHORT_FWIMAGE);

    // A file with another extension is refused. A file that does not exist cannot be read.
    EXPECT_EQ(verifyNamedFile("a.bin", THIRD, ANY_REVISION, createThird(0)), WRONG_ADAPTER);
    EXPECT_EQ(VerifyCNAFirmware(THIRD, VENDOR, 0, 0, ANY_REVISION, folder.path("none.ufi").c_str()),
              RM_STATUS_ERROR_READING_RESOURCE);
}
