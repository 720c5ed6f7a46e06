// CTest runs this file on a simulated host.
#include <algorithm>
#include <cstring>
#include <functional>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestMailbox.h"

using Mailbox = AdapterTest;

namespace {

// Mailbox commands for the names of a port. READ_NV and WRITE_NV access the flash. WRITE_VOLATILE sets names that are
// lost when the host is switched off.
constexpr uint8_t READ_NV = 0x02, WRITE_NV = 0x03, WRITE_VOLATILE = 0x32;

constexpr size_t COMMAND = 1, NAMES = 20, LOOP_ADDRESS = 36;  // byte offsets in the mailbox
constexpr uint16_t MAILBOX_OVERHEATED = 0xFA, MAILBOX_BUSY = 0xFD;
constexpr uint32_t MAILBOX_SIZE = 256, MAILBOX_WORDS = 64;

constexpr size_t NAME_SIZE = 8;
constexpr uint8_t NEW_NAMES[2 * NAME_SIZE] = {
    0x10, 0, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x01,  // WWPN
    0x20, 0, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x02,  // WWNN
};

// Returns the offset in the mailbox at which a byte of the names is stored. Adapters below SLI-4 reverse the bytes of
// each word.
size_t nameOffset(const sim::Port& port, size_t index)
{
    return NAMES + (port->sliMode < 4 ? index ^ 3 : index);
}

// Writes a WWPN and a WWNN into the mailbox, in the byte order of the adapter.
void putNamesIntoMailbox(const sim::Port& port, TestMailbox& mailbox, const uint8_t (&names)[2 * NAME_SIZE])
{
    for (size_t i = 0; i < sizeof names; ++i)
        mailbox.setByte(nameOffset(port, i), names[i]);
}

// Returns whether the mailbox contains this WWPN and this WWNN. `names` has the normal byte order, and the mailbox has
// the byte order of the adapter.
bool mailboxContainsNames(const sim::Port& port, const TestMailbox& mailbox, const uint8_t* names)
{
    for (size_t i = 0; i < 2 * NAME_SIZE; ++i) {
        if (mailbox.bytes[nameOffset(port, i)] != names[i])
            return false;
    }
    return true;
}

// Returns whether the port uses these names now.
bool usesNames(const sim::Port& port, const uint8_t* names)
{
    KdlDrvInfo info{.version = KDL_DRV_INFO_NAMES};
    return KDL_GetDrvInfo(port->board, &info) == KDL_OK && memcmp(&info.wwpn, names, 2 * NAME_SIZE) == 0;
}

}  // namespace

TEST_F(Mailbox, PortUsesNamesInFlashAfterNextStart)
{
    // The test runs for an SLI-3 adapter and for an SLI-4 adapter, because their mailboxes contain the names in
    // different byte orders.
    constexpr uint8_t NEW_LOOP_ADDRESS = 0xEF;
    for (const uint16_t family : {PELLIX, DIREZOV_G5}) {
        SCOPED_TRACE(family == PELLIX ? "SLI-3" : "SLI-4");
        const sim::Port& port = this->port(family);
        TestMailbox names(READ_NV);
        ASSERT_EQ(names.send(port), KDL_OK);
        ASSERT_TRUE(mailboxContainsNames(port, names, port->wwpn)) << "the flash must contain the current names";

        // This process writes new names and a new loop address to the flash. Another process reads them at once.
        names.setByte(COMMAND, WRITE_NV).setByte(LOOP_ADDRESS, NEW_LOOP_ADDRESS);
        putNamesIntoMailbox(port, names, NEW_NAMES);
        ASSERT_EQ(names.send(port), KDL_OK);
        EXPECT_TRUE(runInOtherProcess([&] {
            TestMailbox written(READ_NV);
            return written.send(port) == KDL_OK && mailboxContainsNames(port, written, NEW_NAMES) &&
                   written.bytes[LOOP_ADDRESS] == NEW_LOOP_ADDRESS;
        })) << "another process must read the new names and the new loop address";

        // The port itself uses the new names only after the driver has been loaded again.
        EXPECT_FALSE(usesNames(port, NEW_NAMES));
        sim::reloadDriver();
        EXPECT_TRUE(usesNames(port, NEW_NAMES));
    }
}

TEST_F(Mailbox, VolatilePortNamesAreLostWhenHostIsSwitchedOff)
{
    // The port receives volatile names, which replace the names in its flash.
    const sim::Port& port = this->port(DIREZOV_G5);
    uint8_t namesBefore[2 * NAME_SIZE];
    memcpy(namesBefore, port->wwpn, NAME_SIZE);
    memcpy(namesBefore + NAME_SIZE, port->wwnn, NAME_SIZE);
    TestMailbox names(WRITE_VOLATILE);
    putNamesIntoMailbox(port, names, NEW_NAMES);
    ASSERT_EQ(names.send(port), KDL_OK);

    // A reboot keeps the volatile names. When the host is switched off, they are lost, and the port uses the names in
    // its flash again.
    constexpr bool KEEP_POWER = false, LOSE_POWER = true;
    sim::reboot(KEEP_POWER);
    EXPECT_TRUE(usesNames(port, NEW_NAMES));
    sim::reboot(LOSE_POWER);
    EXPECT_TRUE(usesNames(port, namesBefore));
}

