// CTest runs this file on a simulated host.
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestMailbox.h"

using Environment = AdapterTest;

namespace {

constexpr uint8_t RESTART = 0x1A, READ_NV = 0x02;  // mailbox commands; READ_NV reads the names of a port
constexpr size_t RESTART_FLAGS = 4;                // byte offset in the mailbox
constexpr uint32_t SKIP_SELF_TEST = 1;
constexpr int MAILBOX_BUSY = 0xFD;
constexpr uint32_t READY = KDL_HOST_STATUS_MAILBOX_READY | KDL_HOST_STATUS_FIRMWARE_READY;

// Returns the bits of READY that are set in the host status register.
uint32_t readReadyBits(const sim::Port& port)
{
    uint32_t value = 0;
    EXPECT_EQ(ReadCtlReg(port->board, &value, KDL_HOST_STATUS), KDL_OK);
    return value & READY;
}

}  // namespace

TEST_F(Environment, AdapterIsBusyUntilRestartHasFinished)
{
    const sim::Port& port = this->port(PELLIX);
    port.changeSetting("restart-ms", "300");
    EXPECT_EQ(readReadyBits(port), READY);

    // During the restart, a command without retries fails. But the driver reports that the adapter is online.
    constexpr uint32_t NOT_READY = 0;
    ASSERT_EQ(TestMailbox(RESTART).setWord(RESTART_FLAGS, SKIP_SELF_TEST).send(port), KDL_OK);
    EXPECT_EQ(readReadyBits(port), NOT_READY);
    TestMailbox readNames(READ_NV);
    EXPECT_EQ(readNames.send(port), MAILBOX_BUSY);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_QUERY), KDL_ENV_ONLINE);

    // A command with a retry waits until the restart has finished, and then succeeds.
    constexpr uint32_t RETRIES = 1, DELAY_MS = 5000;
    EXPECT_EQ(readNames.send(port, RETRIES, DELAY_MS), KDL_OK);
    EXPECT_EQ(readReadyBits(port), READY);
}

TEST_F(Environment, LinkIsUpOnlyWhileAdapterIsOnline)
{
    const sim::Port& port = this->port(PELLIX);
    KdlLinkEvents before, after;
    ASSERT_EQ(GetLinkInfo(port->board, &before), KDL_OK);

    // Changes or reads the state of the adapter, and returns the state.
    const auto setState = [&](int state) { return KDL_SetDumpEnv(port->board, state); };
    const auto readState = [&] { return KDL_SetDumpEnv(port->board, KDL_ENV_QUERY); };
    EXPECT_EQ(readState(), KDL_ENV_ONLINE);

    // When the adapter goes offline, its link goes down.
    EXPECT_EQ(setState(KDL_ENV_OFFLINE), KDL_ENV_OFFLINE);
    EXPECT_EQ(port->link, sim::LinkState::Down);
    EXPECT_EQ(setState(KDL_ENV_WARM_START), KDL_ENV_WARM_START);
    EXPECT_EQ(readState(), KDL_ENV_WARM_START);

    // When the adapter goes online again, its link comes up. So the state of the link has changed twice: down and up.
    EXPECT_EQ(setState(KDL_ENV_ONLINE), KDL_ENV_ONLINE);
    EXPECT_EQ(port->link, sim::LinkState::Up);
    ASSERT_EQ(GetLinkInfo(port->board, &after), KDL_OK);
    EXPECT_EQ(after.transitions, before.transitions + 2);
}

TEST_F(Environment, PersistentLinkDownTakesEffectAtNextReset)
{
    const sim::Port& port = this->port(DIREZOV_G5);
    const auto readLinkState = [&] {
        KdlLinkInfo info{};
        EXPECT_EQ(KDL_GetLinkInfo(port->board, &info), KDL_OK);
        return int{info.linkState};
    };

    // The test enables the setting that keeps the link down. The link stays up until the next reset.
    constexpr uint16_t OFF = 0, ON = 1;
    ASSERT_EQ(KDL_SetPersistLinkDown(port->board, ON), KDL_OK);
    EXPECT_EQ(readLinkState(), KDL_LINK_UP);
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
    EXPECT_EQ(readLinkState(), KDL_LINK_HELD_DOWN);
    uint16_t setting = OFF;
    EXPECT_EQ(KDL_GetPersistLinkDown(port->board, &setting), KDL_OK);
    EXPECT_EQ(setting, ON);

    // The test disables this setting. The next reset brings the link up again.
    ASSERT_EQ(KDL_SetPersistLinkDown(port->board, OFF), KDL_OK);
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
    EXPECT_EQ(readLinkState(), KDL_LINK_UP);
}

TEST_F(Environment, PortWithPersistentLinkDownIgnoresItsCableOnlyAfterReset)
{
    sim::Port& port = this->port(DIREZOV_G5);
    const auto readLinkState = [&] {
        KdlLinkInfo info{};
        EXPECT_EQ(KDL_GetLinkInfo(port->board, &info), KDL_OK);
        return int{info.linkState};
    };
    const auto plugIn = [&] { sim::setLink(port, sim::LinkState::Up); };
    constexpr uint16_t OFF = 0, ON = 1;
    for (const sim::LinkState withoutLink : {sim::LinkState::Unplugged, sim::LinkState::Down}) {
        SCOPED_TRACE(withoutLink == sim::LinkState::Down ? "the other end is off" : "the cable is unplugged");

        // The setting is enabled while the port has no link. Without a reset, the link can still come up.
        sim::setLink(port, withoutLink);
        ASSERT_EQ(KDL_SetPersistLinkDown(port->board, ON), KDL_OK);
        EXPECT_EQ(readLinkState(), KDL_LINK_DOWN);
        plugIn();
        EXPECT_EQ(readLinkState(), KDL_LINK_UP);

        // After a reset, the link stays down when the cable is plugged in.
        sim::setLink(port, withoutLink);
        ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
        EXPECT_EQ(readLinkState(), KDL_LINK_HELD_DOWN);
        plugIn();
        EXPECT_EQ(readLinkState(), KDL_LINK_HELD_DOWN);

        // The setting is disabled. The link comes up at the next reset, and not before.
        ASSERT_EQ(KDL_SetPersistLinkDown(port->board, OFF), KDL_OK);
        EXPECT_EQ(readLinkState(), KDL_LINK_HELD_DOWN);
        ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
        EXPECT_EQ(readLinkState(), KDL_LINK_UP);
    }
}

TEST_F(Environment, OverheatedAdapterHasNoLinkAndCannotBeReset)
{
    constexpr bool OVERHEATED = true;
    constexpr int TOO_HOT = 120, NORMAL = 45;  // degrees Celsius
    for (const uint16_t family : {PELLIX, DIREZOV_G6}) {
        sim::Port& port = this->port(family);
        SCOPED_TRACE(port->model);
        sim::setTemperature(port, TOO_HOT, OVERHEATED);
        EXPECT_EQ(port->link, sim::LinkState::Down);
        EXPECT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OVERHEATED);
        for (const uint32_t mode : {KDL_BOARD_EXCLUSIVE, KDL_BOARD_ONLINE})  // the two steps of a restart
            EXPECT_EQ(SetBrdEnv(port->board, mode), KDL_FAILED);
        sim::setLink(port, sim::LinkState::Unplugged);
        sim::setLink(port, sim::LinkState::Up);
        EXPECT_EQ(port->link, sim::LinkState::Down) << "the link must stay down when the cable is plugged in";

        sim::setTemperature(port, NORMAL, !OVERHEATED);
        EXPECT_EQ(port->link, sim::LinkState::Up);
        EXPECT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
    }
}
