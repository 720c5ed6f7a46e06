// CTest runs this file on a simulated host: --scenario fcoe_chip.scn
// Checks the maintenance console of the FCoE chip. Each "test" of the console sends a command to the chip, and prints
// the command and the response.
#include <gmock/gmock.h>

#include "RmChip.h"
#include "RmHost.h"
#include "rmapi/fcoechip/tests/ChipTest.h"

using testing::EndsWith, testing::HasSubstr;

namespace {

using Arguments = std::array<uint32_t, 7>;  // the number of the test, then its parameters

enum Test : uint32_t {
    RESET_OPERATIONAL = 1,
    RESET_GOLDEN = 2,
    SET_MAINTENANCE = 3,
    SET_NORMAL = 4,
    READ_MEMORY = 5,   // address, number of words
    WRITE_MEMORY = 6,  // address, number of words, up to four words
    SET_FRU_DATA = 7,  // two MAC addresses, and flags. Each address has two parameters: two bytes, then four bytes.
    SET_LOOPBACK = 8,  // port, mode
    RUN_DIAGNOSTIC = 9,
    CAUSE_PANIC = 10,
    GET_ASIC_COUNTERS = 21,
    GET_CONFIGURATION = 22,
    GET_DIAGNOSTIC_LOG = 23,
    GET_FRU_DATA = 24,
    GET_STATE = 25,
    GET_LOOPBACK = 26,            // port
    GET_INTERFACE_COUNTERS = 27,  // interface
    GET_LOG_TABLE = 28,
    GET_LOG = 29,  // index of the log
    GET_PANIC_LOG = 30,
    GET_PORT_COUNTERS = 31,  // port
    GET_SFP_DATA = 32,
};

class ChipConsole : public ChipTest {
protected:
    // Runs a test, checks its status, and returns what the test has printed.
    std::string runTest(const Arguments& arguments, RM_STATUS expectedStatus = RM_STATUS_OK) const
    {
        const auto [test, p1, p2, p3, p4, p5, p6] = arguments;
        constexpr HBA_NAME LOCAL_HOST{};
        testing::internal::CaptureStdout();
        const RM_STATUS status = RM_ZozoviTest(LOCAL_HOST, wwpnOf(first), test, p1, p2, p3, p4, p5, p6);
        const std::string text = testing::internal::GetCapturedStdout();
        EXPECT_EQ(status, expectedStatus) << "test " << test;
        return text;
    }

