// run: simhost --scenario small_host.scn --net cached-list=10.64.0.1,fd64::1 --speed 2
// run: threads
#include "clients/cachedlist/tests/ListTest.h"

#include "simulation/testing/Processes.h"

namespace {

using testing::IsEmpty;
using testing::SizeIs;

constexpr size_t LOCAL_PORTS = 2;   // in small_host.scn
constexpr size_t REMOTE_PORTS = 8;  // in converged.scn
constexpr HBA_NAME VIRTUAL_PORT = {{0x2F, 0, 0, 0, 0, 0, 0, 1}}, NEW_TARGET = {{0x50, 0, 0, 0, 0, 0, 0, 9}};

class Changes : public ListTest {
protected:
    // Returns an event of this type for each remote port.
    Events eventsOfAllRemotePorts(uint32_t type) const
    {
        Events events;
        for (const auto& [name, port] : mainListener.ports())
            if (!(name == wwpnOf(this->port(0xE200, 0)) || name == wwpnOf(this->port(0xE200, 1))))
                events.push_back({type, name});
        return events;
    }

    sim::TestAgent agent{"cached-list=10.64.0.2,fd64::2", "", "converged.scn"};
};

}  // namespace

TEST_F(Changes, AreReportedWithTheirTypes)
{
    startAndCheckPortCount(LOCAL_PORTS + REMOTE_PORTS, "10.64.0.2");
    const HBA_NAME localPort = wwpnOf(port(0xE200));
    const auto remotely = [&](const char* order) { return [=, this] { agent.sendOrder(order); }; };
    const struct {
        const char* changedPart;
        std::function<void()> change;
        HBA_NAME port;
        std::vector<uint32_t> types;
        std::function<bool(const ReportedPort&)> isUpdated;
    } rows[] = {
        {"cable",
         [] { adapterctl("link 0 unplugged"); },
         localPort,
         {HBALIST_INFO_CHANGED, HBALIST_TARGETS_CHANGED},
         [](auto& port) { return port.targets.empty(); }},
        {"target",
         [] { adapterctl("add-target 1 50:00:00:00:00:00:00:09 1"); },
         wwpnOf(port(0xE200, 1)),
         {HBALIST_TARGETS_CHANGED},
         [](auto& port) { return std::ranges::count(port.targets, NEW_TARGET) == 1; }},
        {"virtual port",
         remotely("adapterctl add-virtual-port 1 2f:00:00:00:00:00:00:01"),
         FC_PORT,
         {HBALIST_VPORTS_CHANGED},
         [](auto& port) { return port.vportTargets.at(VIRTUAL_PORT) == port.targets; }},
        {"target of a virtual port",
         remotely("adapterctl add-target 1 50:00:00:00:00:00:00:09 1"),
         FC_PORT,
         {HBALIST_TARGETS_CHANGED, HBALIST_VPORT_TARGETS_CHANGED},
         [](auto& port) { return std::ranges::count(port.vportTargets.at(VIRTUAL_PORT), NEW_TARGET) == 1; }},
        {"alias",
         remotely("set Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/InitiatoriSCSIName/InitiatorAlias=Other"),
         ISCSI_FUNCTION,
         {HBALIST_ISCSI_NAMES_CHANGED},
         [](auto& port) { return port.alias == "Other"; }},
        {"iSCSI target",
         remotely("remove Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/Target5"),
         ISCSI_FUNCTION,
         {HBALIST_TARGETS_CHANGED},
         [](auto& port) { return port.targets.size() == 1; }},
        {"virtual function",
         remotely("remove Bandcore3/NICPhysicalHBA2/NICLogicalHBA2"),
         SRIOV_NIC,
         {HBALIST_VFS_CHANGED},
         [](auto& port) {
             return port.virtualFunctions == std::vector<HBA_NAME>{{{6, 0xBB, 0, 0, 0, 1}}, {{6, 0xBB, 0, 0, 0, 5}}};
         }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.changedPart);
        row.change();
        Events expected;
        for (const uint32_t type : row.types)
            expected.push_back({type, row.port});
        EXPECT_EQ(runCyclesAndTakeEvents(expected.size()), expected);
        EXPECT_TRUE(row.isUpdated(mainListener.ports().at(row.port)));
    }
    EXPECT_THAT(runCyclesAndTakeEvents(0), IsEmpty());

    // The callback must receive the end of an update. The request is repeated, because the library can count an earlier
    // push as its end.
    for (int attempt = 0; attempt < 10 && !mainListener.count(HBALIST_DIRECTED_DONE); ++attempt) {
        EXPECT_EQ(HBAList_DirectedDiscoveryUpdate(localPort, ALL_ITEMS), REQUEST_SENT);
        mainListener.waitFor(HBALIST_DIRECTED_DONE, 1, 30s);
    }
    EXPECT_NE(mainListener.count(HBALIST_DIRECTED_DONE), 0u);
}

