// CTest runs this file on a simulated host: --scenario small_host.scn --net host-list=10.64.0.1,fd64::1 --clock-speed 2
// ./test.sh tsan also runs this file, to find data races.
//
// docs/testing.md explains the options above.
#include "clients/cachedlist/tests/ListTest.h"

#include "simulation/testing/Processes.h"

namespace {

using testing::IsEmpty;
using testing::SizeIs;

constexpr size_t LOCAL_PORTS = 2;   // in small_host.scn
constexpr size_t REMOTE_PORTS = 8;  // in converged.scn
constexpr size_t NO_EVENTS = 0;
constexpr char REMOTE_HOST[] = "10.64.0.2";
constexpr HBA_NAME VIRTUAL_PORT = {{0x2F, 0, 0, 0, 0, 0, 0, 1}}, NEW_TARGET = {{0x50, 0, 0, 0, 0, 0, 0, 9}};

// In these tests, the cached list contains the ports of the local host, and those of a remote host with converged
// adapters.
class Changes : public ListTest {
protected:
    // Returns an event of this type for each remote port.
    Events eventsOfAllRemotePorts(uint32_t type) const
    {
        Events events;
        for (const auto& [name, port] : mainListener.ports())
            if (!(name == wwpnOf(this->port(DIREZOV_G5, 0)) || name == wwpnOf(this->port(DIREZOV_G5, 1))))
                events.push_back({type, name});
        return events;
    }

    // These functions run cycles until discovery has noticed the change of the remote host, and return all events in
    // the order of their types and ports.
    Events stopHostAndTakeEvents()
    {
        agent.stop();
        return runCyclesAndTakeSortedEvents();
    }
    Events restartHostAndTakeEvents()
    {
        agent.restart();
        return runCyclesAndTakeSortedEvents();
    }

    sim::TestAgent agent{"host-list=10.64.0.2,fd64::2", "", "converged.scn"};

private:
    // Runs discovery cycles until each remote port has caused an event. Returns the events in the order of their types
    // and ports.
    Events runCyclesAndTakeSortedEvents()
    {
        Events events = runCyclesAndTakeEvents(REMOTE_PORTS);
        std::ranges::sort(events);
        return events;
    }
};

}  // namespace

TEST_F(Changes, AreReportedWithTheirTypes)
{
    // Each row changes a part of a port. The callback must receive exactly the expected events, and a record that
    // contains the change. adapterctl expects the board of the port as its first number.
    startAndCheckPortCount(LOCAL_PORTS + REMOTE_PORTS, REMOTE_HOST);
    const HBA_NAME firstLocalPort = wwpnOf(port(DIREZOV_G5, 0)), secondLocalPort = wwpnOf(port(DIREZOV_G5, 1));
    const auto onRemoteHost = [&](const char* order) { return [=, this] { agent.sendOrder(order); }; };
    const struct {
        const char* changedPart;
        std::function<void()> change;
        HBA_NAME port;
        std::vector<uint32_t> expectedTypes;
        std::function<bool(const ReportedPort&)> isUpdated;
    } rows[] = {
        {.changedPart = "cable",
         .change = [] { runAdapterctl("link 0 unplugged"); },
         .port = firstLocalPort,
         .expectedTypes = {HBALIST_INFO_CHANGED, HBALIST_TARGETS_CHANGED},
         .isUpdated = [](auto& port) { return port.targets.empty(); }},
        {.changedPart = "target",
         .change = [] { runAdapterctl("add-target 1 50:00:00:00:00:00:00:09 1"); },
         .port = secondLocalPort,
         .expectedTypes = {HBALIST_TARGETS_CHANGED},
         .isUpdated = [](auto& port) { return std::ranges::count(port.targets, NEW_TARGET) == 1; }},
        {.changedPart = "virtual port",
         .change = onRemoteHost("adapterctl add-virtual-port 1 2f:00:00:00:00:00:00:01"),
         .port = FC_PORT,
         .expectedTypes = {HBALIST_VPORTS_CHANGED},
         .isUpdated = [](auto& port) { return port.vportTargets.at(VIRTUAL_PORT) == port.targets; }},
        {.changedPart = "target of a virtual port",
         .change = onRemoteHost("adapterctl add-target 1 50:00:00:00:00:00:00:09 1"),
         .port = FC_PORT,
         .expectedTypes = {HBALIST_TARGETS_CHANGED, HBALIST_VPORT_TARGETS_CHANGED},
         .isUpdated =
             [](auto& port) { return std::ranges::count(port.vportTargets.at(VIRTUAL_PORT), NEW_TARGET) == 1; }},
        {.changedPart = "alias of an iSCSI function",
         .change = onRemoteHost("set Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/InitiatoriSCSIName/InitiatorAlias=Other"),
         .port = ISCSI_FUNCTION,
         .expectedTypes = {HBALIST_ISCSI_NAMES_CHANGED},
         .isUpdated = [](auto& port) { return port.alias == "Other"; }},
        {.changedPart = "one of two iSCSI targets",
         .change = onRemoteHost("remove Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/Target5"),
         .port = ISCSI_FUNCTION,
         .expectedTypes = {HBALIST_TARGETS_CHANGED},
         .isUpdated = [](auto& port) { return port.targets.size() == 1; }},
        // This NIC has the virtual functions 1, 2 and 5, whose numbers are also the last bytes of their MAC addresses.
        // Virtual function 2 is removed.
        {.changedPart = "virtual function",
         .change = onRemoteHost("remove Bandcore3/NICPhysicalHBA2/NICLogicalHBA2"),
         .port = SRIOV_NIC,
         .expectedTypes = {HBALIST_VFS_CHANGED},
         .isUpdated =
             [](auto& port) {
                 return port.virtualFunctions ==
                        std::vector<HBA_NAME>{{{6, 0xBB, 0, 0, 0, 1}}, {{6, 0xBB, 0, 0, 0, 5}}};
             }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.changedPart);
        Events expectedEvents;
        for (const uint32_t type : row.expectedTypes)
            expectedEvents.push_back({type, row.port});
        row.change();
        EXPECT_EQ(runCyclesAndTakeEvents(expectedEvents.size()), expectedEvents);
        EXPECT_TRUE(row.isUpdated(mainListener.ports().at(row.port))) << "the record does not contain the change";
    }
    EXPECT_THAT(runCyclesAndTakeEvents(NO_EVENTS), IsEmpty()) << "without a change, there must be no events";

    // The callback must receive the end of a directed update. On a busy machine, this can take long, so the test
    // repeats the request after 30 seconds.
    for (int attempt = 0; attempt < 10 && !mainListener.count(HBALIST_DIRECTED_DONE); ++attempt) {
        EXPECT_EQ(HBAList_DirectedDiscoveryUpdate(firstLocalPort, ALL_ITEMS), REQUEST_SENT);
        mainListener.waitFor(HBALIST_DIRECTED_DONE, 1, 30s);
    }
    EXPECT_NE(mainListener.count(HBALIST_DIRECTED_DONE), 0u);
}

