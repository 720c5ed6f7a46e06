// run: simhost --speed 50
#include "rmapi/adapters/commands/Mailbox.h"

#include <algorithm>
#include <chrono>
#include <string>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr ErrorData NO_ERROR{0, 0};

class MailboxCalls : public StartedAdapterTest {
protected:
    MailboxCalls() { gErrorData = NO_ERROR; }

    const sim::Port& old = port(0xF100);
    const sim::Port& sli4 = port(0xE300);
};

}  // namespace

TEST_F(MailboxCalls, OnlyABusyMailboxOrDriverIsAskedAgain)
{
    constexpr int DRIVER_RESULT = 5;
    const struct {
        uint32_t status;
        int result;
        uint32_t attempts;
    } rows[] = {{0xFA, 231, 1}, {0xFB, -1, 1},   {0xFC, 252, 1},           {0xFD, 253, 16},
                {0xFE, 254, 1}, {0x0012, -1, 1}, {0xFF, DRIVER_RESULT, 16}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.status);
        sim::resetCallCounts();
        const int fault = sim::injectFault(
            {.board = old->board, .call = "IssueMbox", .times = 0, .result = DRIVER_RESULT, .status = row.status});
        SliMailbox mailbox{};
        mailbox.command() = MBX_READ_XRI;
        const auto start = Clock::now();
        EXPECT_EQ(IssueMboxWithRetry(old->board, &mailbox, 8, 36), row.result);
        EXPECT_EQ(mailbox.status(), row.status);
        EXPECT_EQ(sim::callCount(old->board, "IssueMbox", MBX_READ_XRI), row.attempts);
        EXPECT_GE(Clock::now() - start, milliseconds(row.attempts == 1 ? 0 : 16 * 500));
        sim::removeFault(fault);
    }
}

TEST_F(MailboxCalls, ASecondAttemptSucceeds)
{
    for (uint32_t status : {0xFD, 0xFF}) {
        sim::injectFault({.board = old->board, .call = "IssueMbox", .result = 1, .status = status});
        uint8_t exchanges[32];
        EXPECT_EQ(ReadXri(old->board, exchanges), 0);
        EXPECT_EQ(loadLe<uint16_t>(exchanges), 1024);
    }
    EXPECT_EQ(gErrorData.load(), NO_ERROR);
}

