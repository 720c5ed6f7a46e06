// CTest runs this file on a simulated host.
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/attributes/tests/AttributeNames.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/testing/AttributeBlocksTest.h"

// Selects whether the statistics also contain the extended counters, which only diagnostic tests need.
enum Extent { WITHOUT_EXTENDED = 0, WITH_EXTENDED = 1 };

class PortStatistics : public AttributeBlocksTest {
protected:
    // `arguments` are the parameters that all builders have: the port and the buffer.
    static Block buildStatistics(const sim::Port& port, Extent extended = WITH_EXTENDED)
    {
        return buildBlock([=](auto... arguments) { return buildPortStatistics(arguments..., extended); }, port);
    }
    static Block buildStatisticsVersion2(const sim::Port& port, Extent extended = WITH_EXTENDED)
    {
        return buildBlock([=](auto... arguments) { return buildPortStatistics2(arguments..., extended); }, port);
    }
};

// The block with the statistics of a port consists of these groups of counters, in this order. Some ports and callers
// get only some of the groups.
static const Tags HBA_API_COUNTERS = {SecondsSinceLastReset,
                                      TxFrames,
                                      RxFrames,
                                      TxWords,
                                      RxWords,
                                      LIPCount,
                                      NOSCount,
                                      ErrorFrames,
                                      DumpedFrames,
                                      LinkFailures,
                                      LossOfSync,
                                      LossOfSignal,
                                      PrimSeqProtErrs,
                                      InvalidTxWords,
                                      InvalidCRCs};
static const Tags ADAPTER_COUNTERS = {ExCountOrig,       ExCountResp,       TxSequences, RxSequences,
                                      LinkStatusCount84, LinkStatusCount88, TxKBCount,   RxKBCount};
static const Tags EXTENDED_COUNTERS = {LinkTransitions, ActiveRPIs,           ActiveXRIs,         ReceiveP_BSY,
                                       ReceiveF_BSY,    PrimitiveSeqTimeouts, ElasticBufOverruns, ArbitrationTimeouts};
static const Tags FEC_REGISTERS = {FecWideCounter, FecRegister01, FecRegister02, FecRegister03, FecRegister04,
                                   FecRegister05,  FecRegister06, FecRegister07, FecRegister08, FecRegister09,
                                   FecRegister10,  FecRegister11, FecRegister12, FecRegister13, FecRegister14,
                                   FecRegister15,  FecRegister16};

TEST_F(PortStatistics, BlockOfEachKindOfPortIsComplete)
{
    // All kinds of ports have these counters.
    const Tags common = joinTags({HBA_API_COUNTERS, ADAPTER_COUNTERS, EXTENDED_COUNTERS});
    for (const uint16_t deviceId :
         {DRAXIL, PELLIX, SILVAR, CASKEL, TAMREL, DIREZOV_G5, DIREZOV_G6, DIREZOV_FCOE, BRONDEL_FCOE})
        EXPECT_EQ(toNames(buildStatistics(port(deviceId)).tags()), toNames(common)) << port(deviceId)->model;

    // Only the newest adapters also have registers for forward error correction (FEC).
    const Tags withFec = joinTags({common, FEC_REGISTERS});
    for (const uint16_t deviceId : {ZEVUDE, ZEVUDE_PLUS})
        EXPECT_EQ(toNames(buildStatistics(port(deviceId)).tags()), toNames(withFec)) << port(deviceId)->model;

    // The caller does not need the extended counters.
    EXPECT_EQ(toNames(buildStatistics(port(PELLIX), WITHOUT_EXTENDED).tags()),
              toNames(joinTags({HBA_API_COUNTERS, ADAPTER_COUNTERS})));
}

