// run: simhost
#include "discovery/DiscLog.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <regex>

#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Settings.h"

static constexpr char PATH[] = "/tmp/discovery.log";

static std::string logText()
{
    std::string text;
    readWholeFile(PATH, text);
    return text;
}

// A process opens the log only once, so a single test checks all settings.
TEST(DiscLog, ContainsTheLinesThatTheSettingsChoose)
{
    // Without a mode or a path, nothing is logged.
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_MODE", "0");
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_PATH", PATH);
    OpenDiscoLog();
    disco_printf(DISC_LOG_ALWAYS, nullptr, "no mode");
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_MODE", std::to_string(DISC_LOG_SLOW).c_str());
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_PATH", "");
    OpenDiscoLog();
    disco_printf(DISC_LOG_ALWAYS, nullptr, "no path");

    // The log is not written through a link that another user has created.
    ASSERT_EQ(symlink(PATH, "/tmp/foreign"), 0);
    ASSERT_EQ(lchown("/tmp/foreign", 1234, 1234), 0);
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_PATH", "/tmp/foreign");
    OpenDiscoLog();
    EXPECT_FALSE(std::filesystem::exists(PATH));

    // With both settings, lines are appended to the file.
    ASSERT_TRUE(replaceFile(PATH, "before\n"));
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_PATH", PATH);
    OpenDiscoLog();
    const HBA_NAME port = {0x10, 0, 2, 0xD0, 0xF0, 0xAB, 0, 1};
    disco_printf(DISC_LOG_ALWAYS, nullptr, "Discovery startup");
    disco_printf(DISC_LOG_SLOW, &port, "one line end, system '%s'\n", "alpha");
    disco_printf(DISC_LOG_IN_BAND | DISC_LOG_OOB, &port, "not chosen by the mode");
    disco_printf(DISC_LOG_SLOW, nullptr, "%s", std::string(600, 'x').c_str());
    disco_printf(DISC_LOG_SLOW, nullptr, "next");
    OpenDiscoLog();  // the log is already open, so no second banner is written
    const std::regex expected(
        "before\n"
        "\n\\[ \\d\\d/\\d\\d/\\d\\d \\d\\d:\\d\\d:\\d\\d: DIREZE DISCOVERY VERSION 14\\.0\\.326\\.24 \\]\n\n"
        "\\d\\d:\\d\\d:\\d\\d: Discovery startup\n"
        "\\d\\d:\\d\\d:\\d\\d:  HBA 10:00:02:d0:f0:ab:00:01 -  one line end, system 'alpha'\n"
        "\\d\\d:\\d\\d:\\d\\d: x{500}\n"
        "\\d\\d:\\d\\d:\\d\\d: next\n");
    EXPECT_TRUE(std::regex_match(logText(), expected)) << logText();
}

TEST(DiscLog, DescriptionOfAPortContainsItsTypeAndModel)
{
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
    memcpy(info.vpdPortNumber, "12345678", 8);
    memset(info.modelDescription, 'm', sizeof info.modelDescription);
    EXPECT_EQ(DescribePort(info), "vpdport#=12345678, phyport#=3, type=NIC+RoCE, model=" + std::string(80, 'm'));
}
