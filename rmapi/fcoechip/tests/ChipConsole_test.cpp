// run: simhost --scenario fcoe_chip.scn
#include <gmock/gmock.h>

#include "RmChip.h"
#include "RmHost.h"
#include "rmapi/fcoechip/tests/ChipTest.h"

using testing::EndsWith;
using testing::HasSubstr;

namespace {

using Arguments = std::array<uint32_t, 7>;  // the number of the test, then its parameters

// The numbers of the tests
enum Test : uint32_t {
    RESET_OPERATIONAL = 1,
    RESET_GOLDEN = 2,
    SET_MAINTENANCE = 3,
    SET_NORMAL = 4,
    READ_MEMORY = 5,
    WRITE_MEMORY = 6,
    SET_FRU_DATA = 7,
    SET_LOOPBACK = 8,
    RUN_DIAGNOSTIC = 9,
    CAUSE_PANIC = 10,
    GET_ASIC_COUNTERS = 21,
    GET_CONFIGURATION = 22,
    GET_DIAGNOSTIC_LOG = 23,
    GET_FRU_DATA = 24,
    GET_STATE = 25,
    GET_LOOPBACK = 26,
    GET_INTERFACE_COUNTERS = 27,
    GET_LOG_TABLE = 28,
    GET_LOG = 29,
    GET_PANIC_LOG = 30,
    GET_PORT_COUNTERS = 31,
    GET_SFP_DATA = 32,
};

class ChipConsole : public ChipTest {
protected:
    // Runs a test, checks its status and returns what it has printed.
    std::string runTest(const Arguments& a, RM_STATUS expected = RM_STATUS_OK) const
    {
        testing::internal::CaptureStdout();
        const RM_STATUS status = RM_ZozoviTest({}, wwpnOf(first), a[0], a[1], a[2], a[3], a[4], a[5], a[6]);
        const std::string text = testing::internal::GetCapturedStdout();
        EXPECT_EQ(status, expected) << "test " << a[0];
        return text;
    }

