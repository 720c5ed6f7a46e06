// CTest runs this file on a simulated host.
#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>
#include <string>

#include "rmapi/adapters/readings/LinuxDistribution.h"

static constexpr char OS_RELEASE[] = "/etc/os-release";
static constexpr char RED_HAT[] = "/etc/redhat-release";
static constexpr char SUSE[] = "/etc/SuSE-release";

static constexpr char UNCHANGED[] = "before";

// Replaces the release files of the simulated host by a single file, or removes them if the path is null. Returns the
// text from GetLinuxDistribution(), or UNCHANGED if it has written nothing.
static std::string writeFileAndReadDistribution(const char* path, const char* content, uint32_t size = 64,
                                                int expectedResult = 0)
{
    for (const char* file : {OS_RELEASE, RED_HAT, SUSE})
        remove(file);
    if (path)
        std::ofstream(path) << content;
    char text[64];
    snprintf(text, sizeof text, "%s", UNCHANGED);
    EXPECT_EQ(GetLinuxDistribution(text, size), expectedResult);
    return text;
}

TEST(LinuxDistribution, IsReadFromReleaseFile)
{
    // The text contains the name and the version in the order of the file, each with a blank at the end. Quotation
    // marks are removed.
    EXPECT_EQ(writeFileAndReadDistribution(OS_RELEASE,
                                           "PRETTY_NAME=\"RHEL 8.4\"\nNAME=\"Red Hat Enterprise Linux\"\n"
                                           "VERSION_ID=\"8.4\"\nID=rhel\n"),
              "Red Hat Enterprise Linux 8.4 ");
    EXPECT_EQ(writeFileAndReadDistribution(OS_RELEASE, "NAME=Fedora\nVERSION_ID=9"), "Fedora 9 ");
    EXPECT_EQ(writeFileAndReadDistribution(OS_RELEASE, "VERSION_ID='7'\nNAME=\"X\"\n"), "7 X ");

    // Old distributions have other files. The text is then an abbreviation, such as "RH" for Red Hat.
    EXPECT_EQ(writeFileAndReadDistribution(RED_HAT, "Red Hat Enterprise Linux Server release 6.5 (Santiago)\n"),
              "RH6.5");
    EXPECT_EQ(writeFileAndReadDistribution(RED_HAT, "XenServer release 6.2.0-70446c (xenenterprise)\n"), "XenSrv");
    EXPECT_EQ(
        writeFileAndReadDistribution(SUSE, "SUSE Linux Enterprise Server 11 (x86_64)\nVERSION = 11\nPATCHLEVEL = 3\n"),
        "SL11.3");
}

TEST(LinuxDistribution, IsCutOrNotCopiedIfTooLongAndEmptyIfUnknown)
{
    // The small buffer has space for 7 characters and the terminating zero.
    constexpr uint32_t SMALL_BUFFER = 8, LARGE_BUFFER = 64;
    constexpr int NOT_FOUND = 1;
    EXPECT_EQ(writeFileAndReadDistribution(OS_RELEASE, "NAME=\"A long name of a distribution\"\n", SMALL_BUFFER),
              "A long ");
    EXPECT_EQ(writeFileAndReadDistribution(RED_HAT, "Red Hat Enterprise Linux Server release 6666.5555 (Santiago)\n"),
              UNCHANGED)
        << "the text would be RH6666.5555; more than 9 characters must not be copied";
    EXPECT_EQ(writeFileAndReadDistribution(nullptr, "", LARGE_BUFFER, NOT_FOUND), "") << "the host has no release file";
}
