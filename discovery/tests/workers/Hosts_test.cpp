// CTest runs this file on a simulated host: --scenario none --clock-speed 50
// ./test.sh tsan also runs this file, to find data races.
// docs/testing.md explains the lines above. The clock is fast because the tests wait for long intervals.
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

// Out-of-band discovery, with a simulated host that has two ports. The host list contains only this host.
class Hosts : public WorkerTest {
protected:
    Hosts()
    {
        api.ports = {PORT, SECOND_PORT};
        api.serverAttributes = {{ServerHostName, "alpha"}};
        writeHostList("10.1.2.3\n");
    }

    static void writeHostList(const char* lines) { ASSERT_TRUE(replaceFile(HOST_LIST, lines)); }
    static std::string readHostList()
    {
        std::string content;
        return readWholeFile(HOST_LIST, content) ? content : "no file";
    }
    void runNextCycle()
    {
        api.calls.clear();
        runCycle(discoverer);
    }

    static constexpr HBA_NAME SECOND_PORT = wwn(2);

    TestOwner owner;
    COOBHbaDiscover discoverer{&owner};
};

// Returns the beginning of a line that AddOOBHost() adds to the host list: the address, and blanks up to the column of
// the host name.
std::string padToNameColumn(std::string address)
{
    constexpr size_t NAME_COLUMN = 48;
    address.resize(NAME_COLUMN, ' ');
    return address;
}

// Returns a line of the host list as AddOOBHost() writes it.
std::string formatLine(const std::string& address, const std::string& name)
{
    return padToNameColumn(address) + "# " + name + "\n";
}

}  // namespace

TEST_F(Hosts, UnreachableHostsAreTriedLessOften)
{
    // The rows are successive cycles. Each try is a call of GetAllNodeAddr. A host gets five tries in a cycle, but only
    // two if its last try in the previous cycle has failed. Only NOT_RESPONDING causes another try.
    const struct {
        std::vector<RM_STATUS> statuses;  // the results of the successive tries; the last result is repeated
        int expectedTries;
        uint32_t expectedPorts;
    } cycles[] = {
        {.statuses = {NOT_RESPONDING}, .expectedTries = 5, .expectedPorts = 0},
        {.statuses = {NOT_RESPONDING}, .expectedTries = 2, .expectedPorts = 0},
        {.statuses = {NOT_RESPONDING, OK}, .expectedTries = 2, .expectedPorts = 2},
        {.statuses = {NOT_RESPONDING, NOT_RESPONDING, NOT_RESPONDING, NOT_RESPONDING, OK},
         .expectedTries = 5,
         .expectedPorts = 2},
        {.statuses = {BUSY}, .expectedTries = 1, .expectedPorts = 0},
        {.statuses = {NOT_RESPONDING}, .expectedTries = 2, .expectedPorts = 0},
        {.statuses = {OK}, .expectedTries = 1, .expectedPorts = 2},
        {.statuses = {TIMEOUT}, .expectedTries = 1, .expectedPorts = 0},
    };
    int cycleNumber = 0;
    for (const auto& cycle : cycles) {
        ++cycleNumber;
        SCOPED_TRACE(testing::Message() << "cycle " << cycleNumber << ": " << formatStatuses(cycle.statuses));
        api.callStatuses["GetAllNodeAddr"] = cycle.statuses;
        runNextCycle();
        EXPECT_EQ(api.countCalls("GetAllNodeAddr"), cycle.expectedTries);
        EXPECT_EQ(owner.ports->GetCount(), cycle.expectedPorts);
    }
}

