// run: simhost --speed 10
// run: threads
#include "rmapi/config/vports/VirtualPorts.h"

#include <future>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "rmapi/config/driver/DriverParams.h"
#include "rmapi/config/vports/tests/VirtualPortsTest.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/Sweep.h"

using Names = std::vector<HBA_NAME>;

namespace {

class VirtualPorts : public StartedAdapterTest {
protected:
    RM_STATUS create(uint8_t last)
    {
        record = virtualPortAttributes(last);
        return RM_VPCreate(LOCAL_HOST, name, &record, "guest");
    }

    sim::Port& adapter = port(0xF400);
    const HBA_NAME name = wwpnOf(adapter);
    RM_VPORT_ATTRIBUTES record{};
};

// One adapter for each way to the region of the counter.
class GeneratedNames : public StartedAdapterTest, public testing::WithParamInterface<uint16_t> {
protected:
    RM_STATUS create(const char* text = "guest")
    {
        record = {.version = RM_VPORT_VERSION};
        return RM_VPAutoGenCreate(LOCAL_HOST, name, &record, text);
    }
    HBA_NAME generated(uint8_t index) const
    {
        HBA_NAME wwpn = loadLe<HBA_NAME>(adapter->factoryWwnn);
        wwpn.wwn[1] = index;
        return wwpn;
    }
    int nextIndex() const
    {
        HBA_NAME wwpn{}, wwnn{};
        return RM_VPAutoGenGetNext(LOCAL_HOST, name, &wwpn, &wwnn) ? -1 : wwpn.wwn[1];
    }
    void takeName(uint8_t index)
    {
        RM_VPORT_ATTRIBUTES taken{.version = 3, .wwpn = generated(index), .wwnn = virtualWwpn(1)};
        ASSERT_EQ(RM_VPCreate(LOCAL_HOST, name, &taken, "older"), 0u);
    }

    sim::Port& adapter = port(GetParam());
    const HBA_NAME name = wwpnOf(adapter);
    RM_VPORT_ATTRIBUTES record{};
};
INSTANTIATE_TEST_SUITE_P(ByLevel, GeneratedNames, testing::Values(0xF100, 0xF400));

}  // namespace

TEST_F(VirtualPorts, AreCreatedListedReadAndDeleted)
{
    ASSERT_EQ(create(1), 0u);
    EXPECT_STREQ(record.name, "guest");
    EXPECT_EQ(record.readiness, 0xFFu);
    ASSERT_EQ(create(2), 0u);
    EXPECT_EQ(create(2), 237u);

    for (const uint32_t room : {0, 1, 2, 3}) {
        ListBuffer<RM_VPORT_LIST> list(room);
        EXPECT_EQ(RM_VPList(LOCAL_HOST, name, list.get()), room < 2 ? 7u : 0u);
        EXPECT_EQ(list->count, 2u);
        for (uint8_t i = 0; i < std::min(room, 2u); ++i) {
            EXPECT_EQ(list->entries[i].wwnn, virtualPortAttributes(i + 1).wwnn);
            EXPECT_EQ(list->entries[i].fcId, 0x2B2C2D00u + i);
        }
    }

    record = {.version = 1};
    ASSERT_EQ(RM_VPGetAttributes(LOCAL_HOST, name, virtualWwpn(1), &record), 0u);
    const auto* bytes = reinterpret_cast<const char*>(&record);
    EXPECT_EQ(std::string(bytes, 6), std::string("\x03\x11\x12\x13\x28\0", 6));
    EXPECT_EQ(std::string(bytes + 276, 36),
              std::string("\0\0\0\0\x17\x16\x15\x14\x01\x18\x19\x1A\x22\x21\x20\x1F\x1E\x1D\x1C\x1B"
                          "\0\0\0\0\x2A\x29\x28\x27\x26\x25\x24\x23\xFF\0\0\0",
                          36));

    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(1)), 0u);
    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(1)), 126u);
    EXPECT_EQ(RM_VPGetAttributes(LOCAL_HOST, name, virtualWwpn(1), &record), 126u);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{virtualWwpn(2)});
}

