// run: simhost --scenario diagnostics.scn --speed 50
//
// Some mailbox commands are repeated by the driver library while the adapter is busy. This test checks the contents of
// these commands, and how often and after which pause they are repeated. For that, the linker replaces the two
// functions that send them by the functions __wrap_... below (option --wrap).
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

static std::mutex sentCommandsLock;
static std::vector<std::string> sentCommands;

// Appends a mailbox to sentCommands, in the format that the test below describes. The text ends with the last word that
// is not 0.
static void recordCommand(const void* mailbox, uint32_t sentWords, uint32_t returnedWords, uint32_t retries,
                          uint32_t pauseMs)
{
    SliMailbox copy{};
    memcpy(copy.bytes, mailbox, std::min(sentWords * sizeof(uint32_t), sizeof copy.bytes));
    if (copy.command() == MBX_BUS_LOOPBACK)
        for (const size_t addressWord : {3, 4, 6, 7})  // the addresses of the buffers differ in each run
            copy.setWord(addressWord, 0);

    std::string text = std::to_string(retries) + "x" + std::to_string(pauseMs) + " " + std::to_string(sentWords) + "/" +
                       std::to_string(returnedWords) + ":";
    size_t usedWords = std::size(copy.bytes) / sizeof(uint32_t);
    while (usedWords > 0 && copy.word(usedWords - 1) == 0)
        --usedWords;
    for (size_t word = 0; word < usedWords; ++word)
        text += " " + hexText(copy.bytes + word * sizeof(uint32_t), sizeof(uint32_t));

    const std::lock_guard lock(sentCommandsLock);
    sentCommands.push_back(text);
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
    constexpr HBA_NAME WWPN = {{0x10, 1, 2, 3, 4, 5, 6, 7}}, WWNN = {{0x20, 1, 2, 3, 4, 5, 6, 7}};
    constexpr KekEntry KEY = {.parameters = {1, 2, 3, 4, 5, 6, 7, 8}, .key = {0xAA, 0xBB}, .idLength = 3, .id = "ABC"};
    const int sli3Board = port(0xF100)->board, sli4Board = port(0xE300)->board;
    uint32_t word = 0;  // receives a number, or contains a buffer size
    uint8_t state = 0, buffer[KEY_ID_SIZE];
    rm_diag_results results{};

    // Both names, as SLI-3 and SLI-4 adapters expect them
    const std::string sli3Names = " 03020110 07060504 03020120 07060504";
    const std::string sli4Names = " 10010203 04050607 20010203 04050607";

    const struct {
        const char* name;
        std::function<void()> sendCommands;
        // One text for each command: "RETRIESxPAUSE SENT/RETURNED: WORDS". The pause is in ms, SENT and RETURNED are
        // numbers of words.
        std::vector<std::string> expected;
    } rows[] = {
        {.name = "temperature",
         .sendCommands = [&] { GetBoardTemp(sli3Board, &word); },
         .expected = {"3x300 32/32: 00170000 14000000 40100000 00000000 05000000"}},
        {.name = "temperature, SLI-4",
         .sendCommands = [&] { GetBoardTemp(sli4Board, &word); },
         .expected = {"3x300 64/64: 00170000 04000000 40100000"}},
        {.name = "product data, into a buffer that is too small",
         .sendCommands =
             [&] {
                 word = 116;
                 GetFRUVPD(sli3Board, buffer, &word);
             },
         .expected = {"1x100 32/32: 00350000 74000000", "1x100 32/32: 00350000 74000000 74000000"}},
        {.name = "names in flash",
         .sendCommands = [&] { ChangeAdapterWWN(sli3Board, WWPN, WWNN, RIZ_WRITE_WWN_NON_VOLATILE); },
         .expected = {"10x500 32/32: 00020000 ffffffff ffffffff ffffffff",
                      "10x6000 32/32: 00030000 ffffffff ffffffff ffffffff 00000000" + sli3Names}},
        {.name = "names in flash, SLI-4",
         .sendCommands = [&] { ChangeAdapterWWN(sli4Board, WWPN, WWNN, RIZ_WRITE_WWN_NON_VOLATILE); },
         .expected = {"10x100 64/64: 00020000",
                      "10x100 64/64: 00030000 00000000 00000000 00000000 00000000" + sli4Names}},
        {.name = "volatile names",
         .sendCommands = [&] { ChangeAdapterWWN(sli3Board, WWPN, WWNN, RIZ_WRITE_WWN_VOLATILE); },
         .expected = {"10x500 32/32: 00020000 ffffffff ffffffff ffffffff", "10x6000 32/32: 011a0000 01000000",
                      "10x6000 32/32: 01320000 ffffffff ffffffff ffffffff 00000000" + sli3Names}},
        {.name = "volatile names, SLI-4",
         .sendCommands = [&] { ChangeAdapterWWN(sli4Board, WWPN, WWNN, RIZ_WRITE_WWN_VOLATILE); },
         .expected = {"10x100 64/64: 00020000",
                      "10x100 64/64: 00320000 00000000 00000000 00000000 00000000" + sli4Names}},
        {.name = "self test",
         .sendCommands = [&] { Diag_RunPostTest(sli3Board, &results); },
         .expected = {"10x100 32/32: 011a0000"}},
        {.name = "PCI loopback",
         .sendCommands =
             [&] { Diag_RunPCILoopbackTest(sli3Board, 1, CONTINUE_ON_ERROR, &results, FINITE, DEFAULT_PATTERN); },
         .expected = {"3x300 32/32: 00840000 00000000 00040000 00000000 00000000 00040000"}},
        {.name = "PCI loopback, SLI-4",
         .sendCommands =
             [&] { Diag_RunPCILoopbackTest(sli4Board, 1, CONTINUE_ON_ERROR, &results, FINITE, DEFAULT_PATTERN); },
         .expected = {"3x300 64/64: 00840000 00000000 00040000 00000000 00000000 00040000"}},
        {.name = "read the beacon",
         .sendCommands = [&] { Diag_GetBeaconState(sli3Board, &state); },
         .expected = {"1x100 32/32: 012a0000"}},
        {.name = "switch the beacon on",
         .sendCommands = [&] { Diag_SetBeaconState(sli3Board, RM_BEACON_ON, 0); },
         .expected = {"1x100 32/32: 012a0000 01000000 01000000"}},
        {.name = "set the key for signed firmware",
         .sendCommands = [&] { SetDownloadKek(uint32_t(sli3Board), &KEY); },
         .expected = {"10x6000 31/124: 00f90000 0000000d 20020100 28020300 08070605 04030201 aabb0000 00000000 "
                      "00000000 00000000 00000000 00000000 00000000 00000000 00000000 00000000 00434241"}},
        {.name = "read the id of the key",
         .sendCommands =
             [&] {
                 word = sizeof buffer;
                 GetDownloadKekId(uint32_t(sli3Board), reinterpret_cast<char*>(buffer), &word);
             },
         .expected = {"10x6000 31/124: 00f90000 0000000c"}},
        {.name = "delete all keys",
         .sendCommands = [&] { ZeroizeSecurityData(uint32_t(sli3Board)); },
         .expected = {"0x6000 32/32: 00f90000 00000005"}},
    };
    for (const auto& row : rows) {
        sentCommands.clear();
        row.sendCommands();
        EXPECT_EQ(sentCommands, row.expected) << row.name;
    }
}
