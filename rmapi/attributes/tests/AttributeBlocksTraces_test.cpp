// run: simhost --speed 50
// What the log tells of the port's semaphore.
#include <utility>

#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "simulation/testing/AttributeBlocksTest.h"

class AttributeBlocksTraces : public AttributeBlocksTest {
protected:
    template <typename Call>
    static std::string logOf(Call call)
    {
        char* text = nullptr;
        size_t size = 0;
        FILE* former = std::exchange(LogFp, open_memstream(&text, &size));
        Options.traceFlags = TRACE_SEMAPHORE;
        call();
        Options.traceFlags = 0;
        fclose(std::exchange(LogFp, former));
        const std::string log(text, size);
        free(text);
        return log;
    }
};

// A number tells at which read the block ended, or that all went well.
TEST_F(AttributeBlocksTraces, WaysOut)
{
    constexpr char ADAPTER[] = "HBA_GetAdapterAttributes", PORT[] = "HBA_GetAdapterPortAttributes",
                   STATISTICS[] = "HBA_GetPortStatistics";
    enum Attempt { NONE, FIRST, SECOND, STALE };
    const struct {
        Builder builder;
        const char* call;
        Attempt failing;
        const char* release;
    } rows[] = {
        {buildHbaAttributes, ADAPTER, SECOND, "buildHbaAttributes: calling releaseHbaSemaphore(1): "},
        {buildHbaAttributes, ADAPTER, STALE, "buildHbaAttributes: calling releaseHbaSemaphore(1): "},
        {buildHbaAttributes, ADAPTER, FIRST, "buildHbaAttributes: calling releaseHbaSemaphore(2): "},
        {buildHbaAttributes, PORT, SECOND, "buildHbaAttributes: calling releaseHbaSemaphore(3): "},
        {buildHbaAttributes, PORT, FIRST, "buildHbaAttributes: calling releaseHbaSemaphore(4): "},
        {buildHbaAttributes, PORT, NONE, "buildHbaAttributes: calling releaseHbaSemaphore(5): "},
        {buildPortAttributes, PORT, SECOND, "buildPortAttributes: calling releaseHbaSemaphore(1): "},
        {buildPortAttributes, PORT, STALE, "buildPortAttributes: calling releaseHbaSemaphore(2): "},
        {buildPortAttributes, PORT, FIRST, "buildPortAttributes: calling releaseHbaSemaphore(3): "},
        {buildPortAttributes, PORT, NONE, "buildPortAttributes: calling releaseHbaSemaphore(4): "},
        {buildStatistics, STATISTICS, SECOND, "buildPortStatistics: calling releaseHbaSemaphore (1): "},
        {buildStatistics, STATISTICS, FIRST, "buildPortStatistics: calling releaseHbaSemaphore (2): "},
        {buildStatistics, STATISTICS, NONE, "buildPortStatistics: calling releaseHbaSemaphore (3): "},
    };
    for (const auto& row : rows) {
        sim::removeAllFaults();
        if (row.failing == SECOND || row.failing == STALE)
            sim::injectFault({.call = row.call, .result = HBA_STATUS_ERROR_STALE_DATA});
        if (row.failing == STALE)
            sim::injectFault({.call = row.call, .result = HBA_STATUS_ERROR_STALE_DATA});
        else if (row.failing != NONE)
            sim::injectFault({.call = row.call, .result = HBA_STATUS_ERROR_ARG});
        EXPECT_NE(logOf([&] { buildBlock(row.builder, port(0xE200)); }).find(row.release), std::string::npos)
            << row.release;
    }
}

TEST_F(AttributeBlocksTraces, BusyAdapter)
{
    const sim::Port& port = this->port(0xF400);
    const AdapterLock held(port->board);
    const std::string block = logOf([&] { buildBlock(buildHbaAttributes, port); });
    EXPECT_NE(block.find("buildHbaAttributes: ERROR: could not acquire semaphore: handle="), std::string::npos);
    uint8_t registers[144];
    const std::string read = logOf([&] { RizGetFECRegisters(wwpnOf(port), registers); });
    EXPECT_NE(read.find("RizGetFECRegisters: ERROR: could not acquire semaphore: "), std::string::npos);
    EXPECT_EQ(read.find("could not acquire semaphore: handle="), std::string::npos);
}