TEST_F(VirtualPorts, SeeTargetsButNotTheFabric)
{
    ASSERT_EQ(create(1), 0u);
    const sim::Target second = sim::targets(adapter)[1];
    adapter.changeSetting("fabric-address-flags", "0");
    ListBuffer<RM_VPORT_TARGET_LIST> few(3), all(6), unflagged(6);
    EXPECT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), few.get()), 7u);
    EXPECT_EQ(few->count, 6u);
    EXPECT_EQ(few->entries[2].FcId, second.fcId);

    ASSERT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), all.get()), 0u);
    ASSERT_EQ(all->count, 4u);
    const RM_FcpScsiEntry& last = all->entries[3];
    EXPECT_EQ(last.PortWWN, loadLe<HBA_NAME>(second.wwpn));
    EXPECT_EQ(last.NodeWWN, loadLe<HBA_NAME>(second.wwnn));
    EXPECT_EQ(last.ScsiTargetNumber, uint32_t(second.scsiId));
    EXPECT_EQ(last.FcpLun, 0x0100u);
    EXPECT_EQ(std::string(last.OSDeviceName, 5), "/dev/");

    adapter.changeSetting("flagged-address", std::to_string(second.fcId));
    ASSERT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), unflagged.get()), 0u);
    EXPECT_EQ(unflagged->count, 2u);
    EXPECT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(9), all.get()), 126u);
}

TEST_F(VirtualPorts, ADriverThatCountsMoreThanItGaveIsNotBelieved)
{
    ASSERT_EQ(create(1), 0u);
    ASSERT_EQ(create(2), 0u);
    sim::injectFault({.times = 0, .result = 0, .status = 1, .takesEffect = true});
    ListBuffer<RM_VPORT_LIST> ports(1);
    ListBuffer<RM_VPORT_TARGET_LIST> targets(1);
    EXPECT_EQ(RM_VPList(LOCAL_HOST, name, ports.get()), 7u);
    EXPECT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), targets.get()), 7u);
}

TEST_F(VirtualPorts, ARefusalTellsWhatIsLacking)
{
    // Each row lacks what those behind it lack, too.
    const std::pair<uint32_t, RM_STATUS> rows[] = {{0xFF, 128}, {0xFB, 100}, {0xFA, 101}, {0xF8, 105},
                                                   {0xF0, 212}, {0xE0, 102}, {0xC0, 103}, {0x80, 104}};
    for (const auto& [lacking, status] : rows) {
        adapter.changeSetting("npiv-lacks", std::to_string(lacking));
        EXPECT_EQ(create(1), status);
        uint32_t readiness = 0;
        int32_t supported = -1;
        EXPECT_EQ(RM_VPReadyStatus(LOCAL_HOST, name, &readiness, &supported), 0u);
        EXPECT_EQ(readiness, 0xFF ^ lacking);
        EXPECT_EQ(supported, status != 128);
    }
    adapter.changeSetting("npiv-lacks", "0");
    sim::injectFault({.call = "KDL_VPCreate", .result = 1});
    EXPECT_EQ(create(1), 1u);

    ASSERT_EQ(adapterctl("add-virtual-port " + std::to_string(adapter->board) + " 28:00:00:00:00:00:00:05"), 0);
    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(5)), 99u);
    sim::setLink(adapter, sim::LinkState::Unplugged);
    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(5)), 212u);
}

