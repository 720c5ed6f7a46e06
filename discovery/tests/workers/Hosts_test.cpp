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

// The host list contains one host, which has two ports.
class Hosts : public WorkerTest {
protected:
    Hosts()
    {
        api.ports = {PORT, name(2)};
        api.serverAttributes = {{ServerHostName, "alpha"}};
        writeHostList("10.1.2.3\n");
    }

    static void writeHostList(const char* lines) { ASSERT_TRUE(replaceFile(HOST_LIST, lines)); }
    static std::string hostList()
    {
        std::string content;
        return readWholeFile(HOST_LIST, content) ? content : "no file";
    }
    void runNextCycle()
    {
        api.calls.clear();
        runCycle(discoverer);
    }

    TestOwner owner;
    COOBHbaDiscover discoverer{&owner};
};

// Returns a line as AddOOBHost() writes it.
std::string formatLine(std::string address, const std::string& name)
{
    address.resize(48, ' ');
    return address + "# " + name + "\n";
}

}  // namespace

TEST_F(Hosts, UnreachableHostsAreTriedLessOften)
{
    // The rows are successive cycles. A host that did not reply in the last cycle gets two tries instead of five.
    const struct {
        std::vector<RM_STATUS> statuses;
        int calls;
        uint32_t ports;
    } cycles[] = {
        {.statuses = {NOT_RESPONDING}, .calls = 5, .ports = 0},
        {.statuses = {NOT_RESPONDING}, .calls = 2, .ports = 0},
        {.statuses = {NOT_RESPONDING, OK}, .calls = 2, .ports = 2},
        {.statuses = {NOT_RESPONDING, NOT_RESPONDING, NOT_RESPONDING, NOT_RESPONDING, OK}, .calls = 5, .ports = 2},
        {.statuses = {BUSY}, .calls = 1, .ports = 0},
        {.statuses = {NOT_RESPONDING}, .calls = 2, .ports = 0},
        {.statuses = {OK}, .calls = 1, .ports = 2},
        {.statuses = {TIMEOUT}, .calls = 1, .ports = 0},
    };
    for (const auto& cycle : cycles) {
        api.callStatuses["GetAllNodeAddr"] = cycle.statuses;
        runNextCycle();
        EXPECT_EQ(api.countCalls("GetAllNodeAddr"), cycle.calls) << cycle.statuses[0];
        EXPECT_EQ(owner.ports->GetCount(), cycle.ports) << cycle.statuses[0];
    }
}

// There is one silent host for each worker, and the silent hosts are the first ones in the host list. If the workers
// took them first, the last host would have to wait.
TEST_F(Hosts, UnreachableHostsAreTriedAfterAllOthers)
{
    constexpr int SILENT = 14;  // as many as there are workers
    std::string lines;
    for (int host = 1; host <= SILENT + 1; ++host)
        lines += "10.1.2." + std::to_string(host) + "\n";
    writeHostList(lines.c_str());
    api.host = [](uint8_t host) { return host <= SILENT ? RM_STATUS_ERROR_OOB_TIMEOUT : RM_STATUS_OK; };
    runNextCycle();

    // In the second cycle, silent hosts do not reply before the last host has replied.
    std::promise<void> lastHostReplies;
    std::atomic<int> timeouts = 0;
    api.host = [&, hasReplied = lastHostReplies.get_future().share()](uint8_t host) {
        if (host > SILENT) {
            lastHostReplies.set_value();
            return RM_STATUS_OK;
        }
        timeouts += hasReplied.wait_for(std::chrono::minutes(1)) != std::future_status::ready;
        return RM_STATUS_ERROR_OOB_TIMEOUT;
    };
    runNextCycle();
    EXPECT_EQ(timeouts, 0) << "silent hosts have delayed the host that replies";
    EXPECT_EQ(owner.ports->GetCount(), 2u);
}

