// run: simhost
#include "RmFirmwareLog.h"
#include "rmapi/diag/dumps/tests/DumpTest.h"
#include "simulation/driverlibrary/DumpContents.h"
#include "simulation/testing/Sweep.h"

class LogCapture : public DumpTest {
protected:
    void capture(size_t bytes)
    {
        store().reset();
        clearDumps();
        adapter.changeSetting("firmware-log-size", "4096");
        adapter.changeSetting("firmware-log-piece", "1333");
        adapter.changeSetting("firmware-log-burst", std::to_string(bytes));
        ASSERT_EQ(RM_SetFWLog(LOCAL_HOST, name, 1, 3), 0u);
    }
    static std::string newest(size_t written)
    {
        std::string log;
        for (size_t at = written > 4096 ? written - 4096 : 0; at < written; ++at)
            log += char(sim::loggedByte(at));
        return log;
    }
    std::pair<int, int> state() const
    {
        uint8_t runs = 9, level = 9;
        EXPECT_EQ(RM_GetFWLogConfig(LOCAL_HOST, name, &runs, &level), 0u);
        return {runs, level};
    }

    const sim::Port& adapter = port(0xF400);
    const HBA_NAME name = wwpnOf(adapter);
};

TEST_F(LogCapture, TheLogArrivesByteForByte)
{
    for (const size_t written : {1, 513, 4096, 4097, 8192, 9001}) {
        capture(written);
        EXPECT_EQ(RM_GetFWLog(LOCAL_HOST, name), 0u);
        EXPECT_EQ(readSingleDumpFile(".txt"), newest(written)) << written;
        EXPECT_EQ(state(), std::pair(1, 3));
    }
    EXPECT_THAT(listDumpFiles()[0],
                testing::MatchesRegex(adapter->serialNumber + std::string("_fwlog_[0-9-]{13}\\.txt")));

    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, 0, 0), 0u);
    EXPECT_EQ(RM_GetFWLog(LOCAL_HOST, name), 0u);
    EXPECT_EQ(listDumpFiles().size(), 2u);
    EXPECT_EQ(state().first, 0);
}

TEST_F(LogCapture, ItRunsAgainAfterEachFailedStep)
{
    sim::testWithEachCallFailing(
        {.prepare = [&] { capture(9001); },
         .operation = [&] { return RM_GetFWLog(LOCAL_HOST, name); },
         .check =
             [&](const sim::Outcome& outcome) {
                 const bool wasTheStart = outcome.failedCall.name == "KDL_FwLogConfig" && outcome.callsBefore == 2;
                 EXPECT_EQ(state(), std::pair(int(!wasTheStart), 3));
                 EXPECT_TRUE(outcome.status || (!wasTheStart && readSingleDumpFile(".txt") == newest(9001)));
             }});
    capture(9001);
    adapter.changeSetting("firmware-log-piece", "0");
    EXPECT_EQ(RM_GetFWLog(LOCAL_HOST, name), 1u);
    EXPECT_EQ(state().first, 1);
}

TEST_F(LogCapture, TheLevelIsKeptAndRefusalsAreTold)
{
    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, 0, 0), 901u);
    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, 1, 2), 0u);
    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, 1, 4), 0u);
    std::string options;
    readWholeFile(MODPROBE_FILE, options);
    EXPECT_THAT(options, testing::HasSubstr("ras_fwlog_level=4"));

    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, 0, 7), 4u);
    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, 2, 0), 4u);
    EXPECT_EQ(RM_GetFWLogConfig(LOCAL_HOST, name, nullptr, nullptr), 4u);
    EXPECT_EQ(RM_GetFWLog(LOCAL_HOST, wwpnOf(port(0xE200))), 14u);
    adapter.changeSetting("firmware-log-size", "0");
    EXPECT_EQ(RM_GetFWLog(LOCAL_HOST, name), 23u);
}
