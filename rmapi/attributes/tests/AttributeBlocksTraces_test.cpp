// CTest runs this file on a simulated host: --clock-speed 50
// Checks the lines about the semaphore of a port in the library's log.
#include <gmock/gmock.h>

#include <utility>

#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "simulation/testing/AttributeBlocksTest.h"

class AttributeBlocksTraces : public AttributeBlocksTest {
protected:
    // Makes the call with a new log, and returns the text of the log.
    template <typename Call>
    static std::string readLogOf(Call call)
    {
        char* text = nullptr;
        size_t size = 0;
        FILE* previousLog = std::exchange(LogFp, open_memstream(&text, &size));
        Options.traceFlags = TRACE_SEMAPHORE;
        call();
        Options.traceFlags = 0;
        fclose(std::exchange(LogFp, previousLog));
        const std::string log(text, size);
        free(text);
        return log;
    }
};

TEST_F(AttributeBlocksTraces, LogShowsWhichReadHasFailed)
{
    // The number in brackets shows which read has failed. For example, "buildHbaAttributes: ... (2)" means that the
    // first attempt to read the adapter attributes has failed, and (1) means that the second attempt has failed. The
    // highest number means that all reads have succeeded. Only buildPortAttributes() has a separate number for data
    // that are still stale.
    constexpr char ADAPTER[] = "HBA_GetAdapterAttributes", PORT[] = "HBA_GetAdapterPortAttributes",
                   STATISTICS[] = "HBA_GetPortStatistics";
    // There is a second attempt only if the HBA API has returned stale data.
    enum Failure { NONE, FAILS_AT_ONCE, FAILS_AFTER_STALE_DATA, STALE_TWICE };
    const struct {
        Builder builder;
        const char* call;
        Failure failure;
        const char* logText;
    } rows[] = {
        {buildHbaAttributes, ADAPTER, FAILS_AFTER_STALE_DATA, "buildHbaAttributes: calling releaseHbaSemaphore(1): "},
        {buildHbaAttributes, ADAPTER, STALE_TWICE, "buildHbaAttributes: calling releaseHbaSemaphore(1): "},
        {buildHbaAttributes, ADAPTER, FAILS_AT_ONCE, "buildHbaAttributes: calling releaseHbaSemaphore(2): "},
        {buildHbaAttributes, PORT, FAILS_AFTER_STALE_DATA, "buildHbaAttributes: calling releaseHbaSemaphore(3): "},
        {buildHbaAttributes, PORT, FAILS_AT_ONCE, "buildHbaAttributes: calling releaseHbaSemaphore(4): "},
        {buildHbaAttributes, PORT, NONE, "buildHbaAttributes: calling releaseHbaSemaphore(5): "},
        {buildPortAttributes, PORT, FAILS_AFTER_STALE_DATA, "buildPortAttributes: calling releaseHbaSemaphore(1): "},
        {buildPortAttributes, PORT, STALE_TWICE, "buildPortAttributes: calling releaseHbaSemaphore(2): "},
        {buildPortAttributes, PORT, FAILS_AT_ONCE, "buildPortAttributes: calling releaseHbaSemaphore(3): "},
        {buildPortAttributes, PORT, NONE, "buildPortAttributes: calling releaseHbaSemaphore(4): "},
        {buildStatistics, STATISTICS, FAILS_AFTER_STALE_DATA, "buildPortStatistics: calling releaseHbaSemaphore (1): "},
        {buildStatistics, STATISTICS, FAILS_AT_ONCE, "buildPortStatistics: calling releaseHbaSemaphore (2): "},
        {buildStatistics, STATISTICS, NONE, "buildPortStatistics: calling releaseHbaSemaphore (3): "},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.logText);
        sim::removeAllFaults();

        if (row.failure == FAILS_AFTER_STALE_DATA || row.failure == STALE_TWICE)
            sim::injectFault({.call = row.call, .result = HBA_STATUS_ERROR_STALE_DATA});

        // The last attempt fails, unless the row has no failure.
        if (row.failure == STALE_TWICE)
            sim::injectFault({.call = row.call, .result = HBA_STATUS_ERROR_STALE_DATA});
        else if (row.failure != NONE)
            sim::injectFault({.call = row.call, .result = HBA_STATUS_ERROR_ARG});

        const std::string log = readLogOf([&] { buildBlock(row.builder, port(DIREZOV_G5)); });
        EXPECT_THAT(log, testing::HasSubstr(row.logText));
    }
}

TEST_F(AttributeBlocksTraces, LogShowsThatTheSemaphoreIsNotAvailable)
{
    const sim::Port& port = this->port(ZEVUDE);
    const AdapterLock held(port->board);

    // Another operation holds the semaphore. The builder logs this, together with the handle of the HBA API.
    const std::string builderLog = readLogOf([&] { buildBlock(buildHbaAttributes, port); });
    EXPECT_THAT(builderLog, testing::HasSubstr("buildHbaAttributes: ERROR: could not acquire semaphore: handle="));

    // RizGetFECRegisters() does not use the HBA API, so its line contains no handle.
    uint8_t registers[144];
    const std::string readerLog = readLogOf([&] { RizGetFECRegisters(wwpnOf(port), registers); });
    EXPECT_THAT(readerLog, testing::HasSubstr("RizGetFECRegisters: ERROR: could not acquire semaphore: "));
    EXPECT_THAT(readerLog, testing::Not(testing::HasSubstr("could not acquire semaphore: handle=")));
}