TEST_F(PortStatistics, Version2HasTheValuesOfVersion1)
{
    // The first tag of each pair belongs to version 2 of the block, and the second one to version 1. The pairs are in
    // the order of the block.
    const std::vector<std::pair<uint16_t, uint16_t>> pairs = {{1, SecondsSinceLastReset},
                                                              {6, TxFrames},
                                                              {7, RxFrames},
                                                              {8, TxWords},
                                                              {9, RxWords},
                                                              {12, LIPCount},
                                                              {13, NOSCount},
                                                              {14, ErrorFrames},
                                                              {15, DumpedFrames},
                                                              {16, LinkFailures},
                                                              {17, LossOfSync},
                                                              {18, LossOfSignal},
                                                              {19, PrimSeqProtErrs},
                                                              {20, InvalidTxWords},
                                                              {21, InvalidCRCs},
                                                              {2, ExCountOrig},
                                                              {3, ExCountResp},
                                                              {4, TxSequences},
                                                              {5, RxSequences},
                                                              {10, TxKBCount},
                                                              {11, RxKBCount},
                                                              {22, LinkTransitions},
                                                              {23, ActiveRPIs},
                                                              {24, ActiveXRIs},
                                                              {25, ReceiveP_BSY},
                                                              {26, ReceiveF_BSY},
                                                              {27, PrimitiveSeqTimeouts},
                                                              {28, ElasticBufOverruns},
                                                              {29, ArbitrationTimeouts}};
    const Block version1 = buildStatistics(port(ZEVUDE)), version2 = buildStatisticsVersion2(port(ZEVUDE));
    Tags tags;
    for (const auto& [tag2, tag1] : pairs) {
        tags.push_back(tag2);
        EXPECT_EQ(version2.number(tag2), version1.number(tag1)) << "tag " << tag2;
    }
    EXPECT_EQ(version2.tags(), tags);

    // The extended counters are the last ones of the block.
    tags.resize(pairs.size() - EXTENDED_COUNTERS.size());
    EXPECT_EQ(buildStatisticsVersion2(port(ZEVUDE), WITHOUT_EXTENDED).tags(), tags);
}

TEST_F(PortStatistics, BlockContainsEachCounterWithTheRightTag)
{
    // Each counter of a simulated port has a different value. So the test fails if two counters are exchanged.

    // The HBA API reports these counters.
    const sim::Port& port = this->port(DIREZOV_G5);
    const HBA_PORTSTATISTICS& counters = sim::portStatistics(port);
    const Block block = buildStatistics(port);
    const std::pair<uint16_t, HBA_INT64> fromTheHbaApi[] = {{SecondsSinceLastReset, counters.SecondsSinceLastReset},
                                                            {TxFrames, counters.TxFrames},
                                                            {RxFrames, counters.RxFrames},
                                                            {TxWords, counters.TxWords},
                                                            {RxWords, counters.RxWords},
                                                            {LIPCount, counters.LIPCount},
                                                            {NOSCount, counters.NOSCount},
                                                            {ErrorFrames, counters.ErrorFrames},
                                                            {DumpedFrames, counters.DumpedFrames},
                                                            {LinkFailures, counters.LinkFailureCount},
                                                            {LossOfSync, counters.LossOfSyncCount},
                                                            {LossOfSignal, counters.LossOfSignalCount},
                                                            {PrimSeqProtErrs, counters.PrimitiveSeqProtocolErrCount},
                                                            {InvalidTxWords, counters.InvalidTxWordCount},
                                                            {InvalidCRCs, counters.InvalidCRCCount}};
    for (const auto& [tag, value] : fromTheHbaApi)
        EXPECT_EQ(block.number(tag), uint64_t(value)) << getAttributeName(tag);

    // Most of the other counters come from the adapter, in its replies to two commands. The table below contains their
    // offsets. Only LinkTransitions comes from the driver.
    constexpr int KEEP_COUNTERS = 0;
    uint8_t status[48], link[92];
    ASSERT_EQ(ReadStatus(port->board, status, KEEP_COUNTERS), 0);
    ASSERT_EQ(ReadLinkStatus(port->board, link), 0);
    KdlLinkEvents events{};
    ASSERT_EQ(GetLinkInfo(port->board, &events), 0);
    const struct {
        uint16_t tag;
        uint32_t value;
    } rows[] = {
        {TxSequences, loadLe<uint32_t>(status + 24)},        {RxSequences, loadLe<uint32_t>(status + 28)},
        {ExCountOrig, loadLe<uint32_t>(status + 32)},        {ExCountResp, loadLe<uint32_t>(status + 36)},
        {ReceiveP_BSY, loadLe<uint32_t>(status + 40)},       {ReceiveF_BSY, loadLe<uint32_t>(status + 44)},
        {ActiveRPIs, loadLe<uint16_t>(status + 4)},          {ActiveXRIs, loadLe<uint16_t>(status + 6)},
        {PrimitiveSeqTimeouts, loadLe<uint32_t>(link + 28)}, {ElasticBufOverruns, loadLe<uint32_t>(link + 32)},
        {ArbitrationTimeouts, loadLe<uint32_t>(link + 36)},  {LinkStatusCount84, loadLe<uint32_t>(link + 84)},
        {LinkStatusCount88, loadLe<uint32_t>(link + 88)},    {LinkTransitions, events.transitions},
    };
    for (const auto& row : rows)
        EXPECT_EQ(block.number(row.tag), row.value) << getAttributeName(row.tag);
}

