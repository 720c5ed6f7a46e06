// CTest runs this file on a simulated host: --clock-speed 50
#include "rmapi/adapters/commands/Mailbox.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;
using Bytes = std::vector<uint8_t>;
using Words = std::vector<uint32_t>;

constexpr int SUCCESS = 0;
constexpr ErrorData NO_ERROR{0, 0};

// The functions of the driver library that send commands to older adapters, and to SLI-4 adapters.
constexpr char SLI3_CALL[] = "IssueMbox", SLI4_CALL[] = "KDL_IssueMboxWithRetryV2";

class MailboxCalls : public StartedAdapterTest {
protected:
    MailboxCalls() { gErrorData = NO_ERROR; }

    static bool isOnline(const sim::Port& port) { return KDL_SetDumpEnv(port->board, KDL_ENV_QUERY) == KDL_ENV_ONLINE; }

    const sim::Port& sli3 = port(PELLIX);
    const sim::Port& sli4 = port(DIREZOV_G6);
};

}  // namespace

TEST_F(MailboxCalls, RepeatsCommandOnlyIfMailboxOrDriverIsBusy)
{
    // If the mailbox or the driver is busy, IssueMboxWithRetry() sends the command 16 times, with pauses. For a busy
    // driver, it returns the result of the driver library, and for a busy mailbox the mailbox status.
    constexpr int DRIVER_RESULT = 5;  // what the driver library returns for each command
    constexpr uint32_t ONE_ATTEMPT = 1, ALL_ATTEMPTS = 16;
    constexpr milliseconds PAUSE{500};
    const struct {
        const char* title;
        uint32_t mailboxStatus;
        int expectedResult;
        uint32_t expectedAttempts;
    } rows[] = {
        {"too hot", MAILBOX_STATUS_OVERHEAT, RM_STATUS_ERROR_HBA_OVERHEAT, ONE_ATTEMPT},
        {"status without a meaning", 0xFB, -1, ONE_ATTEMPT},
        {"unknown command", 0x12, -1, ONE_ATTEMPT},
        {"hardware failure", MAILBOX_STATUS_HARD_FAILURE, MAILBOX_STATUS_HARD_FAILURE, ONE_ATTEMPT},
        {"timeout", MAILBOX_STATUS_TIMEOUT, MAILBOX_STATUS_TIMEOUT, ONE_ATTEMPT},
        {"mailbox busy", MAILBOX_STATUS_BUSY_RETRY, MAILBOX_STATUS_BUSY_RETRY, ALL_ATTEMPTS},
        {"driver busy", MAILBOX_STATUS_DRIVER_BUSY, DRIVER_RESULT, ALL_ATTEMPTS},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        sim::resetCallCounts();
        const int fault = sim::injectFault({.board = sli3->board,
                                            .call = SLI3_CALL,
                                            .times = sim::ALL_CALLS,
                                            .result = DRIVER_RESULT,
                                            .status = row.mailboxStatus});
        SliMailbox mailbox{};
        mailbox.command() = MBX_READ_XRI;
        constexpr int IN_SIZE = 8, OUT_SIZE = 36;
        // The clock of the simulated host runs faster, so the pauses do not delay the test.
        const auto start = Clock::now();
        EXPECT_EQ(IssueMboxWithRetry(sli3->board, &mailbox, IN_SIZE, OUT_SIZE), row.expectedResult);
        EXPECT_EQ(mailbox.status(), row.mailboxStatus);
        EXPECT_EQ(sim::callCount(sli3->board, SLI3_CALL, MBX_READ_XRI), row.expectedAttempts);
        if (row.expectedAttempts == ALL_ATTEMPTS) {
            EXPECT_GE(Clock::now() - start, ALL_ATTEMPTS * PAUSE);
        }
        sim::removeFault(fault);
    }
}

