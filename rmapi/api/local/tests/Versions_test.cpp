// CTest runs this file on a simulated host.
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "RmAdapterInfo.h"
#include "RmHost.h"
#include "RmLibrary.h"
#include "simulation/testing/AdapterTest.h"

static constexpr char CURRENT_VERSION[] = "14.0.326.24";

// Returns the version of a component. If the call fails, returns a text with its status, such as "status 2". The test
// fails if a call that fails has changed the buffer.
static std::string readVersion(uint32_t component)
{
    char text[64] = "unchanged";
    uint32_t size = sizeof text;
    const RM_STATUS status = RM_GetVersion(component, text, &size);
    if (status != RM_STATUS_OK) {
        EXPECT_STREQ(text, "unchanged");
        return "status " + std::to_string(status);
    }
    EXPECT_EQ(size, strlen(text));
    return text;
}

TEST(Versions, AreReportedForEachComponent)
{
    const std::string unknownComponent = "status " + std::to_string(RM_STATUS_ERROR_VERSION_TYPE);
    const std::string notSupported = "status " + std::to_string(RM_STATUS_ERROR_NOT_SUPPORTED);
    const struct {
        const char* name;
        uint32_t component;
        std::string version;
    } rows[] = {
        {"number before the first component", VERSION_SUITE - 1, unknownComponent},
        {"whole product", VERSION_SUITE, CURRENT_VERSION},
        {"this library", VERSION_API, CURRENT_VERSION},
        {"discovery", VERSION_DISCOVERY, CURRENT_VERSION},
        {"driver library", VERSION_DRIVER_LIBRARY, "2.0.14.0"},
        {"management service, which does not exist for Linux", VERSION_CNA_SERVICE, ""},
        {"library of the management service", VERSION_CNA_LIBRARY, notSupported},
        {"agent", VERSION_AGENT, notSupported},
        {"automatic configuration", VERSION_AUTO_CONFIGURATION, "2.1a0"},
        {"number after the last component", VERSION_AUTO_CONFIGURATION + 1, unknownComponent},
    };
    for (const auto& row : rows)
        EXPECT_EQ(readVersion(row.component), row.version) << row.name;

    // RM_GetAllVersions() returns the versions of the components from VERSION_SUITE to VERSION_AGENT.
    constexpr size_t SIZE = 64, COUNT = VERSION_AGENT - VERSION_SUITE + 1;
    char versions[COUNT][SIZE], driverLibraryVersion[SIZE];
    constexpr HBA_NAME REMOTE_HOST = {{HOST_OUT_OF_BAND}}, CIM_HOST = {{HOST_CIM}};
    EXPECT_EQ(RM_GetAllVersions(REMOTE_HOST, versions[0]), RM_STATUS_OK)
        << "the versions are always those of this host";
    EXPECT_EQ(RM_GetKdlLibVer(driverLibraryVersion), RM_STATUS_OK);
    EXPECT_STREQ(versions[0], CURRENT_VERSION);
    EXPECT_STREQ(versions[VERSION_DRIVER_LIBRARY - VERSION_SUITE], driverLibraryVersion);
    EXPECT_STREQ(versions[VERSION_CNA_SERVICE - VERSION_SUITE], "Not Available");
    EXPECT_STREQ(versions[VERSION_AGENT - VERSION_SUITE], "Not Available");
    EXPECT_EQ(RM_GetAllVersions(CIM_HOST, versions[0]), RM_STATUS_ERROR_NOT_SUPPORTED);
}

using VersionsTest = AdapterTest;

TEST_F(VersionsTest, OfTheDriverLibraryAreShortenedTo63Characters)
{
    const std::string longVersion(255, '7'), shortVersion(63, '7');
    simulatedAdapters().findPortByBoard(0)->changeSetting("library-version", longVersion);

    // RM_GetKdlLibVer() writes 64 bytes, with the terminating NUL. The next byte must be unchanged.
    char text[65];
    memset(text, '?', sizeof text);
    EXPECT_EQ(RM_GetKdlLibVer(text), RM_STATUS_OK);
    EXPECT_EQ(std::string(text, sizeof text), shortVersion + '\0' + '?');

    EXPECT_EQ(readVersion(VERSION_DRIVER_LIBRARY), shortVersion);
}

TEST(Versions, AreNotCopiedIfTheBufferIsTooSmall)
{
    // The buffer has no space for the terminating NUL. The caller receives the length of the version, but no text.
    constexpr uint32_t LENGTH = strlen(CURRENT_VERSION);
    char text[LENGTH + 1] = "unchanged";
    uint32_t size = LENGTH;
    EXPECT_EQ(RM_GetVersion(VERSION_SUITE, text, &size), RM_STATUS_ERROR_BUFFER_OVERFLOW);
    EXPECT_STREQ(text, "unchanged");
    EXPECT_EQ(size, LENGTH);

    // One more byte is enough.
    size = LENGTH + 1;
    EXPECT_EQ(RM_GetVersion(VERSION_SUITE, text, &size), RM_STATUS_OK);
    EXPECT_STREQ(text, CURRENT_VERSION);
    EXPECT_EQ(RM_GetVersion(VERSION_SUITE, nullptr, &size), RM_STATUS_ERROR_INVALID_ARG);

    // Linux does not have the management service for converged adapters. So its version is empty, and needs only a byte
    // for the terminating NUL.
    EXPECT_EQ(RM_DizaVersion(text, 0), RM_STATUS_ERROR_BUFFER_OVERFLOW);
    EXPECT_EQ(RM_DizaVersion(text, 1), RM_STATUS_OK);
    EXPECT_STREQ(text, "");
}

TEST(Versions, AreAlsoReportedAsNumbers)
{
    // The version is 14.0.326.24. In place of the third number, the function returns the letter F for every version.
    uint32_t major = 99, minor = 99, build = 99;
    char letter = 0;
    EXPECT_EQ(RM_Revision(&major, &minor, &letter, &build), RM_STATUS_OK);
    EXPECT_EQ(std::to_string(major) + '.' + std::to_string(minor) + letter + std::to_string(build), "14.0F24");
}

TEST(AdapterTypes, HaveAShortModelNameExceptTheNewest)
{
    // The flag ADAPTER_TYPE_LOCAL does not matter for the model.
    char model[16] = "?";
    EXPECT_EQ(RM_GetAdapterType(ADAPTER_TYPE_LOCAL | PELLIX, model), RM_STATUS_OK);
    EXPECT_STREQ(model, "KZ8000");

    // The newest adapters have no short model name.
    EXPECT_EQ(RM_GetAdapterType(ZEVUDE, model), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_STREQ(model, "");
}
