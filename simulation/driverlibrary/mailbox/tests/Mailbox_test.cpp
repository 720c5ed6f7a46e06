// run: simhost
#include <algorithm>
#include <cstring>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestMailbox.h"

using Mailbox = AdapterTest;

namespace {

// Mailbox commands for the names of a port.
constexpr uint8_t READ_NV = 0x02;
constexpr uint8_t WRITE_NV = 0x03;
constexpr uint8_t WRITE_VOLATILE = 0x32;

constexpr size_t COMMAND = 1, NAMES = 20, LAST_PARAMETER = 36;  // byte offsets in the mailbox
constexpr uint16_t MAILBOX_OVERHEATED = 0xFA, MAILBOX_BUSY = 0xFD;

// A WWPN and a WWNN.
constexpr uint8_t NEW_NAMES[] = {0x10, 0, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x01,
                                 0x20, 0, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x02};

// Returns where the mailbox holds a byte of the names. Adapters below SLI-4 reverse the bytes of each word.
size_t nameOffset(const sim::Port& port, size_t index)
{
    return NAMES + (port->sliMode < 4 ? index ^ 3 : index);
}

void putNames(const sim::Port& port, TestMailbox& mailbox, const uint8_t (&names)[16])
{
    for (size_t i = 0; i < sizeof names; ++i)
        mailbox.setByte(nameOffset(port, i), names[i]);
}

bool holdsNames(const sim::Port& port, const TestMailbox& mailbox, const uint8_t* names)
{
    for (size_t i = 0; i < 16; ++i) {
        if (mailbox.bytes[nameOffset(port, i)] != names[i])
            return false;
    }
    return true;
}

// Returns whether the port uses these names now.
bool usesNames(const sim::Port& port, const uint8_t* names)
{
    KdlDrvInfo info{.version = KDL_DRV_INFO_NAMES};
    return KDL_GetDrvInfo(port->board, &info) == KDL_OK && memcmp(&info.wwpn, names, 16) == 0;
}

}  // namespace

TEST_F(Mailbox, PortUsesNamesInFlashAfterNextStart)
{
    for (uint16_t device : {0xF100, 0xE200}) {
        SCOPED_TRACE(device);
        const sim::Port& port = this->port(device);
        TestMailbox names(READ_NV);
        ASSERT_EQ(names.issue(port), KDL_OK);
        ASSERT_TRUE(holdsNames(port, names, port->wwpn));

        // Other processes read the new names and parameters at once.
        names.setByte(COMMAND, WRITE_NV).setByte(LAST_PARAMETER, 0xEF);
        putNames(port, names, NEW_NAMES);
        ASSERT_EQ(names.issue(port), KDL_OK);
        EXPECT_TRUE(runInOtherProcess([&] {
            TestMailbox written(READ_NV);
            return written.issue(port) == KDL_OK && holdsNames(port, written, NEW_NAMES) &&
                   written.bytes[LAST_PARAMETER] == 0xEF;
        }));

        // The port itself uses the new names only after the driver has been loaded again.
        EXPECT_FALSE(usesNames(port, NEW_NAMES));
        sim::reloadDriver();
        EXPECT_TRUE(usesNames(port, NEW_NAMES));
    }
}

TEST_F(Mailbox, VolatileNamesAreLostWhenHostIsSwitchedOff)
{
    const sim::Port& port = this->port(0xE200);
    uint8_t namesBefore[16];
    memcpy(namesBefore, port->wwpn, 8);
    memcpy(namesBefore + 8, port->wwnn, 8);
    TestMailbox names(WRITE_VOLATILE);
    putNames(port, names, NEW_NAMES);
    ASSERT_EQ(names.issue(port), KDL_OK);

    // The argument of reboot() says whether the power is lost.
    sim::reboot(false);
    EXPECT_TRUE(usesNames(port, NEW_NAMES));
    sim::reboot(true);
    EXPECT_TRUE(usesNames(port, namesBefore));
}

