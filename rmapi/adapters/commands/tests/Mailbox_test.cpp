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

    const sim::Port& sli3 = port(0xF100);
    const sim::Port& sli4 = port(0xE300);
};

}  // namespace

TEST_F(MailboxCalls, RepeatsCommandOnlyIfMailboxOrDriverIsBusy)
{
    constexpr int DRIVER_RESULT = 5;
    constexpr uint32_t ALL_ATTEMPTS = 16;
    constexpr milliseconds PAUSE{500};
    const struct {
        uint32_t status;
        int result;
        uint32_t attempts;
    } rows[] = {{MAILBOX_STATUS_OVERHEAT, RM_STATUS_ERROR_HBA_OVERHEAT, 1},
                {0xFB, -1, 1},    // a status without a meaning of its own
                {0x0012, -1, 1},  // the same
                {MAILBOX_STATUS_HARD_FAILURE, MAILBOX_STATUS_HARD_FAILURE, 1},
                {MAILBOX_STATUS_TIMEOUT, MAILBOX_STATUS_TIMEOUT, 1},
                {MAILBOX_STATUS_BUSY_RETRY, MAILBOX_STATUS_BUSY_RETRY, ALL_ATTEMPTS},
                {MAILBOX_STATUS_DRIVER_BUSY, DRIVER_RESULT, ALL_ATTEMPTS}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.status);
        sim::resetCallCounts();
        const int fault = sim::injectFault(
            {.board = sli3->board, .call = "IssueMbox", .times = 0, .result = DRIVER_RESULT, .status = row.status});
        SliMailbox mailbox{};
        mailbox.command() = MBX_READ_XRI;
        const auto start = Clock::now();
        EXPECT_EQ(IssueMboxWithRetry(sli3->board, &mailbox, 8, 36), row.result);
        EXPECT_EQ(mailbox.status(), row.status);
        EXPECT_EQ(sim::callCount(sli3->board, "IssueMbox", MBX_READ_XRI), row.attempts);
        EXPECT_GE(Clock::now() - start, row.attempts == 1 ? milliseconds(0) : ALL_ATTEMPTS * PAUSE);
        sim::removeFault(fault);
    }
}

TEST_F(MailboxCalls, SucceedsAtSecondAttempt)
{
    for (uint32_t status : {MAILBOX_STATUS_BUSY_RETRY, MAILBOX_STATUS_DRIVER_BUSY}) {
        sim::injectFault({.board = sli3->board, .call = "IssueMbox", .result = 1, .status = status});
        uint8_t exchanges[32];
        EXPECT_EQ(ReadXri(sli3->board, exchanges), 0);
        EXPECT_EQ(loadLe<uint16_t>(exchanges), 1024);
    }
    EXPECT_EQ(gErrorData.load(), NO_ERROR);
}

TEST_F(MailboxCalls, RecordsEachFailure)
{
    static uint8_t record[512];
    static SliMailbox mailbox;
    static Sli4Mailbox mailbox4;
    const auto words = reinterpret_cast<uint32_t*>(record);
    // If the driver library returns 2, most functions for SLI-4 adapters return this result unchanged.
    const struct {
        uint8_t command;   // the code that the adapter receives
        const char* call;  // the function of the driver library. Only SLI-4 adapters use KDL_IssueMboxWithRetryV2.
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
        {0x0E, "KDL_IssueMboxWithRetryV2", KDL_MAILBOX_FAILED,
         [](int board, uint32_t*) { return ReadStatus(board, record, 0); }},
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
        const int board = (std::string(row.call) == "IssueMbox" ? sli3 : sli4)->board;
        sim::injectFault({.board = board, .call = row.call, .command = row.command, .result = 2, .status = ++status});
        EXPECT_EQ(row.run(board, words), row.result);
        EXPECT_EQ(gErrorData.load(), (ErrorData{row.command, status}));
        EXPECT_EQ(KDL_SetDumpEnv(board, KDL_ENV_QUERY), KDL_ENV_ONLINE);
    }
}