    const std::string separatorLine = std::string(75, '-') + "\n";
};

TEST_F(ChipConsole, ReadsBackWhatItHasWrittenToTheChip)
{
    // The first test writes the two words 0xA and 0xB to the memory. It ignores its last two parameters, because the
    // number of words is 2. The second test reads these two words, the word before them and the word after them.
    EXPECT_EQ(runTest({WRITE_MEMORY, 0x10, 2, 0xA, 0xB, 0xC, 0xD}),
              "\n"
              "Issuing WriteMem, Board=0, Address=00000010, WordCount=00000002\n"
              "  w0=0000000a, w1=0000000b, w2=0000000c, w3=0000000d\n");
    EXPECT_EQ(runTest({READ_MEMORY, 0xC, 4}),
              "\n"
              "Issuing ReadMem, Board=0, Address=0000000c, WordCount=00000004\n"
              "\n"
              "Memory Buffer (excluding Response Code): \n"
              "\n"
              "Word Dump\n"
              "0000: c0de0003 0000000a 0000000b c0de0006\n");

    // Read the largest possible number of words. In the simulated memory, the last of these words has the value
    // 0xc0de03ff.
    constexpr uint32_t MAX_WORDS = 1024;
    EXPECT_THAT(runTest({READ_MEMORY, 0, MAX_WORDS}), EndsWith(" c0de03ff\n"));

    // Write two MAC addresses and the flags.
    runTest({SET_FRU_DATA, 0x0102, 0x03040506, 0x0A0B, 0x0C0D0E0F, 0x99});
    EXPECT_THAT(runTest({GET_FRU_DATA}), EndsWith("\n"
                                                  "Mac Address 0 = 01:02:03:04:05:06\n"
                                                  "Mac Address 1 = 0a:0b:0c:0d:0e:0f\n"
                                                  "Flags = 00000099\n"));

    // Enable the loopback of port 1. Port 0 keeps its mode.
    constexpr uint32_t LOOPBACK_ON = 1;
    runTest({SET_LOOPBACK, 1, LOOPBACK_ON});
    EXPECT_THAT(runTest({GET_LOOPBACK, 0}), EndsWith("PortId=0\n\nMode = 0 (Disabled)\n"));
    EXPECT_THAT(runTest({GET_LOOPBACK, 1}), EndsWith("PortId=1\n\nMode = 1 (Enabled)\n"));

    // Run a diagnostic with 17 loops, and cause a panic of the chip. The console cannot show the results, but the
    // simulated chip counts the loops and the panics.
    runTest({RUN_DIAGNOSTIC, 17});
    runTest({CAUSE_PANIC});
    EXPECT_EQ(chip().diagnosticLoops, 17u);
    EXPECT_EQ(chip().panics, 1u);

    EXPECT_EQ(countSentCommands(SET_MODE), 0u) << "the console must not use maintenance mode by itself";
}

TEST_F(ChipConsole, PrintsTheRunningImageAndTheMode)
{
    // Start the golden image of the firmware, and switch to maintenance mode. The version of the golden image begins
    // with the letter "n".
    runTest({RESET_GOLDEN});
    runTest({SET_MAINTENANCE});
    EXPECT_EQ(runTest({GET_STATE}),
              "\n"
              "Issuing GetInit, Board=0\n"
              "\n"
              "BBCredit     = 00000010\n"
              "FrameSize    = 00000840\n"
              "FruDataValid = 00000011\n"
              "FwType       = abcd0002 (Golden)\n"
              "FwVersion    = 6e010005 (n1.0.5) \n"
              "MaintStatus  = 00000001 (Maintenance)\n"
              "ResetStatus  = 00000051\n");

    runTest({SET_NORMAL});
    EXPECT_FALSE(chip().isInMaintenance);
    runTest({RESET_OPERATIONAL});
    EXPECT_THAT(runTest({GET_STATE}), HasSubstr(" (Operational)\n"
                                                "FwVersion    = 04016102 (4.1a2) \n"
                                                "MaintStatus  = 00000000 (Normal)"));
}

TEST_F(ChipConsole, PrintsConfigurationCountersAndDumps)
{
    // Each simulated counter consists of the number of the command (upper 32 bits), and 1000 times the number of the
    // port or interface, plus the position of the counter.
    const auto counter = [](uint64_t command, uint64_t portOrInterface, uint64_t position) {
        return std::to_string(command << 32 | (1000 * portOrInterface + position)) + "\n";
    };
    constexpr uint64_t PORT_COMMAND = 9, INTERFACE_COMMAND = 10, ASIC_COMMAND = 11;
    constexpr long ANY_COUNT = -1;
    // The number of lines shows that no counter is missing. For example, the ASIC has 192 counters, and two more lines
    // name the command.
    const struct {
        Arguments arguments;
        long lineCount;
        std::string part;  // a part of the printed text
    } cases[] = {
        {{GET_CONFIGURATION},
         31,
         "\n"
         "Current\n"
         " Port: 0\n"
         "  FcoeCos     = 00000005\n"
         "  PauseType   = 00000001\n"
         "  Priority    = 00000020\n"},
        {{GET_CONFIGURATION},
         31,
         "\n"
         " Port: 1\n"
         "  FcoeCos     = 00000004\n"
         "  PauseType   = 00000001\n"
         "  Priority    = 00000010\n"},
        {{GET_ASIC_COUNTERS}, 194, "\n dce_port1_tx_pause_pfc          : " + counter(ASIC_COMMAND, 0, 191)},
        {{GET_PORT_COUNTERS, 3}, 54, "\n rx_priority_pause : " + counter(PORT_COMMAND, 3, 51)},  // an Ethernet port
        {{GET_PORT_COUNTERS, 4},
         27,
         "\n rx_class_2_frames         : " + counter(PORT_COMMAND, 4, 1)},  // a Fibre Channel port
        {{GET_INTERFACE_COUNTERS, 3}, 11, "\n ig_drop_count:  " + counter(INTERFACE_COMMAND, 3, 8)},
        // The diagnostic log of the simulated chip has 512 words: 0xd1a60000, 0xd1a60001 and so on. This is the last
        // line.
        {{GET_DIAGNOSTIC_LOG}, 131, "\n07f0: d1a601fc d1a601fd d1a601fe d1a601ff"},
        {{GET_SFP_DATA}, ANY_COUNT, "DOVOVE"},  // the maker of the transceiver
    };
    for (const auto& [arguments, lineCount, part] : cases) {
        SCOPED_TRACE(part);
        const std::string text = runTest(arguments);
        EXPECT_THAT(text, HasSubstr(part));
        if (lineCount != ANY_COUNT) {
            EXPECT_EQ(std::ranges::count(text, '\n'), lineCount) << text;
        }
    }
}

TEST_F(ChipConsole, PrintsLogsFromTheOldestEntryToTheNewest)
{
    // Print the table of the logs.
    const std::string tableRequest =
        "\n"
        "Issuing GetConfig, Board=0\n"
        "\n"
        "Success\n"
        "\n"
        "Issuing GetLogConfig, Board=0\n";
    EXPECT_EQ(runTest({GET_LOG_TABLE}), tableRequest +
                                            "\n"
                                            "LogId   Entries   Size   Name\n"
                                            "-----   -------   ----   ----\n"
                                            " 11         8      32    events\n"
                                            " 12         4      20    fcoe\n");

    // Print logs. A log is selected by its position in the table, and not by its LogId. The console first reads the
    // table again, and prints "Success" in its place.
    //
    // The chip has written five entries to each log. The log "fcoe" only has space for four, so the newest entry has
    // replaced the oldest one. The number before each entry is the position of the entry in the memory of the chip.
    constexpr uint32_t FCOE_LOG = 1, MISSING_LOG = 2, ALL_LOGS = 99;
    const std::string successfulTableRequest = tableRequest + "\nSuccess\n";
    const std::string eventsLog =
        "\n"
        "Issuing GetLogData, Board=0\n"
        "\n"
        "Log 0: events\n" +
        separatorLine +
        "  0: events 0\n"
        "  1: events 1\n"
        "  2: events 2\n"
        "  3: events 3\n"
        "  4: events 4\n";
    const std::string fcoeLog =
        "\n"
        "Issuing GetLogData, Board=0\n"
        "\n"
        "Log 1: fcoe\n" +
        separatorLine +
        "  1: fcoe 1\n"
        "  2: fcoe 2\n"
        "  3: fcoe 3\n"
        "  0: fcoe 4\n";
    EXPECT_EQ(runTest({GET_LOG, FCOE_LOG}), successfulTableRequest + fcoeLog);
    EXPECT_EQ(runTest({GET_LOG, ALL_LOGS}), successfulTableRequest + eventsLog + fcoeLog);
    EXPECT_EQ(runTest({GET_LOG, MISSING_LOG}, RM_STATUS_ERROR_PARAM_VALUE), successfulTableRequest);

    // Print the panic log, which begins with the registers of the chip. Seven entries have been written, and the log
    // has space for six.
    changeChipSetting("log-lines", "7");
    const std::string panicLog = runTest({GET_PANIC_LOG});
    EXPECT_THAT(panicLog, HasSubstr("\n"
                                    "RegsEpc      = 80001234\n"
                                    "RegsCp0Cause = 0000001c\n"));
    EXPECT_THAT(panicLog, HasSubstr("\n"
                                    "RegsGp[1f]   = 0000aa1f\n"
                                    "LogPresent   = 00000001\n"
                                    "NumEntries   = 00000006\n"
                                    "EntrySize    = 24.\n"
                                    "Head Entry   = 1.\n"
                                    "\n"
                                    "Panic Log\n" +
                                    separatorLine + "  1: panic 1\n"));
    EXPECT_THAT(panicLog, EndsWith("\n"
                                   "  5: panic 5\n"
                                   "  0: panic 6\n"));
}

TEST_F(ChipConsole, RefusesWrongSizesAndDoesNotPrintBeyondTheFieldOfAText)
{
    // The chip reports one wrong size, count or position. The console then prints nothing after the name of the command
    // and the number of the board.
    const struct {
        const char* damagedValue;
        uint32_t test;
    } cases[] = {
        {"table-size", GET_LOG_TABLE}, {"log-count", GET_LOG_TABLE},  {"log-head", GET_LOG},
        {"log-head", GET_PANIC_LOG},   {"panic-size", GET_PANIC_LOG}, {"panic-entries", GET_PANIC_LOG},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.damagedValue << ", test " << row.test);
        changeChipSetting("damage", row.damagedValue);
        EXPECT_THAT(runTest({row.test}, RM_STATUS_ERROR_BAD_DATA), EndsWith(", Board=0\n"));
    }

