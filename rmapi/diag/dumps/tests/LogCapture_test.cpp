// CTest runs this file on a simulated host.
#include "RmFirmwareLog.h"
#include "rmapi/diag/dumps/tests/DumpTest.h"
#include "simulation/driverlibrary/DumpContents.h"
#include "simulation/testing/Sweep.h"

class LogCapture : public DumpTest {
protected:
    enum Capture : uint8_t { DISABLE = 0, ENABLE = 1 };
    static constexpr size_t RING_SIZE = 4096;
    static constexpr size_t PART_OF_RING = 809;  // any number that is less than RING_SIZE
    static constexpr uint8_t LEVEL = 3;

    // Starts the firmware log with an empty ring buffer. Then the firmware writes this number of bytes into the log.
    void startLog(size_t bytes)
    {
        simulatedAdapters().restoreInitialState();
        clearDumps();
        adapter.changeSetting("firmware-log-size", std::to_string(RING_SIZE));
        adapter.changeSetting("firmware-log-piece", "1333");  // the most bytes that the driver returns at once
        adapter.changeSetting("firmware-log-burst", std::to_string(bytes));
        ASSERT_EQ(RM_SetFWLog(LOCAL_HOST, name, ENABLE, LEVEL), RM_STATUS_OK);
    }
    // Returns the bytes that the ring buffer contains after the firmware has written this number of bytes.
    static std::string getNewestBytes(size_t written)
    {
        std::string log;
        for (size_t position = written > RING_SIZE ? written - RING_SIZE : 0; position < written; ++position)
            log += char(sim::loggedByte(position));
        return log;
    }

    struct Config {
        int isEnabled, level;
        bool operator==(const Config&) const = default;
    };
    Config readConfig() const
    {
        uint8_t isEnabled = 9, level = 9;  // no valid values
        EXPECT_EQ(RM_GetFWLogConfig(LOCAL_HOST, name, &isEnabled, &level), RM_STATUS_OK);
        return {.isEnabled = isEnabled, .level = level};
    }

    const sim::Port& adapter = port(NEWER_ADAPTER);
    const HBA_NAME name = wwpnOf(adapter);
};

TEST_F(LogCapture, SavesNewestBytesInTheirOrder)
{
    // The saved file must contain the newest bytes, also if the firmware has written more than its ring buffer can
    // store.
    for (const size_t written :
         {size_t(1), size_t(513), RING_SIZE, RING_SIZE + 1, 2 * RING_SIZE, 2 * RING_SIZE + PART_OF_RING}) {
        SCOPED_TRACE(testing::Message() << written << " bytes written");
        startLog(written);
        EXPECT_EQ(RM_GetFWLog(LOCAL_HOST, name), RM_STATUS_OK);
        EXPECT_EQ(readSingleDumpFile(".txt"), getNewestBytes(written));
        EXPECT_EQ(readConfig(), (Config{.isEnabled = ENABLE, .level = LEVEL})) << "the log must continue";
    }
    EXPECT_THAT(listDumpFiles()[0],
                testing::MatchesRegex(adapter->serialNumber + std::string("_fwlog_[0-9-]{13}\\.txt")));

    // The log is stopped. It can still be saved, and must stay stopped.
    constexpr uint8_t NO_LEVEL = 0;
    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, DISABLE, NO_LEVEL), RM_STATUS_OK);
    EXPECT_EQ(RM_GetFWLog(LOCAL_HOST, name), RM_STATUS_OK);
    EXPECT_EQ(listDumpFiles().size(), 2u) << "the new log must not replace the last log of the loop";
    EXPECT_EQ(readConfig().isEnabled, DISABLE);
}

TEST_F(LogCapture, ContinuesWhicheverDriverCallFails)
{
    constexpr size_t WRITTEN = 2 * RING_SIZE + PART_OF_RING;
    sim::testWithEachCallFailing({
        .prepare = [&] { startLog(WRITTEN); },
        .operation = [&] { return RM_GetFWLog(LOCAL_HOST, name); },
        .check =
            [&](const sim::Outcome& outcome) {
                // While the library saves the log, the log is stopped. If the driver fails to start it again, the
                // library tries it once more.
                EXPECT_EQ(readConfig(), (Config{.isEnabled = ENABLE, .level = LEVEL}));
                EXPECT_TRUE(outcome.status != RM_STATUS_OK || readSingleDumpFile(".txt") == getNewestBytes(WRITTEN))
                    << "a successful call must save the whole log";
            },
    });

    // The driver starts the log again, but reports a failure. The log was saved and continues, so the call succeeds.
    constexpr uint32_t CALLS_BEFORE_RESTART = 2;  // one reads the state of the log, and one stops the log
    startLog(WRITTEN);
    sim::injectFault(
        {.call = "KDL_FwLogConfig", .skip = CALLS_BEFORE_RESTART, .result = KDL_FAILED, .callTakesEffect = true});
    EXPECT_EQ(RM_GetFWLog(LOCAL_HOST, name), RM_STATUS_OK);
    EXPECT_EQ(readConfig(), (Config{.isEnabled = ENABLE, .level = LEVEL}));

    // The driver reports success, but returns no data. The call fails, but the log must continue.
    startLog(WRITTEN);
    adapter.changeSetting("firmware-log-piece", "0");
    EXPECT_EQ(RM_GetFWLog(LOCAL_HOST, name), RM_STATUS_ERROR);
    EXPECT_EQ(readConfig().isEnabled, ENABLE);
}

TEST_F(LogCapture, StoresLevelAndRefusesInvalidArguments)
{
    constexpr uint8_t NO_LEVEL = 0, LOW_LEVEL = 2, HIGHEST_LEVEL = 4;

    // A log that is not running cannot be stopped. A second start only stores another level in the options of the
    // driver, for the next restart of the host.
    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, DISABLE, NO_LEVEL), RM_STATUS_ERROR_FW_LOG_NOT_STARTED);
    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, ENABLE, LOW_LEVEL), RM_STATUS_OK);
    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, ENABLE, HIGHEST_LEVEL), RM_STATUS_OK);
    std::string optionsOfDriver;
    readWholeFile(MODPROBE_FILE, optionsOfDriver);
    EXPECT_THAT(optionsOfDriver, testing::HasSubstr("ras_fwlog_level=4"));

    // Invalid arguments
    constexpr uint8_t LEVEL_TOO_HIGH = 7, NEITHER_ENABLE_NOR_DISABLE = 2;
    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, DISABLE, LEVEL_TOO_HIGH), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetFWLog(LOCAL_HOST, name, NEITHER_ENABLE_NOR_DISABLE, NO_LEVEL), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetFWLogConfig(LOCAL_HOST, name, nullptr, nullptr), RM_STATUS_ERROR_INVALID_ARG);

    // This adapter has no firmware log.
    EXPECT_EQ(RM_GetFWLog(LOCAL_HOST, wwpnOf(port(DIREZOV_G5))), RM_STATUS_ERROR_FW_NOT_SUPPORTED);

    // The driver has no ring buffer for the log.
    adapter.changeSetting("firmware-log-size", "0");
    EXPECT_EQ(RM_GetFWLog(LOCAL_HOST, name), RM_STATUS_ERROR_FEATURE_DISABLED);
}