    const std::string separatorLine = "\n" + std::string(75, '-');
};

TEST_F(ChipConsole, PrintsWhatOtherTestsHaveWritten)
{
    // Memory
    EXPECT_EQ(runTest({WRITE_MEMORY, 0x10, 2, 0xA, 0xB, 0xC, 0xD}),
              "\nIssuing WriteMem, Board=0, Address=00000010, WordCount=00000002"
              "\n  w0=0000000a, w1=0000000b, w2=0000000c, w3=0000000d\n");
    EXPECT_EQ(runTest({READ_MEMORY, 0xC, 4}),
              "\nIssuing ReadMem, Board=0, Address=0000000c, WordCount=00000004\n"
              "\nMemory Buffer (excluding Response Code): \n\nWord Dump\n0000: c0de0003 0000000a 0000000b c0de0006\n");
    EXPECT_THAT(runTest({READ_MEMORY, 0, 1024}), EndsWith(" c0de03ff\n"));

    // MAC addresses
    runTest({SET_FRU_DATA, 0x0102, 0x03040506, 0x0A0B, 0x0C0D0E0F, 0x99});
    EXPECT_THAT(runTest({GET_FRU_DATA}),
                EndsWith("\nMac Address 0 = 01:02:03:04:05:06\nMac Address 1 = 0a:0b:0c:0d:0e:0f\nFlags = 00000099\n"));

    // Loopback of each port
    runTest({SET_LOOPBACK, 1, 1});
    EXPECT_THAT(runTest({GET_LOOPBACK, 0}), EndsWith("PortId=0\n\nMode = 0 (Disabled)\n"));
    EXPECT_THAT(runTest({GET_LOOPBACK, 1}), EndsWith("PortId=1\n\nMode = 1 (Enabled)\n"));

    // Commands without a response
    runTest({RUN_DIAGNOSTIC, 17});
    runTest({CAUSE_PANIC});
    EXPECT_EQ(chip().diagnosticLoops, 17u);
    EXPECT_EQ(chip().panics, 1u);
    EXPECT_EQ(countSentCommands(SET_MODE), 0u);
}

TEST_F(ChipConsole, PrintsTheRunningImageAndTheMode)
{
    runTest({RESET_GOLDEN});
    runTest({SET_MAINTENANCE});
    EXPECT_EQ(runTest({GET_STATE}),
              "\nIssuing GetInit, Board=0\n\nBBCredit     = 00000010\nFrameSize    = 00000840\nFruDataValid = 00000011"
              "\nFwType       = abcd0002 (Golden)\nFwVersion    = 6e010005 (n1.0.5) "
              "\nMaintStatus  = 00000001 (Maintenance)\nResetStatus  = 00000051\n");
    runTest({SET_NORMAL});
    EXPECT_FALSE(chip().isInMaintenance);
    runTest({RESET_OPERATIONAL});
    EXPECT_THAT(runTest({GET_STATE}),
                HasSubstr(" (Operational)\nFwVersion    = 04016102 (4.1a2) \nMaintStatus  = 00000000 (Normal)"));
}

TEST_F(ChipConsole, PrintsConfigurationCountersAndDumps)
{
    constexpr long ANY_COUNT = -1;
    const struct {
        Arguments arguments;
        long lines;
        const char* part;
    } cases[] = {
        {{GET_CONFIGURATION},
         31,
         "\nCurrent\n Port: 0\n  FcoeCos     = 00000005\n  PauseType   = 00000021\n  Priority    = 00000020\n"},
        {{GET_CONFIGURATION},
         31,
         "\n Port: 1\n  FcoeCos     = 00000004\n  PauseType   = 00000001\n  Priority    = 00000010\n"},
        {{GET_ASIC_COUNTERS}, 194, "\n dce_port1_tx_pause_pfc          : 47244640447\n"},
        {{GET_PORT_COUNTERS, 3}, 54, "\n rx_priority_pause : 38654708715\n"},
        {{GET_PORT_COUNTERS, 4}, 27, "\n rx_class_2_frames         : 38654709665\n"},
        {{GET_INTERFACE_COUNTERS, 3}, 11, "\n ig_drop_count:  42949675968\n"},
        {{GET_DIAGNOSTIC_LOG}, 131, "\n07f0: d1a601fc d1a601fd d1a601fe d1a601ff"},
        {{GET_SFP_DATA}, ANY_COUNT, "DOVOVE"},
    };
    for (const auto& [arguments, lines, part] : cases) {
        const std::string text = runTest(arguments);
        EXPECT_THAT(text, HasSubstr(part));
        EXPECT_TRUE(lines == ANY_COUNT || std::ranges::count(text, '\n') == lines) << text;
    }
}

TEST_F(ChipConsole, PrintsLogsFromTheOldestEntryToTheNewest)
{
    constexpr uint32_t ALL_LOGS = 99, MISSING_LOG = 2;
    const std::string table = "\nIssuing GetConfig, Board=0\n\nSuccess\n\nIssuing GetLogConfig, Board=0\n";
    const std::string events = "\nIssuing GetLogData, Board=0\n\nLog 0: events" + separatorLine +
                               "\n  0: events 0\n  1: events 1\n  2: events 2\n  3: events 3\n  4: events 4\n";
    const std::string wrapped = "\nIssuing GetLogData, Board=0\n\nLog 1: fcoe" + separatorLine +
                                "\n  1: fcoe 1\n  2: fcoe 2\n  3: fcoe 3\n  0: fcoe 4\n";
    EXPECT_EQ(runTest({GET_LOG_TABLE}), table + "\nLogId   Entries   Size   Name\n-----   -------   ----   ----" +
                                            "\n 11         8      32    events\n 12         4      20    fcoe\n");
    EXPECT_EQ(runTest({GET_LOG, 1}), table + "\nSuccess\n" + wrapped);
    EXPECT_EQ(runTest({GET_LOG, ALL_LOGS}), table + "\nSuccess\n" + events + wrapped);
    EXPECT_EQ(runTest({GET_LOG, MISSING_LOG}, RM_STATUS_ERROR_PARAM_VALUE), table + "\nSuccess\n");

    // The panic log begins with the registers of the chip.
    changeChipSetting("log-lines", "7");
    const std::string panic = runTest({GET_PANIC_LOG});
    EXPECT_THAT(panic, HasSubstr("\nRegsEpc      = 80001234\nRegsCp0Cause = 0000001c\n"));
    EXPECT_THAT(panic, HasSubstr("\nRegsGp[1f]   = 0000aa1f\nLogPresent   = 00000001\nNumEntries   = 00000006"
                                 "\nEntrySize    = 24.\nHead Entry   = 1.\n\nPanic Log" +
                                 separatorLine + "\n  1: panic 1\n"));
    EXPECT_THAT(panic, EndsWith("\n  5: panic 5\n  0: panic 6\n"));
}

TEST_F(ChipConsole, DamagedLogsAreRefused)
{
    const std::pair<const char*, uint32_t> cases[] = {{"table-size", GET_LOG_TABLE}, {"log-count", GET_LOG_TABLE},
                                                      {"log-head", GET_LOG},         {"log-head", GET_PANIC_LOG},
                                                      {"panic-size", GET_PANIC_LOG}, {"panic-entries", GET_PANIC_LOG}};
    for (const auto& [damage, test] : cases) {
        SCOPED_TRACE(damage);
        changeChipSetting("damage", damage);
        EXPECT_THAT(runTest({test}, RM_STATUS_ERROR_BAD_DATA), EndsWith(", Board=0\n"));
    }
    // Texts without a terminating zero end with their field.
    changeChipSetting("damage", "texts");
    EXPECT_THAT(runTest({GET_LOG, 1}),
                HasSubstr("\nLog 1: fcoe++++++++++++++++" + separatorLine + "\n  1: fcoe 1++++++++++++++\n  2: "));
}

TEST_F(ChipConsole, PrintsNothingForWrongArgumentsAndOnlyTheCommandIfItFails)
{
    const std::pair<Arguments, RM_STATUS> refused[] = {
        // Unknown tests
        {{0}, RM_STATUS_ERROR_INVALID_ARG},
        {{11}, RM_STATUS_ERROR_INVALID_ARG},
        {{33}, RM_STATUS_ERROR_INVALID_ARG},
        // Parameters above their limits
        {{READ_MEMORY, 0, 1025}, RM_STATUS_ERROR_PARAM_VALUE},
        {{WRITE_MEMORY, 0, 5}, RM_STATUS_ERROR_INVALID_ARG},
        {{GET_LOOPBACK, 2}, RM_STATUS_ERROR_INVALID_ARG},
        {{GET_INTERFACE_COUNTERS, 4}, RM_STATUS_ERROR_PARAM_VALUE},
        {{GET_PORT_COUNTERS, 6}, RM_STATUS_ERROR_PARAM_VALUE},
    };
    for (const auto& [arguments, status] : refused)
        EXPECT_EQ(runTest(arguments, status), "");

    sim::injectFault({.call = sim::CHIP_CALL, .times = 0, .status = 9});
    for (uint32_t test = GET_ASIC_COUNTERS; test <= GET_SFP_DATA; ++test)
        EXPECT_THAT(runTest({test}, RM_STATUS_ERROR), testing::MatchesRegex("\nIssuing [^\n]*\n"));
}

TEST_F(ChipConsole, ConsoleOfOtherAdaptersOnlySupportsLocalPorts)
{
    constexpr HBA_NAME REMOTE_HOST{{HOST_OUT_OF_BAND, 0, 0, 0, 10, 9, 9, 9}};
    constexpr HBA_NAME UNKNOWN_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};
    EXPECT_EQ(RM_DirezovTest(REMOTE_HOST, wwpnOf(first), 1, "", "", "", "", "", nullptr),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_DirezovTest(REMOTE_HOST, UNKNOWN_PORT, 1, "", "", "", "", "", nullptr), RM_STATUS_ERROR_WWN_FORMAT);
}

}  // namespace