    // The texts of the chip have no terminating zero, but "+" characters up to the end of their fields. The console
    // must not print the bytes after a field.
    constexpr uint32_t FCOE_LOG = 1;
    changeChipSetting("damage", "texts");
    EXPECT_THAT(runTest({GET_LOG, FCOE_LOG}), HasSubstr("\n"
                                                        "Log 1: fcoe++++++++++++++++\n" +
                                                        separatorLine +
                                                        "  1: fcoe 1++++++++++++++\n"
                                                        "  2: "));
}

TEST_F(ChipConsole, RefusesWrongArgumentsAndReportsFailuresOfTheChip)
{
    // Each row has an unknown test number, or a parameter that the test does not accept. The console prints nothing,
    // not even the name of the command.
    const struct {
        const char* fault;
        Arguments arguments;
        RM_STATUS status;
    } refused[] = {
        {"unknown test", {0}, RM_STATUS_ERROR_INVALID_ARG},
        {"unknown test", {11}, RM_STATUS_ERROR_INVALID_ARG},
        {"unknown test", {33}, RM_STATUS_ERROR_INVALID_ARG},
        {"reads more than 1024 words", {READ_MEMORY, 0, 1025}, RM_STATUS_ERROR_PARAM_VALUE},
        {"writes more than 4 words", {WRITE_MEMORY, 0, 5}, RM_STATUS_ERROR_INVALID_ARG},
        {"the loopback only has the ports 0 and 1", {GET_LOOPBACK, 2}, RM_STATUS_ERROR_INVALID_ARG},
        {"the last interface is 3", {GET_INTERFACE_COUNTERS, 4}, RM_STATUS_ERROR_PARAM_VALUE},
        {"the last port is 5", {GET_PORT_COUNTERS, 6}, RM_STATUS_ERROR_PARAM_VALUE},
    };
    for (const auto& row : refused) {
        SCOPED_TRACE(row.fault);
        EXPECT_EQ(runTest(row.arguments, row.status), "");
    }

    // The chip refuses all commands. Each test that reads data prints one line, which names the command.
    constexpr uint32_t CHIP_FAILURE = 9;
    sim::injectFault({.call = sim::CHIP_CALL, .times = ALWAYS, .status = CHIP_FAILURE});
    for (uint32_t test = GET_ASIC_COUNTERS; test <= GET_SFP_DATA; ++test)
        EXPECT_THAT(runTest({test}, RM_STATUS_ERROR), testing::MatchesRegex("\nIssuing [^\n]*\n")) << test;
}

TEST_F(ChipConsole, DirezovConsoleAcceptsOnlyLocalPortsOfDirezovAdapters)
{
    // RM_DirezovTest() always searches for the port on this host. The first port is found, but its adapter does not
    // belong to the Direzov family. The second port does not exist.
    constexpr HBA_NAME REMOTE_HOST{{HOST_OUT_OF_BAND, 0, 0, 0, 10, 9, 9, 9}};
    constexpr HBA_NAME UNKNOWN_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};
    constexpr uint32_t COUNT_OBJECTS = 1;
    EXPECT_EQ(RM_DirezovTest(REMOTE_HOST, wwpnOf(first), COUNT_OBJECTS, "", "", "", "", "", nullptr),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_DirezovTest(REMOTE_HOST, UNKNOWN_PORT, COUNT_OBJECTS, "", "", "", "", "", nullptr),
              RM_STATUS_ERROR_WWN_FORMAT);
}

}  // namespace
