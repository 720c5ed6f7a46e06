// run: simhost --speed 20
// run: threads
//
// The program itself, with the adapters of this host.
#include <unistd.h>

#include <algorithm>
#include <fstream>

#include "common/Settings.h"
#include "common/locks/RootLock.h"
#include "daemon/tests/DaemonTest.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/SystemLog.h"
#include "simulation/testing/TestAccounts.h"

using namespace std::chrono_literals;

namespace {

// The next push that has one of the bits; an empty one when the daemon closes first.
Client::Push nextPush(Client& client, uint32_t bits)
{
    for (;;) {
        const auto push = client.receivePush();
        if (!push || push->reason & bits)
            return push.value_or(Client::Push{});
    }
}

class Program : public AdapterTest {
protected:
    void SetUp() override
    {
        std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:5\nOOB_DISC_INTERVAL:5\n";
        m_daemon.emplace([] { return execDaemon("-debug"); });
        ASSERT_TRUE(m_daemon->waitUntilServing());
    }

    static const PushedPort* find(const Client::Push& push, const HBA_NAME& name)
    {
        const auto found =
            std::ranges::find_if(push.ports, [&](const PushedPort& port) { return port.info.info.wwpn == name; });
        return found == push.ports.end() ? nullptr : &*found;
    }

    std::optional<RunningDaemon> m_daemon;
};

TEST_F(Program, PushesEveryPortWithItsTargetsAndEveryChange)
{
    sim::Port& port = this->port(0xE200);
    const size_t targetCount = [&] {
        const std::lock_guard lock(port);
        return sim::targets(port).size();
    }();
    ASSERT_GT(targetCount, 0u);

    RegisteredClient client;
    const Client::Push first = nextPush(client, DISC_REASON_EVERY);
    const PushedPort* found = find(first, wwpnOf(port));
    ASSERT_TRUE(found);
    EXPECT_EQ(found->targets.size(), targetCount);
    EXPECT_TRUE(found->info.localPort);

    sim::setLink(port, sim::LinkState::Unplugged);
    // A cycle that was under way may tell of the lost targets alone.
    for (uint32_t link = found->info.linkStatus; link == found->info.linkStatus;) {
        const Client::Push change = nextPush(client, DISC_REASON_CHANGED);
        EXPECT_EQ(change.ports.size(), first.ports.size());
        ASSERT_TRUE(find(change, wwpnOf(port)));
        link = find(change, wwpnOf(port))->info.linkStatus;
    }
}

TEST_F(Program, ServesTwoClientsBesideOneThatNeverReads)
{
    RegisteredClient deaf, first, second;
    while (!deaf.isClosedByDaemon(0)) {
        ASSERT_TRUE(first.receivePush());
        ASSERT_TRUE(second.receivePush());
    }
    EXPECT_TRUE(first.receivePush());

    EXPECT_EQ(m_daemon->stop(), 0);
    for (Client* client : {static_cast<Client*>(&first), static_cast<Client*>(&second)}) {
        while (client->receivePush()) {
        }
        EXPECT_TRUE(client->waitForEnd());
    }
}

TEST_F(Program, SignalDuringACycleStartsAForcedOne)
{
    RegisteredClient client;
    while (client.receiveReason() & (DISC_REASON_FORCED | DISC_REASON_INTERMEDIATE)) {  // those of the start
    }
    sim::injectFault({.times = 0, .delayMs = 20, .takesEffect = true});  // so that a cycle takes seconds
    client.receivePush();
    sim::resetCallCounts();
    while (!sim::callCount(-1))
        usleep(10000);
    kill(m_daemon->pid(), SIGCONT);
    EXPECT_TRUE(nextPush(client, DISC_REASON_FORCED).reason & DISC_REASON_FORCED);
}

TEST(ProgramStart, ScriptLeavesTheDaemonToProcess1)
{
    ASSERT_EQ(system("/opt/dovove/vorevuzad/scripts/start_tvxdiscovery.sh"), 0);
    ASSERT_TRUE(RunningDaemon::waitUntilServing());
    std::string process, status;
    ASSERT_TRUE(readWholeFile("/run/varezuderozuv.pid", process));
    const pid_t id = atoi(process.c_str());
    ASSERT_TRUE(readWholeFile(("/proc/" + std::to_string(id) + "/stat").c_str(), status));
    EXPECT_NE(status.find("(varezuderozuv)"), std::string::npos) << "what clients look for";
    EXPECT_EQ(status.substr(status.find(')') + 4, 2), "1 ");  // behind the state

    RegisteredClient client;
    ASSERT_EQ(kill(id, SIGTERM), 0);
    while (client.receivePush()) {
    }
}

// Its first attempt fails, as another process keeps the settings from being completed. Discovery makes the second one.
TEST(ProgramStart, KeepsTheLibraryThatStartsLate)
{
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "InstallDir", ""), 0u);
    std::optional<RootLock> other(std::in_place, "settings", 0s);
    const sim::SystemLog log;
    RunningDaemon daemon([] { return execDaemon("-debug"); });
    while (log.take().empty())
        usleep(1000);
    other.reset();
    ASSERT_TRUE(daemon.waitUntilServing());
    RegisteredClient client;
    const Client::Push push = nextPush(client, DISC_REASON_EVERY);
    EXPECT_TRUE(std::ranges::any_of(push.ports, [](const PushedPort& port) { return !port.targets.empty(); }));
}

// The program and the management library each have code of their own for it.
TEST(ProgramStart, ServesManagementGroupsWhenTheLibraryIsSecured)
{
    addAccount("member", "-G vtmuser", "secret");
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), 0u);
    RunningDaemon daemon([] { return execDaemon(nullptr); });
    ASSERT_TRUE(daemon.waitUntilServing());
    EXPECT_TRUE(isUserServed("member"));
}

}  // namespace