TEST_F(Hosts, UnreachableHostsAreTriedAfterAllOthers)
{
    // There is one silent host for each worker, and the silent hosts are the first ones in the host list. If the
    // workers took them first, the last host would have to wait.
    constexpr int WORKERS = 14, SILENT_HOSTS = WORKERS, LAST_HOST = SILENT_HOSTS + 1;
    std::string lines;
    for (int host = 1; host <= LAST_HOST; ++host)
        lines += "10.1.2." + std::to_string(host) + "\n";
    writeHostList(lines.c_str());

    // In the first cycle, discovery learns which hosts are silent.
    api.getHostStatus = [](uint8_t host) { return host == LAST_HOST ? RM_STATUS_OK : RM_STATUS_ERROR_OOB_TIMEOUT; };
    runNextCycle();

    // In the second cycle, the calls for silent hosts wait until the last host has replied. If silent hosts were called
    // first, they would occupy all workers.
    std::promise<void> lastHostReply;
    const std::shared_future<void> lastHostHasReplied = lastHostReply.get_future().share();
    std::atomic<int> callsThatGaveUp = 0;
    api.getHostStatus = [&](uint8_t host) {
        if (host == LAST_HOST) {
            lastHostReply.set_value();
            return RM_STATUS_OK;
        }
        if (lastHostHasReplied.wait_for(std::chrono::minutes(1)) != std::future_status::ready)
            ++callsThatGaveUp;
        return RM_STATUS_ERROR_OOB_TIMEOUT;
    };
    runNextCycle();
    EXPECT_EQ(callsThatGaveUp, 0) << "silent hosts have delayed the host that replies";
    EXPECT_EQ(owner.ports->GetCount(), 2u);  // the two ports of the last host
}

TEST_F(Hosts, PortsThatCannotBeReadAreNotListed)
{
    // After NOT_RESPONDING and FAILED, each port is read five times, and after BUSY, UNAVAILABLE and INVALID only once.
    // After two TIMEOUTs for the first port, the second port is not read.
    const struct {
        RM_STATUS status;
        int expectedCalls;  // for both ports
    } rows[] = {{.status = NOT_RESPONDING, .expectedCalls = 10}, {.status = FAILED, .expectedCalls = 10},
                {.status = TIMEOUT, .expectedCalls = 2},         {.status = BUSY, .expectedCalls = 2},
                {.status = UNAVAILABLE, .expectedCalls = 2},     {.status = INVALID, .expectedCalls = 2}};
    for (const auto& row : rows) {
        SCOPED_TRACE(formatStatuses({row.status}));
        api.callStatuses["GetDiscoveryAttributes"] = {row.status};
        runNextCycle();
        EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), row.expectedCalls);
        EXPECT_EQ(owner.ports->GetCount(), 0u);
    }

    // Only the first port cannot be read.
    api.callStatuses["GetDiscoveryAttributes"] = {INVALID, OK};
    runNextCycle();
    EXPECT_EQ(owner.ports->GetCount(), 1u);

    // Both ports report no host name.
    api.callStatuses.clear();
    api.attributes.erase(HostName);
    runNextCycle();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 10) << "ports with missing attributes must be read again";
}

TEST_F(Hosts, PortsAreSkippedAfterThreeTimeouts)
{
    // Some time-outs are reported as RM_STATUS_ERROR, and recognized by their duration. So each failing call takes 30
    // seconds by the fast clock of the simulated host.
    api.ports = {wwn(1), wwn(2), wwn(3), wwn(4)};
    api.duringCall = [] {
        const bool willFail = api.callStatuses["GetDiscoveryAttributes"].front() == RM_STATUS_ERROR;
        if (willFail)
            std::this_thread::sleep_for(std::chrono::seconds(30));
    };

    // No port replies. Discovery gives a port up after two time-outs, and the whole host after three in succession. So
    // there are two calls for the first port, and one for the second.
    api.callStatuses["GetDiscoveryAttributes"] = {FAILED};
    runNextCycle();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 3);

    // Only the first port does not reply: both calls for this port fail, and all later calls succeed.
    api.callStatuses["GetDiscoveryAttributes"] = {FAILED, FAILED, OK};
    runNextCycle();
    EXPECT_EQ(owner.ports->GetCount(), 3u) << "only the first port does not reply, so the others must be listed";
}