TEST_F(MailboxCalls, SucceedsAtSecondAttempt)
{
    // The first attempt fails, because the mailbox or the driver is busy. The second attempt reads the number of
    // exchanges, which is 1024 for each simulated adapter.
    constexpr uint16_t EXCHANGES = 1024;
    for (const uint32_t status : {MAILBOX_STATUS_BUSY_RETRY, MAILBOX_STATUS_DRIVER_BUSY}) {
        SCOPED_TRACE("mailbox status " + std::to_string(status));
        sim::injectFault({.board = sli3->board, .call = SLI3_CALL, .times = 1, .result = 1, .status = status});
        uint8_t reply[32];
        EXPECT_EQ(ReadXri(sli3->board, reply), SUCCESS);
        EXPECT_EQ(loadLe<uint16_t>(reply), EXCHANGES) << "the reply must come from the second attempt";
    }
    EXPECT_EQ(gErrorData.load(), NO_ERROR) << "only the last attempt counts, and it has succeeded";
}

TEST_F(MailboxCalls, RecordsEachFailure)
{
    // Each function below sends a command, which fails. Then gErrorData must contain the code of this command and its
    // mailbox status. The arguments after the board only have to be valid.
    alignas(4) uint8_t record[512] = {};
    const auto words = reinterpret_cast<uint32_t*>(record);
    SliMailbox mailbox;
    Sli4Mailbox mailbox4;

    // The driver library returns 2 for each command. Most functions for older adapters convert this result to -1. Most
    // functions for SLI-4 adapters return it unchanged.
    constexpr int DRIVER_RESULT = 2, FAILED = -1;
    const int older = sli3->board, newer = sli4->board;
    const struct {
        const char* function;
        uint8_t command;  // the code that the adapter receives
        int board;
        int expected;
        std::function<int()> call;
    } rows[] = {
        {"ReadNvparms", 0x02, older, FAILED, [&] { return ReadNvparms(older, words); }},
        {"InitLink", 0x05, older, FAILED, [&] { return InitLink(older, record); }},
        {"DownLink", 0x06, older, FAILED, [&] { return DownLink(older, nullptr); }},
        {"ConfigLink", 0x07, older, FAILED, [&] { return ConfigLink(older, words); }},
        {"PartSlim", 0x08, older, FAILED, [&] { return PartSlim(older, record); }},
        {"ConfigRing", 0x09, older, FAILED, [&] { return ConfigRing(older, record); }},
        {"ResetRing", 0x0A, older, FAILED, [&] { return ResetRing(older, nullptr); }},
        {"ReadConfig", 0x0B, older, FAILED, [&] { return ReadConfig(older, record); }},
        {"ReadRconfig", 0x0C, older, FAILED, [&] { return ReadRconfig(older, record); }},
        {"ReadXri", 0x10, older, FAILED, [&] { return ReadXri(older, record); }},
        {"ReadRev", 0x11, older, MBX_READ_FAILED, [&] { return ReadRev(older, &mailbox, 0); }},
        {"DumpMemory", 0x17, older, MBX_READ_FAILED, [&] { return DumpMemory(older, record, 0, 1); }},
        {"UpdateConfig", 0x1B, older, FAILED, [&] { return UpdateConfig(older, record, 4, 60, 60); }},
        {"DeleteLoadEntry", 0x1D, older, FAILED, [&] { return DeleteLoadEntry(older, record); }},
        {"ReadUla", 0x98, older, FAILED, [&] { return ReadUla(older, words); }},
        {"WriteUla", 0x98, older, FAILED, [&] { return WriteUla(older, words); }},
        {"ReadStatus", 0x0E, newer, DRIVER_RESULT, [&] { return ReadStatus(newer, record, 0); }},
        {"ReadLinkStatus", 0x12, newer, DRIVER_RESULT, [&] { return ReadLinkStatus(newer, record); }},
        // ResetPortStatistics() sends two commands. In each row, another one of them fails.
        {"ResetPortStatistics", 0x12, newer, DRIVER_RESULT, [&] { return ResetPortStatistics(newer); }},
        {"ResetPortStatistics", 0x0E, newer, DRIVER_RESULT, [&] { return ResetPortStatistics(newer); }},
        {"ReadRev4", 0x11, newer, MBX_READ_FAILED, [&] { return ReadRev4(newer, &mailbox4, 0); }},
        {"ReadForcedLinkSpeed", 0x0B, newer, DRIVER_RESULT, [&] { return ReadForcedLinkSpeed(newer, record); }},
        {"ReadConfig4", 0x0B, newer, DRIVER_RESULT, [&] { return ReadConfig4(newer, record); }},
        {"ReadTopology", 0x95, newer, RM_STATUS_ERROR, [&] { return ReadTopology(newer, record); }},
    };
    uint16_t mailboxStatus = 0x20;  // each call fails with a different status
    for (const auto& row : rows) {
        SCOPED_TRACE(row.function);
        ++mailboxStatus;
        sim::injectFault({.board = row.board,
                          .call = row.board == older ? SLI3_CALL : SLI4_CALL,
                          .command = row.command,
                          .result = DRIVER_RESULT,
                          .status = mailboxStatus});
        EXPECT_EQ(row.call(), row.expected);
        EXPECT_EQ(gErrorData.load(), (ErrorData{row.command, mailboxStatus}));
        EXPECT_TRUE(isOnline(row.board == older ? sli3 : sli4));
    }
}