TEST_F(MailboxCalls, SendsRecordsAndReadsThemBack)
{
    // The second word of the record has its own place in the mailbox. The first word and the rest are separated by a
    // gap.
    uint32_t link[8];
    std::generate(link, std::end(link), [n = 0x11111111u]() mutable { return n += 0x01010101; });
    ASSERT_EQ(ConfigLink(sli3->board, link), 0);
    uint32_t words[10];
    ASSERT_EQ(PartSlim(sli3->board, reinterpret_cast<uint8_t*>(words)), 0);
    const uint32_t expectedLink[10] = {0, link[1], 0, link[3], link[4], link[5], link[6], link[7]};
    EXPECT_TRUE(std::equal(words, std::end(words), expectedLink));

    // The unused bits of a ring are cleared.
    const uint8_t ring[8] = {0xF2, 0x21, 0x22, 0xFE, 0x31, 0x32, 0x33, 0x34};
    ASSERT_EQ(ConfigRing(sli3->board, ring), 0);
    uint8_t readRing[48];
    ASSERT_EQ(ReadRconfig(sli3->board, readRing), 0);
    const uint8_t expectedRing[8] = {0x02, 0x21, 0x22, 0x02, 0x31, 0x32, 0x33, 0x34};
    EXPECT_TRUE(std::equal(expectedRing, std::end(expectedRing), readRing));

    // The locally administered address
    const uint32_t address[2] = {0x02D0F0AA, 0xBBCC};
    ASSERT_EQ(WriteUla(sli3->board, address), 0);
    uint32_t readAddress[2];
    ASSERT_EQ(ReadUla(sli3->board, readAddress), 0);
    EXPECT_TRUE(std::equal(address, std::end(address), readAddress));

    // The link
    EXPECT_EQ(DownLink(sli3->board, nullptr), 0);
    EXPECT_EQ(sli3->link, sim::LinkState::Down);
    EXPECT_EQ(InitLink(sli3->board, ring), 0);
    EXPECT_EQ(sli3->link, sim::LinkState::Up);
}

TEST_F(MailboxCalls, ReadsConfigurationAndRevisionAndDeletesProgram)
{
    uint8_t config[44];
    ASSERT_EQ(ReadConfig(sli3->board, config), 0);
    EXPECT_EQ(loadLe<uint16_t>(config + 4), 512);   // logins
    EXPECT_EQ(loadLe<uint16_t>(config + 6), 1024);  // exchanges

    constexpr size_t FORM = 7;  // offset of the byte that says which form the reply has
    SliMailbox revision;
    ASSERT_EQ(ReadRev(sli3->board, &revision, 0), 0);
    EXPECT_EQ(revision.bytes[FORM], 0x40);
    ASSERT_EQ(ReadRev(sli3->board, &revision, 1), 0);
    EXPECT_EQ(revision.bytes[FORM], 0x44);
    Sli4Mailbox revision4;
    ASSERT_EQ(ReadRev4(sli4->board, &revision4, 0), 0);
    EXPECT_STREQ(reinterpret_cast<char*>(revision4.bytes + 36), sli4->firmwareVersion);

    // Delete the firmware, whose id is in this word of the revision.
    constexpr size_t FIRMWARE = 7;
    const uint32_t program[2] = {revision.word(FIRMWARE), 1};
    EXPECT_NE(program[0], 0u);
    EXPECT_EQ(DeleteLoadEntry(sli3->board, reinterpret_cast<const uint8_t*>(program)), 0);
    ASSERT_EQ(ReadRev(sli3->board, &revision, 1), 0);
    EXPECT_EQ(revision.word(FIRMWARE), program[0]) << "the firmware must run until the next restart";
    EXPECT_NE(DeleteLoadEntry(sli3->board, reinterpret_cast<const uint8_t*>(program)), 0)
        << "the flash must not contain the program any more";
}

