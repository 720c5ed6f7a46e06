// run: simhost --speed 20
// run: threads
//
// These tests use the real daemon program, with the adapters of the simulated host.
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
        std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:5\nOOB_DISC_INTERVAL:5\n";
        m_daemon.emplace([] { return execDaemon("-debug"); });
        ASSERT_TRUE(m_daemon->waitUntilServing());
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
    sim::Port& port = this->port(0xE200);
    const size_t targetCount = [&] {
        const std::lock_guard lock(port);
        return sim::targets(port).size();
    }();
    ASSERT_GT(targetCount, 0u);

    RegisteredClient client;
    const Client::Push first = receivePushWithReason(client, DISC_REASON_EVERY);
    const PushedPort* found = findPort(first, wwpnOf(port));
    ASSERT_TRUE(found);
    EXPECT_EQ(found->targets.size(), targetCount);
    EXPECT_TRUE(found->info.localPort);

    sim::setLink(port, sim::LinkState::Unplugged);
    // Discovery can first report only that the targets are lost, if a cycle was already running.
    for (uint32_t link = found->info.linkStatus; link == found->info.linkStatus;) {
        const Client::Push change = receivePushWithReason(client, DISC_REASON_CHANGED);
        EXPECT_EQ(change.ports.size(), first.ports.size());
        ASSERT_TRUE(findPort(change, wwpnOf(port)));
        link = findPort(change, wwpnOf(port))->info.linkStatus;
    }
}

TEST_F(Program, ServesTwoClientsIfAThirdOneNeverReads)
{
    RegisteredClient notReading, first, second;
    while (!notReading.isClosedByDaemon(0)) {
        ASSERT_TRUE(first.receivePush());
        ASSERT_TRUE(second.receivePush());
    }
    EXPECT_TRUE(first.receivePush());

    EXPECT_EQ(m_daemon->stop(), 0);
    for (Client* client : {static_cast<Client*>(&first), static_cast<Client*>(&second)}) {
        while (client->receivePush()) {
        }
        EXPECT_TRUE(client->waitUntilClosed());
    }
}

TEST_F(Program, StartsRequestedCycleOnSignalDuringAnotherCycle)
{
    RegisteredClient client;
    while (client.receiveReason() & (DISC_REASON_FORCED | DISC_REASON_INTERMEDIATE)) {  // skips the first cycle
    }
    sim::injectFault({.times = 0, .delayMs = 20, .takesEffect = true});  // delays each call: a cycle now takes seconds
    client.receivePush();
    sim::resetCallCounts();
    while (!sim::callCount(-1))
        usleep(10000);
    kill(m_daemon->pid(), SIGCONT);
    EXPECT_TRUE(receivePushWithReason(client, DISC_REASON_FORCED).reason & DISC_REASON_FORCED);
}

TEST(ProgramStart, ScriptStartsDaemonAsChildOfProcess1)
{
    ASSERT_EQ(system("/opt/dovove/vorevuzad/scripts/start_tvxdiscovery.sh"), 0);
    ASSERT_TRUE(RunningDaemon::waitUntilServing());
    std::string pidText, processInfo;
    ASSERT_TRUE(readWholeFile("/run/varezuderozuv.pid", pidText));
    const pid_t pid = atoi(pidText.c_str());
    ASSERT_TRUE(readWholeFile(("/proc/" + std::to_string(pid) + "/stat").c_str(), processInfo));
    EXPECT_NE(processInfo.find("(varezuderozuv)"), std::string::npos) << "clients find the daemon by this name";
    constexpr size_t PARENT_OFFSET = 4;  // "PID (NAME) STATE PARENT", where STATE is one letter
    EXPECT_EQ(processInfo.substr(processInfo.find(')') + PARENT_OFFSET, 2), "1 ");

    RegisteredClient client;
    ASSERT_EQ(kill(pid, SIGTERM), 0);
    while (client.receivePush()) {
    }
}

// The first start of the management library fails, because another process holds the lock of the settings, in which a
// value is missing. Discovery then starts the library again.
TEST(ProgramStart, WorksIfLibraryStartsOnlyAtSecondAttempt)
{
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "InstallDir", ""), RM_STATUS_OK);
    std::optional<RootLock> settingsLock(std::in_place, "settings", 0s);
    const sim::SystemLog log;
    RunningDaemon daemon([] { return execDaemon("-debug"); });
    while (log.take().empty())
        usleep(1000);
    settingsLock.reset();
    ASSERT_TRUE(daemon.waitUntilServing());
    RegisteredClient client;
    const Client::Push push = receivePushWithReason(client, DISC_REASON_EVERY);
    EXPECT_TRUE(std::ranges::any_of(push.ports, [](const PushedPort& port) { return !port.targets.empty(); }));
}

// The daemon program and the management library each contain a copy of the code for secure management. The daemon uses
// both copies when it checks a client.
TEST(ProgramStart, ServesManagementGroupsIfSecureManagementIsEnabled)
{
    addAccount("member", "-G vtmuser", "secret");
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), RM_STATUS_OK);
    RunningDaemon daemon([] { return execDaemon(nullptr); });
    ASSERT_TRUE(daemon.waitUntilServing());
    EXPECT_TRUE(canUserReadPortList("member"));
}

}  // namespace