TEST_F(MailboxCalls, SendsRecordsAndReadsThemBack)
{
    const int board = sli3->board;

    // Write the settings of the link with ConfigLink(), and read them with PartSlim(). The adapter does not use the
    // words 0 and 2 of the record.
    const uint32_t link[8] = {0x11111111, 0x12121212, 0x13131313, 0x14141414,
                              0x15151515, 0x16161616, 0x17171717, 0x18181818};
    ASSERT_EQ(ConfigLink(board, link), SUCCESS);
    uint32_t readLink[10];
    ASSERT_EQ(PartSlim(board, reinterpret_cast<uint8_t*>(readLink)), SUCCESS);
    EXPECT_EQ(Words(std::begin(readLink), std::end(readLink)),
              (Words{0, link[1], 0, link[3], link[4], link[5], link[6], link[7], 0, 0}));

    // Write and read the settings of a ring. In the bytes 0 and 3, only the lower 4 and 2 bits have a meaning.
    const uint8_t ring[8] = {0xF2, 0x21, 0x22, 0xFE, 0x31, 0x32, 0x33, 0x34};
    ASSERT_EQ(ConfigRing(board, ring), SUCCESS);
    uint8_t readRing[48];
    ASSERT_EQ(ReadRconfig(board, readRing), SUCCESS);
    EXPECT_EQ(Bytes(readRing, readRing + sizeof ring), (Bytes{0x02, 0x21, 0x22, 0x02, 0x31, 0x32, 0x33, 0x34}));

    // Write and read the locally administered address.
    const uint32_t address[2] = {0x02D0F0AA, 0xBBCC};
    ASSERT_EQ(WriteUla(board, address), SUCCESS);
    uint32_t readAddress[2];
    ASSERT_EQ(ReadUla(board, readAddress), SUCCESS);
    EXPECT_EQ(Words(std::begin(readAddress), std::end(readAddress)), Words(std::begin(address), std::end(address)));

    EXPECT_EQ(DownLink(board, nullptr), SUCCESS);
    EXPECT_EQ(sli3->link, sim::LinkState::Down);
    EXPECT_EQ(InitLink(board, ring), SUCCESS);  // the contents of the record do not matter here
    EXPECT_EQ(sli3->link, sim::LinkState::Up);
}

