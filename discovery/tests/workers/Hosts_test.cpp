// run: simhost --scenario none --speed 50
// run: threads
#include <filesystem>
#include <future>

#include "RmAttributes.h"
#include "RmHost.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "discovery/tests/OobTest.h"
#include "discovery/tests/workers/WorkerTest.h"
#include "simulation/testing/Timing.h"

namespace {

constexpr char HOST_LIST[] = "/tmp/hbahosts.lst";

// A host with two ports, which the host list names.
class Hosts : public WorkerTest {
protected:
    Hosts()
    {
        api.ports = {PORT, name(2)};
        api.serverAttributes = {{ServerHostName, "alpha"}};
        write("10.1.2.3\n");
    }

    static void write(const char* lines) { ASSERT_TRUE(replaceFile(HOST_LIST, lines)); }
    static std::string hostList()
    {
        std::string content;
        return readWholeFile(HOST_LIST, content) ? content : "no file";
    }
    void run()
    {
        api.calls.clear();
        runCycle(discoverer);
    }

    TestOwner owner;
    COOBHbaDiscover discoverer{&owner};
};

std::string line(std::string address, const std::string& name)
{
    address.resize(48, ' ');
    return address + "# " + name + "\n";
}

}  // namespace

TEST_F(Hosts, AreAskedLessOftenAfterTheyGaveNoAnswer)
{
    const struct {
        std::vector<RM_STATUS> answers;
        int calls;
        uint32_t ports;
    } cycles[] = {
        {{303}, 5, 0}, {{303}, 2, 0}, {{303, 0}, 2, 2}, {{303, 303, 303, 303, 0}, 5, 2},
        {{64}, 1, 0},  {{303}, 2, 0}, {{0}, 1, 2},      {{302}, 1, 0},
    };
    for (const auto& cycle : cycles) {
        api.callStatuses["GetAllNodeAddr"] = cycle.answers;
        run();
        EXPECT_EQ(api.countCalls("GetAllNodeAddr"), cycle.calls) << cycle.answers[0];
        EXPECT_EQ(owner.ports->GetCount(), cycle.ports) << cycle.answers[0];
    }
}

// They are as many as there are workers, and the first in order.
TEST_F(Hosts, AreAskedAfterAllOthersWhenTheyGaveNoAnswer)
{
    constexpr int SILENT = 14;
    std::string lines;
    for (int host = 1; host <= SILENT + 1; ++host)
        lines += "10.1.2." + std::to_string(host) + "\n";
    write(lines.c_str());
    api.host = [](uint8_t host) { return host <= SILENT ? RM_STATUS_ERROR_OOB_TIMEOUT : RM_STATUS_OK; };
    run();

    std::promise<void> answer;
    std::atomic<int> kept = 0;
    api.host = [&, answered = answer.get_future().share()](uint8_t host) {
        if (host > SILENT) {
            answer.set_value();
            return RM_STATUS_OK;
        }
        kept += answered.wait_for(std::chrono::minutes(1)) != std::future_status::ready;
        return RM_STATUS_ERROR_OOB_TIMEOUT;
    };
    run();
    EXPECT_EQ(kept, 0) << "workers, from the host that answers";
    EXPECT_EQ(owner.ports->GetCount(), 2u);
}

TEST_F(Hosts, WithPortsThatCannotBeRead)
{
    const struct {
        RM_STATUS status;
        int calls;           // for both ports
        bool restIsSkipped;  // the second one is not asked
    } rows[] = {{303, 10, false}, {1, 10, false}, {302, 2, true}, {64, 2, false}, {253, 2, false}, {4, 2, false}};
    for (const auto& row : rows) {
        api.callStatuses["GetDiscoveryAttributes"] = {row.status};
        run();
        EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), row.calls) << row.status;
        EXPECT_EQ(owner.ports->GetCount(), 0u);
    }
    api.callStatuses["GetDiscoveryAttributes"] = {4, 0};
    run();
    EXPECT_EQ(owner.ports->GetCount(), 1u);

    api.callStatuses.clear();
    api.attributes.erase(HostName);
    run();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 10) << "they may still become complete";
}

