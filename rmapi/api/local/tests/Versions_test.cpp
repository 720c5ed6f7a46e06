// run: simhost
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "RmAdapterInfo.h"
#include "RmLibrary.h"
#include "simulation/testing/AdapterTest.h"

// Reads the version of a component. If this fails, returns the status and the content of the buffer, which must still
// be "?".
static std::string readVersion(uint32_t type)
{
    char text[64] = "?";
    uint32_t size = sizeof text;
    const RM_STATUS status = RM_GetVersion(type, text, &size);
    EXPECT_TRUE(status != RM_STATUS_OK || size == strlen(text));
    return status ? "status " + std::to_string(status) + text : text;
}

TEST(Versions, AreReportedForEachComponent)
{
    // These are RM_STATUS_ERROR_VERSION_TYPE and RM_STATUS_ERROR_NOT_SUPPORTED in the format of readVersion().
    constexpr char UNKNOWN_TYPE[] = "status 11?", NOT_SUPPORTED[] = "status 2?";
    const struct {
        uint32_t type;
        const char* version;
    } rows[] = {
        {VERSION_SUITE - 1, UNKNOWN_TYPE},     {VERSION_SUITE, "14.0.326.24"},
        {VERSION_API, "14.0.326.24"},          {VERSION_DISCOVERY, "14.0.326.24"},
        {VERSION_DRIVER_LIBRARY, "2.0.14.0"},  {VERSION_CNA_SERVICE, ""},
        {VERSION_CNA_LIBRARY, NOT_SUPPORTED},  {VERSION_AGENT, NOT_SUPPORTED},
        {VERSION_AUTO_CONFIGURATION, "2.1a0"}, {VERSION_AUTO_CONFIGURATION + 1, UNKNOWN_TYPE},
    };
    for (const auto& row : rows)
        EXPECT_EQ(readVersion(row.type), row.version) << "component " << row.type;

    // RM_GetAllVersions() returns the versions of the first seven components in strings of 64 bytes.
    constexpr size_t SIZE = 64;
    char all[7 * SIZE], libraryVersion[SIZE];
    constexpr HBA_NAME ANY_HOST = {{0xFF}}, CIM_HOST = {{0xFE}};
    EXPECT_EQ(RM_GetAllVersions(ANY_HOST, all), RM_STATUS_OK);
    EXPECT_EQ(RM_GetKdlLibVer(libraryVersion), RM_STATUS_OK);
    EXPECT_STREQ(all, "14.0.326.24");
    EXPECT_STREQ(all + (VERSION_DRIVER_LIBRARY - VERSION_SUITE) * SIZE, libraryVersion);
    EXPECT_STREQ(all + (VERSION_CNA_SERVICE - VERSION_SUITE) * SIZE, "Not Available");
    EXPECT_STREQ(all + (VERSION_AGENT - VERSION_SUITE) * SIZE, "Not Available");
    EXPECT_EQ(RM_GetAllVersions(CIM_HOST, all), RM_STATUS_ERROR_NOT_SUPPORTED);
}

using VersionsTest = AdapterTest;

TEST_F(VersionsTest, OfTheDriverLibraryAreShortenedTo63Characters)
{
    store().findPortByBoard(0)->changeSetting("library-version", std::string(255, '7'));
    char text[65];
    memset(text, '?', sizeof text);
    EXPECT_EQ(RM_GetKdlLibVer(text), RM_STATUS_OK);
    EXPECT_EQ(std::string(text, sizeof text), std::string(63, '7') + '\0' + '?');
    EXPECT_EQ(readVersion(VERSION_DRIVER_LIBRARY), std::string(63, '7'));
}

TEST(Versions, AreNotCopiedIfTheBufferIsTooSmall)
{
    constexpr uint32_t LENGTH = strlen("14.0.326.24");
    char text[LENGTH + 1] = "?";
    uint32_t size = LENGTH;  // without the terminating NUL
    EXPECT_EQ(RM_GetVersion(VERSION_SUITE, text, &size), RM_STATUS_ERROR_BUFFER_OVERFLOW);
    EXPECT_STREQ(text, "?");
    EXPECT_EQ(size, LENGTH);
    size = sizeof text;
    EXPECT_EQ(RM_GetVersion(VERSION_SUITE, text, &size), RM_STATUS_OK);
    EXPECT_STREQ(text, "14.0.326.24");
    EXPECT_EQ(RM_GetVersion(VERSION_SUITE, nullptr, &size), RM_STATUS_ERROR_INVALID_ARG);

    // The version of the management service is empty, and needs a buffer of one byte.
    EXPECT_EQ(RM_DizaVersion(text, 0), RM_STATUS_ERROR_BUFFER_OVERFLOW);
    EXPECT_EQ(RM_DizaVersion(text, 1), RM_STATUS_OK);
    EXPECT_STREQ(text, "");
}

TEST(Versions, AreAlsoReportedAsNumbers)
{
    uint32_t major = 99, minor = 99, build = 99;
    char letter = 0;
    EXPECT_EQ(RM_Revision(&major, &minor, &letter, &build), RM_STATUS_OK);
    EXPECT_EQ(std::to_string(major) + '.' + std::to_string(minor) + letter + std::to_string(build), "14.0F24");
}

TEST(AdapterTypes, HaveAModelIfTheyAreKnown)
{
    char model[16] = "?";
    EXPECT_EQ(RM_GetAdapterType(ADAPTER_TYPE_LOCAL | 0xF100, model), RM_STATUS_OK);
    EXPECT_STREQ(model, "KZ8000");
    EXPECT_EQ(RM_GetAdapterType(0xF400, model), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_STREQ(model, "");
}