TEST_F(MailboxCalls, ReadsConfigurationAndRevisionAndDeletesProgram)
{
    // The configuration contains the largest numbers of logins and exchanges.
    constexpr size_t LOGINS = 4, EXCHANGES = 6;  // offsets in the reply
    uint8_t config[44];
    ASSERT_EQ(ReadConfig(sli3->board, config), SUCCESS);
    EXPECT_EQ(loadLe<uint16_t>(config + LOGINS), 512);
    EXPECT_EQ(loadLe<uint16_t>(config + EXCHANGES), 1024);

    // An older adapter reports its revision in two forms. Byte 7 of the reply contains flags. The flag 0x04 is set only
    // in the form for SLI-3.
    constexpr int SLI2_FORM = 0, SLI3_FORM = 1;
    constexpr size_t FORM = 7;
    SliMailbox revision;
    ASSERT_EQ(ReadRev(sli3->board, &revision, SLI2_FORM), SUCCESS);
    EXPECT_EQ(revision.bytes[FORM], 0x40);
    ASSERT_EQ(ReadRev(sli3->board, &revision, SLI3_FORM), SUCCESS);
    EXPECT_EQ(revision.bytes[FORM], 0x44);

    // The revision of an SLI-4 adapter contains the version of its firmware as a text.
    constexpr size_t VERSION = 36;
    Sli4Mailbox revision4;
    ASSERT_EQ(ReadRev4(sli4->board, &revision4, 0), SUCCESS);
    EXPECT_STREQ(reinterpret_cast<char*>(revision4.bytes + VERSION), sli4->firmwareVersion);

    // The firmware is deleted from the flash, but runs until the next restart. Its id consists of word 8 of the
    // revision and, in simulated adapters, of its position in the flash.
    constexpr size_t FIRMWARE = 8;
    constexpr uint32_t FIRST_POSITION = 1;
    const uint32_t firmwareId[2] = {revision.word(FIRMWARE), FIRST_POSITION};
    EXPECT_NE(firmwareId[0], 0u);
    EXPECT_EQ(DeleteLoadEntry(sli3->board, reinterpret_cast<const uint8_t*>(firmwareId)), SUCCESS);
    ASSERT_EQ(ReadRev(sli3->board, &revision, SLI3_FORM), SUCCESS);
    EXPECT_EQ(revision.word(FIRMWARE), firmwareId[0]) << "the firmware must still run";

    // It cannot be deleted again.
    EXPECT_NE(DeleteLoadEntry(sli3->board, reinterpret_cast<const uint8_t*>(firmwareId)), SUCCESS)
        << "the flash must not contain the firmware any more";
}

TEST_F(MailboxCalls, ReadsAndResetsCounters)
{
    // Two commands read counters: ReadStatus() and ReadLinkStatus(). The test checks one counter of each reply, at
    // these offsets.
    constexpr size_t STATUS_COUNTER = 24, LINK_COUNTER = 28;
    constexpr int KEEP_COUNTERS = 0;
    for (const sim::Port* port : {&sli3, &sli4}) {
        SCOPED_TRACE((*port)->model);
        const int board = (*port)->board;

        // The first counter of a simulated port is 1001 for the port with the index 0, 2001 for the next port, and so
        // on. Each further counter is larger by 1.
        const uint32_t base = static_cast<uint32_t>(port->index() + 1) * 1000;
        uint8_t status[48], link[92];
        ASSERT_EQ(ReadStatus(board, status, KEEP_COUNTERS), SUCCESS);
        ASSERT_EQ(ReadLinkStatus(board, link), SUCCESS);
        EXPECT_EQ(loadLe<uint32_t>(status + STATUS_COUNTER), base + 1);
        EXPECT_EQ(loadLe<uint32_t>(link + LINK_COUNTER), base + 7);

        // Only SLI-4 adapters can reset the counters of the link.
        ASSERT_EQ(ResetPortStatistics(board), SUCCESS);
        ASSERT_EQ(ReadStatus(board, status, KEEP_COUNTERS), SUCCESS);
        ASSERT_EQ(ReadLinkStatus(board, link), SUCCESS);
        EXPECT_EQ(loadLe<uint32_t>(status + STATUS_COUNTER), 0u);
        EXPECT_EQ(loadLe<uint32_t>(link + LINK_COUNTER), port == &sli4 ? 0u : base + 7);
    }

    // The driver library has different functions for older adapters and for SLI-4 adapters. Each of the two adapters
    // must have received its commands only through the right function.
    EXPECT_EQ(sim::callCount(sli4->board, SLI3_CALL), 0u);
    EXPECT_EQ(sim::callCount(sli3->board, SLI4_CALL), 0u);
}

