// run: simhost
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "RmLibrary.h"
#include "simulation/testing/AdapterTest.h"

// 63 characters and the end of the text.
static std::string versionOf(uint32_t type)
{
    char text[64] = "?";
    uint32_t size = sizeof text;
    const RM_STATUS status = RM_GetVersion(type, text, &size);
    EXPECT_TRUE(status != 0 || size == strlen(text));
    return status ? "status " + std::to_string(status) + text : text;
}

TEST(Versions, OfAllComponents)
{
    const struct {
        uint32_t type;
        const char* version;
    } rows[] = {
        {100, "status 11?"}, {101, "14.0.326.24"}, {102, "14.0.326.24"}, {103, "14.0.326.24"}, {104, "2.0.14.0"},
        {105, ""},           {106, "status 2?"},   {107, "status 2?"},   {108, "2.1a0"},       {109, "status 11?"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(versionOf(row.type), row.version) << row.type;

    char all[448], libraryVersion[64];
    constexpr HBA_NAME ANY_HOST = {{0xFF}};
    EXPECT_EQ(RM_GetAllVersions(ANY_HOST, all), 0u);
    EXPECT_EQ(RM_GetKdlLibVer(libraryVersion), 0u);
    EXPECT_STREQ(all, "14.0.326.24");
    EXPECT_STREQ(all + 3 * 64, libraryVersion);
    EXPECT_STREQ(all + 4 * 64, "Not Available");
    EXPECT_STREQ(all + 6 * 64, "Not Available");
    EXPECT_EQ(RM_GetAllVersions({{0xFE}}, all), 2u);
}

using VersionsTest = AdapterTest;

TEST_F(VersionsTest, OfTheDriverLibraryMayBeLongerThanCallersHaveRoomFor)
{
    store().findPortByBoard(0)->changeSetting("library-version", std::string(255, '7'));
    char text[65];
    memset(text, '?', sizeof text);
    EXPECT_EQ(RM_GetKdlLibVer(text), 0u);
    EXPECT_EQ(std::string(text, sizeof text), std::string(63, '7') + '\0' + '?');
    EXPECT_EQ(versionOf(VERSION_DRIVER_LIBRARY), std::string(63, '7'));
}

TEST(Versions, FitWithTheirEndOrAreNotCopied)
{
    char text[12] = "?";
    uint32_t size = 11;
    EXPECT_EQ(RM_GetVersion(VERSION_SUITE, text, &size), 255u);
    EXPECT_STREQ(text, "?");
    EXPECT_EQ(size, 11u);
    size = 12;
    EXPECT_EQ(RM_GetVersion(VERSION_SUITE, text, &size), 0u);
    EXPECT_STREQ(text, "14.0.326.24");
    EXPECT_EQ(RM_GetVersion(VERSION_SUITE, nullptr, &size), 4u);
    EXPECT_EQ(RM_DizaVersion(text, 0), 255u);
    EXPECT_EQ(RM_DizaVersion(text, 1), 0u);
    EXPECT_STREQ(text, "");
}

TEST(Versions, AsNumbers)
{
    uint32_t major = 99, minor = 99, build = 99;
    char letter = 0;
    EXPECT_EQ(RM_Revision(&major, &minor, &letter, &build), 0u);
    EXPECT_EQ(std::to_string(major) + '.' + std::to_string(minor) + letter + std::to_string(build), "14.0F24");
}

TEST(AdapterTypes, HaveNames)
{
    char model[16] = "?";
    EXPECT_EQ(RM_GetAdapterType(0x8000F100, model), 0u);
    EXPECT_STREQ(model, "KZ8000");
    EXPECT_EQ(RM_GetAdapterType(0xF400, model), 4u);
    EXPECT_STREQ(model, "");
}