TEST_F(VirtualPorts, BadInputReachesNoDriver)
{
    for (const uint8_t version : {0, 4}) {
        record = {.version = version};
        EXPECT_EQ(RM_VPCreate(LOCAL_HOST, name, &record, ""), 129u);
        EXPECT_EQ(RM_VPGetAttributes(LOCAL_HOST, name, virtualWwpn(1), &record), 129u);
    }
    record = virtualPortAttributes(1);
    EXPECT_EQ(RM_VPCreate(LOCAL_HOST, name, &record, nullptr), 186u);
    EXPECT_EQ(RM_VPAutoGenCreate(LOCAL_HOST, name, nullptr, ""), 186u);
    EXPECT_EQ(RM_VPAutoGenGetNext(LOCAL_HOST, name, &record.wwpn, nullptr), 186u);
    EXPECT_EQ(RM_VPReadyStatus(LOCAL_HOST, name, nullptr, nullptr), 186u);
    EXPECT_EQ(LRM_VPCreate(virtualWwpn(9), &record, ""), 3u);
    mainFeatureList().GetHbaPortObject(name)->m_Features[FEATURE_VPORT] = 0;
    EXPECT_EQ(RM_VPCreate(LOCAL_HOST, name, &record, ""), 251u);
    EXPECT_EQ(sim::callCount(-1, "KDL_VPCreate") + sim::callCount(-1, "KDL_VPGetAttrib"), 0u);
}

TEST_F(VirtualPorts, ACreationWaitsForTheLogin)
{
    ASSERT_EQ(SetDriverParam(name, "nodev-tmo=3", 0), 0u);
    const struct {
        const char *reads, *during, *after;
        RM_STATUS status;
        uint8_t state;
        uint32_t polls;
    } rows[] = {
        {"0", "0", "1", 0, 1, 0},   {"2", "7", "1", 0, 1, 2}, {"2", "0", "3", 241, 3, 2},
        {"9", "7", "1", 241, 7, 4}, {"9", "0", "1", 0, 0, 4},
    };
    uint8_t last = 0;
    for (const auto& row : rows) {
        adapter.changeSetting("virtual-port-login-reads", row.reads);
        adapter.changeSetting("virtual-port-login-state", row.during);
        adapter.changeSetting("virtual-port-state", row.after);
        sim::resetCallCounts();
        EXPECT_EQ(create(++last), row.status) << int(last);
        EXPECT_EQ(record.state, row.state);
        EXPECT_EQ(sim::callCount(-1, "KDL_VPGetAttrib"), row.polls);
    }
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name).size(), std::size(rows)) << "those that failed stay";
}

TEST_F(VirtualPorts, ACreationWaitsAlsoWhileThePortIsSilentForAMoment)
{
    ASSERT_EQ(SetDriverParam(name, "nodev-tmo=9", 0), 0u);
    adapter.changeSetting("virtual-port-login-reads", "2");
    adapter.changeSetting("virtual-port-login-state", "7");
    uint8_t last = 0;
    for (const char* call : {"GetCfgParam", "KDL_VPGetAttrib"}) {
        const auto silence = [&](uint32_t times) {
            return sim::injectFault({.call = call, .times = times, .result = sim::defaultFailureOf(call)});
        };
        silence(1);
        EXPECT_EQ(create(++last), 0u) << call;
        EXPECT_EQ(record.state, 1);
        const int lasting = silence(0);
        sim::resetCallCounts();
        EXPECT_EQ(create(++last), 241u) << call;
        EXPECT_LE(sim::callCount(-1, call), 4u);
        sim::removeFault(lasting);
    }

    // A silent second is none of those that the login has.
    ASSERT_EQ(SetDriverParam(name, "nodev-tmo=1", 0), 0u);
    sim::injectFault({.call = "KDL_VPGetAttrib", .result = 1});
    EXPECT_EQ(create(++last), 0u);
}

TEST_F(VirtualPorts, AFailedCallIsNeverSuccess)
{
    const auto has = [&] { return listVirtualPorts(LOCAL_HOST, name).size() == 1; };
    sim::testWithEachCallFailing(
        {.operation = [&] { return create(1); },
         .check = [&](const sim::Outcome& outcome) { EXPECT_EQ(outcome.status == 0, has()); }});
    sim::testWithEachCallFailing(
        {.prepare = [&] { store().reset(), create(1); },
         .operation = [&] { return RM_VPDelete(LOCAL_HOST, name, virtualWwpn(1)); },
         .check = [&](const sim::Outcome& outcome) { EXPECT_NE(outcome.status == 0, has()); }});
}