TEST_F(PortStatistics, KilobytesAreCalculatedFromWords)
{
    // A kilobyte has 256 words of 4 bytes. Negative values mean that the driver does not count the words.
    constexpr uint16_t TX_KILOBYTES = 10;  // the tag in version 2 of the block
    constexpr int64_t LARGEST_POWER_OF_2 = int64_t(1) << 62;
    const struct {
        int64_t words, kilobytes;
    } rows[] = {{1024, 4}, {255, 0}, {LARGEST_POWER_OF_2, LARGEST_POWER_OF_2 / 256}, {-1, -1}, {-2, -2}};
    for (const auto& row : rows) {
        SCOPED_TRACE(std::to_string(row.words) + " words");
        sim::portStatistics(port(PELLIX)).TxWords = row.words;
        EXPECT_EQ(int64_t(buildStatistics(port(PELLIX)).number(TxKBCount)), row.kilobytes);
        EXPECT_EQ(int64_t(buildStatisticsVersion2(port(PELLIX)).number(TX_KILOBYTES)), row.kilobytes);
    }
}

TEST_F(PortStatistics, BlockContainsTheRegistersOfForwardErrorCorrection)
{
    const sim::Port& port = this->port(ZEVUDE_PLUS);
    constexpr size_t COUNTER_OFFSET = 72, REGISTERS_OFFSET = 80, REGISTER_SIZE = 4;  // in the reply of the adapter
    constexpr int KEEP_REGISTERS = 0;  // the adapter does not clear the registers
    constexpr size_t REPLY_SIZE = 144;
    uint8_t reply[REPLY_SIZE];
    ASSERT_EQ(SC_CommonGetFECErrRegs(port->board, reply, KEEP_REGISTERS), RM_STATUS_OK);
    const Block block = buildStatistics(port);
    EXPECT_EQ(block.number(FecWideCounter), loadLe<uint64_t>(reply + COUNTER_OFFSET));
    for (size_t i = 0; i < FEC_REGISTERS.size() - 1; ++i) {
        const uint16_t tag = FEC_REGISTERS[i + 1];  // the first tag in this list is FecWideCounter
        EXPECT_EQ(block.number(tag), loadLe<uint32_t>(reply + REGISTERS_OFFSET + i * REGISTER_SIZE))
            << getAttributeName(tag);
    }
}

TEST_F(PortStatistics, CanBeReadByTheHolderOfTheSemaphore)
{
    // Diagnostic tests read the counters while they hold the semaphore.
    const sim::Port& port = this->port(DIREZOV_G5);
    const HBA_NAME name = wwpnOf(port);
    AdapterLock lock(port->board);
    ASSERT_TRUE(lock);
    constexpr HBA_HANDLE UNUSED_HANDLE = 0;
    constexpr int CALLER_HOLDS_SEMAPHORE = 1;
    AddlHbaStatistics record;
    EXPECT_EQ(getAddlHbaStatistics(&name, UNUSED_HANDLE, &record, CALLER_HOLDS_SEMAPHORE), RM_STATUS_OK);
    EXPECT_NE(record.sequencesSent, 0u);
}

TEST_F(PortStatistics, BlockContainsStaleCountersIfThereAreNoOthers)
{
    // Both attempts to read the counters return stale values. The builder accepts them.
    sim::injectFault(
        {.call = "HBA_GetPortStatistics", .times = 2, .result = HBA_STATUS_ERROR_STALE_DATA, .callTakesEffect = true});
    EXPECT_EQ(buildStatistics(port(DIREZOV_G5)).status, RM_STATUS_OK);

    // The HBA API reports another error. Then the builder fails with the same error.
    sim::injectFault({.call = "HBA_GetPortStatistics", .result = HBA_STATUS_ERROR_ARG});
    EXPECT_EQ(buildStatistics(port(DIREZOV_G5)).status, HBA_STATUS_ERROR_ARG);
}
