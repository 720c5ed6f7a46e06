// CTest runs this file on a simulated host.
// The tests change the settings of discovery, so they need a host of their own (see docs/testing.md).
#include "discovery/DiscLog.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <regex>

#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Settings.h"

static constexpr char LOG_FILE[] = "/tmp/discovery.log";

// Returns the log with the words DATE and TIME in place of each date and time.
static std::string readLogWithoutTimes()
{
    std::string log;
    readWholeFile(LOG_FILE, log);
    log = std::regex_replace(log, std::regex("\\d\\d/\\d\\d/\\d\\d "), "DATE ");
    return std::regex_replace(log, std::regex("\\d\\d:\\d\\d:\\d\\d: "), "TIME: ");
}

static void openLogWithSettings(const char* mode, const char* path)
{
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_MODE", mode);
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_PATH", path);
    OpenDiscoLog();
}

TEST(DiscLog, ContainsTheLinesThatTheSettingsChoose)
{
    // A process opens the log only once. So this test begins with settings that must not open the log, and opens the
    // log afterwards.
    const std::string onlySlowDiscovery = std::to_string(DISC_LOG_SLOW);  // the only kind of lines that is chosen

    // Without a mode or a path, nothing is logged.
    openLogWithSettings("0", LOG_FILE);
    disco_printf(DISC_LOG_ALWAYS, nullptr, "no mode");
    openLogWithSettings(onlySlowDiscovery.c_str(), "");
    disco_printf(DISC_LOG_ALWAYS, nullptr, "no path");

    // The log is not written through a link that another user has created.
    constexpr char LINK_OF_OTHER_USER[] = "/tmp/foreign";
    constexpr uid_t OTHER_USER = 1234;
    ASSERT_EQ(symlink(LOG_FILE, LINK_OF_OTHER_USER), 0);
    ASSERT_EQ(lchown(LINK_OF_OTHER_USER, OTHER_USER, OTHER_USER), 0);
    openLogWithSettings(onlySlowDiscovery.c_str(), LINK_OF_OTHER_USER);
    EXPECT_FALSE(std::filesystem::exists(LOG_FILE));

    // With a mode and a path, lines are appended to the file. Long lines are cut.
    ASSERT_TRUE(replaceFile(LOG_FILE, "before\n"));
    openLogWithSettings(onlySlowDiscovery.c_str(), LOG_FILE);
    const HBA_NAME port = {0x10, 0, 2, 0xD0, 0xF0, 0xAB, 0, 1};
    disco_printf(DISC_LOG_ALWAYS, nullptr, "Discovery startup");
    disco_printf(DISC_LOG_SLOW, &port, "one line end, system '%s'\n", "alpha");
    disco_printf(DISC_LOG_IN_BAND | DISC_LOG_OOB, &port, "not chosen by the mode");
    disco_printf(DISC_LOG_SLOW, nullptr, "%s", std::string(600, 'x').c_str());
    disco_printf(DISC_LOG_SLOW, nullptr, "next");
    OpenDiscoLog();  // the log is already open, so no second banner is written

    const std::string cutLine(500, 'x');  // the time and the line end need the other 11 of 511 characters
    EXPECT_EQ(readLogWithoutTimes(),
              "before\n"
              "\n[ DATE TIME: DIREZE DISCOVERY VERSION 14.0.326.24 ]\n\n"
              "TIME: Discovery startup\n"
              "TIME:  HBA 10:00:02:d0:f0:ab:00:01 -  one line end, system 'alpha'\n"
              "TIME: " +
                  cutLine +
                  "\n"
                  "TIME: next\n");
}

TEST(DiscLog, DescriptionOfAPortContainsItsTypeAndModel)
{
    // Each row sets the function flags of a port. The description must contain the type that follows from these flags.
    const struct {
        uint32_t flags;
        const char* type;
    } cases[] = {{0, "FC"},
                 {FUNCTION_CNA | FUNCTION_ISCSI, "iSCSI"},
                 {FUNCTION_CNA | FUNCTION_FCOE, "FCoE"},
                 {FUNCTION_CNA | FUNCTION_NIC, "NIC"},
                 {FUNCTION_CNA | FUNCTION_NIC | FUNCTION_ROCE, "NIC+RoCE"}};
    HBA_info_v4 info{};
    info.physicalPort = 3;
    copyText(info.modelDescription, "Model");
    for (const auto& row : cases) {
        info.functionFlags = row.flags;
        EXPECT_EQ(DescribePort(info), std::string("vpdport#=n/a, phyport#=3, type=") + row.type + ", model=Model");
    }

    // These texts fill their fields, so they have no terminating NUL.
    memcpy(info.vpdPortNumber, "12345678", sizeof info.vpdPortNumber);
    memset(info.modelDescription, 'm', sizeof info.modelDescription);
    EXPECT_EQ(DescribePort(info), "vpdport#=12345678, phyport#=3, type=NIC+RoCE, model=" + std::string(80, 'm'));
}