TEST_F(Hosts, PortsThatCannotBeReadAreNotListed)
{
    // After NOT_RESPONDING and FAILED, each of the two ports is read five times. After BUSY, UNAVAILABLE and INVALID,
    // each port is read only once. After two TIMEOUTs for the first port, the second port is not read.
    const struct {
        RM_STATUS status;
        int calls;  // for both ports
    } rows[] = {{.status = NOT_RESPONDING, .calls = 10}, {.status = FAILED, .calls = 10},
                {.status = TIMEOUT, .calls = 2},         {.status = BUSY, .calls = 2},
                {.status = UNAVAILABLE, .calls = 2},     {.status = INVALID, .calls = 2}};
    for (const auto& row : rows) {
        api.callStatuses["GetDiscoveryAttributes"] = {row.status};
        runNextCycle();
        EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), row.calls) << row.status;
        EXPECT_EQ(owner.ports->GetCount(), 0u);
    }
    api.callStatuses["GetDiscoveryAttributes"] = {INVALID, OK};
    runNextCycle();
    EXPECT_EQ(owner.ports->GetCount(), 1u);

    api.callStatuses.clear();
    api.attributes.erase(HostName);
    runNextCycle();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 10) << "ports with missing attributes must be read again";
}

// Some time-outs are reported as RM_STATUS_ERROR. They are recognized by their duration.
TEST_F(Hosts, PortsAreSkippedAfterThreeTimeouts)
{
    api.ports = {PORT, name(2), name(3), name(4)};
    api.duringCall = [] {
        if (api.callStatuses["GetDiscoveryAttributes"].front() == RM_STATUS_ERROR)
            std::this_thread::sleep_for(std::chrono::seconds(30));
    };
    api.callStatuses["GetDiscoveryAttributes"] = {FAILED};
    runNextCycle();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 3);
    api.callStatuses["GetDiscoveryAttributes"] = {FAILED, FAILED, OK};
    runNextCycle();
    EXPECT_EQ(owner.ports->GetCount(), 3u) << "only the first port does not reply, so the others must be listed";
}

TEST_F(Hosts, TargetsOfVirtualPortsAreSkippedAfterThreeTimeouts)
{
    constexpr uint32_t VPORTS = 6;
    api.ports = {PORT};
    for (uint8_t i = 0; i < VPORTS; ++i)
        api.vports.push_back({.wwpn = name(i, 0x28)});
    api.vportTargets.resize(1);
    const struct {
        std::vector<RM_STATUS> statuses;
        int calls;
        uint32_t vportsWithTargets;
    } hosts[] = {
        {.statuses = {TIMEOUT}, .calls = 3, .vportsWithTargets = 0},
        {.statuses = {OK, TIMEOUT}, .calls = 4, .vportsWithTargets = 1},
        {.statuses = {TIMEOUT, TIMEOUT, OK, TIMEOUT, TIMEOUT, OK}, .calls = 6, .vportsWithTargets = 2},
    };
    for (const auto& host : hosts) {
        api.callStatuses["VPListTargets"] = host.statuses;
        runNextCycle();
        EXPECT_EQ(api.countCalls("VPListTargets"), host.calls);
        discovery_vport_info vports[VPORTS];
        uint32_t count = VPORTS;
        owner.ports->FindEntry(PORT)->GetVPorts(vports, &count);
        ASSERT_EQ(count, VPORTS);
        EXPECT_EQ(std::ranges::count(vports, 1u, &discovery_vport_info::targetCount), host.vportsWithTargets);
    }
}

