// run: simhost
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestMailbox.h"

using Environment = AdapterTest;

namespace {

constexpr uint8_t RESTART = 0x1A, READ_NV = 0x02;  // mailbox commands
constexpr uint32_t SKIP_SELF_TEST = 1;             // flag in word 1 of the mailbox
constexpr int MAILBOX_BUSY = 0xFD;
constexpr uint32_t READY = KDL_HOST_STATUS_MAILBOX_READY | KDL_HOST_STATUS_FIRMWARE_READY;

// Returns the bits of READY that are set in the host status register.
uint32_t readHostStatus(const sim::Port& port)
{
    uint32_t value = 0;
    EXPECT_EQ(ReadCtlReg(port->board, &value, KDL_HOST_STATUS), KDL_OK);
    return value & READY;
}

}  // namespace

TEST_F(Environment, AdapterIsBusyUntilRestartHasFinished)
{
    const sim::Port& port = this->port(0xF100);
    port.changeSetting("restart-ms", "300");
    EXPECT_EQ(readHostStatus(port), READY);

    // During the restart, a command without retries fails.
    ASSERT_EQ(TestMailbox(RESTART).setWord(4, SKIP_SELF_TEST).issue(port), KDL_OK);
    EXPECT_EQ(readHostStatus(port), 0u);
    TestMailbox names(READ_NV);
    EXPECT_EQ(names.issue(port), MAILBOX_BUSY);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_QUERY), KDL_ENV_ONLINE);

    // A command with a retry waits until the restart has finished, and not longer.
    constexpr uint32_t RETRIES = 1, DELAY_MS = 5000;
    EXPECT_EQ(names.issue(port, RETRIES, DELAY_MS), KDL_OK);
    EXPECT_EQ(readHostStatus(port), READY);
}

TEST_F(Environment, LinkIsUpOnlyWhileAdapterIsOnline)
{
    const sim::Port& port = this->port(0xF100);
    KdlLinkEvents before, after;
    ASSERT_EQ(GetLinkInfo(port->board, &before), KDL_OK);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_QUERY), KDL_ENV_ONLINE);

    // The link goes down with the adapter.
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_OFFLINE), KDL_ENV_OFFLINE);
    EXPECT_EQ(port->link, sim::LinkState::Down);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_WARM_START), KDL_ENV_WARM_START);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_QUERY), KDL_ENV_WARM_START);

    // The link comes up again with the adapter.
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_ONLINE), KDL_ENV_ONLINE);
    EXPECT_EQ(port->link, sim::LinkState::Up);
    ASSERT_EQ(GetLinkInfo(port->board, &after), KDL_OK);
    EXPECT_EQ(after.transitions, before.transitions + 2);
}

TEST_F(Environment, PersistentLinkDownTakesEffectAtNextReset)
{
    const sim::Port& port = this->port(0xE200);
    const auto readLinkState = [&] {
        KdlLinkInfo info{};
        EXPECT_EQ(KDL_GetLinkInfo(port->board, &info), KDL_OK);
        return int{info.linkState};
    };

    // The link goes down at the next reset.
    ASSERT_EQ(KDL_SetPersistLinkDown(port->board, 1), KDL_OK);
    EXPECT_EQ(readLinkState(), KDL_LINK_UP);
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
    EXPECT_EQ(readLinkState(), KDL_LINK_HELD_DOWN);
    uint16_t down = 0;
    EXPECT_EQ(KDL_GetPersistLinkDown(port->board, &down), KDL_OK);
    EXPECT_EQ(down, 1);

    // Without the setting, the next reset brings the link up again.
    ASSERT_EQ(KDL_SetPersistLinkDown(port->board, 0), KDL_OK);
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
    EXPECT_EQ(readLinkState(), KDL_LINK_UP);
}