TEST_F(Mailbox, AdapterBelowSli4AcceptsVolatilePortNamesOnlyAfterWarmStart)
{
    // Volatile names replace the names of a port until the host is switched off. While the adapter is online, it
    // rejects them.
    const sim::Port& port = this->port(PELLIX);
    TestMailbox names(WRITE_VOLATILE);
    putNamesIntoMailbox(port, names, NEW_NAMES);
    EXPECT_EQ(names.send(port), KDL_MAILBOX_FAILED);

    // After a warm start, the adapter accepts volatile names until it is online again.
    ASSERT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_OFFLINE), KDL_ENV_OFFLINE);
    ASSERT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_WARM_START), KDL_ENV_WARM_START);
    EXPECT_EQ(names.send(port), KDL_OK);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_ONLINE), KDL_ENV_ONLINE);
}

TEST_F(Mailbox, ReplyIsNotLongerThanRequestedLength)
{
    // The caller of IssueMbox() requests a length in bytes, and the caller of KDL_IssueMboxWithRetry() a length in
    // words. Neither function may change the bytes of the mailbox after this length.
    const sim::Port& port = this->port(PELLIX);
    constexpr uint32_t REQUESTED_BYTES = 30, REQUESTED_WORDS = 7;
    const struct {
        const char* title;
        std::function<int(void* mailbox)> send;
        size_t replySize;  // in bytes
    } calls[] = {
        {.title = "length in bytes",
         .send = [&](void* mailbox) { return IssueMbox(port->board, mailbox, MAILBOX_SIZE, REQUESTED_BYTES); },
         .replySize = REQUESTED_BYTES},
        {.title = "length in words",
         .send =
             [&](void* mailbox) {
                 constexpr uint32_t SENT_WORDS = 10, RETRIES = 1, DELAY_MS = 1;
                 return KDL_IssueMboxWithRetry(port->board, mailbox, SENT_WORDS, REQUESTED_WORDS, RETRIES, DELAY_MS);
             },
         .replySize = REQUESTED_WORDS * 4},
    };
    for (const auto& call : calls) {
        SCOPED_TRACE(call.title);
        constexpr uint8_t UNTOUCHED = 0x5A;
        TestMailbox names(READ_NV);
        std::fill(names.bytes + 4, std::end(names.bytes), UNTOUCHED);  // keeps the command in the first word
        ASSERT_EQ(call.send(names.bytes), KDL_OK);
        EXPECT_EQ(names.bytes[nameOffset(port, 0)], port->wwpn[0]) << "the reply must begin with the names";
        EXPECT_TRUE(std::all_of(names.bytes + call.replySize, std::end(names.bytes), [](uint8_t byte) {
            return byte == UNTOUCHED;
        })) << "the call must not write behind the requested length";
    }
}

TEST_F(Mailbox, ResultAndMailboxStatusReportFailures)
{
    // An adapter rejects an unknown command. A call for a board that does not exist fails.
    constexpr uint8_t UNKNOWN_COMMAND = 0xEE;
    constexpr int MISSING_BOARD = KDL_MAX_BOARDS - 1;
    sim::Port& sli3 = this->port(PELLIX);
    EXPECT_EQ(TestMailbox(UNKNOWN_COMMAND).send(sli3), KDL_MAILBOX_FAILED);
    EXPECT_EQ(IssueMbox(MISSING_BOARD, TestMailbox(READ_NV).bytes, MAILBOX_SIZE, MAILBOX_SIZE), KDL_FAILED);

    // Only SLI-4 adapters support the functions whose name ends with V2. send() calls such a function for an SLI-4
    // adapter.
    EXPECT_EQ(TestMailbox(READ_NV).send(this->port(DIREZOV_G5)), KDL_OK);
    EXPECT_EQ(KDL_IssueMboxWithRetryV2(sli3->board, TestMailbox(READ_NV).bytes, MAILBOX_WORDS, 0, 0),
              KDL_NOT_SUPPORTED);

    // An overheated adapter fails each command, and writes the reason into the mailbox. Newer functions also return the
    // reason, but IssueMbox() does not.
    constexpr int CELSIUS = 110;
    constexpr bool IS_OVERHEATED = true;
    sim::setTemperature(sli3, CELSIUS, IS_OVERHEATED);
    TestMailbox names(READ_NV);
    EXPECT_EQ(names.send(sli3), KDL_OVERHEATED);
    EXPECT_EQ(names.status(), MAILBOX_OVERHEATED);
    EXPECT_EQ(IssueMbox(sli3->board, names.bytes, MAILBOX_SIZE, MAILBOX_SIZE), KDL_FAILED);
}

TEST_F(Mailbox, FaultReplacesReplyOfOneCommand)
{
    const sim::Port& port = this->port(PELLIX);
    sim::injectFault(
        {.board = port->board, .call = "IssueMbox", .command = READ_NV, .result = KDL_FAILED, .status = MAILBOX_BUSY});

    // The fault applies to one command. So the first command fails, and the second one succeeds.
    TestMailbox names(READ_NV);
    EXPECT_EQ(IssueMbox(port->board, names.bytes, MAILBOX_SIZE, MAILBOX_SIZE), KDL_FAILED);
    EXPECT_EQ(names.status(), MAILBOX_BUSY);
    EXPECT_EQ(IssueMbox(port->board, names.bytes, MAILBOX_SIZE, MAILBOX_SIZE), KDL_OK);
    EXPECT_EQ(names.status(), 0);
    EXPECT_EQ(sim::callCount(port->board, "IssueMbox", READ_NV), 2u);
}
