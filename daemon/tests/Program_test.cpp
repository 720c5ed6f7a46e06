// CTest runs this file on a simulated host: --clock-speed 20
// ./test.sh tsan also runs this file, to find data races.
//
// These tests use the real daemon program.
#include <gmock/gmock.h>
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
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

// Receives pushes until one has any of these reasons (HbaDiscReason flags), and returns it. Returns an empty push if
// the daemon closes the connection.
Client::Push receivePushWithReason(Client& client, uint32_t reasons)
{
    for (;;) {
        const auto push = client.receivePush();
        if (!push || push->reason & reasons)
            return push.value_or(Client::Push{});
    }
}

class Program : public AdapterTest {
protected:
    void SetUp() override
    {
        std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:5\nOOB_DISC_INTERVAL:5\n";  // seconds
        m_daemon.emplace(execDaemonInForeground);
        ASSERT_TRUE(m_daemon->waitUntilServing());
    }

    static size_t countTargets(sim::Port& port)
    {
        const std::lock_guard lock(port);
        return sim::targets(port).size();
    }

    static const PushedPort* findPort(const Client::Push& push, const HBA_NAME& name)
    {
        const auto found =
            std::ranges::find_if(push.ports, [&](const PushedPort& port) { return port.info.info.wwpn == name; });
        return found == push.ports.end() ? nullptr : &*found;
    }

    std::optional<RunningDaemon> m_daemon;
};

TEST_F(Program, SendsAllPortsWithTheirTargetsAndEachChange)
{
    sim::Port& port = this->port(DIREZOV_G5);
    const size_t targetCount = countTargets(port);
    ASSERT_GT(targetCount, 0u);

    // The first push contains the port with its targets.
    RegisteredClient client;
    const Client::Push first = receivePushWithReason(client, DISC_REASON_EVERY);
    const PushedPort* found = findPort(first, wwpnOf(port));
    ASSERT_TRUE(found);
    EXPECT_EQ(found->targets.size(), targetCount);
    EXPECT_TRUE(found->info.localPort);

    // The client must receive the new link status, perhaps only in a later push: if a cycle was already running, the
    // first push may only report lost targets.
    sim::setLink(port, sim::LinkState::Unplugged);
    uint32_t linkStatus = found->info.linkStatus;
    while (linkStatus == found->info.linkStatus) {
        const Client::Push change = receivePushWithReason(client, DISC_REASON_CHANGED);
        EXPECT_EQ(change.ports.size(), first.ports.size());
        const PushedPort* changedPort = findPort(change, wwpnOf(port));
        ASSERT_TRUE(changedPort);
        linkStatus = changedPort->info.linkStatus;
    }
}

TEST_F(Program, ServesTwoClientsIfAThirdOneNeverReads)
{
    // The daemon sends a push every 5 seconds. Two clients must receive pushes before and after the daemon closes the
    // connection of the third client.
    RegisteredClient notReading, first, second;
    while (!notReading.isClosedByDaemon(0s)) {
        ASSERT_TRUE(first.receivePush());
        ASSERT_TRUE(second.receivePush());
    }
    EXPECT_TRUE(first.receivePush());

    // When the daemon stops, it closes the connections of both clients. Before that, the clients can receive more
    // pushes.
    EXPECT_EQ(m_daemon->stop(), 0);
    for (RegisteredClient* client : {&first, &second}) {
        while (client->receivePush()) {
        }
        EXPECT_TRUE(client->waitUntilClosed());
    }
}

TEST_F(Program, StartsRequestedCycleOnSignalDuringAnotherCycle)
{
    // Skip the pushes that the daemon sends for its first discovery cycle. It is a requested cycle, so its pushes have
    // other reasons than those of the cycles that follow.
    RegisteredClient client;
    while (client.receiveReason() & (DISC_REASON_FORCED | DISC_REASON_INTERMEDIATE)) {
    }

    // Delay each call to the driver library, so that a cycle takes seconds.
    constexpr int WITHOUT_LIMIT = 0, ANY_BOARD = -1;
    sim::injectFault({.times = WITHOUT_LIMIT, .delayMs = 20, .callTakesEffect = true});

    // Wait until a cycle has ended, and the next one has begun.
    client.receivePush();
    sim::resetCallCounts();
    while (!sim::callCount(ANY_BOARD))
        usleep(10000);

    // SIGCONT requests a cycle. The client must receive the end of this cycle, although another cycle was running.
    kill(m_daemon->pid(), SIGCONT);
    EXPECT_TRUE(receivePushWithReason(client, DISC_REASON_FORCED).reason & DISC_REASON_FORCED)
        << "the daemon must not close the connection";
}

TEST(ProgramStart, ScriptStartsDaemonAsChildOfProcess1)
{
    ASSERT_EQ(system("/opt/dovove/vorevuzad/scripts/start_tvxdiscovery.sh"), 0);
    ASSERT_TRUE(RunningDaemon::waitUntilServing());

    // Clients find the daemon by the name of its process.
    const pid_t pid = std::stoi(readFileContent("/run/varezuderozuv.pid"));
    const std::string status = readFileContent("/proc/" + std::to_string(pid) + "/status");
    EXPECT_THAT(status, HasSubstr("Name:\tvarezuderozuv\n"));
    EXPECT_THAT(status, HasSubstr("\nPPid:\t1\n"));

    // End the daemon, and wait until it has closed the connection.
    RegisteredClient client;
    ASSERT_EQ(kill(pid, SIGTERM), 0);
    while (client.receivePush()) {
    }
}

TEST(ProgramStart, WorksIfLibraryStartsOnlyAtSecondAttempt)
{
    // The install directory is not set. So the management library must write its default to the settings. This fails at
    // first, because another process holds the lock of the settings.
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "InstallDir", ""), RM_STATUS_OK);
    std::optional<RootLock> lockOfOtherProcess(std::in_place, "settings", 0s);
    const sim::SystemLog log;
    RunningDaemon daemon(execDaemonInForeground);
    while (log.take().empty())  // the daemon logs the failure
        usleep(1000);

    // The lock is released, and discovery starts the library for the second time, now successfully. Discovery can read
    // targets only with the library. So the daemon must find some targets.
    lockOfOtherProcess.reset();
    ASSERT_TRUE(daemon.waitUntilServing());
    RegisteredClient client;
    const Client::Push push = receivePushWithReason(client, DISC_REASON_EVERY);
    size_t targetCount = 0;
    for (const PushedPort& port : push.ports)
        targetCount += port.targets.size();
    EXPECT_GT(targetCount, 0u);
}

TEST(ProgramStart, ServesManagementGroupsIfSecureManagementIsEnabled)
{
    // Under secure management, the daemon also accepts members of the management groups, such as vtmuser. The
    // management library reads this setting, and the daemon finds the group of a client.
    addAccount("member", "-G vtmuser", "secret");
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), RM_STATUS_OK);
    RunningDaemon daemon(execDaemonInBackground);
    ASSERT_TRUE(daemon.waitUntilServing());
    EXPECT_TRUE(canUserReadPortList("member"));
}

}  // namespace