TEST_F(Hosts, OverheatedPortsAndPortsInTargetModeAreListed)
{
    api.ports = {PORT};
    api.callStatuses["GetDiscoveryAttributes"] = {OVERHEATED};
    runNextCycle();
    ASSERT_EQ(owner.ports->GetCount(), 1u);
    EXPECT_EQ(owner.ports->FindEntry(PORT)->GetLinkStatus(), LINK_STATUS_OVERHEATED);
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 0)
        << "an overheated adapter has stopped, so its targets must not be read";

    // A port in target mode has no targets and no virtual ports.
    api.callStatuses.clear();
    api.attributes[TargetMode] = 1u;
    runNextCycle();
    EXPECT_EQ(owner.ports->FindEntry(PORT)->GetLinkStatus(), uint32_t(HBA_PORTSTATE_ONLINE));
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 0);
    EXPECT_EQ(api.countCalls("VPList"), 0);

    // Older hosts report the link state only with the port attributes.
    api.attributes.erase(PortState);
    api.portAttributes = {{PortState, uint32_t(HBA_PORTSTATE_LINKDOWN)}, {PhysicalPortState, 3u}};
    const struct {
        RM_STATUS status;
        int calls;
        uint32_t link;
    } rows[] = {{.status = OK, .calls = 1, .link = HBA_PORTSTATE_LINKDOWN},
                {.status = NOT_RESPONDING, .calls = 5, .link = 0},
                {.status = BUSY, .calls = 5, .link = 0},
                {.status = FAILED, .calls = 5, .link = 0},
                {.status = TIMEOUT, .calls = 1, .link = 0},
                {.status = OVERHEATED, .calls = 1, .link = LINK_STATUS_OVERHEATED}};
    for (const auto& row : rows) {
        api.callStatuses["GetPortAttributes"] = {row.status};
        runNextCycle();
        EXPECT_EQ(api.countCalls("GetPortAttributes"), row.calls) << row.status;
        EXPECT_EQ(owner.ports->FindEntry(PORT)->GetLinkStatus(), row.link) << row.status;
    }
}

TEST_F(Hosts, AllPortsOfAHostAreRead)
{
    api.ports.clear();
    for (int i = 0; i < 300; ++i)
        api.ports.push_back(name(uint8_t(i), uint8_t(0x10 + i / 256)));
    api.attributes[TargetMode] = 1u;  // so that no targets are read
    runNextCycle();
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{256, 300}));
    EXPECT_EQ(owner.ports->GetCount(), 300u);
    api.missingEntries = 100000;  // more than a list can contain
    runNextCycle();
    EXPECT_EQ(owner.ports->GetCount(), 0u);
    api.missingEntries = 0;
    api.arePortsLocal = true;  // the host list contains the local host, which is skipped
    runNextCycle();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 0);
}

TEST_F(Hosts, PortsOfRemovedHostsAreRemoved)
{
    // The second port was also found in band, so it stays in the list without its proxy address.
    CHbaEntry proxyOnlyPort(portInfo(name(7)), {HOST_OUT_OF_BAND}, {{10, 1, 2, 4}}), inBandPort = proxyOnlyPort;
    owner.ports->AddEntry(proxyOnlyPort);
    inBandPort.GetHbaInfo().wwpn = name(8);
    inBandPort.SetProxyOnlyAccess(false);
    owner.ports->AddEntry(inBandPort);
    writeHostList("# nobody\n");
    runNextCycle();
    EXPECT_EQ(formatNames(*owner.ports), "8 ");
    EXPECT_EQ(owner.ports->FindEntry(name(8))->GetProxyAddress(), HBA_NAME{});
    EXPECT_TRUE(discoverer.ClearListChanged());
    runNextCycle();
    EXPECT_FALSE(discoverer.DiscoveryListChanged());
}

TEST_F(Hosts, CanBeAddedToTheHostList)
{
    writeHostList("10.1.2.4 # no line end");
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.3"), OOB_HOST_INVALID) << "out-of-band discovery is not running";
    runNextCycle();
    EXPECT_EQ(discoverer.AddOOBHost(" 10.1.2.3:23334"), OOB_HOST_ADDED);
    api.serverAttributes[ServerHostName] = "beta\n10.6.6.6 # evil";
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.5"), OOB_HOST_ADDED);
    const std::string all =
        "10.1.2.4 # no line end\n" + formatLine("10.1.2.3:23334", "alpha") + formatLine("10.1.2.5", "beta");
    EXPECT_EQ(hostList(), all);

    // A name that is too long for the line is left out.
    api.serverAttributes[ServerHostName] = std::string(1000, 'x');
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.6"), OOB_HOST_ADDED);
    EXPECT_EQ(hostList(), all + std::string("10.1.2.6") + std::string(40, ' ') + "\n");
    writeHostList(all.c_str());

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

    // Hosts that do not report a remote port with a name
    api.arePortsLocal = true;
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_LOCAL);
    api.arePortsLocal = false;
    api.serverAttributes.clear();
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_NO_ANSWER) << "the host reports no name";
    api.calls.clear();
    api.callStatuses["GetAllNodeAddr"] = {NOT_RESPONDING};
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_NO_ANSWER);
    EXPECT_EQ(api.countCalls("GetAllNodeAddr"), 2);
    api.callStatuses.clear();
    api.ports.clear();
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_NO_ANSWER);
    EXPECT_EQ(hostList(), all);
}