TEST_F(Changes, PortsOfAStoppedHostAreRemovedWhenTheyExpire)
{
    // The remote host is stopped and restarted several times, each time with another expiration time.
    startAndCheckPortCount(LOCAL_PORTS + REMOTE_PORTS, REMOTE_HOST);
    const Events undiscovered = eventsOfAllRemotePorts(HBALIST_UNDISCOVERED),
                 rediscovered = eventsOfAllRemotePorts(HBALIST_REDISCOVERED),
                 removed = eventsOfAllRemotePorts(HBALIST_REMOVED), added = eventsOfAllRemotePorts(HBALIST_ADDED);

    // The ports never expire. When their host is stopped, they must stay in the list as undiscovered ports. When the
    // host runs again, they must be rediscovered.
    HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_NEVER);
    EXPECT_EQ(stopHostAndTakeEvents(), undiscovered);
    // Sleep longer than the shortest possible expiration time, which is 10 seconds.
    std::this_thread::sleep_for(11s);
    EXPECT_THAT(runCyclesAndTakeEvents(NO_EVENTS), IsEmpty());
    EXPECT_EQ(restartHostAndTakeEvents(), rediscovered);

    // An expiration time of 3 seconds is too short, so the list uses the minimum of 10 seconds. Each port must first be
    // reported as undiscovered. After 10 seconds, it must be removed.
    HBAList_SetUndiscoveredHbaExpirationTime(3);
    const auto start = std::chrono::steady_clock::now();
    const size_t undiscoveredBefore = mainListener.count(HBALIST_UNDISCOVERED);
    agent.stop();
    runCyclesUntil(mainListener,
                   [&] { return mainListener.count(HBALIST_UNDISCOVERED) == undiscoveredBefore + REMOTE_PORTS; });
    EXPECT_TRUE(mainListener.waitFor(HBALIST_REMOVED, REMOTE_PORTS)) << "the ports do not expire";
    EXPECT_GE(std::chrono::steady_clock::now() - start, 10s);
    EXPECT_THAT(mainListener.takeEvents(), SizeIs(2 * REMOTE_PORTS));
    EXPECT_EQ(restartHostAndTakeEvents(), added);

    // With this setting, the ports are removed at once, and never reported as undiscovered.
    HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_AT_ONCE);
    EXPECT_EQ(stopHostAndTakeEvents(), removed);

    // A new expiration time must also apply to ports that are already undiscovered.
    HBAList_SetUndiscoveredHbaExpirationTime(INT32_MAX);
    EXPECT_EQ(restartHostAndTakeEvents(), added);
    EXPECT_EQ(stopHostAndTakeEvents(), undiscovered);
    const size_t removedBefore = mainListener.count(HBALIST_REMOVED);
    HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_AT_ONCE);
    EXPECT_TRUE(mainListener.waitFor(HBALIST_REMOVED, removedBefore + REMOTE_PORTS))
        << "the ports do not expire at once";
}