TEST_F(Hosts, TargetsOfVirtualPortsAreSkippedAfterThreeTimeouts)
{
    // Discovery reads the targets of each virtual port with one call, which returns one target.
    constexpr uint32_t VPORTS = 6;
    api.ports = {PORT};
    for (uint8_t i = 0; i < VPORTS; ++i)
        api.vports.push_back({.wwpn = wwn(i, 0x28)});
    api.vportTargets.resize(1);
    const struct {
        const char* situation;
        std::vector<RM_STATUS> statuses;  // the results of the successive calls; the last result is repeated
        int expectedCalls;
        uint32_t expectedVPortsWithTargets;
    } cycles[] = {
        {.situation = "no reply", .statuses = {TIMEOUT}, .expectedCalls = 3, .expectedVPortsWithTargets = 0},
        {.situation = "no reply after the first virtual port",
         .statuses = {OK, TIMEOUT},
         .expectedCalls = 4,
         .expectedVPortsWithTargets = 1},
        {.situation = "never three time-outs in succession",
         .statuses = {TIMEOUT, TIMEOUT, OK, TIMEOUT, TIMEOUT, OK},
         .expectedCalls = 6,
         .expectedVPortsWithTargets = 2},
    };
    for (const auto& cycle : cycles) {
        SCOPED_TRACE(cycle.situation);
        api.callStatuses["VPListTargets"] = cycle.statuses;
        runNextCycle();
        EXPECT_EQ(api.countCalls("VPListTargets"), cycle.expectedCalls);
        discovery_vport_info vports[VPORTS];
        uint32_t count = VPORTS;
        owner.ports->FindEntry(PORT)->GetVPorts(vports, &count);
        ASSERT_EQ(count, VPORTS) << "virtual ports must be listed even without their targets";
        EXPECT_EQ(std::ranges::count(vports, 1u, &discovery_vport_info::targetCount), cycle.expectedVPortsWithTargets);
    }
}

TEST_F(Hosts, PortsWithoutTargetsOrLinkStateAreListed)
{
    // A port of an overheated adapter must be listed, although the host reports the overheating as a failure.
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

    // Older hosts report the link state only with the port attributes. If the host does not respond, if the port is
    // busy, or after a general failure, these attributes are requested up to five times.
    constexpr uint32_t UNKNOWN_LINK = 0;
    api.attributes.erase(PortState);
    // PhysicalPortState has no effect, because the port does not belong to a converged adapter.
    api.portAttributes = {{PortState, uint32_t(HBA_PORTSTATE_LINKDOWN)}, {PhysicalPortState, 3u}};
    const struct {
        RM_STATUS status;
        int expectedCalls;
        uint32_t expectedLink;
    } rows[] = {{.status = OK, .expectedCalls = 1, .expectedLink = HBA_PORTSTATE_LINKDOWN},
                {.status = NOT_RESPONDING, .expectedCalls = 5, .expectedLink = UNKNOWN_LINK},
                {.status = BUSY, .expectedCalls = 5, .expectedLink = UNKNOWN_LINK},
                {.status = FAILED, .expectedCalls = 5, .expectedLink = UNKNOWN_LINK},
                {.status = TIMEOUT, .expectedCalls = 1, .expectedLink = UNKNOWN_LINK},
                {.status = OVERHEATED, .expectedCalls = 1, .expectedLink = LINK_STATUS_OVERHEATED}};
    for (const auto& row : rows) {
        SCOPED_TRACE(formatStatuses({row.status}));
        api.callStatuses["GetPortAttributes"] = {row.status};
        runNextCycle();
        EXPECT_EQ(api.countCalls("GetPortAttributes"), row.expectedCalls);
        EXPECT_EQ(owner.ports->FindEntry(PORT)->GetLinkStatus(), row.expectedLink);
    }
}

TEST_F(Hosts, AllPortsOfAHostAreRead)
{
    // The host has more ports than the first list can contain. The ports are in target mode, so that discovery reads no
    // targets.
    constexpr uint32_t PORTS = 300, FIRST_CAPACITY = 256;
    api.ports.clear();
    for (uint32_t i = 0; i < PORTS; ++i)
        api.ports.push_back(wwn(uint8_t(i), uint8_t(0x10 + i / 256)));
    api.attributes[TargetMode] = 1u;
    runNextCycle();
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{FIRST_CAPACITY, PORTS}));
    EXPECT_EQ(owner.ports->GetCount(), PORTS);

    // The host announces more ports than a list can contain.
    api.surplusCount = 100'000;
    runNextCycle();
    EXPECT_EQ(owner.ports->GetCount(), 0u);

    // The ports of the host are local ports, so the host list contains the local host itself. It must be skipped.
    api.surplusCount = 0;
    api.arePortsLocal = true;
    runNextCycle();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 0);
}

