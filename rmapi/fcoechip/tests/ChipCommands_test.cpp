// run: simhost --scenario fcoe_chip.scn
#include "rmapi/fcoechip/ChipCommands.h"

#include <gmock/gmock.h>

#include "rmapi/fcoechip/ChipLogs.h"
#include "rmapi/fcoechip/tests/ChipTest.h"

using testing::HasSubstr;

namespace {

using ChipCommands = ChipTest;

TEST_F(ChipCommands, FailedCommandDoesNotChangeTheRecordOfItsCaller)
{
    ZozoviInit init{.BBCredit = 77};
    refuseCommand(GET_INIT_COMMAND);
    EXPECT_EQ(CRM_ZozoviCmd_GetInit(board, &init), RM_STATUS_ERROR);
    EXPECT_EQ(CRM_ZozoviCmd_GetInit(withoutChip->board, &init), RM_STATUS_ERROR);
    EXPECT_EQ(init.BBCredit, 77u);
    EXPECT_EQ(CRM_ZozoviCmd_GetInit(board, &init), RM_STATUS_OK);
    EXPECT_EQ(init.FrameSize, 2112u);
}

TEST_F(ChipCommands, WrongArgumentsAreNotSentToTheChip)
{
    uint8_t response[3];
    EXPECT_EQ(CRM_ZozoviCmd_Reset(board, 2), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(CRM_ZozoviCmd_SetMode(board, 2), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(CRM_ZozoviCmd_WriteMem(board, 0, 5, 1, 2, 3, 4), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(CRM_ZozoviCmd_GetPanicLog(board, response, sizeof response), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(sim::callCount(board, sim::CHIP_CALL), 0u);
}

TEST_F(ChipCommands, DebugModeOnlyIgnoresRefusedModesAndResets)
{
    constexpr uint32_t IGNORE_CHIP_CONTROL = 0x100;
    for (const uint32_t code : {RESET, SET_MODE, PANIC_COMMAND})
        refuseCommand(code, 0);
    for (const uint32_t bits : {0u, IGNORE_CHIP_CONTROL}) {
        Options.debugMode = bits;
        const RM_STATUS expected = bits ? RM_STATUS_OK : RM_STATUS_ERROR;
        EXPECT_EQ(CRM_ZozoviCmd_Reset(board, CHIP_OPERATIONAL_IMAGE), expected);
        EXPECT_EQ(CRM_ZozoviCmd_SetMode(board, CHIP_MAINTENANCE), expected);
        EXPECT_EQ(CRM_ZozoviCmd_Panic(board), RM_STATUS_ERROR);
    }
    // The debug mode never ignores a failure of the driver.
    sim::removeAllFaults();
    EXPECT_EQ(CRM_ZozoviCmd_Reset(withoutChip->board, 0), RM_STATUS_ERROR);
}

TEST_F(ChipCommands, TraceContainsCommandAndResponse)
{
    Options.traceFlags = TRACE_FCOE_CHIP;
    chip().channels[1].loopback = 1;
    uint32_t mode;
    testing::internal::CaptureStdout();
    EXPECT_EQ(CRM_ZozoviCmd_GetLbMode(board, 1, &mode), RM_STATUS_OK);
    EXPECT_THAT(
        testing::internal::GetCapturedStdout(),
        testing::EndsWith("\nCommand Buffer:\nWord Dump\n0000: 0000000f 00000001 00000008\n"
                          "\nResponse Buffer direct from KDL call, unswappped:\nWord Dump\n0000: 00000000 00000001"
                          "\nZozoviStatus=0, KdlStatus=0, RmStatus=0"));
}

TEST_F(ChipCommands, ReadsTransceiverPagesInTheirOriginalByteOrder)
{
    uint8_t a0[256], a2[256];
    ASSERT_EQ(CRM_GetTamrelSfpData(board, a0, a2), RM_STATUS_OK);
    EXPECT_THAT(std::string(a0, std::end(a0)), HasSubstr("DOVOVE OPTICS"));
    constexpr size_t WAVELENGTH_OFFSET = 60, TEMPERATURE_OFFSET = 96;
    EXPECT_EQ(loadBe<uint16_t>(a0 + WAVELENGTH_OFFSET), 850);
    EXPECT_EQ(a2[TEMPERATURE_OFFSET], first->temperature);
}

TEST_F(ChipCommands, ListsLogEntriesFromTheOldestToTheNewest)
{
    // The log has four entries. If more are written, they replace the oldest ones.
    const struct {
        const char* writtenCount;
        std::string expected;
    } cases[] = {
        {"0", ""},
        {"3", "0:fcoe 0 1:fcoe 1 2:fcoe 2 "},
        {"4", "0:fcoe 0 1:fcoe 1 2:fcoe 2 3:fcoe 3 "},
        {"7", "3:fcoe 3 0:fcoe 4 1:fcoe 5 2:fcoe 6 "},
    };
    ZozoviConfig config;
    std::vector<ChipLogInfo> logs;
    ASSERT_EQ(CRM_ZozoviCmd_GetConfig(board, &config), RM_STATUS_OK);
    ASSERT_EQ(readChipLogTable(board, config, logs), RM_STATUS_OK);
    ASSERT_EQ(logs.size(), 2u);
    for (const auto& [writtenCount, expected] : cases) {
        changeChipSetting("log-lines", writtenCount);
        ChipLog log;
        EXPECT_EQ(readChipLog(board, 1, logs[1], log), RM_STATUS_OK);
        std::string listed;
        for (const ChipLogEntry& entry : log.entries)
            listed += std::to_string(entry.index) + ":" + entry.text + " ";
        EXPECT_EQ(listed, expected);
    }
}

}  // namespace
