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
    static Block buildSecond(const sim::Port& port, int extended = 1)
    {
        return buildBlock([=](auto... arguments) { return buildPortStatistics2(arguments..., extended); }, port);
    }
};

static const Tags FROM_THE_HBA_API = {SecondsSinceLastReset,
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
static const Tags FROM_THE_ADAPTER = {ExCountOrig,       ExCountResp,       TxSequences, RxSequences,
                                      LinkStatusCount84, LinkStatusCount88, TxKBCount,   RxKBCount};
static const Tags EXTENDED = {LinkTransitions, ActiveRPIs,           ActiveXRIs,         ReceiveP_BSY,
                              ReceiveF_BSY,    PrimitiveSeqTimeouts, ElasticBufOverruns, ArbitrationTimeouts};
static const Tags FEC = {FecWideCounter, FecRegister01, FecRegister02, FecRegister03, FecRegister04, FecRegister05,
                         FecRegister06,  FecRegister07, FecRegister08, FecRegister09, FecRegister10, FecRegister11,
                         FecRegister12,  FecRegister13, FecRegister14, FecRegister15, FecRegister16};

TEST_F(PortStatistics, EachKindHasItsOwn)
{
    const Tags common = joinTags({FROM_THE_HBA_API, FROM_THE_ADAPTER, EXTENDED});
    for (const uint16_t device : {0xF900, 0xF100, 0xE100, 0xFE00, 0xFE05, 0xE200, 0xE300, 0xE260, 0x0714})
        EXPECT_EQ(buildStatistics(port(device)).tags(), common) << device;
    for (const uint16_t device : {0xF400, 0xF500})
        EXPECT_EQ(buildStatistics(port(device)).tags(), joinTags({common, FEC})) << device;
    EXPECT_EQ(buildStatistics(port(0xF100), 0).tags(), joinTags({FROM_THE_HBA_API, FROM_THE_ADAPTER}));
}

// The numbers of the second version, each with its counter of the first.
TEST_F(PortStatistics, SecondVersionCountsTheSame)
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
    const Block first = buildStatistics(port(0xF400)), second = buildSecond(port(0xF400));
    Tags tags;
    for (const auto& [tag, counter] : pairs) {
        tags.push_back(tag);
        EXPECT_EQ(second.number(tag), first.number(counter)) << tag;
    }
    EXPECT_EQ(second.tags(), tags);
    tags.resize(21);
    EXPECT_EQ(buildSecond(port(0xF400), 0).tags(), tags);
}

// Every counter of a simulated port differs from the others.
TEST_F(PortStatistics, CountersStandUnderTheirTags)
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

TEST_F(PortStatistics, KilobytesComeFromWords)
{
    const struct {
        int64_t words, kilobytes;
    } rows[] = {{1024, 4}, {255, 0}, {int64_t(1) << 62, int64_t(1) << 54}, {-1, -1}, {-2, -2}};
    for (const auto& row : rows) {
        sim::portStatistics(port(0xF100)).TxWords = row.words;
        EXPECT_EQ(int64_t(buildStatistics(port(0xF100)).number(TxKBCount)), row.kilobytes);
        EXPECT_EQ(int64_t(buildSecond(port(0xF100)).number(10)), row.kilobytes);
    }
}

TEST_F(PortStatistics, RegistersOfTheErrorCorrection)
{
    const sim::Port& port = this->port(0xF500);
    uint8_t answer[144];
    ASSERT_EQ(SC_CommonGetFECErrRegs(port->board, answer, 0), 0u);
    const Block block = buildStatistics(port);
    EXPECT_EQ(block.number(FecWideCounter), loadLe<uint64_t>(answer + 72));
    for (size_t i = 1; i < FEC.size(); ++i)
        EXPECT_EQ(block.number(FEC[i]), loadLe<uint32_t>(answer + 76 + 4 * i)) << FEC[i];
}

// Diagnostics read the counters while they hold the port.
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

TEST_F(PortStatistics, StaleCountersAreTaken)
{
    sim::injectFault(
        {.call = "HBA_GetPortStatistics", .times = 2, .result = HBA_STATUS_ERROR_STALE_DATA, .takesEffect = true});
    EXPECT_EQ(buildStatistics(port(0xE200)).status, RM_STATUS_OK);
    sim::injectFault({.call = "HBA_GetPortStatistics", .result = HBA_STATUS_ERROR_ARG});
    EXPECT_EQ(buildStatistics(port(0xE200)).status, HBA_STATUS_ERROR_ARG);
}
