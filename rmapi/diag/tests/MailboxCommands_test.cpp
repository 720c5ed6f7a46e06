// CTest runs this file on a simulated host: --scenario diagnostics.scn --clock-speed 50
//
// This test checks the contents, the retries and the pauses of repeated mailbox commands. For that, the linker replaces
// the two functions that send them by the functions __wrap_... below (option --wrap).
#include "common/HexText.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/diag/Runs.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "rmapi/firmware/Keys.h"

extern "C" {
int __real_KDL_IssueMboxWithRetry(int board, void* mailbox, uint32_t in, uint32_t out, uint32_t retries,
                                  uint32_t delay);
int __real_KDL_IssueMboxWithRetryV2(int board, void* mailbox, uint32_t words, uint32_t retries, uint32_t delay);
}

// A mailbox command that was sent to the driver library. A mailbox consists of 32-bit words.
struct SentCommand {
    uint32_t retries;  // the number of retries while the adapter is busy
    uint32_t pauseMs;  // the pause before each retry
    uint32_t sentWords;
    uint32_t returnedWords;
    std::string mailbox;  // the bytes of each word in hexadecimal digits, up to the last word that is not 0

    bool operator==(const SentCommand&) const = default;
};

static void PrintTo(const SentCommand& command, std::ostream* out)
{
    *out << command.retries << " retries after " << command.pauseMs << " ms, " << command.sentWords << " words sent, "
         << command.returnedWords << " words returned, mailbox " << command.mailbox;
}

static std::mutex sentCommandsLock;
static std::vector<SentCommand> sentCommands;

static void recordCommand(const void* mailbox, uint32_t sentWords, uint32_t returnedWords, uint32_t retries,
                          uint32_t pauseMs)
{
    SliMailbox copy{};
    memcpy(copy.bytes, mailbox, std::min(sentWords * sizeof(uint32_t), sizeof copy.bytes));

    // These words of a PCI loopback contain the addresses of its buffers, which are different in each run.
    if (copy.command() == MBX_BUS_LOOPBACK)
        for (const size_t addressWord : {3, 4, 6, 7})
            copy.setWord(addressWord, 0);

    // The text of the mailbox ends after the last word that is not 0.
    size_t usedWords = std::size(copy.bytes) / sizeof(uint32_t);
    while (usedWords > 0 && copy.word(usedWords - 1) == 0)
        --usedWords;
    std::string text;
    for (size_t word = 0; word < usedWords; ++word)
        text += (word == 0 ? "" : " ") + hexText(copy.bytes + word * sizeof(uint32_t), sizeof(uint32_t));

    const std::lock_guard lock(sentCommandsLock);
    sentCommands.push_back({retries, pauseMs, sentWords, returnedWords, text});
}

extern "C" int __wrap_KDL_IssueMboxWithRetry(int board, void* mailbox, uint32_t in, uint32_t out, uint32_t retries,
                                             uint32_t delay)
{
    recordCommand(mailbox, in, out, retries, delay);
    return __real_KDL_IssueMboxWithRetry(board, mailbox, in, out, retries, delay);
}

extern "C" int __wrap_KDL_IssueMboxWithRetryV2(int board, void* mailbox, uint32_t words, uint32_t retries,
                                               uint32_t delay)
{
    recordCommand(mailbox, words, words, retries, delay);
    return __real_KDL_IssueMboxWithRetryV2(board, mailbox, words, retries, delay);
}

using MailboxCommands = DiagTest;