TEST_F(Hosts, PortsOfRemovedHostsAreRemoved)
{
    // A host is no longer in the host list. Its second port was also found in band. So this port remains, but loses its
    // proxy address.
    const HBA_NAME proxyAddress = {HOST_OUT_OF_BAND};
    const RM_IP_INFO proxyIp = {{10, 1, 2, 4}};
    CHbaEntry proxyOnlyPort(portInfo(wwn(7)), proxyAddress, proxyIp),
        inBandPort(portInfo(wwn(8)), proxyAddress, proxyIp);
    inBandPort.SetProxyOnlyAccess(false);
    owner.ports->AddEntry(proxyOnlyPort);
    owner.ports->AddEntry(inBandPort);
    writeHostList("# nobody\n");
    runNextCycle();
    EXPECT_EQ(numbersOf(*owner.ports), std::vector{8});
    EXPECT_EQ(owner.ports->FindEntry(wwn(8))->GetProxyAddress(), HBA_NAME{});
    EXPECT_TRUE(discoverer.ClearListChanged());  // returns whether the list had changed

    runNextCycle();
    EXPECT_FALSE(discoverer.DiscoveryListChanged()) << "the second cycle must find no further change";
}

TEST_F(Hosts, CanBeAddedToTheHostList)
{
    writeHostList("10.1.2.4 # no line end");
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.3"), OOB_HOST_INVALID) << "out-of-band discovery is not running";

    // A new line contains the address as the caller has passed it, and the name that the host reports. The name must
    // not be able to add a second line.
    runNextCycle();
    EXPECT_EQ(discoverer.AddOOBHost(" 10.1.2.3:23334"), OOB_HOST_ADDED);
    api.serverAttributes[ServerHostName] = "beta\n10.6.6.6 # evil";
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.5"), OOB_HOST_ADDED);
    const std::string expectedLines =
        "10.1.2.4 # no line end\n" + formatLine("10.1.2.3:23334", "alpha") + formatLine("10.1.2.5", "beta");
    EXPECT_EQ(readHostList(), expectedLines);

    // A name that is too long for the line is left out.
    api.serverAttributes[ServerHostName] = std::string(1000, 'x');
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.6"), OOB_HOST_ADDED);
    EXPECT_EQ(readHostList(), expectedLines + padToNameColumn("10.1.2.6") + "\n");
    writeHostList(expectedLines.c_str());

    // None of these calls changes the host list, although two of them report success.
    const struct {
        const char* host;
        int expectedResult;
    } rows[] = {
        {"10.1.2.3", OOB_HOST_LISTED},
        {"10.1.2.4:5000", OOB_HOST_LISTED},
        {"0.0.0.0", OOB_HOST_ADDED},          // not added, but hbadisc.h promises this result
        {"255.255.255.255", OOB_HOST_ADDED},  // not added, but hbadisc.h promises this result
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
        EXPECT_EQ(discoverer.AddOOBHost(row.host), row.expectedResult) << (row.host ? row.host : "null");

    // Hosts are not added if they are the local host, or if they report no name, no list of ports, or no port.
    api.arePortsLocal = true;
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_LOCAL);
    api.arePortsLocal = false;
    api.serverAttributes.clear();
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_NO_ANSWER) << "the host reports no name";
    api.calls.clear();
    api.callStatuses["GetAllNodeAddr"] = {NOT_RESPONDING};
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_NO_ANSWER);
    EXPECT_EQ(api.countCalls("GetAllNodeAddr"), 2) << "a host that does not respond must be tried twice";
    api.callStatuses.clear();
    api.ports.clear();
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_NO_ANSWER);
    EXPECT_EQ(readHostList(), expectedLines);
}

TEST_F(Hosts, ConnectionsAreClosedWhileManyHostsAreAdded)
{
    // With OOB_HOST_BATCH, a program announces that it will add many hosts. After that, connections to remote hosts
    // must not stay open.
    constexpr int32_t CLOSE_CONNECTIONS = 0;
    const auto readCacheControl = [] {
        constexpr int32_t CHANGE_NOTHING = -1;
        int32_t control = CHANGE_NOTHING;  // RM_OOBHandleCacheControl() replaces this value by the setting
        RM_OOBHandleCacheControl(&control);
        return control;
    };
    runNextCycle();
    EXPECT_EQ(discoverer.AddOOBHost(OOB_HOST_BATCH), OOB_HOST_ADDED);
    EXPECT_EQ(readCacheControl(), CLOSE_CONNECTIONS);

    // After the next requested cycle, connections stay open again.
    runNextCycle();
    EXPECT_EQ(readCacheControl(), OOB_CACHE_KEEP_OPEN);
}