// Their time-outs are told as other failures.
TEST_F(Hosts, ThatFallSilentAreGivenUpAfterThreeTimeouts)
{
    api.ports = {PORT, name(2), name(3), name(4)};
    api.duringCall = [] {
        if (api.callStatuses["GetDiscoveryAttributes"].front() == RM_STATUS_ERROR)
            std::this_thread::sleep_for(std::chrono::seconds(30));
    };
    api.callStatuses["GetDiscoveryAttributes"] = {1};
    run();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 3);
    api.callStatuses["GetDiscoveryAttributes"] = {1, 1, 0};
    run();
    EXPECT_EQ(owner.ports->GetCount(), 3u) << "only one port is silent";
}

TEST_F(Hosts, ThatFallSilentAreAskedForTheTargetsOfThreeVirtualPorts)
{
    constexpr uint32_t VPORTS = 6;
    api.ports = {PORT};
    for (uint8_t i = 0; i < VPORTS; ++i)
        api.vports.push_back({.wwpn = name(i, 0x28)});
    api.vportTargets.resize(1);
    const struct {
        std::vector<RM_STATUS> answers;
        int calls;
        uint32_t read;  // virtual ports whose targets are known
    } hosts[] = {{{302}, 3, 0}, {{0, 302}, 4, 1}, {{302, 302, 0, 302, 302, 0}, 6, 2}};
    for (const auto& host : hosts) {
        api.callStatuses["VPListTargets"] = host.answers;
        run();
        EXPECT_EQ(api.countCalls("VPListTargets"), host.calls);
        discovery_vport_info vports[VPORTS];
        uint32_t count = VPORTS;
        owner.ports->FindEntry(PORT)->GetVPorts(vports, &count);
        ASSERT_EQ(count, VPORTS);
        EXPECT_EQ(std::ranges::count(vports, 1u, &discovery_vport_info::targetCount), host.read);
    }
}

TEST_F(Hosts, WithPortsInSpecialStates)
{
    api.ports = {PORT};
    api.callStatuses["GetDiscoveryAttributes"] = {231};
    run();
    ASSERT_EQ(owner.ports->GetCount(), 1u);
    EXPECT_EQ(owner.ports->FindEntry(PORT)->GetLinkStatus(), LINK_STATUS_OVERHEATED);
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 0) << "its adapter stopped";

    api.callStatuses.clear();
    api.attributes[TargetMode] = 1u;
    run();
    EXPECT_EQ(owner.ports->FindEntry(PORT)->GetLinkStatus(), 2u);
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 0);
    EXPECT_EQ(api.countCalls("VPList"), 0);

    // Older hosts tell the link's state with the port's other attributes.
    api.attributes.erase(PortState);
    api.portAttributes = {{PortState, 6u}, {PhysicalPortState, 3u}};
    const struct {
        RM_STATUS status;
        int calls;
        uint32_t link;
    } rows[] = {{0, 1, 6}, {303, 5, 0}, {64, 5, 0}, {1, 5, 0}, {302, 1, 0}, {231, 1, LINK_STATUS_OVERHEATED}};
    for (const auto& row : rows) {
        api.callStatuses["GetPortAttributes"] = {row.status};
        run();
        EXPECT_EQ(api.countCalls("GetPortAttributes"), row.calls) << row.status;
        EXPECT_EQ(owner.ports->FindEntry(PORT)->GetLinkStatus(), row.link) << row.status;
    }
}