TEST_F(MailboxCommands, HaveFormatThatAdaptersExpect)
{
    // The functions __wrap_... above store the commands of each row in sentCommands.
    constexpr HBA_NAME WWPN = {{0x10, 1, 2, 3, 4, 5, 6, 7}}, WWNN = {{0x20, 1, 2, 3, 4, 5, 6, 7}};
    constexpr KekEntry KEY = {.parameters = {1, 2, 3, 4, 5, 6, 7, 8}, .key = {0xAA, 0xBB}, .idLength = 3, .id = "ABC"};
    const int sli3Board = port(PELLIX)->board, sli4Board = port(DIREZOV_G6)->board;
    uint32_t word = 0;  // receives a number, or contains a buffer size
    uint8_t state = 0, buffer[KEY_ID_SIZE];
    rm_diag_results results{};

    // While the adapter is busy, the library sends a command again after a pause.
    struct Repetition {
        uint32_t retries, pauseMs;
    };
    // These functions create an expected command. The sizes of its request and its reply depend on the adapter.
    const auto sli3Command = [](Repetition repetition, const std::string& mailbox) {
        return SentCommand{.retries = repetition.retries,
                           .pauseMs = repetition.pauseMs,
                           .sentWords = 32,
                           .returnedWords = 32,
                           .mailbox = mailbox};
    };
    const auto sli4Command = [](Repetition repetition, const std::string& mailbox) {
        return SentCommand{.retries = repetition.retries,
                           .pauseMs = repetition.pauseMs,
                           .sentWords = 64,
                           .returnedWords = 64,
                           .mailbox = mailbox};
    };
    // The commands for keys have a reply that is much longer than a mailbox.
    const auto keyCommand = [](Repetition repetition, const std::string& mailbox) {
        return SentCommand{.retries = repetition.retries,
                           .pauseMs = repetition.pauseMs,
                           .sentWords = 31,
                           .returnedWords = 124,
                           .mailbox = mailbox};
    };

    // The second byte of a mailbox is the number of the command. The first byte is 01 if the adapter must own the
    // mailbox. Numbers in the other words begin with their lowest byte.
    const std::string READ_NAMES = "00020000", WRITE_NAMES = "00030000", READ_MEMORY = "00170000", RESTART = "011a0000",
                      BEACON = "012a0000", WRITE_VOLATILE_NAMES = "01320000", WRITE_VOLATILE_NAMES_SLI4 = "00320000",
                      READ_PRODUCT_DATA = "00350000", PCI_LOOPBACK = "00840000", SECURITY = "00f90000";

    // The WWPN and the WWNN from above: SLI-3 adapters expect the bytes of each word in reverse order.
    const std::string SLI3_NAMES = " 03020110 07060504 03020120 07060504";
    const std::string SLI4_NAMES = " 10010203 04050607 20010203 04050607";
    // Three words without data. In the format for SLI-3 adapters, all their bits are set.
    const std::string ALL_BITS = " ffffffff ffffffff ffffffff";
    const std::string FOUR_ZEROS = " 00000000 00000000 00000000 00000000";

    // Returns the words of a command that contain KEY. The parameters and the id are in reverse order.
    const auto formatKey = [&] {
        const std::string format = " 20020100 2802", idLength = "0300", parameters = " 08070605 04030201";
        const std::string keyBytes = " aabb0000 00000000" + FOUR_ZEROS + FOUR_ZEROS, id = " 00434241";
        return format + idLength + parameters + keyBytes + id;
    };

    const struct {
        const char* name;
        std::function<void()> sendCommands;
        std::vector<SentCommand> expected;
    } rows[] = {
        // Word 1 begins with 14 (SLI-3) or 04 (SLI-4) if a sensor is read. Word 2 selects the sensor. SLI-3 adapters
        // need the number of words in word 4.
        {.name = "read the temperature",
         .sendCommands = [&] { GetBoardTemp(sli3Board, &word); },
         .expected = {sli3Command({.retries = 3, .pauseMs = 300},
                                  READ_MEMORY + " 14000000 40100000 00000000 05000000")}},
        {.name = "read the temperature, SLI-4",
         .sendCommands = [&] { GetBoardTemp(sli4Board, &word); },
         .expected = {sli4Command({.retries = 3, .pauseMs = 300}, READ_MEMORY + " 04000000 40100000")}},

        // Each command reads 116 bytes (hexadecimal 74) from the offset in word 2. The library notices only after the
        // second command that the buffer is full.
        {.name = "read product data into a buffer that is too small",
         .sendCommands =
             [&] {
                 word = 116;
                 GetFRUVPD(sli3Board, buffer, &word);
             },
         .expected = {sli3Command({.retries = 1, .pauseMs = 100}, READ_PRODUCT_DATA + " 74000000"),
                      sli3Command({.retries = 1, .pauseMs = 100}, READ_PRODUCT_DATA + " 74000000 74000000")}},

        // The names are read first, because the same mailbox is then written back with the new names.
        {.name = "change the names in flash",
         .sendCommands = [&] { ChangeAdapterWWN(sli3Board, WWPN, WWNN, RIZ_WRITE_WWN_NON_VOLATILE); },
         .expected = {sli3Command({.retries = 10, .pauseMs = 500}, READ_NAMES + ALL_BITS),
                      sli3Command({.retries = 10, .pauseMs = 6000},
                                  WRITE_NAMES + ALL_BITS + " 00000000" + SLI3_NAMES)}},
        {.name = "change the names in flash, SLI-4",
         .sendCommands = [&] { ChangeAdapterWWN(sli4Board, WWPN, WWNN, RIZ_WRITE_WWN_NON_VOLATILE); },
         .expected = {sli4Command({.retries = 10, .pauseMs = 100}, READ_NAMES),
                      sli4Command({.retries = 10, .pauseMs = 100}, WRITE_NAMES + FOUR_ZEROS + SLI4_NAMES)}},
        // SLI-3 adapters need a restart between the two commands if the names are volatile.
        {.name = "change the volatile names",
         .sendCommands = [&] { ChangeAdapterWWN(sli3Board, WWPN, WWNN, RIZ_WRITE_WWN_VOLATILE); },
         .expected = {sli3Command({.retries = 10, .pauseMs = 500}, READ_NAMES + ALL_BITS),
                      sli3Command({.retries = 10, .pauseMs = 6000}, RESTART + " 01000000"),  // without a self test
                      sli3Command({.retries = 10, .pauseMs = 6000},
                                  WRITE_VOLATILE_NAMES + ALL_BITS + " 00000000" + SLI3_NAMES)}},
        {.name = "change the volatile names, SLI-4",
         .sendCommands = [&] { ChangeAdapterWWN(sli4Board, WWPN, WWNN, RIZ_WRITE_WWN_VOLATILE); },
         .expected = {sli4Command({.retries = 10, .pauseMs = 100}, READ_NAMES),
                      sli4Command({.retries = 10, .pauseMs = 100},
                                  WRITE_VOLATILE_NAMES_SLI4 + FOUR_ZEROS + SLI4_NAMES)}},

        // The adapter tests itself when it restarts.
        {.name = "run a self test",
         .sendCommands = [&] { Diag_RunPostTest(sli3Board, &results); },
         .expected = {sli3Command({.retries = 10, .pauseMs = 100}, RESTART)}},

        // Words 2 and 5 contain the sizes of the two buffers, 1024 bytes each. The addresses of the buffers are
        // replaced by 0, because they differ in each run.
        {.name = "run a PCI loopback",
         .sendCommands =
             [&] {
                 Diag_RunPCILoopbackTest(sli3Board, ONE_CYCLE, CONTINUE_ON_ERROR, &results, FINITE, DEFAULT_PATTERN);
             },
         .expected = {sli3Command({.retries = 3, .pauseMs = 300},
                                  PCI_LOOPBACK + " 00000000 00040000 00000000 00000000 00040000")}},
        {.name = "run a PCI loopback, SLI-4",
         .sendCommands =
             [&] {
                 Diag_RunPCILoopbackTest(sli4Board, ONE_CYCLE, CONTINUE_ON_ERROR, &results, FINITE, DEFAULT_PATTERN);
             },
         .expected = {sli4Command({.retries = 3, .pauseMs = 300},
                                  PCI_LOOPBACK + " 00000000 00040000 00000000 00000000 00040000")}},

        // Word 1 says whether the beacon is changed, and word 2 whether it is on.
        {.name = "read the beacon",
         .sendCommands = [&] { Diag_GetBeaconState(sli3Board, &state); },
         .expected = {sli3Command({.retries = 1, .pauseMs = 100}, BEACON)}},
        {.name = "switch the beacon on",
         .sendCommands = [&] { Diag_SetBeaconState(sli3Board, RM_BEACON_ON, 0); },
         .expected = {sli3Command({.retries = 1, .pauseMs = 100}, BEACON + " 01000000 01000000")}},

        // The last byte of word 1 selects the security function.
        {.name = "set the key for signed firmware",
         .sendCommands = [&] { SetDownloadKek(uint32_t(sli3Board), &KEY); },
         .expected = {keyCommand({.retries = 10, .pauseMs = 6000}, SECURITY + " 0000000d" + formatKey())}},
        {.name = "read the id of the key",
         .sendCommands =
             [&] {
                 word = sizeof buffer;
                 GetDownloadKekId(uint32_t(sli3Board), reinterpret_cast<char*>(buffer), &word);
             },
         .expected = {keyCommand({.retries = 10, .pauseMs = 6000}, SECURITY + " 0000000c")}},
        {.name = "delete all keys",
         .sendCommands = [&] { ZeroizeSecurityData(uint32_t(sli3Board)); },
         .expected = {sli3Command({.retries = 0, .pauseMs = 6000}, SECURITY + " 00000005")}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        sentCommands.clear();
        row.sendCommands();
        EXPECT_EQ(sentCommands, row.expected);
    }
}