TEST_F(MailboxCalls, RejectsSli4CommandsForOlderAdapters)
{
    // Only SLI-4 adapters support these three commands.
    uint8_t record[252];
    for (int (*read)(int, uint8_t*) : {ReadForcedLinkSpeed, ReadConfig4, ReadTopology}) {
        EXPECT_EQ(read(sli3->board, record), RM_STATUS_ERROR);
        EXPECT_EQ(read(sli4->board, record), RM_STATUS_OK);
    }
    EXPECT_EQ(sim::callCount(sli3->board, SLI3_CALL) + sim::callCount(sli3->board, SLI4_CALL), 0u)
        << "the older adapter must not receive any command";

    // The speed of an FCoE port cannot be forced.
    EXPECT_EQ(ReadForcedLinkSpeed(port(DIREZOV_FCOE)->board, record), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(MailboxCalls, ConvertsFailuresOfReadTopology)
{
    // ReadTopology() converts the result of the driver library to a status code for users.
    constexpr int WITHOUT_MEANING = 251;
    constexpr struct {
        int driverResult, expected;
    } ROWS[] = {
        {MAILBOX_STATUS_HARD_FAILURE, RM_STATUS_ERROR_MAILBOX_FAILED},
        {MAILBOX_STATUS_TIMEOUT, RM_STATUS_ERROR_RESPONSE_TIMEOUT},
        {MAILBOX_STATUS_OVERHEAT, RM_STATUS_ERROR_HBA_OVERHEAT},
        {MAILBOX_STATUS_BUSY_RETRY, RM_STATUS_ERROR_MAILBOX_BUSY},
        {MAILBOX_STATUS_DRIVER_BUSY, RM_STATUS_ERROR_MAILBOX_BUSY},
        {KDL_OVERHEATED, RM_STATUS_ERROR_HBA_OVERHEAT},
        {KDL_MAILBOX_FAILED, RM_STATUS_ERROR},
        {WITHOUT_MEANING, RM_STATUS_ERROR},
    };
    for (const auto& row : ROWS) {
        SCOPED_TRACE("driver result " + std::to_string(row.driverResult));
        sim::injectFault({.board = sli4->board, .command = MBX_READ_TOPOLOGY, .result = row.driverResult});
        uint8_t record[52];
        EXPECT_EQ(ReadTopology(sli4->board, record), row.expected);
    }
}

TEST_F(MailboxCalls, ReadsMemoryInWholeWords)
{
    constexpr uint32_t ADDRESS = 0x1000, UNCHANGED = 0x5A5A5A5A;
    const uint32_t content[] = {0x11223344, 0x55667788};
    sli3.writeBlob("memory/00001000", content, sizeof content);

    // The test requests two words. Their address is not a multiple of 4, so it is rounded down. The third word of the
    // buffer must not change.
    uint32_t words[59] = {0, 0, UNCHANGED};  // also large enough for the limit below
    EXPECT_EQ(DumpMemory(sli3->board, words, ADDRESS + 3, 2), SUCCESS);
    EXPECT_EQ(Words(words, words + 3), (Words{content[0], content[1], UNCHANGED}));

    // One command can read at most 58 words.
    EXPECT_EQ(DumpMemory(sli3->board, words, ADDRESS, 58), SUCCESS);
    EXPECT_EQ(DumpMemory(sli3->board, words, ADDRESS, 59), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(MailboxCalls, WritesRegionsUpToMailboxSize)
{
    // A mailbox of 256 bytes contains a header of 20 bytes, and the data.
    constexpr uint16_t REGION = 8, MAX_LENGTH = 256 - 20, TOO_LONG = MAX_LENGTH + 1;
    Bytes region(TOO_LONG);
    std::generate(region.begin(), region.end(), [n = 0]() mutable { return static_cast<uint8_t>(++n); });

    // The driver is busy once, so the command is sent again. The second command must also contain all data.
    sim::injectFault({.board = sli3->board, .call = SLI3_CALL, .result = 1, .status = MAILBOX_STATUS_DRIVER_BUSY});
    ASSERT_EQ(UpdateConfig(sli3->board, region.data(), REGION, MAX_LENGTH, MAX_LENGTH), SUCCESS);
    Bytes stored(256);
    auto length = uint32_t(stored.size());
    ASSERT_EQ(KDL_IssueDumpMBox(sli3->board, KDL_DUMP_REGION, 0, REGION, 0, stored.data(), &length), SUCCESS);
    stored.resize(MAX_LENGTH);
    EXPECT_EQ(stored, Bytes(region.begin(), region.begin() + MAX_LENGTH));

    EXPECT_EQ(UpdateConfig(sli3->board, region.data(), REGION, TOO_LONG, TOO_LONG), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(MailboxCalls, ReportsHowFarAdapterHasStarted)
{
    constexpr int NO_MAILBOX = 1, NO_FIRMWARE = 3;
    constexpr uint32_t ALL_ATTEMPTS = 500;  // how often GetAdapterState() reads the register
    constexpr char READ_REGISTER[] = "ReadCtlReg";
    const int board = sli3->board;
    EXPECT_EQ(GetAdapterState(board), ADAPTER_READY);

    // GetAdapterState() reads the status register until the mailbox is ready, and then until the firmware is ready.
    // With the faults below, the register can be read, but reports that nothing is ready.

    // Only the first read has no fault. So the mailbox is ready, but the firmware is not.
    sim::injectFault({.board = board, .call = READ_REGISTER, .skip = 1, .times = ALL_ATTEMPTS, .result = 0});
    EXPECT_EQ(GetAdapterState(board), NO_FIRMWARE);

    // All reads have the fault. So the mailbox is not ready.
    sim::injectFault({.board = board, .call = READ_REGISTER, .times = ALL_ATTEMPTS, .result = 0});
    EXPECT_EQ(GetAdapterState(board), NO_MAILBOX);

    // The register cannot be read.
    sim::injectFault({.board = board, .call = READ_REGISTER, .result = 1});
    EXPECT_EQ(GetAdapterState(board), MBX_REGISTER_READ_FAILED);

    // The memory contains the error of the self test, its details, and in byte 3 whether the test has failed. The error
    // 0x32 stands for two errors: 7 and 8.
    const struct {
        const char* title;
        uint8_t memory[4];
        int expected;
    } selfTests[] = {
        {"error 0x32 with details 2", {0x32, 2, 0, 1}, MBX_SELF_TEST_FAILED | 8},
        {"error 0x32 without details", {0x32, 0, 0, 1}, MBX_SELF_TEST_FAILED | 7},
        {"any other error", {0x11, 2, 0, 1}, MBX_SELF_TEST_FAILED | 0x11},
        {"passed", {0x32, 2, 0, 0}, ADAPTER_READY},
    };
    for (const auto& row : selfTests) {
        SCOPED_TRACE(row.title);
        sli3.writeBlob("memory/000000a4", row.memory, sizeof row.memory);
        EXPECT_EQ(GetAdapterState(board), row.expected);
    }
    sim::injectFault({.board = board, .call = "ReadMem", .result = 1});
    EXPECT_EQ(GetAdapterState(board), MBX_MEMORY_READ_FAILED);
}

TEST_F(MailboxCalls, ReturnsAdapterToDriverAfterSettingPolledMode)
{
    // SetPolledMode() takes the adapter away from the driver, writes these three registers in this order, and returns
    // the adapter to the driver.
    constexpr uint32_t FIRST = 12, SECOND = 0, THIRD = 20;
    const auto readRegister = [&](uint32_t offset) {
        uint32_t value = 0x5A;
        ReadCtlReg(sli3->board, &value, offset);
        return value;
    };

    // The second register cannot be written. So the function writes only the first one, which changes from 0x77 to 0.
    // The third one still contains 0.
    WriteCtlReg(sli3->board, 0x77, FIRST);
    sim::injectFault({.board = sli3->board, .call = "WriteCtlReg", .skip = 1, .result = 1});
    EXPECT_EQ(SetPolledMode(sli3->board), MBX_REGISTER_WRITE_FAILED);
    EXPECT_EQ(readRegister(FIRST), 0u);
    EXPECT_EQ(readRegister(THIRD), 0u);
    EXPECT_TRUE(isOnline(sli3));

    // All registers can be written.
    EXPECT_EQ(SetPolledMode(sli3->board), SUCCESS);
    EXPECT_EQ(readRegister(SECOND), 0xFFFFFFFF);
    EXPECT_EQ(readRegister(THIRD), 0xFFFFu);
    EXPECT_TRUE(isOnline(sli3));
}
