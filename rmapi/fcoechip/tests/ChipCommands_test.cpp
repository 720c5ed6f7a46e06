// CTest runs this file on a simulated host: --scenario fcoe_chip.scn
#include "rmapi/fcoechip/ChipCommands.h"

#include <gmock/gmock.h>

#include "rmapi/fcoechip/ChipLogs.h"
#include "rmapi/fcoechip/tests/ChipTest.h"

namespace {

using ChipCommands = ChipTest;

TEST_F(ChipCommands, FailedCommandDoesNotChangeTheRecordOfItsCaller)
{
    // The first call fails because the chip refuses the command. The second call fails because the adapter has no chip.
    constexpr uint32_t OLD_CREDIT = 77;
    ZozoviInit init{.BBCredit = OLD_CREDIT};
    refuseCommand(GET_INIT_COMMAND);
    EXPECT_EQ(CRM_ZozoviCmd_GetInit(board, &init), RM_STATUS_ERROR);
    EXPECT_EQ(CRM_ZozoviCmd_GetInit(withoutChip->board, &init), RM_STATUS_ERROR);
    EXPECT_EQ(init.BBCredit, OLD_CREDIT);

    // The chip only refuses the command once, so the third call succeeds.
    EXPECT_EQ(CRM_ZozoviCmd_GetInit(board, &init), RM_STATUS_OK);
    EXPECT_EQ(init.FrameSize, 2112u);
}

TEST_F(ChipCommands, WrongArgumentsAreNotSentToTheChip)
{
    // Each call has one argument that is not valid. The library must refuse the call, and send no command to the chip.
    constexpr uint32_t UNKNOWN_IMAGE = 2, UNKNOWN_MODE = 2, ADDRESS = 0, TOO_MANY_WORDS = 5;
    uint8_t tooSmall[3];  // a response has at least 4 bytes
    EXPECT_EQ(CRM_ZozoviCmd_Reset(board, UNKNOWN_IMAGE), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(CRM_ZozoviCmd_SetMode(board, UNKNOWN_MODE), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(CRM_ZozoviCmd_WriteMem(board, ADDRESS, TOO_MANY_WORDS, 1, 2, 3, 4), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(CRM_ZozoviCmd_GetPanicLog(board, tooSmall, sizeof tooSmall), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(sim::callCount(board, sim::CHIP_CALL), 0u);
}

TEST_F(ChipCommands, DebugOptionIgnoresFailuresOfOnlyTwoCommands)
{
    // The chip refuses the commands that restart it, change its mode, and cause a panic. With the option
    // IGNORE_CHIP_CONTROL, the functions for the first two commands report success nevertheless.
    constexpr uint32_t NO_OPTION = 0, IGNORE_CHIP_CONTROL = 0x100;
    for (const uint32_t code : {RESET, SET_MODE, PANIC_COMMAND})
        refuseCommand(code, ALWAYS);
    for (const uint32_t debugMode : {NO_OPTION, IGNORE_CHIP_CONTROL}) {
        SCOPED_TRACE(testing::Message() << "debug mode " << debugMode);
        Options.debugMode = debugMode;
        const RM_STATUS expected = debugMode == IGNORE_CHIP_CONTROL ? RM_STATUS_OK : RM_STATUS_ERROR;
        EXPECT_EQ(CRM_ZozoviCmd_Reset(board, CHIP_OPERATIONAL_IMAGE), expected);
        EXPECT_EQ(CRM_ZozoviCmd_SetMode(board, CHIP_MAINTENANCE), expected);
        EXPECT_EQ(CRM_ZozoviCmd_Panic(board), RM_STATUS_ERROR);
    }

    // IGNORE_CHIP_CONTROL does not ignore a failure of the driver, which here reports that the adapter has no chip.
    sim::removeAllFaults();
    EXPECT_EQ(CRM_ZozoviCmd_Reset(withoutChip->board, CHIP_OPERATIONAL_IMAGE), RM_STATUS_ERROR);
}

TEST_F(ChipCommands, TraceContainsCommandAndResponse)
{
    // Enable the traces for the chip, and read the loopback mode of the second port.
    constexpr uint32_t SECOND_PORT = 1, LOOPBACK_ON = 1;
    chip().channels[SECOND_PORT].loopback = LOOPBACK_ON;
    Options.traceFlags = TRACE_FCOE_CHIP;
    uint32_t mode;
    testing::internal::CaptureStdout();
    EXPECT_EQ(CRM_ZozoviCmd_GetLbMode(board, SECOND_PORT, &mode), RM_STATUS_OK);

    // The command consists of its code, the port and the size of the response. The response consists of the status and
    // the mode. The word "unswappped" really has three p in the trace.
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::EndsWith("\n"
                                  "Command Buffer:\n"
                                  "Word Dump\n"
                                  "0000: 0000000f 00000001 00000008\n"
                                  "\n"
                                  "Response Buffer direct from KDL call, unswappped:\n"
                                  "Word Dump\n"
                                  "0000: 00000000 00000001\n"
                                  "ZozoviStatus=0, KdlStatus=0, RmStatus=0"));
}

TEST_F(ChipCommands, ReadsTransceiverPagesInTheirOriginalByteOrder)
{
    // Page A0 describes the transceiver, and page A2 contains its measured values. Their numbers are big-endian, unlike
    // all other data of the chip.
    uint8_t pageA0[256], pageA2[256];
    ASSERT_EQ(CRM_GetTamrelSfpData(board, pageA0, pageA2), RM_STATUS_OK);
    EXPECT_THAT(std::string(pageA0, std::end(pageA0)), testing::HasSubstr("DOVOVE OPTICS"));

    constexpr size_t WAVELENGTH = 60, TEMPERATURE = 96;  // offsets in the pages
    EXPECT_EQ(loadBe<uint16_t>(pageA0 + WAVELENGTH), 850) << "in nanometres";
    EXPECT_EQ(pageA2[TEMPERATURE], first->temperature);
}

TEST_F(ChipCommands, ListsLogEntriesFromTheOldestToTheNewest)
{
    constexpr uint32_t FCOE_LOG = 1;
    ZozoviConfig config;
    std::vector<ChipLogInfo> logs;
    ASSERT_EQ(CRM_ZozoviCmd_GetConfig(board, &config), RM_STATUS_OK);
    ASSERT_EQ(readChipLogTable(board, config, logs), RM_STATUS_OK);
    ASSERT_EQ(logs.size(), 2u);

    // The log has space for four entries. Further entries replace the oldest ones. The list contains the position and
    // the text of each entry.
    const struct {
        const char* writtenEntries;
        std::string list;
    } cases[] = {
        {"0", ""},
        {"3", "0:fcoe 0 1:fcoe 1 2:fcoe 2 "},
        {"4", "0:fcoe 0 1:fcoe 1 2:fcoe 2 3:fcoe 3 "},
        {"7", "3:fcoe 3 0:fcoe 4 1:fcoe 5 2:fcoe 6 "},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(std::string(row.writtenEntries) + " written entries");
        changeChipSetting("log-lines", row.writtenEntries);
        ChipLog log;
        EXPECT_EQ(readChipLog(board, FCOE_LOG, logs[FCOE_LOG], log), RM_STATUS_OK);
        std::string list;
        for (const ChipLogEntry& entry : log.entries)
            list += std::to_string(entry.index) + ":" + entry.text + " ";
        EXPECT_EQ(list, row.list);
    }
}

}  // namespace