TEST_F(MailboxCalls, EveryFailureIsRecorded)
{
    static uint8_t record[512];
    static SliMailbox mailbox;
    static Sli4Mailbox mailbox4;
    const auto words = reinterpret_cast<uint32_t*>(record);
    const struct {
        uint8_t command;
        const char* call;
        int result;
        int (*run)(int board, uint32_t* words);
    } rows[] = {
        {0x02, "IssueMbox", -1, [](int board, uint32_t* words) { return ReadNvparms(board, words); }},
        {0x05, "IssueMbox", -1, [](int board, uint32_t*) { return InitLink(board, record); }},
        {0x06, "IssueMbox", -1, [](int board, uint32_t*) { return DownLink(board, nullptr); }},
        {0x07, "IssueMbox", -1, [](int board, uint32_t* words) { return ConfigLink(board, words); }},
        {0x08, "IssueMbox", -1, [](int board, uint32_t*) { return PartSlim(board, record); }},
        {0x09, "IssueMbox", -1, [](int board, uint32_t*) { return ConfigRing(board, record); }},
        {0x0A, "IssueMbox", -1, [](int board, uint32_t*) { return ResetRing(board, nullptr); }},
        {0x0B, "IssueMbox", -1, [](int board, uint32_t*) { return ReadConfig(board, record); }},
        {0x0C, "IssueMbox", -1, [](int board, uint32_t*) { return ReadRconfig(board, record); }},
        {0x10, "IssueMbox", -1, [](int board, uint32_t*) { return ReadXri(board, record); }},
        {0x11, "IssueMbox", MBX_READ_FAILED, [](int board, uint32_t*) { return ReadRev(board, &mailbox, 0); }},
        {0x17, "IssueMbox", MBX_READ_FAILED, [](int board, uint32_t*) { return DumpMemory(board, record, 0, 1); }},
        {0x1B, "IssueMbox", -1, [](int board, uint32_t*) { return UpdateConfig(board, record, 4, 60, 60); }},
        {0x1D, "IssueMbox", -1, [](int board, uint32_t*) { return DeleteLoadEntry(board, record); }},
        {0x98, "IssueMbox", -1, [](int board, uint32_t* words) { return ReadUla(board, words); }},
        {0x98, "IssueMbox", -1, [](int board, uint32_t* words) { return WriteUla(board, words); }},
        {0x0E, "KDL_IssueMboxWithRetryV2", 2, [](int board, uint32_t*) { return ReadStatus(board, record, 0); }},
        {0x12, "KDL_IssueMboxWithRetryV2", 2, [](int board, uint32_t*) { return ReadLinkStatus(board, record); }},
        {0x12, "KDL_IssueMboxWithRetryV2", 2, [](int board, uint32_t*) { return ResetPortStatistics(board); }},
        {0x0E, "KDL_IssueMboxWithRetryV2", 2, [](int board, uint32_t*) { return ResetPortStatistics(board); }},
        {0x11, "KDL_IssueMboxWithRetryV2", MBX_READ_FAILED,
         [](int board, uint32_t*) { return ReadRev4(board, &mailbox4, 0); }},
        {0x0B, "KDL_IssueMboxWithRetryV2", 2, [](int board, uint32_t*) { return ReadForcedLinkSpeed(board, record); }},
        {0x0B, "KDL_IssueMboxWithRetryV2", 2, [](int board, uint32_t*) { return ReadConfig4(board, record); }},
        {0x95, "KDL_IssueMboxWithRetryV2", 1, [](int board, uint32_t*) { return ReadTopology(board, record); }},
    };
    uint16_t status = 0x20;
    for (const auto& row : rows) {
        SCOPED_TRACE(std::to_string(row.command) + " " + row.call);
        const int board = (std::string(row.call) == "IssueMbox" ? old : sli4)->board;
        sim::injectFault({.board = board, .call = row.call, .command = row.command, .result = 2, .status = ++status});
        EXPECT_EQ(row.run(board, words), row.result);
        EXPECT_EQ(gErrorData.load(), (ErrorData{row.command, status}));
        EXPECT_EQ(KDL_SetDumpEnv(board, KDL_ENV_QUERY), KDL_ENV_ONLINE);
    }
}

TEST_F(MailboxCalls, RecordsReachTheAdapterAndComeBack)
{
    // Word 2 of the record goes where the adapter expects it, word 1 and the rest after a gap.
    uint32_t link[8];
    std::generate(link, std::end(link), [n = 0x11111111u]() mutable { return n += 0x01010101; });
    ASSERT_EQ(ConfigLink(old->board, link), 0);
    uint32_t words[10];
    ASSERT_EQ(PartSlim(old->board, reinterpret_cast<uint8_t*>(words)), 0);
    const uint32_t expectedLink[10] = {0, link[1], 0, link[3], link[4], link[5], link[6], link[7]};
    EXPECT_TRUE(std::equal(words, std::end(words), expectedLink));

    const uint8_t ring[8] = {0xF2, 0x21, 0x22, 0xFE, 0x31, 0x32, 0x33, 0x34};
    ASSERT_EQ(ConfigRing(old->board, ring), 0);
    uint8_t readRing[48];
    ASSERT_EQ(ReadRconfig(old->board, readRing), 0);
    const uint8_t expectedRing[8] = {0x02, 0x21, 0x22, 0x02, 0x31, 0x32, 0x33, 0x34};
    EXPECT_TRUE(std::equal(expectedRing, std::end(expectedRing), readRing));

    const uint32_t address[2] = {0x02D0F0AA, 0xBBCC};
    ASSERT_EQ(WriteUla(old->board, address), 0);
    uint32_t readAddress[2];
    ASSERT_EQ(ReadUla(old->board, readAddress), 0);
    EXPECT_TRUE(std::equal(address, std::end(address), readAddress));

    EXPECT_EQ(DownLink(old->board, nullptr), 0);
    EXPECT_EQ(old->link, sim::LinkState::Down);
    EXPECT_EQ(InitLink(old->board, ring), 0);
    EXPECT_EQ(old->link, sim::LinkState::Up);
}