TEST_F(Hosts, ListAsManyPortsAsTheyHave)
{
    api.ports.clear();
    for (int i = 0; i < 300; ++i)
        api.ports.push_back(name(uint8_t(i), uint8_t(0x10 + i / 256)));
    api.attributes[TargetMode] = 1u;  // so that they see nothing
    run();
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{256, 300}));
    EXPECT_EQ(owner.ports->GetCount(), 300u);
    api.missingEntries = 100000;  // more than can be
    run();
    EXPECT_EQ(owner.ports->GetCount(), 0u);
    api.missingEntries = 0;
    api.arePortsLocal = true;  // it is this host
    run();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 0);
}

TEST_F(Hosts, ThatAreGoneTakeTheirPortsAlong)
{
    CHbaEntry onlyThere(portInfo(name(7)), {HOST_OUT_OF_BAND}, {{10, 1, 2, 4}}), alsoHere = onlyThere;
    owner.ports->AddEntry(onlyThere);
    alsoHere.GetHbaInfo().wwpn = name(8);
    alsoHere.SetProxyOnlyAccess(false);
    owner.ports->AddEntry(alsoHere);
    write("# nobody\n");
    run();
    EXPECT_EQ(formatNames(*owner.ports), "8 ");
    EXPECT_EQ(owner.ports->FindEntry(name(8))->GetProxyAddress(), HBA_NAME{});
    EXPECT_TRUE(discoverer.ClearListChanged());
    run();
    EXPECT_FALSE(discoverer.DiscoveryListChanged());
}

TEST_F(Hosts, AreAddedToTheHostList)
{
    write("10.1.2.4 # no line end");
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.3"), OOB_HOST_INVALID) << "discovery does not run";
    run();
    EXPECT_EQ(discoverer.AddOOBHost(" 10.1.2.3:23334"), OOB_HOST_ADDED);
    api.serverAttributes[ServerHostName] = "beta\n10.6.6.6 # evil";
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.5"), OOB_HOST_ADDED);
    const std::string all = "10.1.2.4 # no line end\n" + line("10.1.2.3:23334", "alpha") + line("10.1.2.5", "beta");
    EXPECT_EQ(hostList(), all);

    api.serverAttributes[ServerHostName] = std::string(1000, 'x');
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.6"), OOB_HOST_ADDED);
    EXPECT_EQ(hostList(), all + std::string("10.1.2.6") + std::string(40, ' ') + "\n");
    write(all.c_str());

    const struct {
        const char* host;
        int result;
    } rows[] = {
        {"10.1.2.3", OOB_HOST_LISTED},
        {"10.1.2.4:5000", OOB_HOST_LISTED},
        {"0.0.0.0", OOB_HOST_ADDED},
        {"255.255.255.255", OOB_HOST_ADDED},
        {"10.1.2.9:80", OOB_HOST_INVALID},
        {"10.1.2.9:1023", OOB_HOST_INVALID},
        {"10.1.2.9:65536", OOB_HOST_INVALID},
        {"10.1.2.9:5000x", OOB_HOST_INVALID},
        {"10.1.2.9:", OOB_HOST_INVALID},
        {"[fe80::9", OOB_HOST_INVALID},
        {"[]:5000", OOB_HOST_INVALID},
        {"  ", OOB_HOST_INVALID},
        {"10.1.2.9 10.1.2.8", OOB_HOST_INVALID},
        {nullptr, OOB_HOST_INVALID},
    };
    for (const auto& row : rows)
        EXPECT_EQ(discoverer.AddOOBHost(row.host), row.result) << row.host;

    api.arePortsLocal = true;
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_LOCAL);
    api.arePortsLocal = false;
    api.serverAttributes.clear();
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_NO_ANSWER) << "without a name";
    api.calls.clear();
    api.callStatuses["GetAllNodeAddr"] = {303};
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_NO_ANSWER);
    EXPECT_EQ(api.countCalls("GetAllNodeAddr"), 2);
    api.callStatuses.clear();
    api.ports.clear();
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_NO_ANSWER);
    EXPECT_EQ(hostList(), all);
}

