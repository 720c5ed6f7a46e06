// run: simhost --scenario small_host.scn --net cached-list=10.64.0.1,fd64::1 --speed 2
// run: threads
#include "clients/cachedlist/tests/ListTest.h"

#include "simulation/testing/Processes.h"

namespace {

using testing::IsEmpty;
using testing::SizeIs;

constexpr size_t HERE = 2, CONVERGED = 8;  // ports of the two scenarios
constexpr HBA_NAME VIRTUAL_PORT = {{0x2F, 0, 0, 0, 0, 0, 0, 1}}, NEW_TARGET = {{0x50, 0, 0, 0, 0, 0, 0, 9}};

class Changes : public ListTest {
protected:
    Events forAllThere(uint32_t type) const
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

TEST_F(Changes, AreToldEachByItsKind)
{
    startAndExpectPorts(HERE + CONVERGED, "10.64.0.2");
    const HBA_NAME here = wwpnOf(port(0xE200));
    const auto there = [&](const char* order) { return [=, this] { agent.sendOrder(order); }; };
    const struct {
        const char* what;
        std::function<void()> change;
        HBA_NAME port;
        std::vector<uint32_t> types;
        std::function<bool(const ReportedPort&)> holds;
    } rows[] = {
        {"cable",
         [] { adapterctl("link 0 unplugged"); },
         here,
         {3, 6},
         [](auto& told) { return told.targets.empty(); }},
        {"target",
         [] { adapterctl("add-target 1 50:00:00:00:00:00:00:09 1"); },
         wwpnOf(port(0xE200, 1)),
         {6},
         [](auto& told) { return std::ranges::count(told.targets, NEW_TARGET) == 1; }},
        {"virtual port",
         there("adapterctl add-virtual-port 1 2f:00:00:00:00:00:00:01"),
         FC_PORT,
         {7},
         [](auto& told) { return told.vportTargets.at(VIRTUAL_PORT) == told.targets; }},
        {"its target",
         there("adapterctl add-target 1 50:00:00:00:00:00:00:09 1"),
         FC_PORT,
         {6, 8},
         [](auto& told) { return std::ranges::count(told.vportTargets.at(VIRTUAL_PORT), NEW_TARGET) == 1; }},
        {"alias",
         there("set Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/InitiatoriSCSIName/InitiatorAlias=Other"),
         ISCSI_FUNCTION,
         {9},
         [](auto& told) { return told.alias == "Other"; }},
        {"iSCSI target",
         there("remove Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/Target5"),
         ISCSI_FUNCTION,
         {6},
         [](auto& told) { return told.targets.size() == 1; }},
        {"virtual function",
         there("remove Bandcore3/NICPhysicalHBA2/NICLogicalHBA2"),
         SRIOV_NIC,
         {10},
         [](auto& told) {
             return told.virtualFunctions == std::vector<HBA_NAME>{{{6, 0xBB, 0, 0, 0, 1}}, {{6, 0xBB, 0, 0, 0, 5}}};
         }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        row.change();
        Events expected;
        for (const uint32_t type : row.types)
            expected.push_back({type, row.port});
        EXPECT_EQ(next(expected.size()), expected);
        EXPECT_TRUE(row.holds(mainListener.ports().at(row.port)));
    }
    EXPECT_THAT(next(0), IsEmpty());

    // A push that was on its way counts as the answer.
    for (int attempt = 0; attempt < 10 && !mainListener.count(HBALIST_DIRECTED_DONE); ++attempt) {
        EXPECT_EQ(HBAList_DirectedDiscoveryUpdate(here, 0), 1);
        mainListener.waitFor(HBALIST_DIRECTED_DONE, 1, 30s);
    }
    EXPECT_NE(mainListener.count(HBALIST_DIRECTED_DONE), 0u);
}

TEST_F(Changes, PortsOfAHostThatIsOffWaitForTheirExpiry)
{
    startAndExpectPorts(HERE + CONVERGED, "10.64.0.2");
    const Events missed = forAllThere(HBALIST_UNDISCOVERED), back = forAllThere(HBALIST_REDISCOVERED),
                 removed = forAllThere(HBALIST_REMOVED), added = forAllThere(HBALIST_ADDED);
    const auto switchTo = [&](bool on) {
        on ? agent.restart() : agent.stop();
        Events events = next(CONVERGED);
        std::ranges::sort(events);
        return events;
    };
    EXPECT_EQ(switchTo(false), missed);
    std::this_thread::sleep_for(11s);
    EXPECT_THAT(next(0), IsEmpty()) << "they never expire";
    EXPECT_EQ(switchTo(true), back);

    HBAList_SetUndiscoveredHbaExpirationTime(3);
    const auto before = std::chrono::steady_clock::now();
    agent.stop();
    runCyclesUntil(mainListener, [&] { return mainListener.count(HBALIST_UNDISCOVERED) == 2 * CONVERGED; });
    EXPECT_TRUE(mainListener.waitFor(HBALIST_REMOVED, CONVERGED));
    EXPECT_GE(std::chrono::steady_clock::now() - before, 10s);
    EXPECT_THAT(mainListener.take(), SizeIs(2 * CONVERGED));
    EXPECT_EQ(switchTo(true), added);

    HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_AT_ONCE);
    EXPECT_EQ(switchTo(false), removed);

    HBAList_SetUndiscoveredHbaExpirationTime(INT32_MAX);
    EXPECT_EQ(switchTo(true), added);
    EXPECT_EQ(switchTo(false), missed);
    HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_AT_ONCE);
    EXPECT_TRUE(mainListener.waitFor(HBALIST_REMOVED, 3 * CONVERGED)) << "a new time holds for those that wait";
}

TEST_F(Changes, PortsOfARemovedHostGoAtOnce)
{
    startAndExpectPorts(HERE + CONVERGED, "10.64.0.2");
    const Events removed = forAllThere(HBALIST_REMOVED);
    char known[] = "10.64.0.2", unknown[] = "10.64.0.9";
    char* hosts[] = {unknown, known};
    EXPECT_EQ(HBAList_RemoveOOBHostsA(hosts, 2), 0);
    EXPECT_TRUE(mainListener.waitFor(HBALIST_REMOVED, CONVERGED));
    EXPECT_EQ(mainListener.take(), removed);
    EXPECT_EQ(HBAList_RemoveOOBHostsA(hosts, 2), 1);

    runCycle(mainListener);
    EXPECT_EQ(HBAList_AddOOBHostA(known, 1), OOB_HOST_ADDED);
    EXPECT_TRUE(mainListener.waitFor(HBALIST_ADDED, HERE + 2 * CONVERGED)) << "by the cycle that the addition starts";
    runCycle(mainListener);
    mainListener.take();
    agent.stop();
    EXPECT_EQ(next(CONVERGED), forAllThere(HBALIST_UNDISCOVERED)) << "the next that vanish wait again";
}

TEST_F(Changes, OlderCallersHearOnlyOfWhatTheirRecordsDescribe)
{
    constexpr size_t FIBRE_CHANNEL = 2, OVER_IPV6 = 1;
    const sim::TestAgent furthest("cached-list=10.64.0.3,fd64::3", "", "many_targets.scn");
    startAndExpectPorts(HERE + CONVERGED, "10.64.0.2");
    char address[] = "fd64::3";
    EXPECT_EQ(HBAList_AddOOBHostA(address, 0), OOB_HOST_ADDED);
    EXPECT_THAT(next(OVER_IPV6), SizeIs(OVER_IPV6));
    const auto all = mainListener.ports();

    Listener first, third, fifth;
    HBAList_EnumHbas(Listener::callback, &first);
    runCycle(first);
    EXPECT_THAT(first.ports(), SizeIs(HERE + FIBRE_CHANNEL));
    EXPECT_EQ(first.ports().at(FC_PORT).targets, all.at(FC_PORT).targets);
    HBAList_EnumHbasV3(Listener::callback, &third);
    runCycle(third);
    EXPECT_THAT(third.ports(), SizeIs(HERE + CONVERGED));
    EXPECT_EQ(third.ports().at(ISCSI_FUNCTION).alias, "Host five");
    HBAList_EnumHbasV5(Listener::callback, &fifth);
    EXPECT_TRUE(fifth.waitFor(HBALIST_ADDED, all.size())) << "by the fill pass alone";
    HBAList_TerminateEnum();
    EXPECT_THAT(mainListener.take(), IsEmpty()) << "only the last callback is called";
}