TEST_F(MailboxCalls, ConfigurationRevisionAndLoadList)
{
    uint8_t config[44];
    ASSERT_EQ(ReadConfig(old->board, config), 0);
    EXPECT_EQ(loadLe<uint16_t>(config + 4), 512);   // logins
    EXPECT_EQ(loadLe<uint16_t>(config + 6), 1024);  // exchanges

    SliMailbox revision;
    ASSERT_EQ(ReadRev(old->board, &revision, 0), 0);
    EXPECT_EQ(revision.bytes[7], 0x40);
    ASSERT_EQ(ReadRev(old->board, &revision, 1), 0);
    EXPECT_EQ(revision.bytes[7], 0x44);
    Sli4Mailbox revision4;
    ASSERT_EQ(ReadRev4(sli4->board, &revision4, 0), 0);
    EXPECT_STREQ(reinterpret_cast<char*>(revision4.bytes + 36), sli4->firmwareVersion);

    // The firmware is the first program of the list.
    constexpr size_t FIRMWARE = 7;
    const uint32_t program[2] = {revision.word(FIRMWARE), 1};
    EXPECT_NE(program[0], 0u);
    EXPECT_EQ(DeleteLoadEntry(old->board, reinterpret_cast<const uint8_t*>(program)), 0);
    ASSERT_EQ(ReadRev(old->board, &revision, 1), 0);
    EXPECT_EQ(revision.word(FIRMWARE), program[0]) << "it runs until the next start";
    EXPECT_NE(DeleteLoadEntry(old->board, reinterpret_cast<const uint8_t*>(program)), 0) << "but is gone from flash";
}

TEST_F(MailboxCalls, CountersAreReadAndResetInTheFormOfTheAdapter)
{
    for (const sim::Port* port : {&old, &sli4}) {
        const int board = (*port)->board;
        const uint32_t base = static_cast<uint32_t>(port->index() + 1) * 1000;
        uint8_t status[48], link[92];
        ASSERT_EQ(ReadStatus(board, status, 0), 0);
        ASSERT_EQ(ReadLinkStatus(board, link), 0);
        EXPECT_EQ(loadLe<uint32_t>(status + 24), base + 1);
        EXPECT_EQ(loadLe<uint32_t>(link + 28), base + 7);

        ASSERT_EQ(ResetPortStatistics(board), 0);
        ASSERT_EQ(ReadStatus(board, status, 0), 0);
        ASSERT_EQ(ReadLinkStatus(board, link), 0);
        EXPECT_EQ(loadLe<uint32_t>(status + 24), 0u);
        EXPECT_EQ(loadLe<uint32_t>(link + 28), port == &sli4 ? 0u : base + 7);
    }
    EXPECT_EQ(sim::callCount(sli4->board, "IssueMbox"), 0u);
    EXPECT_EQ(sim::callCount(old->board, "KDL_IssueMboxWithRetryV2"), 0u);
}

TEST_F(MailboxCalls, SomeCommandsExistOnlyOnSli4)
{
    uint8_t record[252];
    for (int (*read)(int, uint8_t*) : {ReadForcedLinkSpeed, ReadConfig4, ReadTopology}) {
        EXPECT_EQ(read(old->board, record), 1);
        EXPECT_EQ(read(sli4->board, record), 0);
    }
    EXPECT_EQ(sim::callCount(old->board, "IssueMbox") + sim::callCount(old->board, "KDL_IssueMboxWithRetryV2"), 0u);
    EXPECT_EQ(ReadForcedLinkSpeed(port(0xE260)->board, record), 2);
}

TEST_F(MailboxCalls, TopologyFailuresAreMapped)
{
    constexpr struct {
        int driver, result;
    } ROWS[] = {{252, 148}, {254, 254}, {250, 231}, {253, 150}, {255, 150}, {3, 231}, {2, 1}, {251, 1}};
    for (const auto& row : ROWS) {
        sim::injectFault({.board = sli4->board, .command = MBX_READ_TOPOLOGY, .result = row.driver});
        uint8_t record[52];
        EXPECT_EQ(ReadTopology(sli4->board, record), row.result) << row.driver;
    }
}