TEST_F(Hosts, ConnectionsAreClosedWhileManyHostsAreAdded)
{
    const auto getCacheSetting = [] {
        int32_t control = -1;
        RM_OOBHandleCacheControl(&control);
        return control;
    };
    runNextCycle();
    EXPECT_EQ(discoverer.AddOOBHost(OOB_HOST_BATCH), OOB_HOST_ADDED);
    EXPECT_EQ(getCacheSetting(), 0);
    runNextCycle();
    EXPECT_EQ(getCacheSetting(), OOB_CACHE_KEEP_OPEN);
}

TEST_F(Hosts, AreReadOnlyIfTheSettingsContainAValidPort)
{
    const auto startAndGetState = [&](uint32_t interval) {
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
        EXPECT_EQ(startAndGetState(0), row.starts ? OOB_THREAD_RUNNING | OOB_PERIODIC : 0u) << row.port;
        EXPECT_EQ(discoverer.GetIpPortNumber(), row.used) << row.port;
    }
    std::filesystem::remove(DISC_SETTINGS_FILE);
    EXPECT_EQ(startAndGetState(DISC_NO_OUT_OF_BAND), 0u);
    EXPECT_EQ(discoverer.GetIpPortNumber(), DEFAULT_OOB_PORT);
}

TEST_F(Hosts, AreReadAgainAfterEachInterval)
{
    static std::atomic<int> cycles;
    api.duringCall = [] { cycles += api.calls.back() == "GetAllNodeAddr"; };
    const auto countCyclesWithin = [&](int seconds) {
        const int before = cycles;
        std::this_thread::sleep_for(std::chrono::seconds(seconds));
        waitForCycle(discoverer);
        return cycles - before;
    };
    const auto waitForNextCycle = [&] {
        waitForCycle(discoverer);
        for (const int before = cycles; cycles == before;)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
    };
    const auto areCyclesFrequent = [&] { return canBeDoneWithin(std::chrono::seconds(20), waitForNextCycle); };
    api.ports.clear();
    const auto start = std::chrono::steady_clock::now();
    discoverer.Startup(3);  // below the minimum, so the default of 90 s is used
    waitForNextCycle();
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(90));
    discoverer.ChangeDiscoveryInterval(5);
    EXPECT_TRUE(areCyclesFrequent());
    discoverer.ChangeDiscoveryInterval(4);
    EXPECT_TRUE(areCyclesFrequent()) << "an interval below the minimum must be ignored";
    discoverer.ChangeDiscoveryInterval(0);
    waitForCycle(discoverer);
    EXPECT_EQ(countCyclesWithin(20), 0);
    discoverer.ChangeDiscoveryInterval(5);
    EXPECT_EQ(countCyclesWithin(20), 0) << "the pause must last until a cycle is requested";
    runCycle(discoverer);
    EXPECT_TRUE(areCyclesFrequent());
    discoverer.PauseDiscovery();
    EXPECT_EQ(countCyclesWithin(20), 0);
}

// If discovery ends before a requested cycle has begun, this cycle never runs. Then KillDiscoveryCycle() must not wait
// for it.
TEST_F(Hosts, StoppingACycleDoesNotWaitForeverAfterTheEnd)
{
    for (int i = 0; i < 200; ++i) {
        discoverer.Startup(0);
        std::thread stopper([&] { discoverer.KillDiscoveryCycle(false); });
        discoverer.Terminate();
        stopper.join();
        EXPECT_EQ(discoverer.GetDiscoveryState(), 0u);
    }
}
