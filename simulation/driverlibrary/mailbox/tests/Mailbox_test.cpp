// run: simhost
#include <algorithm>
#include <cstring>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestMailbox.h"

using Mailbox = AdapterTest;

namespace {

constexpr uint8_t READ_NV = 0x02;
constexpr uint8_t WRITE_NV = 0x03;
constexpr uint8_t WRITE_VOLATILE = 0x32;

constexpr uint8_t NEW_NAMES[] = {0x10, 0, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x01,
                                 0x20, 0, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x02};

// Below SLI-4 each half of a name lies reversed.
void putNames(const sim::Port& port, TestMailbox& mailbox, const uint8_t (&names)[16])
{
    for (size_t i = 0; i < sizeof names; ++i)
        mailbox.setByte(20 + (port->sliMode < 4 ? i ^ 3 : i), names[i]);
}

bool holdsNames(const sim::Port& port, const TestMailbox& mailbox, const uint8_t* names)
{
    for (size_t i = 0; i < 16; ++i) {
        if (mailbox.bytes[20 + (port->sliMode < 4 ? i ^ 3 : i)] != names[i])
            return false;
    }
    return true;
}

bool runsWith(const sim::Port& port, const uint8_t* names)
{
    KdlDrvInfo info{.version = 2};
    return KDL_GetDrvInfo(port->board, &info) == 0 && memcmp(&info.wwpn, names, 16) == 0;
}

}  // namespace

TEST_F(Mailbox, NamesInFlashAreReadByOthersAndUsedAfterTheNextStart)
{
    for (uint16_t device : {0xF100, 0xE200}) {
        SCOPED_TRACE(device);
        const sim::Port& port = this->port(device);
        TestMailbox names(READ_NV);
        ASSERT_EQ(names.issue(port), 0);
        ASSERT_TRUE(holdsNames(port, names, port->wwpn));

        names.setByte(1, WRITE_NV).setByte(36, 0xEF);
        putNames(port, names, NEW_NAMES);
        ASSERT_EQ(names.issue(port), 0);
        EXPECT_TRUE(runInOtherProcess([&] {
            TestMailbox same(READ_NV);
            return same.issue(port) == 0 && holdsNames(port, same, NEW_NAMES) && same.bytes[36] == 0xEF;
        }));
        EXPECT_FALSE(runsWith(port, NEW_NAMES));
        sim::reloadDriver();
        EXPECT_TRUE(runsWith(port, NEW_NAMES));
    }
}

TEST_F(Mailbox, VolatileNamesLastUntilPowerIsLost)
{
    const sim::Port& port = this->port(0xE200);
    uint8_t before[16];
    memcpy(before, port->wwpn, 8);
    memcpy(before + 8, port->wwnn, 8);
    TestMailbox names(WRITE_VOLATILE);
    putNames(port, names, NEW_NAMES);
    ASSERT_EQ(names.issue(port), 0);

    sim::reboot(false);
    EXPECT_TRUE(runsWith(port, NEW_NAMES));
    sim::reboot(true);
    EXPECT_TRUE(runsWith(port, before));
}

TEST_F(Mailbox, VolatileNamesBelowSli4NeedAWarmStart)
{
    const sim::Port& port = this->port(0xF100);
    TestMailbox names(WRITE_VOLATILE);
    putNames(port, names, NEW_NAMES);
    EXPECT_EQ(names.issue(port), KDL_MAILBOX_FAILED);
    ASSERT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_OFFLINE), KDL_ENV_OFFLINE);
    ASSERT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_WARM_START), KDL_ENV_WARM_START);
    EXPECT_EQ(names.issue(port), 0);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_ONLINE), KDL_ENV_ONLINE);
}

TEST_F(Mailbox, NoMoreIsWrittenThanAskedFor)
{
    const sim::Port& port = this->port(0xF100);
    struct {
        int (*issue)(int board, void* mailbox);
        size_t size;
    } const ways[] = {
        {[](int board, void* mailbox) { return IssueMbox(board, mailbox, 256, 30); }, 30},
        {[](int board, void* mailbox) { return KDL_IssueMboxWithRetry(board, mailbox, 10, 7, 1, 1); }, 28},
    };
    for (const auto& way : ways) {
        TestMailbox names(READ_NV);
        std::fill(names.bytes + 4, std::end(names.bytes), 0x5A);
        ASSERT_EQ(way.issue(port->board, names.bytes), 0);
        EXPECT_EQ(names.bytes[20 + 3], port->wwpn[0]);
        EXPECT_TRUE(std::all_of(names.bytes + way.size, std::end(names.bytes), [](uint8_t b) { return b == 0x5A; }));
    }
}

TEST_F(Mailbox, FailuresAreToldByResultAndStatus)
{
    constexpr uint8_t NO_COMMAND = 0xEE;
    sim::Port& old = this->port(0xF100);
    EXPECT_EQ(TestMailbox(NO_COMMAND).issue(old), KDL_MAILBOX_FAILED);
    EXPECT_EQ(TestMailbox(READ_NV).issue(this->port(0xE200)), 0);
    EXPECT_EQ(KDL_IssueMboxWithRetryV2(old->board, TestMailbox(READ_NV).bytes, 64, 0, 0), KDL_NOT_SUPPORTED);
    EXPECT_EQ(IssueMbox(KDL_MAX_BOARDS - 1, TestMailbox(READ_NV).bytes, 256, 256), KDL_FAILED);

    sim::setTemperature(old, 110, true);
    TestMailbox names(READ_NV);
    EXPECT_EQ(names.issue(old), KDL_OVERHEATED);
    EXPECT_EQ(names.status(), 0xFA);
    EXPECT_EQ(IssueMbox(old->board, names.bytes, 256, 256), KDL_FAILED);
}

TEST_F(Mailbox, TestsChooseTheAnswer)
{
    const sim::Port& port = this->port(0xF100);
    sim::injectFault({.board = port->board, .call = "IssueMbox", .command = READ_NV, .result = 1, .status = 0xFD});
    TestMailbox names(READ_NV);
    EXPECT_EQ(IssueMbox(port->board, names.bytes, 256, 256), 1);
    EXPECT_EQ(names.status(), 0xFD);
    EXPECT_EQ(IssueMbox(port->board, names.bytes, 256, 256), 0);
    EXPECT_EQ(names.status(), 0);
    EXPECT_EQ(sim::callCount(port->board, "IssueMbox", READ_NV), 2u);
}
