// run: simhost --scenario fcoe_chip.scn
#include "rmapi/fcoechip/ChipCommands.h"

#include <gmock/gmock.h>

#include "rmapi/fcoechip/ChipLogs.h"
#include "rmapi/fcoechip/tests/ChipTest.h"

using testing::HasSubstr;

namespace {

using ChipCommands = ChipTest;

TEST_F(ChipCommands, AFailureLeavesTheResponseAlone)
{
    ZozoviInit init{.BBCredit = 77};
    refuseCommand(7);
    EXPECT_EQ(CRM_ZozoviCmd_GetInit(board, &init), 1u);
    EXPECT_EQ(CRM_ZozoviCmd_GetInit(withoutChip->board, &init), 1u);
    EXPECT_EQ(init.BBCredit, 77u);
    EXPECT_EQ(CRM_ZozoviCmd_GetInit(board, &init), 0u);
    EXPECT_EQ(init.FrameSize, 2112u);
}

TEST_F(ChipCommands, BadArgumentsSendNothing)
{
    uint8_t response[3];
    EXPECT_EQ(CRM_ZozoviCmd_Reset(board, 2), 4u);
    EXPECT_EQ(CRM_ZozoviCmd_SetMode(board, 2), 4u);
    EXPECT_EQ(CRM_ZozoviCmd_WriteMem(board, 0, 5, 1, 2, 3, 4), 4u);
    EXPECT_EQ(CRM_ZozoviCmd_GetPanicLog(board, response, sizeof response), 4u);
    EXPECT_EQ(sim::callCount(board, sim::CHIP_CALL), 0u);
}

TEST_F(ChipCommands, ADebugBitForgivesOnlyTheChipsRefusalOfModesAndResets)
{
    for (const uint32_t code : {RESET, SET_MODE, 33u})
        refuseCommand(code, 0);
    for (const uint32_t bits : {0, 0x100}) {
        Options.debugMode = bits;
        EXPECT_EQ(CRM_ZozoviCmd_Reset(board, 0), bits ? 0u : 1u);
        EXPECT_EQ(CRM_ZozoviCmd_SetMode(board, 1), bits ? 0u : 1u);
        EXPECT_EQ(CRM_ZozoviCmd_Panic(board), 1u);
    }
    sim::removeAllFaults();
    EXPECT_EQ(CRM_ZozoviCmd_Reset(withoutChip->board, 0), 1u);
}

TEST_F(ChipCommands, TheTraceShowsCommandAndResponse)
{
    Options.traceFlags = TRACE_FCOE_CHIP;
    chip().channels[1].loopback = 1;
    uint32_t mode;
    testing::internal::CaptureStdout();
    EXPECT_EQ(CRM_ZozoviCmd_GetLbMode(board, 1, &mode), 0u);
    EXPECT_THAT(
        testing::internal::GetCapturedStdout(),
        testing::EndsWith("\nCommand Buffer:\nWord Dump\n0000: 0000000f 00000001 00000008\n"
                          "\nResponse Buffer direct from KDL call, unswappped:\nWord Dump\n0000: 00000000 00000001"
                          "\nZozoviStatus=0, KdlStatus=0, RmStatus=0"));
}

TEST_F(ChipCommands, TransceiverPagesComeInTheModulesOrder)
{
    uint8_t a0[256], a2[256];
    ASSERT_EQ(CRM_GetTamrelSfpData(board, a0, a2), 0u);
    EXPECT_THAT(std::string(a0, std::end(a0)), HasSubstr("DOVOVE OPTICS"));
    EXPECT_EQ(loadBe<uint16_t>(a0 + 60), 850);
    EXPECT_EQ(a2[96], first->temperature);
}

TEST_F(ChipCommands, LogsComeInTheOrderOfTheirAge)
{
    const struct {
        const char* written;
        std::string expected;
    } cases[] = {
        {"0", ""},
        {"3", "0:fcoe 0 1:fcoe 1 2:fcoe 2 "},
        {"4", "0:fcoe 0 1:fcoe 1 2:fcoe 2 3:fcoe 3 "},
        {"7", "3:fcoe 3 0:fcoe 4 1:fcoe 5 2:fcoe 6 "},
    };
    ZozoviConfig config;
    std::vector<ChipLogInfo> logs;
    ASSERT_EQ(CRM_ZozoviCmd_GetConfig(board, &config), 0u);
    ASSERT_EQ(readChipLogTable(board, config, logs), 0u);
    ASSERT_EQ(logs.size(), 2u);
    for (const auto& [written, expected] : cases) {
        changeChipSetting("log-lines", written);
        ChipLog log;
        EXPECT_EQ(readChipLog(board, 1, logs[1], log), 0u);
        std::string told;
        for (const ChipLogEntry& entry : log.entries)
            told += std::to_string(entry.index) + ":" + entry.text + " ";
        EXPECT_EQ(told, expected);
    }
}

}  // namespace
