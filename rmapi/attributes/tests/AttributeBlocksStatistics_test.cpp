// run: simhost
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/testing/AttributeBlocksTest.h"

class PortStatistics : public AttributeBlocksTest {
protected:
    static Block buildStatistics(const sim::Port& port, int extended = 1)
    {
        return buildBlock([=](auto... arguments) { return buildPortStatistics(arguments..., extended); }, port);
    }
    static Block buildVersion2(const sim::Port& port, int extended = 1)
    {
        return buildBlock([=](auto... arguments) { return buildPortStatistics2(arguments..., extended); }, port);
    }
};

// The counters of each kind, in the order of the block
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

TEST_F(PortStatistics, EachKindOfPortHasItsCounters)
{
    const Tags common = joinTags({HBA_API_COUNTERS, ADAPTER_COUNTERS, EXTENDED_COUNTERS});
    for (const uint16_t device : {0xF900, 0xF100, 0xE100, 0xFE00, 0xFE05, 0xE200, 0xE300, 0xE260, 0x0714})
        EXPECT_EQ(buildStatistics(port(device)).tags(), common) << device;
    for (const uint16_t device : {0xF400, 0xF500})
        EXPECT_EQ(buildStatistics(port(device)).tags(), joinTags({common, FEC_REGISTERS})) << device;
    // Without the extended counters
    EXPECT_EQ(buildStatistics(port(0xF100), 0).tags(), joinTags({HBA_API_COUNTERS, ADAPTER_COUNTERS}));
}

// Each row has a tag of version 2, and the tag of the same counter in version 1.
TEST_F(PortStatistics, Version2ContainsTheSameCounters)
{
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
    const Block first = buildStatistics(port(0xF400)), second = buildVersion2(port(0xF400));
    Tags tags;
    for (const auto& [tag, counter] : pairs) {
        tags.push_back(tag);
        EXPECT_EQ(second.number(tag), first.number(counter)) << tag;
    }
    EXPECT_EQ(second.tags(), tags);
    // Without the extended counters, which are the last ones
    tags.resize(21);
    EXPECT_EQ(buildVersion2(port(0xF400), 0).tags(), tags);
}

// Each counter of a simulated port has a different value.
TEST_F(PortStatistics, EachTagHasItsCounter)
{
    const sim::Port& port = this->port(0xE200);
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
        EXPECT_EQ(block.number(tag), uint64_t(value)) << tag;

    // The other counters come from replies of the adapter.
    uint8_t status[48], link[92];
    ASSERT_EQ(ReadStatus(port->board, status, 0), 0);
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
        EXPECT_EQ(block.number(row.tag), row.value) << row.tag;
}

TEST_F(PortStatistics, KilobytesAreCalculatedFromWords)
{
    constexpr uint16_t TX_KILOBYTES = 10;  // the tag in version 2
    const struct {
        int64_t words, kilobytes;
        // Negative values mean that the driver does not count the words.
    } rows[] = {{1024, 4}, {255, 0}, {int64_t(1) << 62, int64_t(1) << 54}, {-1, -1}, {-2, -2}};
    for (const auto& row : rows) {
        sim::portStatistics(port(0xF100)).TxWords = row.words;
        EXPECT_EQ(int64_t(buildStatistics(port(0xF100)).number(TxKBCount)), row.kilobytes);
        EXPECT_EQ(int64_t(buildVersion2(port(0xF100)).number(TX_KILOBYTES)), row.kilobytes);
    }
}

TEST_F(PortStatistics, ContainsTheRegistersOfForwardErrorCorrection)
{
    const sim::Port& port = this->port(0xF500);
    constexpr size_t COUNTER_OFFSET = 72, REGISTERS_OFFSET = 80;
    uint8_t reply[144];
    ASSERT_EQ(SC_CommonGetFECErrRegs(port->board, reply, 0), RM_STATUS_OK);
    const Block block = buildStatistics(port);
    EXPECT_EQ(block.number(FecWideCounter), loadLe<uint64_t>(reply + COUNTER_OFFSET));
    for (size_t i = 1; i < FEC_REGISTERS.size(); ++i)
        EXPECT_EQ(block.number(FEC_REGISTERS[i]), loadLe<uint32_t>(reply + REGISTERS_OFFSET + 4 * (i - 1)))
            << FEC_REGISTERS[i];
}

// Diagnostic tests read the counters while they hold the semaphore.
TEST_F(PortStatistics, CanBeReadByTheHolderOfTheSemaphore)
{
    const sim::Port& port = this->port(0xE200);
    const HBA_NAME name = wwpnOf(port);
    AdapterLock lock(port->board);
    ASSERT_TRUE(lock);
    AddlHbaStatistics record;
    EXPECT_EQ(getAddlHbaStatistics(&name, 0, &record, 1), RM_STATUS_OK);
    EXPECT_NE(record.sequencesSent, 0u);
}

TEST_F(PortStatistics, UsesStaleCountersIfThereAreNoOthers)
{
    sim::injectFault(
        {.call = "HBA_GetPortStatistics", .times = 2, .result = HBA_STATUS_ERROR_STALE_DATA, .takesEffect = true});
    EXPECT_EQ(buildStatistics(port(0xE200)).status, RM_STATUS_OK);
    sim::injectFault({.call = "HBA_GetPortStatistics", .result = HBA_STATUS_ERROR_ARG});
    EXPECT_EQ(buildStatistics(port(0xE200)).status, HBA_STATUS_ERROR_ARG);
}
