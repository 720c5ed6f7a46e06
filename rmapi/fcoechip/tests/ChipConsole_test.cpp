// run: simhost --scenario fcoe_chip.scn
#include <gmock/gmock.h>

#include "RmChip.h"
#include "RmHost.h"
#include "rmapi/fcoechip/tests/ChipTest.h"

using testing::EndsWith;
using testing::HasSubstr;

namespace {

using Arguments = std::array<uint32_t, 7>;  // the number of the test, then its own

class ChipConsole : public ChipTest {
protected:
    std::string printed(const Arguments& a, RM_STATUS expected = 0) const
    {
        testing::internal::CaptureStdout();
        const RM_STATUS status = RM_ZozoviTest({}, wwpnOf(first), a[0], a[1], a[2], a[3], a[4], a[5], a[6]);
        const std::string text = testing::internal::GetCapturedStdout();
        EXPECT_EQ(status, expected) << "test " << a[0];
        return text;
    }

    const std::string rule = "\n" + std::string(75, '-');
};

TEST_F(ChipConsole, WhatIsWrittenIsPrinted)
{
    EXPECT_EQ(printed({6, 0x10, 2, 0xA, 0xB, 0xC, 0xD}),
              "\nIssuing WriteMem, Board=0, Address=00000010, WordCount=00000002"
              "\n  w0=0000000a, w1=0000000b, w2=0000000c, w3=0000000d\n");
    EXPECT_EQ(printed({5, 0xC, 4}),
              "\nIssuing ReadMem, Board=0, Address=0000000c, WordCount=00000004\n"
              "\nMemory Buffer (excluding Response Code): \n\nWord Dump\n0000: c0de0003 0000000a 0000000b c0de0006\n");
    EXPECT_THAT(printed({5, 0, 1024}), EndsWith(" c0de03ff\n"));

    printed({7, 0x0102, 0x03040506, 0x0A0B, 0x0C0D0E0F, 0x99});
    EXPECT_THAT(printed({24}),
                EndsWith("\nMac Address 0 = 01:02:03:04:05:06\nMac Address 1 = 0a:0b:0c:0d:0e:0f\nFlags = 00000099\n"));

    printed({8, 1, 1});
    EXPECT_THAT(printed({26, 0}), EndsWith("PortId=0\n\nMode = 0 (Disabled)\n"));
    EXPECT_THAT(printed({26, 1}), EndsWith("PortId=1\n\nMode = 1 (Enabled)\n"));

    printed({9, 17});
    printed({10});
    EXPECT_EQ(chip().diagnosticLoops, 17u);
    EXPECT_EQ(chip().panics, 1u);
    EXPECT_EQ(countSentCommands(SET_MODE), 0u);
}

TEST_F(ChipConsole, ImagesAndModes)
{
    printed({2});
    printed({3});
    EXPECT_EQ(printed({25}),
              "\nIssuing GetInit, Board=0\n\nBBCredit     = 00000010\nFrameSize    = 00000840\nFruDataValid = 00000011"
              "\nFwType       = abcd0002 (Golden)\nFwVersion    = 6e010005 (n1.0.5) "
              "\nMaintStatus  = 00000001 (Maintenance)\nResetStatus  = 00000051\n");
    printed({4});
    EXPECT_FALSE(chip().isInMaintenance);
    printed({1});
    EXPECT_THAT(printed({25}),
                HasSubstr(" (Operational)\nFwVersion    = 04016102 (4.1a2) \nMaintStatus  = 00000000 (Normal)"));
}

TEST_F(ChipConsole, ConfigurationCountersAndDumps)
{
    const struct {
        Arguments arguments;
        long lines;
        const char* part;
    } cases[] = {
        {{22},
         31,
         "\nCurrent\n Port: 0\n  FcoeCos     = 00000005\n  PauseType   = 00000021\n  Priority    = 00000020\n"},
        {{22}, 31, "\n Port: 1\n  FcoeCos     = 00000004\n  PauseType   = 00000001\n  Priority    = 00000010\n"},
        {{21}, 194, "\n dce_port1_tx_pause_pfc          : 47244640447\n"},
        {{31, 3}, 54, "\n rx_priority_pause : 38654708715\n"},
        {{31, 4}, 27, "\n rx_class_2_frames         : 38654709665\n"},
        {{27, 3}, 11, "\n ig_drop_count:  42949675968\n"},
        {{23}, 131, "\n07f0: d1a601fc d1a601fd d1a601fe d1a601ff"},
        {{32}, -1, "DOVOVE"},
    };
    for (const auto& [arguments, lines, part] : cases) {
        const std::string text = printed(arguments);
        EXPECT_THAT(text, HasSubstr(part));
        EXPECT_TRUE(lines < 0 || std::ranges::count(text, '\n') == lines) << text;
    }
}

TEST_F(ChipConsole, Logs)
{
    const std::string table = "\nIssuing GetConfig, Board=0\n\nSuccess\n\nIssuing GetLogConfig, Board=0\n";
    const std::string events = "\nIssuing GetLogData, Board=0\n\nLog 0: events" + rule +
                               "\n  0: events 0\n  1: events 1\n  2: events 2\n  3: events 3\n  4: events 4\n";
    const std::string wrapped = "\nIssuing GetLogData, Board=0\n\nLog 1: fcoe" + rule +
                                "\n  1: fcoe 1\n  2: fcoe 2\n  3: fcoe 3\n  0: fcoe 4\n";
    EXPECT_EQ(printed({28}), table + "\nLogId   Entries   Size   Name\n-----   -------   ----   ----" +
                                 "\n 11         8      32    events\n 12         4      20    fcoe\n");
    EXPECT_EQ(printed({29, 1}), table + "\nSuccess\n" + wrapped);
    EXPECT_EQ(printed({29, 99}), table + "\nSuccess\n" + events + wrapped);
    EXPECT_EQ(printed({29, 2}, 21), table + "\nSuccess\n");

    changeChipSetting("log-lines", "7");
    const std::string panic = printed({30});
    EXPECT_THAT(panic, HasSubstr("\nRegsEpc      = 80001234\nRegsCp0Cause = 0000001c\n"));
    EXPECT_THAT(panic, HasSubstr("\nRegsGp[1f]   = 0000aa1f\nLogPresent   = 00000001\nNumEntries   = 00000006"
                                 "\nEntrySize    = 24.\nHead Entry   = 1.\n\nPanic Log" +
                                 rule + "\n  1: panic 1\n"));
    EXPECT_THAT(panic, EndsWith("\n  5: panic 5\n  0: panic 6\n"));
}

TEST_F(ChipConsole, DamagedLogs)
{
    const std::pair<const char*, uint32_t> cases[] = {{"table-size", 28}, {"log-count", 28},  {"log-head", 29},
                                                      {"log-head", 30},   {"panic-size", 30}, {"panic-entries", 30}};
    for (const auto& [damage, test] : cases) {
        SCOPED_TRACE(damage);
        changeChipSetting("damage", damage);
        EXPECT_THAT(printed({test}, 188), EndsWith(", Board=0\n"));
    }
    changeChipSetting("damage", "texts");
    EXPECT_THAT(printed({29, 1}),
                HasSubstr("\nLog 1: fcoe++++++++++++++++" + rule + "\n  1: fcoe 1++++++++++++++\n  2: "));
}

TEST_F(ChipConsole, RefusalsAndFailures)
{
    const std::pair<Arguments, RM_STATUS> refused[] = {{{0}, 4},       {{11}, 4},    {{33}, 4},     {{5, 0, 1025}, 21},
                                                       {{6, 0, 5}, 4}, {{26, 2}, 4}, {{27, 4}, 21}, {{31, 6}, 21}};
    for (const auto& [arguments, status] : refused)
        EXPECT_EQ(printed(arguments, status), "");

    sim::injectFault({.call = sim::CHIP_CALL, .times = 0, .status = 9});
    for (uint32_t test = 21; test <= 32; ++test)
        EXPECT_THAT(printed({test}, 1), testing::MatchesRegex("\nIssuing [^\n]*\n"));
}

TEST_F(ChipConsole, TheOtherConsolesRunHereWhateverHostIsNamed)
{
    constexpr HBA_NAME ELSEWHERE{{HOST_OUT_OF_BAND, 0, 0, 0, 10, 9, 9, 9}}, STRANGER{{0x10, 0, 0, 0, 0, 0, 0, 9}};
    EXPECT_EQ(RM_DirezovTest(ELSEWHERE, wwpnOf(first), 1, "", "", "", "", "", nullptr), 2u);
    EXPECT_EQ(RM_DirezovTest(ELSEWHERE, STRANGER, 1, "", "", "", "", "", nullptr), 5u);
}

}  // namespace