TEST_F(Changes, PortsOfAStoppedHostAreRemovedWhenTheyExpire)
{
    startAndCheckPortCount(LOCAL_PORTS + REMOTE_PORTS, "10.64.0.2");
    const Events undiscovered = eventsOfAllRemotePorts(HBALIST_UNDISCOVERED),
                 rediscovered = eventsOfAllRemotePorts(HBALIST_REDISCOVERED),
                 removed = eventsOfAllRemotePorts(HBALIST_REMOVED), added = eventsOfAllRemotePorts(HBALIST_ADDED);
    const auto setHostRunning = [&](bool isRunning) {
        isRunning ? agent.restart() : agent.stop();
        Events events = runCyclesAndTakeEvents(REMOTE_PORTS);
        std::ranges::sort(events);
        return events;
    };

    // HBALIST_EXPIRE_NEVER, which the fixture sets.
    EXPECT_EQ(setHostRunning(false), undiscovered);
    std::this_thread::sleep_for(11s);
    EXPECT_THAT(runCyclesAndTakeEvents(0), IsEmpty());
    EXPECT_EQ(setHostRunning(true), rediscovered);

    // An expiration time of 3 seconds is too short, so 10 seconds are used instead.
    HBAList_SetUndiscoveredHbaExpirationTime(3);
    const auto start = std::chrono::steady_clock::now();
    agent.stop();
    runCyclesUntil(mainListener, [&] { return mainListener.count(HBALIST_UNDISCOVERED) == 2 * REMOTE_PORTS; });
    EXPECT_TRUE(mainListener.waitFor(HBALIST_REMOVED, REMOTE_PORTS));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 10s);
    EXPECT_THAT(mainListener.takeEvents(), SizeIs(2 * REMOTE_PORTS));
    EXPECT_EQ(setHostRunning(true), added);

    HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_AT_ONCE);
    EXPECT_EQ(setHostRunning(false), removed);

    // A new expiration time must also apply to ports that are already undiscovered.
    HBAList_SetUndiscoveredHbaExpirationTime(INT32_MAX);
    EXPECT_EQ(setHostRunning(true), added);
    EXPECT_EQ(setHostRunning(false), undiscovered);
    HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_AT_ONCE);
    EXPECT_TRUE(mainListener.waitFor(HBALIST_REMOVED, 3 * REMOTE_PORTS));
}

TEST_F(Changes, PortsOfARemovedHostAreRemovedAtOnce)
{
    startAndCheckPortCount(LOCAL_PORTS + REMOTE_PORTS, "10.64.0.2");
    const Events removed = eventsOfAllRemotePorts(HBALIST_REMOVED);
    char addedHost[] = "10.64.0.2", unknownHost[] = "10.64.0.9";
    char* hosts[] = {unknownHost, addedHost};
    constexpr int HOST_REMOVED = 0, NO_HOST_REMOVED = 1;
    EXPECT_EQ(HBAList_RemoveOOBHostsA(hosts, 2), HOST_REMOVED);
    EXPECT_TRUE(mainListener.waitFor(HBALIST_REMOVED, REMOTE_PORTS));
    EXPECT_EQ(mainListener.takeEvents(), removed);
    EXPECT_EQ(HBAList_RemoveOOBHostsA(hosts, 2), NO_HOST_REMOVED);

    // Add the host again. The call must also start a cycle, which finds its ports.
    runCycle(mainListener);
    EXPECT_EQ(HBAList_AddOOBHostA(addedHost, START_CYCLE), OOB_HOST_ADDED);
    EXPECT_TRUE(mainListener.waitFor(HBALIST_ADDED, LOCAL_PORTS + 2 * REMOTE_PORTS));
    runCycle(mainListener);
    mainListener.takeEvents();

    // Ports that are lost without a removal must stay in the list as undiscovered.
    agent.stop();
    EXPECT_EQ(runCyclesAndTakeEvents(REMOTE_PORTS), eventsOfAllRemotePorts(HBALIST_UNDISCOVERED));
}

TEST_F(Changes, OlderCallbacksReceiveOnlyPortsThatTheirRecordsCanDescribe)
{
    constexpr size_t FIBRE_CHANNEL = 2, OVER_IPV6 = 1;
    const sim::TestAgent ipv6Host("cached-list=10.64.0.3,fd64::3", "", "many_targets.scn");
    startAndCheckPortCount(LOCAL_PORTS + REMOTE_PORTS, "10.64.0.2");
    char address[] = "fd64::3";
    EXPECT_EQ(HBAList_AddOOBHostA(address, NO_CYCLE), OOB_HOST_ADDED);
    EXPECT_THAT(runCyclesAndTakeEvents(OVER_IPV6), SizeIs(OVER_IPV6));
    const auto all = mainListener.ports();

    // Version 1 receives neither converged ports nor hosts with an IPv6 address.
    Listener callbackV1, callbackV3, callbackV5;
    HBAList_EnumHbas(Listener::callback, &callbackV1);
    runCycle(callbackV1);
    EXPECT_THAT(callbackV1.ports(), SizeIs(LOCAL_PORTS + FIBRE_CHANNEL));
    EXPECT_EQ(callbackV1.ports().at(FC_PORT).targets, all.at(FC_PORT).targets);

    // Version 3 also receives converged ports.
    HBAList_EnumHbasV3(Listener::callback, &callbackV3);
    runCycle(callbackV3);
    EXPECT_THAT(callbackV3.ports(), SizeIs(LOCAL_PORTS + REMOTE_PORTS));
    EXPECT_EQ(callbackV3.ports().at(ISCSI_FUNCTION).alias, "Host five");

    // Version 5 receives all ports, even without a discovery cycle.
    HBAList_EnumHbasV5(Listener::callback, &callbackV5);
    EXPECT_TRUE(callbackV5.waitFor(HBALIST_ADDED, all.size()));
    HBAList_TerminateEnum();
    EXPECT_THAT(mainListener.takeEvents(), IsEmpty()) << "only the latest callback must be called";
}