TEST_P(GeneratedNames, CountUpTo255)
{
    for (int index = 1; index <= 255; ++index) {
        ASSERT_EQ(create(), 0u) << index;
        ASSERT_EQ(record.wwpn, generated(uint8_t(index)));
        ASSERT_EQ(record.wwnn, loadLe<HBA_NAME>(adapter->factoryWwnn));
        ASSERT_EQ(RM_VPDelete(LOCAL_HOST, name, record.wwpn), 0u);
    }
    EXPECT_EQ(create(), 234u);

    uint8_t region[20];
    uint32_t length = sizeof region;
    ASSERT_EQ(KDL_IssueDumpMBox(adapter->board, KDL_DUMP_REGION, 0, 18, 0, region, &length), 0);
    const uint8_t* n = adapter->factoryWwnn;
    EXPECT_EQ(std::vector<uint8_t>(region + 8, region + 20),
              (std::vector<uint8_t>{n[3], n[2], n[1], n[0], n[7], n[6], n[5], n[4], 0, 1, 0, 0}));

    EXPECT_EQ(create("***READONLY***"), 1u);
    EXPECT_EQ(nextIndex(), -1);
    EXPECT_EQ(create("***reset***"), 1u);
    EXPECT_EQ(nextIndex(), 1);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{});
}

TEST_P(GeneratedNames, AreNotUsedUpByAPortThatFailed)
{
    adapter.changeSetting("virtual-port-state", "4");
    EXPECT_EQ(create(), 241u);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{generated(1)});
    EXPECT_EQ(nextIndex(), 1);
}

TEST_P(GeneratedNames, NeedAWholeCounterAndTheSemaphore)
{
    ASSERT_EQ(create(), 0u);
    sim::injectFault({.board = adapter->board, .call = "KDL_IssueDumpMBox", .result = 5});
    EXPECT_EQ(nextIndex(), 2) << "a counter that cannot be read at once does not begin anew";
    sim::removeAllFaults();
    {
        const AdapterLock lock(adapter->board);
        EXPECT_EQ(std::async(std::launch::async, [&] { return create(); }).get(), 64u);
    }
    adapter.changeSetting("claimed-length", "16");
    EXPECT_EQ(create(), 232u);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{generated(1)});
}

TEST_P(GeneratedNames, ThatExistAreSkippedAndTheirPortSurvivesEveryFailure)
{
    const auto prepare = [&] { store().reset(), takeName(1); };
    const auto check = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name),
                  (outcome.status ? Names{generated(1)} : Names{generated(1), generated(2)}));
        if (outcome.status) {
            EXPECT_EQ(create(), 0u);
        }
        EXPECT_EQ(record.wwpn, generated(2));
        EXPECT_EQ(nextIndex(), 3);
    };
    for (const bool lasting : {false, true})
        sim::testWithEachCallFailing(
            {.prepare = prepare, .operation = [&] { return create(); }, .check = check, .isLasting = lasting});
}

TEST_P(GeneratedNames, LeaveNoPortBehindThatWasNotCounted)
{
    sim::AdapterCalls outages(sim::AdapterCalls::outage(6));
    sim::testWithEachCallFailing({.operation = [&] { return create(); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name),
                                                    outcome.status ? Names{} : Names{generated(1)});
                                          EXPECT_EQ(nextIndex(), outcome.status ? 1 : 2);
                                      },
                                  .sources = {&outages}});
}

TEST_P(GeneratedNames, DoNotLoopOnAnAdapterThatKeepsNoWrite)
{
    takeName(1);
    ASSERT_EQ(nextIndex(), 1);
    sim::injectFault({.call = "KDL_IssueUpdateCfgMBox", .times = 0, .status = 1});
    sim::injectFault({.command = 0x1B, .times = 0});
    EXPECT_EQ(create(), 233u);
}