TEST_F(Mailbox, AdapterBelowSli4AcceptsVolatileNamesOnlyAfterWarmStart)
{
    const sim::Port& port = this->port(0xF100);
    TestMailbox names(WRITE_VOLATILE);
    putNames(port, names, NEW_NAMES);
    EXPECT_EQ(names.issue(port), KDL_MAILBOX_FAILED);
    ASSERT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_OFFLINE), KDL_ENV_OFFLINE);
    ASSERT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_WARM_START), KDL_ENV_WARM_START);
    EXPECT_EQ(names.issue(port), KDL_OK);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_ONLINE), KDL_ENV_ONLINE);
}

TEST_F(Mailbox, ReplyIsNotLongerThanRequestedLength)
{
    const sim::Port& port = this->port(0xF100);
    constexpr uint8_t UNTOUCHED = 0x5A;
    struct {
        int (*issue)(int board, void* mailbox);
        size_t replySize;  // in bytes
    } const calls[] = {
        // The first call requests 30 bytes, and the second call requests 7 words.
        {.issue = [](int board, void* mailbox) { return IssueMbox(board, mailbox, 256, 30); }, .replySize = 30},
        {.issue = [](int board, void* mailbox) { return KDL_IssueMboxWithRetry(board, mailbox, 10, 7, 1, 1); },
         .replySize = 28},
    };
    for (const auto& call : calls) {
        TestMailbox names(READ_NV);
        std::fill(names.bytes + 4, std::end(names.bytes), UNTOUCHED);
        ASSERT_EQ(call.issue(port->board, names.bytes), KDL_OK);
        EXPECT_EQ(names.bytes[nameOffset(port, 0)], port->wwpn[0]);
        EXPECT_TRUE(std::all_of(names.bytes + call.replySize, std::end(names.bytes),
                                [](uint8_t byte) { return byte == UNTOUCHED; }));
    }
}

TEST_F(Mailbox, ResultAndMailboxStatusReportFailures)
{
    // An unknown command, a call that only SLI-4 adapters support, and a missing board.
    constexpr uint8_t UNKNOWN_COMMAND = 0xEE;
    sim::Port& old = this->port(0xF100);
    EXPECT_EQ(TestMailbox(UNKNOWN_COMMAND).issue(old), KDL_MAILBOX_FAILED);
    EXPECT_EQ(TestMailbox(READ_NV).issue(this->port(0xE200)), KDL_OK);
    EXPECT_EQ(KDL_IssueMboxWithRetryV2(old->board, TestMailbox(READ_NV).bytes, 64, 0, 0), KDL_NOT_SUPPORTED);
    EXPECT_EQ(IssueMbox(KDL_MAX_BOARDS - 1, TestMailbox(READ_NV).bytes, 256, 256), KDL_FAILED);

    // An overheated adapter. IssueMbox() reports the reason only in the mailbox.
    sim::setTemperature(old, 110, true);
    TestMailbox names(READ_NV);
    EXPECT_EQ(names.issue(old), KDL_OVERHEATED);
    EXPECT_EQ(names.status(), MAILBOX_OVERHEATED);
    EXPECT_EQ(IssueMbox(old->board, names.bytes, 256, 256), KDL_FAILED);
}

TEST_F(Mailbox, FaultReplacesReplyOfOneCommand)
{
    const sim::Port& port = this->port(0xF100);
    sim::injectFault(
        {.board = port->board, .call = "IssueMbox", .command = READ_NV, .result = KDL_FAILED, .status = MAILBOX_BUSY});
    TestMailbox names(READ_NV);
    EXPECT_EQ(IssueMbox(port->board, names.bytes, 256, 256), KDL_FAILED);
    EXPECT_EQ(names.status(), MAILBOX_BUSY);
    EXPECT_EQ(IssueMbox(port->board, names.bytes, 256, 256), KDL_OK);
    EXPECT_EQ(names.status(), 0);
    EXPECT_EQ(sim::callCount(port->board, "IssueMbox", READ_NV), 2u);
}
