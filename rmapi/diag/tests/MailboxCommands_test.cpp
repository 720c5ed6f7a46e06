// run: simhost --scenario diagnostics.scn --speed 50
// The mailboxes that are left to the driver library to repeat: what is sent of each, how often and after which pause.
// The link hands both calls to this file.
#include "common/HexText.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/diag/Bodies.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "rmapi/firmware/Keys.h"

extern "C" {
int __real_KDL_IssueMboxWithRetry(int board, void* mailbox, uint32_t in, uint32_t out, uint32_t retries,
                                  uint32_t delay);
int __real_KDL_IssueMboxWithRetryV2(int board, void* mailbox, uint32_t words, uint32_t retries, uint32_t delay);
}

static std::mutex guard;
static std::vector<std::string> sent;

// The words up to the last that is not 0. Where the buffers of a loopback lie is left out.
static void note(const void* mailbox, uint32_t in, uint32_t out, uint32_t retries, uint32_t delay)
{
    SliMailbox copy{};
    memcpy(copy.bytes, mailbox, std::min(in * sizeof(uint32_t), sizeof copy.bytes));
    if (copy.command() == MBX_BUS_LOOPBACK)
        for (const size_t word : {3, 4, 6, 7})
            copy.setWord(word, 0);
    std::string text = std::to_string(retries) + "x" + std::to_string(delay) + " " + std::to_string(in) + "/" +
                       std::to_string(out) + ":";
    size_t count = std::size(copy.bytes) / sizeof(uint32_t);
    while (count && copy.word(count - 1) == 0)
        --count;
    for (size_t word = 0; word < count; ++word)
        text += " " + hexText(copy.bytes + word * sizeof(uint32_t), sizeof(uint32_t));
    const std::lock_guard lock(guard);
    sent.push_back(text);
}

extern "C" int __wrap_KDL_IssueMboxWithRetry(int board, void* mailbox, uint32_t in, uint32_t out, uint32_t retries,
                                             uint32_t delay)
{
    note(mailbox, in, out, retries, delay);
    return __real_KDL_IssueMboxWithRetry(board, mailbox, in, out, retries, delay);
}

extern "C" int __wrap_KDL_IssueMboxWithRetryV2(int board, void* mailbox, uint32_t words, uint32_t retries,
                                               uint32_t delay)
{
    note(mailbox, words, words, retries, delay);
    return __real_KDL_IssueMboxWithRetryV2(board, mailbox, words, retries, delay);
}

using MailboxCommands = DiagTest;

TEST_F(MailboxCommands, AreSentAsAdaptersKnowThem)
{
    constexpr HBA_NAME PORT = {{0x10, 1, 2, 3, 4, 5, 6, 7}}, NODE = {{0x20, 1, 2, 3, 4, 5, 6, 7}};
    constexpr KekEntry KEY = {.parameters = {1, 2, 3, 4, 5, 6, 7, 8}, .key = {0xAA, 0xBB}, .idLength = 3, .id = "ABC"};
    const int older = port(0xF100)->board, newer = port(0xE300)->board;
    uint32_t word = 0;
    uint8_t state = 0, room[KEY_ID_SIZE];
    rm_diag_results results{};
    const std::string names = " 03020110 07060504 03020120 07060504", turned = " 10010203 04050607 20010203 04050607";
    const struct {
        const char* what;
        std::function<void()> send;
        std::vector<std::string> expected;  // retries x pause in ms, words sent/returned: the words
    } ROWS[] = {
        {"temperature",
         [&] { GetBoardTemp(older, &word); },
         {"3x300 32/32: 00170000 14000000 40100000 00000000 05000000"}},
        {"temperature, SLI-4", [&] { GetBoardTemp(newer, &word); }, {"3x300 64/64: 00170000 04000000 40100000"}},
        {"product data, into too little room",
         [&] { GetFRUVPD(older, room, &(word = 116)); },
         {"1x100 32/32: 00350000 74000000", "1x100 32/32: 00350000 74000000 74000000"}},
        {"names in flash",
         [&] { ChangeAdapterWWN(older, PORT, NODE, RIZ_WRITE_WWN_NON_VOLATILE); },
         {"10x500 32/32: 00020000 ffffffff ffffffff ffffffff",
          "10x6000 32/32: 00030000 ffffffff ffffffff ffffffff 00000000" + names}},
        {"names in flash, SLI-4",
         [&] { ChangeAdapterWWN(newer, PORT, NODE, RIZ_WRITE_WWN_NON_VOLATILE); },
         {"10x100 64/64: 00020000", "10x100 64/64: 00030000 00000000 00000000 00000000 00000000" + turned}},
        {"volatile names",
         [&] { ChangeAdapterWWN(older, PORT, NODE, RIZ_WRITE_WWN_VOLATILE); },
         {"10x500 32/32: 00020000 ffffffff ffffffff ffffffff", "10x6000 32/32: 011a0000 01000000",
          "10x6000 32/32: 01320000 ffffffff ffffffff ffffffff 00000000" + names}},
        {"volatile names, SLI-4",
         [&] { ChangeAdapterWWN(newer, PORT, NODE, RIZ_WRITE_WWN_VOLATILE); },
         {"10x100 64/64: 00020000", "10x100 64/64: 00320000 00000000 00000000 00000000 00000000" + turned}},
        {"self test", [&] { Diag_RunPostTest(older, &results); }, {"10x100 32/32: 011a0000"}},
        {"loopback",
         [&] { Diag_RunPCILoopbackTest(older, 1, 0, &results, 0, nullptr); },
         {"3x300 32/32: 00840000 00000000 00040000 00000000 00000000 00040000"}},
        {"loopback, SLI-4",
         [&] { Diag_RunPCILoopbackTest(newer, 1, 0, &results, 0, nullptr); },
         {"3x300 64/64: 00840000 00000000 00040000 00000000 00000000 00040000"}},
        {"light", [&] { Diag_GetBeaconState(older, &state); }, {"1x100 32/32: 012a0000"}},
        {"light on", [&] { Diag_SetBeaconState(older, RM_BEACON_ON, 0); }, {"1x100 32/32: 012a0000 01000000 01000000"}},
        {"key",
         [&] { SetDownloadKek(uint32_t(older), &KEY); },
         {"10x6000 31/124: 00f90000 0000000d 20020100 28020300 08070605 04030201 aabb0000 00000000 00000000 00000000 "
          "00000000 00000000 00000000 00000000 00000000 00000000 00434241"}},
        {"key id",
         [&] { GetDownloadKekId(uint32_t(older), reinterpret_cast<char*>(room), &(word = sizeof room)); },
         {"10x6000 31/124: 00f90000 0000000c"}},
        {"no keys", [&] { ZeroizeSecurityData(uint32_t(older)); }, {"0x6000 32/32: 00f90000 00000005"}},
    };
    for (const auto& row : ROWS) {
        sent.clear();
        row.send();
        EXPECT_EQ(sent, row.expected) << row.what;
    }
}
