// run: simhost
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestMailbox.h"

using Environment = AdapterTest;

namespace {

constexpr uint8_t RESTART = 0x1A;
constexpr uint8_t READ_NV = 0x02;
constexpr uint32_t READY = KDL_HOST_STATUS_MAILBOX_READY | KDL_HOST_STATUS_FIRMWARE_READY;

uint32_t hostStatus(const sim::Port& port)
{
    uint32_t value = 0;
    EXPECT_EQ(ReadCtlReg(port->board, &value, KDL_HOST_STATUS), 0);
    return value & READY;
}

}  // namespace

TEST_F(Environment, RestartTakesItsTime)
{
    const sim::Port& port = this->port(0xF100);
    port.changeSetting("restart-ms", "300");
    EXPECT_EQ(hostStatus(port), READY);
    ASSERT_EQ(TestMailbox(RESTART).setWord(4, 1).issue(port), 0);
    EXPECT_EQ(hostStatus(port), 0u);
    TestMailbox names(READ_NV);
    EXPECT_EQ(names.issue(port), 0xFD);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_QUERY), KDL_ENV_ONLINE);
    EXPECT_EQ(names.issue(port, 1, 5000), 0);  // waits for it, and no longer than that
    EXPECT_EQ(hostStatus(port), READY);
}

TEST_F(Environment, TheLinkIsUpOnlyWhileTheAdapterIsOnline)
{
    const sim::Port& port = this->port(0xF100);
    KdlLinkEvents before, after;
    ASSERT_EQ(GetLinkInfo(port->board, &before), 0);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_QUERY), KDL_ENV_ONLINE);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_OFFLINE), KDL_ENV_OFFLINE);
    EXPECT_EQ(port->link, sim::LinkState::Down);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_WARM_START), KDL_ENV_WARM_START);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_QUERY), KDL_ENV_WARM_START);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_ONLINE), KDL_ENV_ONLINE);
    EXPECT_EQ(port->link, sim::LinkState::Up);
    ASSERT_EQ(GetLinkInfo(port->board, &after), 0);
    EXPECT_EQ(after.transitions, before.transitions + 2);
}

TEST_F(Environment, ALinkThatIsHeldDownStaysDownAfterTheNextRestart)
{
    const sim::Port& port = this->port(0xE200);
    const auto linkState = [&] {
        KdlLinkInfo info{};
        EXPECT_EQ(KDL_GetLinkInfo(port->board, &info), 0);
        return int{info.linkState};
    };
    ASSERT_EQ(KDL_SetPersistLinkDown(port->board, 1), 0);
    EXPECT_EQ(linkState(), KDL_LINK_UP);
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), 0);
    EXPECT_EQ(linkState(), KDL_LINK_HELD_DOWN);
    uint16_t down = 0;
    EXPECT_EQ(KDL_GetPersistLinkDown(port->board, &down), 0);
    EXPECT_EQ(down, 1);

    ASSERT_EQ(KDL_SetPersistLinkDown(port->board, 0), 0);
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), 0);
    EXPECT_EQ(linkState(), KDL_LINK_UP);
}