TEST_F(MailboxCalls, ReadsAndResetsCounters)
{
    // Offsets of one counter in each reply. The simulated counters begin at a multiple of 1000 that depends on the
    // port.
    constexpr size_t STATUS_COUNTER = 24, LINK_COUNTER = 28;
    for (const sim::Port* port : {&sli3, &sli4}) {
        const int board = (*port)->board;
        const uint32_t base = static_cast<uint32_t>(port->index() + 1) * 1000;
        uint8_t status[48], link[92];
        ASSERT_EQ(ReadStatus(board, status, 0), 0);
        ASSERT_EQ(ReadLinkStatus(board, link), 0);
        EXPECT_EQ(loadLe<uint32_t>(status + STATUS_COUNTER), base + 1);
        EXPECT_EQ(loadLe<uint32_t>(link + LINK_COUNTER), base + 7);

        ASSERT_EQ(ResetPortStatistics(board), 0);
        ASSERT_EQ(ReadStatus(board, status, 0), 0);
        ASSERT_EQ(ReadLinkStatus(board, link), 0);
        EXPECT_EQ(loadLe<uint32_t>(status + STATUS_COUNTER), 0u);
        EXPECT_EQ(loadLe<uint32_t>(link + LINK_COUNTER), port == &sli4 ? 0u : base + 7)
            << "only SLI-4 adapters can reset the counters of the link";
    }
    EXPECT_EQ(sim::callCount(sli4->board, "IssueMbox"), 0u);
    EXPECT_EQ(sim::callCount(sli3->board, "KDL_IssueMboxWithRetryV2"), 0u);
}