TEST_F(Hosts, AddedInABatchAreNotKeptConnected)
{
    const auto keepsOpen = [] {
        int32_t control = -1;
        RM_OOBHandleCacheControl(&control);
        return control;
    };
    run();
    EXPECT_EQ(discoverer.AddOOBHost("01010101"), OOB_HOST_ADDED);
    EXPECT_EQ(keepsOpen(), 0);
    run();
    EXPECT_EQ(keepsOpen(), OOB_CACHE_KEEP_OPEN);
}

TEST_F(Hosts, AreAskedWhenTheSettingsSay)
{
    const auto stateAfter = [&](uint32_t interval) {
        discoverer.Startup(interval);
        waitForCycle(discoverer);
        const uint32_t state = discoverer.GetDiscoveryState();
        discoverer.Terminate();
        return state;
    };
    const struct {
        const char* port;
        uint16_t used;
        bool starts;
    } rows[] = {
        {"0x5B26", 23334, true}, {"1024", 1024, true}, {"1023", 1023, false}, {"70000", 0, false}, {"-1", 0, false}};
    for (const auto& row : rows) {
        replaceKeyValue(DISC_SETTINGS_FILE, "TcpSocketPortNumber", row.port);
        EXPECT_EQ(stateAfter(0), row.starts ? OOB_THREAD_RUNNING | OOB_PERIODIC : 0u) << row.port;
        EXPECT_EQ(discoverer.GetIpPortNumber(), row.used) << row.port;
    }
    std::filesystem::remove(DISC_SETTINGS_FILE);
    EXPECT_EQ(stateAfter(DISC_NO_OUT_OF_BAND), 0u);
    EXPECT_EQ(discoverer.GetIpPortNumber(), DEFAULT_OOB_PORT);
}

TEST_F(Hosts, AreAskedAgainAfterTheInterval)
{
    static std::atomic<int> cycles;
    api.duringCall = [] { cycles += api.calls.back() == "GetAllNodeAddr"; };
    const auto cyclesWithin = [&](int seconds) {
        const int before = cycles;
        std::this_thread::sleep_for(std::chrono::seconds(seconds));
        waitForCycle(discoverer);
        return cycles - before;
    };
    const auto awaitCycle = [&] {
        waitForCycle(discoverer);
        for (const int before = cycles; cycles == before;)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
    };
    const auto areCyclesFrequent = [&] { return canBeDoneWithin(std::chrono::seconds(20), awaitCycle); };
    api.ports.clear();
    const auto start = std::chrono::steady_clock::now();
    discoverer.Startup(3);  // too short: every 90 s
    awaitCycle();
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(90));
    discoverer.ChangeDiscoveryInterval(5);
    EXPECT_TRUE(areCyclesFrequent());
    discoverer.ChangeDiscoveryInterval(4);
    EXPECT_TRUE(areCyclesFrequent()) << "it stays as it is";
    discoverer.ChangeDiscoveryInterval(0);
    waitForCycle(discoverer);
    EXPECT_EQ(cyclesWithin(20), 0);
    discoverer.ChangeDiscoveryInterval(5);
    EXPECT_EQ(cyclesWithin(20), 0) << "paused until a cycle is asked for";
    runCycle(discoverer);
    EXPECT_TRUE(areCyclesFrequent());
    discoverer.PauseDiscovery();
    EXPECT_EQ(cyclesWithin(20), 0);
}

// A cycle that was asked for does not come any more when discovery ends first: nobody waits for it then.
TEST_F(Hosts, AreNotAskedAfterTheEnd)
{
    for (int i = 0; i < 200; ++i) {
        discoverer.Startup(0);
        std::thread stopper([&] { discoverer.KillDiscoveryCycle(false); });
        discoverer.Terminate();
        stopper.join();
        EXPECT_EQ(discoverer.GetDiscoveryState(), 0u);
    }
}