TEST_F(Hosts, AreNotReadIfTheTcpPortOfTheAgentsIsInvalid)
{
    // Each row sets the TCP port of the agents. Out-of-band discovery must start only if this port is valid.
    constexpr uint32_t NOT_RUNNING = 0, WAITING_FOR_NEXT_CYCLE = OOB_THREAD_RUNNING | OOB_PERIODIC;
    const auto startAndGetState = [&](uint32_t interval) {
        discoverer.Startup(interval);
        waitForCycle(discoverer);
        const uint32_t state = discoverer.GetDiscoveryState();
        discoverer.Terminate();
        return state;
    };
    const struct {
        const char* setting;
        uint16_t expectedPort;
        bool starts;
    } rows[] = {{.setting = "0x5B26", .expectedPort = 0x5B26, .starts = true},
                {.setting = "1024", .expectedPort = 1024, .starts = true},
                // A valid TCP port, but not for an agent
                {.setting = "1023", .expectedPort = 1023, .starts = false},
                // Numbers that are not valid TCP ports are replaced by 0.
                {.setting = "70000", .expectedPort = 0, .starts = false},
                {.setting = "-1", .expectedPort = 0, .starts = false}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.setting);
        replaceKeyValue(DISC_SETTINGS_FILE, "TcpSocketPortNumber", row.setting);
        EXPECT_EQ(startAndGetState(ON_REQUEST), row.starts ? WAITING_FOR_NEXT_CYCLE : NOT_RUNNING);
        EXPECT_EQ(discoverer.GetIpPortNumber(), row.expectedPort);
    }

    // Without settings, the default port is used. The interval DISC_NO_OUT_OF_BAND prevents the start of out-of-band
    // discovery.
    std::filesystem::remove(DISC_SETTINGS_FILE);
    EXPECT_EQ(startAndGetState(DISC_NO_OUT_OF_BAND), NOT_RUNNING);
    EXPECT_EQ(discoverer.GetIpPortNumber(), DEFAULT_OOB_PORT);
}

TEST_F(Hosts, AreReadAgainAfterEachInterval)
{
    // Each cycle calls GetAllNodeAddr once. The clock of the simulated host runs 50 times as fast, so the test does not
    // take minutes.
    static std::atomic<int> cycles;
    api.duringCall = [] {
        if (api.calls.back() == "GetAllNodeAddr")
            ++cycles;
    };
    const auto countCyclesWithin = [&](int seconds) {
        const int before = cycles;
        std::this_thread::sleep_for(std::chrono::seconds(seconds));
        waitForCycle(discoverer);
        return cycles - before;
    };
    const auto waitUntilNextCycleBegins = [&] {
        waitForCycle(discoverer);  // waits for the end of a running cycle
        const int before = cycles;
        while (cycles == before)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
    };
    // The limit of 20 seconds is between the minimum interval of 5 seconds and the default of 90 seconds.
    const auto areCyclesFrequent = [&] { return canBeDoneWithin(std::chrono::seconds(20), waitUntilNextCycleBegins); };
    api.ports.clear();  // only the number of cycles matters here

    // An interval of 3 seconds is below the minimum, so the default of 90 seconds is used.
    const auto start = std::chrono::steady_clock::now();
    discoverer.Startup(3);
    waitUntilNextCycleBegins();
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(90));

    // The minimum is 5 seconds.
    discoverer.ChangeDiscoveryInterval(5);
    EXPECT_TRUE(areCyclesFrequent());
    discoverer.ChangeDiscoveryInterval(4);
    EXPECT_TRUE(areCyclesFrequent()) << "an interval below the minimum must be ignored";

    // 0 pauses discovery. Only a requested cycle ends the pause.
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

TEST_F(Hosts, StoppingACycleDoesNotWaitForeverIfDiscoveryHasEnded)
{
    // If discovery ends before a requested cycle has begun, this cycle never runs. Then KillDiscoveryCycle() must not
    // wait for it.
    for (int round = 0; round < 200; ++round) {
        discoverer.Startup(ON_REQUEST);
        std::thread stopper([&] { discoverer.KillDiscoveryCycle(WAIT_UNTIL_STOPPED); });
        discoverer.Terminate();
        stopper.join();
        EXPECT_EQ(discoverer.GetDiscoveryState(), 0u);
    }
}