TEST_F(MailboxCalls, RejectsSli4CommandsForOlderAdapters)
{
    uint8_t record[252];
    for (int (*read)(int, uint8_t*) : {ReadForcedLinkSpeed, ReadConfig4, ReadTopology}) {
        EXPECT_EQ(read(sli3->board, record), RM_STATUS_ERROR);
        EXPECT_EQ(read(sli4->board, record), RM_STATUS_OK);
    }
    EXPECT_EQ(sim::callCount(sli3->board, "IssueMbox") + sim::callCount(sli3->board, "KDL_IssueMboxWithRetryV2"), 0u);
    EXPECT_EQ(ReadForcedLinkSpeed(port(0xE260)->board, record), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(MailboxCalls, ConvertsFailuresOfReadTopology)
{
    constexpr struct {
        int driver, result;
    } ROWS[] = {{MAILBOX_STATUS_HARD_FAILURE, RM_STATUS_ERROR_MAILBOX_FAILED},
                {MAILBOX_STATUS_TIMEOUT, RM_STATUS_ERROR_RESPONSE_TIMEOUT},
                {MAILBOX_STATUS_OVERHEAT, RM_STATUS_ERROR_HBA_OVERHEAT},
                {MAILBOX_STATUS_BUSY_RETRY, RM_STATUS_ERROR_MAILBOX_BUSY},
                {MAILBOX_STATUS_DRIVER_BUSY, RM_STATUS_ERROR_MAILBOX_BUSY},
                {KDL_OVERHEATED, RM_STATUS_ERROR_HBA_OVERHEAT},
                {KDL_MAILBOX_FAILED, RM_STATUS_ERROR},
                {251, RM_STATUS_ERROR}};
    for (const auto& row : ROWS) {
        sim::injectFault({.board = sli4->board, .command = MBX_READ_TOPOLOGY, .result = row.driver});
        uint8_t record[52];
        EXPECT_EQ(ReadTopology(sli4->board, record), row.result) << row.driver;
    }
}

TEST_F(MailboxCalls, ReadsMemoryInWholeWords)
{
    const uint32_t content[] = {0x11223344, 0x55667788};
    sli3.writeBlob("memory/00001000", content, sizeof content);
    uint32_t words[59] = {0, 0, 0x5A5A5A5A};
    // The address is rounded down to a whole word.
    EXPECT_EQ(DumpMemory(sli3->board, words, 0x1003, 2), 0);
    EXPECT_EQ(words[0], content[0]);
    EXPECT_EQ(words[1], content[1]);
    EXPECT_EQ(words[2], 0x5A5A5A5Au);

    // One command can read at most 58 words.
    EXPECT_EQ(DumpMemory(sli3->board, words, 0x1000, 58), 0);
    EXPECT_EQ(DumpMemory(sli3->board, words, 0x1000, 59), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(MailboxCalls, WritesRegionsUpToMailboxSize)
{
    uint8_t region[237], back[256] = {};
    std::generate(region, std::end(region), [n = 0]() mutable { return static_cast<uint8_t>(++n); });
    // The driver is busy at the first attempt. The second one must still send all of the data.
    sim::injectFault({.board = sli3->board, .call = "IssueMbox", .result = 1, .status = MAILBOX_STATUS_DRIVER_BUSY});
    ASSERT_EQ(UpdateConfig(sli3->board, region, 8, 236, 236), 0);
    uint32_t length = sizeof back;
    ASSERT_EQ(KDL_IssueDumpMBox(sli3->board, KDL_DUMP_REGION, 0, 8, 0, back, &length), 0);
    EXPECT_TRUE(std::equal(region, region + 236, back));
    EXPECT_EQ(UpdateConfig(sli3->board, region, 8, 237, 237), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(MailboxCalls, ReportsHowFarAdapterHasStarted)
{
    const int board = sli3->board;
    constexpr int NO_MAILBOX = 1, NO_FIRMWARE = 3;
    EXPECT_EQ(GetAdapterState(board), ADAPTER_READY);
    // The adapter replies, but its status does not contain the bit of the firmware, or of the mailbox.
    sim::injectFault({.board = board, .call = "ReadCtlReg", .skip = 1, .times = 500});
    EXPECT_EQ(GetAdapterState(board), NO_FIRMWARE);
    sim::injectFault({.board = board, .call = "ReadCtlReg", .times = 500});
    EXPECT_EQ(GetAdapterState(board), NO_MAILBOX);
    sim::injectFault({.board = board, .call = "ReadCtlReg", .result = 1});
    EXPECT_EQ(GetAdapterState(board), MBX_REGISTER_READ_FAILED);

    // The memory contains the result of the self test.
    constexpr struct {
        uint32_t memory;
        int result;
    } SELF_TESTS[] = {{0x01000232, MBX_SELF_TEST_FAILED | 0x08},
                      {0x01000032, MBX_SELF_TEST_FAILED | 0x07},
                      {0x01000211, MBX_SELF_TEST_FAILED | 0x11},
                      {0x00000232, ADAPTER_READY}};
    for (const auto& test : SELF_TESTS) {
        sli3.writeBlob("memory/000000a4", &test.memory, sizeof test.memory);
        EXPECT_EQ(GetAdapterState(board), test.result);
    }
    sim::injectFault({.board = board, .call = "ReadMem", .result = 1});
    EXPECT_EQ(GetAdapterState(board), MBX_MEMORY_READ_FAILED);
}

TEST_F(MailboxCalls, ReturnsAdapterToDriverAfterSettingPolledMode)
{
    const auto readRegister = [&](uint32_t offset) {
        uint32_t value = 0x5A;
        ReadCtlReg(sli3->board, &value, offset);
        return value;
    };
    // The second of three registers cannot be written.
    WriteCtlReg(sli3->board, 0x77, 12);
    sim::injectFault({.board = sli3->board, .call = "WriteCtlReg", .skip = 1, .result = 1});
    EXPECT_EQ(SetPolledMode(sli3->board), MBX_REGISTER_WRITE_FAILED);
    EXPECT_EQ(readRegister(12), 0u);
    EXPECT_EQ(readRegister(20), 0u);
    EXPECT_EQ(KDL_SetDumpEnv(sli3->board, KDL_ENV_QUERY), KDL_ENV_ONLINE);

    // All registers can be written.
    EXPECT_EQ(SetPolledMode(sli3->board), 0);
    EXPECT_EQ(readRegister(0), 0xFFFFFFFF);
    EXPECT_EQ(readRegister(20), 0xFFFFu);
    EXPECT_EQ(KDL_SetDumpEnv(sli3->board, KDL_ENV_QUERY), KDL_ENV_ONLINE);
}