TEST_F(MailboxCalls, MemoryIsReadInWholeWords)
{
    const uint32_t content[] = {0x11223344, 0x55667788};
    old.writeBlob("memory/00001000", content, sizeof content);
    uint32_t words[59] = {0, 0, 0x5A5A5A5A};
    EXPECT_EQ(DumpMemory(old->board, words, 0x1003, 2), 0);
    EXPECT_EQ(words[0], content[0]);
    EXPECT_EQ(words[1], content[1]);
    EXPECT_EQ(words[2], 0x5A5A5A5Au);
    EXPECT_EQ(DumpMemory(old->board, words, 0x1000, 58), 0);
    EXPECT_EQ(DumpMemory(old->board, words, 0x1000, 59), 4);
}

TEST_F(MailboxCalls, RegionsAreWrittenUpToTheMailboxSize)
{
    uint8_t region[237], back[256] = {};
    std::generate(region, std::end(region), [n = 0]() mutable { return static_cast<uint8_t>(++n); });
    sim::injectFault(
        {.board = old->board, .call = "IssueMbox", .result = 1, .status = 0xFF});  // nothing is lost by that
    ASSERT_EQ(UpdateConfig(old->board, region, 8, 236, 236), 0);
    uint32_t length = sizeof back;
    ASSERT_EQ(KDL_IssueDumpMBox(old->board, KDL_DUMP_REGION, 0, 8, 0, back, &length), 0);
    EXPECT_TRUE(std::equal(region, region + 236, back));
    EXPECT_EQ(UpdateConfig(old->board, region, 8, 237, 237), 4);
}

TEST_F(MailboxCalls, AdapterStateTellsHowFarItCame)
{
    const int board = old->board;
    EXPECT_EQ(GetAdapterState(board), 2);

    // Answered, but without the firmware's bit: the register keeps what it showed.
    sim::injectFault({.board = board, .call = "ReadCtlReg", .skip = 1, .times = 500});
    EXPECT_EQ(GetAdapterState(board), 3);
    sim::injectFault({.board = board, .call = "ReadCtlReg", .times = 500});
    EXPECT_EQ(GetAdapterState(board), 1);
    sim::injectFault({.board = board, .call = "ReadCtlReg", .result = 1});
    EXPECT_EQ(GetAdapterState(board), int(0xFFFE0000));

    constexpr struct {
        uint32_t memory;
        uint32_t result;
    } SELF_TESTS[] = {{0x01000232, 0xFFF40008}, {0x01000032, 0xFFF40007}, {0x01000211, 0xFFF40011}, {0x00000232, 2}};
    for (const auto& test : SELF_TESTS) {
        old.writeBlob("memory/000000a4", &test.memory, sizeof test.memory);
        EXPECT_EQ(GetAdapterState(board), int(test.result));
    }
    sim::injectFault({.board = board, .call = "ReadMem", .result = 1});
    EXPECT_EQ(GetAdapterState(board), int(0xFFFC0000));
}

TEST_F(MailboxCalls, PolledModeEndsOnlineWhateverHappens)
{
    const auto registerAt = [&](uint32_t offset) {
        uint32_t value = 0x5A;
        ReadCtlReg(old->board, &value, offset);
        return value;
    };
    WriteCtlReg(old->board, 0x77, 12);
    sim::injectFault({.board = old->board, .call = "WriteCtlReg", .skip = 1, .result = 1});
    EXPECT_EQ(SetPolledMode(old->board), int(0xFFFD0000));
    EXPECT_EQ(registerAt(12), 0u);
    EXPECT_EQ(registerAt(20), 0u);
    EXPECT_EQ(KDL_SetDumpEnv(old->board, KDL_ENV_QUERY), KDL_ENV_ONLINE);

    EXPECT_EQ(SetPolledMode(old->board), 0);
    EXPECT_EQ(registerAt(0), 0xFFFFFFFF);
    EXPECT_EQ(registerAt(20), 0xFFFFu);
    EXPECT_EQ(KDL_SetDumpEnv(old->board, KDL_ENV_QUERY), KDL_ENV_ONLINE);
}