TEST_F(Changes, PortsOfARemovedHostAreRemovedAtOnce)
{
    // A host can be removed from the host list, or it can stop. Its ports are removed at once only in the first case.
    constexpr int HOST_REMOVED = 0, NO_HOST_REMOVED = 1;
    startAndCheckPortCount(LOCAL_PORTS + REMOTE_PORTS, REMOTE_HOST);
    const Events removed = eventsOfAllRemotePorts(HBALIST_REMOVED);

    // The program removes two hosts, but only `listedHost` is in the host list. Its ports must be removed at once.
    char listedHost[] = "10.64.0.2", unknownHost[] = "10.64.0.9";
    char* hosts[] = {unknownHost, listedHost};
    EXPECT_EQ(HBAList_RemoveOOBHostsA(hosts, 2), HOST_REMOVED);
    EXPECT_TRUE(mainListener.waitFor(HBALIST_REMOVED, REMOTE_PORTS)) << "the ports of the host stay in the list";
    EXPECT_EQ(mainListener.takeEvents(), removed);
    EXPECT_EQ(HBAList_RemoveOOBHostsA(hosts, 2), NO_HOST_REMOVED);

    // HBAList_AddOOBHostA() must also start a cycle, which finds the ports of the host. First wait for the end of the
    // running cycle, which could find these ports, too.
    runCycle(mainListener);
    EXPECT_EQ(HBAList_AddOOBHostA(listedHost, START_CYCLE), OOB_HOST_ADDED);
    // waitFor() counts all events since the start, also those that takeEvents() has removed.
    EXPECT_TRUE(mainListener.waitFor(HBALIST_ADDED, LOCAL_PORTS + 2 * REMOTE_PORTS))
        << "the remote ports have not been added for the second time";
    runCycle(mainListener);
    mainListener.takeEvents();

    // The host is stopped, but not removed from the list of hosts. So its ports must remain in the list of ports,
    // marked as undiscovered.
    agent.stop();
    EXPECT_EQ(runCyclesAndTakeEvents(REMOTE_PORTS), eventsOfAllRemotePorts(HBALIST_UNDISCOVERED));
}

TEST_F(Changes, OlderCallbacksReceiveOnlyPortsThatTheirRecordsCanDescribe)
{
    // The list also contains the port of a second remote host, which the program adds by its IPv6 address. The IPv4
    // address of this host is for the test agent.
    constexpr size_t FIBRE_CHANNEL_PORTS = 2;  // of the first remote host; its other ports are iSCSI and NIC functions
    constexpr size_t IPV6_PORTS = 1;
    const sim::TestAgent ipv6Host(/* network */ "host-list=10.64.0.3,fd64::3", /* setup */ "", "many_targets.scn");
    startAndCheckPortCount(LOCAL_PORTS + REMOTE_PORTS, REMOTE_HOST);
    char ipv6Address[] = "fd64::3";
    EXPECT_EQ(HBAList_AddOOBHostA(ipv6Address, NO_CYCLE), OOB_HOST_ADDED);
    EXPECT_THAT(runCyclesAndTakeEvents(IPV6_PORTS), SizeIs(IPV6_PORTS));
    const auto allPorts = mainListener.ports();

    // A callback of version 1 receives neither converged ports nor ports of hosts with an IPv6 address. When runCycle()
    // returns, it has received all other ports.
    Listener callbackV1, callbackV3, callbackV5;
    HBAList_EnumHbas(Listener::callback, &callbackV1);
    runCycle(callbackV1);
    EXPECT_THAT(callbackV1.ports(), SizeIs(LOCAL_PORTS + FIBRE_CHANNEL_PORTS));
    EXPECT_EQ(callbackV1.ports().at(FC_PORT).targets, allPorts.at(FC_PORT).targets);

    // A callback of version 3 also receives converged ports.
    HBAList_EnumHbasV3(Listener::callback, &callbackV3);
    runCycle(callbackV3);
    EXPECT_THAT(callbackV3.ports(), SizeIs(LOCAL_PORTS + REMOTE_PORTS));
    EXPECT_EQ(callbackV3.ports().at(ISCSI_FUNCTION).alias, "Host five");

    // A callback of version 5 must receive all ports, also the port of the host with an IPv6 address.
    HBAList_EnumHbasV5(Listener::callback, &callbackV5);
    EXPECT_TRUE(callbackV5.waitFor(HBALIST_ADDED, allPorts.size())) << "some ports are missing";

    // The callbacks above have replaced the callback of mainListener. So it must not have received any further events.
    HBAList_TerminateEnum();
    EXPECT_THAT(mainListener.takeEvents(), IsEmpty()) << "only the latest callback must be called";
}
