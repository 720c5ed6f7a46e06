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

// Tests of virtual ports with generated names. They run for an SLI-3 and an SLI-4 adapter, because these adapters read
// and write the region with the counter in different ways.
class GeneratedNames : public StartedAdapterTest, public testing::WithParamInterface<uint16_t> {
protected:
    RM_STATUS create(const char* text = "guest")
    {
        record = {.version = RM_VPORT_VERSION};
        return RM_VPAutoGenCreate(LOCAL_HOST, name, &record, text);
    }
    // Returns the generated WWPN with this number.
    HBA_NAME generatedWwpn(uint8_t index) const
    {
        HBA_NAME wwpn = loadLe<HBA_NAME>(adapter->factoryWwnn);
        wwpn.wwn[1] = index;
        return wwpn;
    }
    // Returns the number of the next generated WWPN, or -1 if there is none.
    int readNextIndex() const
    {
        HBA_NAME wwpn{}, wwnn{};
        return RM_VPAutoGenGetNext(LOCAL_HOST, name, &wwpn, &wwnn) ? -1 : wwpn.wwn[1];
    }
    // Creates a virtual port that already has the generated WWPN with this number.
    void useGeneratedWwpn(uint8_t index)
    {
        RM_VPORT_ATTRIBUTES existing{.version = RM_VPORT_VERSION, .wwpn = generatedWwpn(index), .wwnn = virtualWwpn(1)};
        ASSERT_EQ(RM_VPCreate(LOCAL_HOST, name, &existing, "older"), RM_STATUS_OK);
    }

    sim::Port& adapter = port(GetParam());
    const HBA_NAME name = wwpnOf(adapter);
    RM_VPORT_ATTRIBUTES record{};
};
// 0xF100 is an SLI-3 adapter, and 0xF400 an SLI-4 adapter.
INSTANTIATE_TEST_SUITE_P(ByLevel, GeneratedNames, testing::Values(0xF100, 0xF400));

}  // namespace

TEST_F(VirtualPorts, CanBeCreatedListedReadAndRemoved)
{
    // Create two virtual ports.
    ASSERT_EQ(create(1), RM_STATUS_OK);
    EXPECT_STREQ(record.name, "guest");
    EXPECT_EQ(record.readiness, 0xFFu);
    ASSERT_EQ(create(2), RM_STATUS_OK);
    EXPECT_EQ(create(2), RM_STATUS_ERROR_VPORT_EXISTS);

    // List them, also with a list that is too small.
    for (const uint32_t capacity : {0, 1, 2, 3}) {
        ListBuffer<RM_VPORT_LIST> list(capacity);
        EXPECT_EQ(RM_VPList(LOCAL_HOST, name, list.get()), capacity < 2 ? RM_STATUS_ERROR_MORE_DATA : RM_STATUS_OK);
        EXPECT_EQ(list->count, 2u);
        for (uint8_t i = 0; i < std::min(capacity, 2u); ++i) {
            EXPECT_EQ(list->entries[i].wwnn, virtualPortAttributes(i + 1).wwnn);
            EXPECT_EQ(list->entries[i].fcId, 0x2B2C2D00u + i);
        }
    }

    // Read the attributes. Each byte of the simulated driver's record has a different value, so this shows where it is
    // copied to.
    record = {.version = 1};
    ASSERT_EQ(RM_VPGetAttributes(LOCAL_HOST, name, virtualWwpn(1), &record), RM_STATUS_OK);
    const auto* bytes = reinterpret_cast<const char*>(&record);
    EXPECT_EQ(std::string(bytes, 6), std::string("\x03\x11\x12\x13\x28\0", 6));
    EXPECT_EQ(std::string(bytes + 276, 36),
              std::string("\0\0\0\0\x17\x16\x15\x14\x01\x18\x19\x1A\x22\x21\x20\x1F\x1E\x1D\x1C\x1B"
                          "\0\0\0\0\x2A\x29\x28\x27\x26\x25\x24\x23\xFF\0\0\0",
                          36));

    // Remove the first port.
    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(1)), RM_STATUS_OK);
    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(1)), RM_STATUS_ERROR_VIRTUAL_WWPN);
    EXPECT_EQ(RM_VPGetAttributes(LOCAL_HOST, name, virtualWwpn(1), &record), RM_STATUS_ERROR_VIRTUAL_WWPN);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{virtualWwpn(2)});
}

TEST_F(VirtualPorts, ListTargetsWithoutAddressesOfFabric)
{
    // A list that is too small. The necessary capacity includes the two addresses of the fabric.
    ASSERT_EQ(create(1), RM_STATUS_OK);
    const sim::Target second = sim::targets(adapter)[1];
    adapter.changeSetting("fabric-address-flags", "0");
    ListBuffer<RM_VPORT_TARGET_LIST> tooSmall(3), all(6), withoutFlagged(6);
    EXPECT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), tooSmall.get()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(tooSmall->count, 6u);
    EXPECT_EQ(tooSmall->entries[2].FcId, second.fcId);

    // A list that is large enough does not contain the two addresses of the fabric.
    ASSERT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), all.get()), RM_STATUS_OK);
    ASSERT_EQ(all->count, 4u);
    const RM_FcpScsiEntry& last = all->entries[3];
    EXPECT_EQ(last.PortWWN, loadLe<HBA_NAME>(second.wwpn));
    EXPECT_EQ(last.NodeWWN, loadLe<HBA_NAME>(second.wwnn));
    EXPECT_EQ(last.ScsiTargetNumber, uint32_t(second.scsiId));
    EXPECT_EQ(last.FcpLun, 0x0100u);
    EXPECT_EQ(std::string(last.OSDeviceName, 5), "/dev/");

    // The driver has a flag for ports that are no targets.
    adapter.changeSetting("flagged-address", std::to_string(second.fcId));
    ASSERT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), withoutFlagged.get()), RM_STATUS_OK);
    EXPECT_EQ(withoutFlagged->count, 2u);
    EXPECT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(9), all.get()), RM_STATUS_ERROR_VIRTUAL_WWPN);
}

// The driver returns success, and a count that is larger than the capacity of the list.
TEST_F(VirtualPorts, ReportIncompleteListIfCountExceedsCapacity)
{
    ASSERT_EQ(create(1), RM_STATUS_OK);
    ASSERT_EQ(create(2), RM_STATUS_OK);
    sim::injectFault({.times = 0, .result = 0, .status = 1, .takesEffect = true});
    ListBuffer<RM_VPORT_LIST> ports(1);
    ListBuffer<RM_VPORT_TARGET_LIST> targets(1);
    EXPECT_EQ(RM_VPList(LOCAL_HOST, name, ports.get()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), targets.get()), RM_STATUS_ERROR_MORE_DATA);
}

TEST_F(VirtualPorts, ReportReasonIfTheyCannotBeCreated)
{
    // Each row has the bits of the requirements that are not met. The status must name the most important of them. Each
    // row meets one requirement more than the row before.
    const std::pair<uint32_t, RM_STATUS> rows[] = {
        {0xFF, RM_STATUS_ERROR_HBA_WITHOUT_VPORTS},    {0xFB, RM_STATUS_ERROR_NPIV_DISABLED},
        {0xFA, RM_STATUS_ERROR_SLI3_IN_USE},           {0xF8, RM_STATUS_ERROR_HBA_RESOURCES},
        {0xF0, RM_STATUS_ERROR_VPORT_LINK_DOWN},       {0xE0, RM_STATUS_ERROR_NO_FABRIC},
        {0xC0, RM_STATUS_ERROR_FABRIC_WITHOUT_VPORTS}, {0x80, RM_STATUS_ERROR_FABRIC_RESOURCES}};
    for (const auto& [missing, expectedStatus] : rows) {
        adapter.changeSetting("npiv-lacks", std::to_string(missing));
        EXPECT_EQ(create(1), expectedStatus);
        uint32_t readiness = 0;
        int32_t supported = -1;
        EXPECT_EQ(RM_VPReadyStatus(LOCAL_HOST, name, &readiness, &supported), RM_STATUS_OK);
        EXPECT_EQ(readiness, 0xFF ^ missing);
        EXPECT_EQ(supported, expectedStatus != RM_STATUS_ERROR_HBA_WITHOUT_VPORTS);
    }

    // All requirements are met, but the driver refuses.
    adapter.changeSetting("npiv-lacks", "0");
    sim::injectFault({.call = "KDL_VPCreate", .result = 1});
    EXPECT_EQ(create(1), RM_STATUS_ERROR);

    // A virtual port that another program has created cannot be removed.
    ASSERT_EQ(adapterctl("add-virtual-port " + std::to_string(adapter->board) + " 28:00:00:00:00:00:00:05"), 0);
    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(5)), RM_STATUS_ERROR_FOREIGN_VPORT);
    sim::setLink(adapter, sim::LinkState::Unplugged);
    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(5)), RM_STATUS_ERROR_VPORT_LINK_DOWN);
}

TEST_F(VirtualPorts, SendNothingToDriverForInvalidArguments)
{
    for (const uint8_t unknownVersion : {0, RM_VPORT_VERSION + 1}) {
        record = {.version = unknownVersion};
        EXPECT_EQ(RM_VPCreate(LOCAL_HOST, name, &record, ""), RM_STATUS_ERROR_VPORT_VERSION);
        EXPECT_EQ(RM_VPGetAttributes(LOCAL_HOST, name, virtualWwpn(1), &record), RM_STATUS_ERROR_VPORT_VERSION);
    }
    record = virtualPortAttributes(1);
    EXPECT_EQ(RM_VPCreate(LOCAL_HOST, name, &record, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPAutoGenCreate(LOCAL_HOST, name, nullptr, ""), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPAutoGenGetNext(LOCAL_HOST, name, &record.wwpn, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPReadyStatus(LOCAL_HOST, name, nullptr, nullptr), RM_STATUS_ERROR_NULL_BUFFER);

    // An unknown port, and a port that does not support virtual ports
    EXPECT_EQ(LRM_VPCreate(virtualWwpn(9), &record, ""), RM_STATUS_ERROR_INVALID_HANDLE);
    getInventory().GetHbaPortObject(name)->m_Features[FEATURE_VPORT] = 0;
    EXPECT_EQ(RM_VPCreate(LOCAL_HOST, name, &record, ""), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(sim::callCount(-1, "KDL_VPCreate") + sim::callCount(-1, "KDL_VPGetAttrib"), 0u);
}

TEST_F(VirtualPorts, WaitForLoginWhenTheyAreCreated)
{
    ASSERT_EQ(SetDriverParam(name, "nodev-tmo=3", 0), RM_STATUS_OK);  // the login can last 4 seconds

    // States of a virtual port
    enum : uint8_t { UNKNOWN = 0, ONLINE = 1, FAILED = 3, INITIALIZING = 7 };
    const struct {
        int readsUntilLogin;  // how often the state is read before the login has finished
        uint8_t stateDuringLogin, stateAfterLogin;
        RM_STATUS expectedStatus;
        uint8_t expectedState;
        uint32_t expectedReads;
    } rows[] = {
        {0, UNKNOWN, ONLINE, RM_STATUS_OK, ONLINE, 0},
        {2, INITIALIZING, ONLINE, RM_STATUS_OK, ONLINE, 2},
        {2, UNKNOWN, FAILED, RM_STATUS_ERROR_VPORT_FAILED, FAILED, 2},
        {9, INITIALIZING, ONLINE, RM_STATUS_ERROR_VPORT_FAILED, INITIALIZING, 4},
        {9, UNKNOWN, ONLINE, RM_STATUS_OK, UNKNOWN, 4},
    };
    uint8_t last = 0;
    for (const auto& row : rows) {
        adapter.changeSetting("virtual-port-login-reads", std::to_string(row.readsUntilLogin));
        adapter.changeSetting("virtual-port-login-state", std::to_string(row.stateDuringLogin));
        adapter.changeSetting("virtual-port-state", std::to_string(row.stateAfterLogin));
        sim::resetCallCounts();
        EXPECT_EQ(create(++last), row.expectedStatus) << int(last);
        EXPECT_EQ(record.state, row.expectedState);
        EXPECT_EQ(sim::callCount(-1, "KDL_VPGetAttrib"), row.expectedReads);
    }
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name).size(), std::size(rows))
        << "ports whose login failed must still exist";
}

TEST_F(VirtualPorts, WaitForLoginDespiteShortFailure)
{
    ASSERT_EQ(SetDriverParam(name, "nodev-tmo=9", 0), RM_STATUS_OK);
    adapter.changeSetting("virtual-port-login-reads", "2");
    adapter.changeSetting("virtual-port-login-state", "7");
    uint8_t last = 0;
    for (const char* call : {"GetCfgParam", "KDL_VPGetAttrib"}) {
        constexpr uint32_t ONCE = 1, ALWAYS = 0;
        const auto letCallFail = [&](uint32_t times) {
            return sim::injectFault({.call = call, .times = times, .result = sim::getDefaultFailure(call)});
        };

        // The call fails once: the port is created.
        letCallFail(ONCE);
        EXPECT_EQ(create(++last), RM_STATUS_OK) << call;
        EXPECT_EQ(record.state, 1);

        // The call always fails: the library gives up after a few calls.
        const int lastingFault = letCallFail(ALWAYS);
        sim::resetCallCounts();
        EXPECT_EQ(create(++last), RM_STATUS_ERROR_VPORT_FAILED) << call;
        EXPECT_LE(sim::callCount(-1, call), 4u);
        sim::removeFault(lastingFault);
    }

    // A failed call does not shorten the time that the login may take.
    ASSERT_EQ(SetDriverParam(name, "nodev-tmo=1", 0), RM_STATUS_OK);
    sim::injectFault({.call = "KDL_VPGetAttrib", .result = 1});
    EXPECT_EQ(create(++last), RM_STATUS_OK);
}

TEST_F(VirtualPorts, ExistOnlyAfterSuccess)
{
    const auto exists = [&] { return listVirtualPorts(LOCAL_HOST, name).size() == 1; };

    // A new virtual port must exist if its creation reports success, and must not exist after a failure.
    sim::testWithEachCallFailing(
        {.operation = [&] { return create(1); },
         .check = [&](const sim::Outcome& outcome) { EXPECT_EQ(outcome.status == RM_STATUS_OK, exists()); }});

    // After a failed removal, the virtual port must still exist. After a successful removal, it must be gone.
    sim::testWithEachCallFailing(
        {.prepare = [&] { store().reset(), create(1); },
         .operation = [&] { return RM_VPDelete(LOCAL_HOST, name, virtualWwpn(1)); },
         .check = [&](const sim::Outcome& outcome) { EXPECT_NE(outcome.status == RM_STATUS_OK, exists()); }});
}

TEST_P(GeneratedNames, CountFrom1To255)
{
    // Each new port gets the next number.
    for (int index = 1; index <= 255; ++index) {
        ASSERT_EQ(create(), RM_STATUS_OK) << index;
        ASSERT_EQ(record.wwpn, generatedWwpn(uint8_t(index)));
        ASSERT_EQ(record.wwnn, loadLe<HBA_NAME>(adapter->factoryWwnn));
        ASSERT_EQ(RM_VPDelete(LOCAL_HOST, name, record.wwpn), RM_STATUS_OK);
    }
    EXPECT_EQ(create(), RM_STATUS_ERROR_AUTOGEN_VPORTS_FULL);

    // The region contains the WWNN, as two reversed 32-bit numbers, and the counter 256.
    constexpr uint32_t REGION = 18;
    constexpr size_t WWNN_OFFSET = 8;
    uint8_t region[20];
    uint32_t length = sizeof region;
    ASSERT_EQ(KDL_IssueDumpMBox(adapter->board, KDL_DUMP_REGION, 0, REGION, 0, region, &length), KDL_OK);
    const uint8_t* n = adapter->factoryWwnn;
    EXPECT_EQ(std::vector<uint8_t>(region + WWNN_OFFSET, std::end(region)),
              (std::vector<uint8_t>{n[3], n[2], n[1], n[0], n[7], n[6], n[5], n[4], 0, 1, 0, 0}));

    // Special names are commands, and create no port. Only the second command resets the counter.
    EXPECT_EQ(create("***READONLY***"), RM_STATUS_ERROR);
    EXPECT_EQ(readNextIndex(), -1);
    EXPECT_EQ(create("***reset***"), RM_STATUS_ERROR);
    EXPECT_EQ(readNextIndex(), 1);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{});
}

TEST_P(GeneratedNames, AreNotCountedIfLoginFails)
{
    adapter.changeSetting("virtual-port-state", "4");
    EXPECT_EQ(create(), RM_STATUS_ERROR_VPORT_FAILED);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{generatedWwpn(1)});
    EXPECT_EQ(readNextIndex(), 1);
}

TEST_P(GeneratedNames, NeedReadableCounterAndSemaphore)
{
    // One read fails.
    ASSERT_EQ(create(), RM_STATUS_OK);
    sim::injectFault({.board = adapter->board, .call = "KDL_IssueDumpMBox", .result = 5});
    EXPECT_EQ(readNextIndex(), 2) << "the counter must not be initialised again";
    sim::removeAllFaults();

    // Another thread has the semaphore.
    {
        const AdapterLock lock(adapter->board);
        EXPECT_EQ(std::async(std::launch::async, [&] { return create(); }).get(), 64u);
    }

    // The region contains only the names, but not the counter.
    adapter.changeSetting("claimed-length", "16");
    EXPECT_EQ(create(), RM_STATUS_ERROR_READ_AUTOGEN_REGION);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{generatedWwpn(1)});
}

// A virtual port already has the first generated name. It must not be removed, whatever fails.
TEST_P(GeneratedNames, SkipNamesOfExistingPorts)
{
    const auto prepare = [&] { store().reset(), useGeneratedWwpn(1); };
    const auto check = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name),
                  (outcome.status ? Names{generatedWwpn(1)} : Names{generatedWwpn(1), generatedWwpn(2)}));
        if (outcome.status) {
            EXPECT_EQ(create(), RM_STATUS_OK);
        }
        EXPECT_EQ(record.wwpn, generatedWwpn(2));
        EXPECT_EQ(readNextIndex(), 3);
    };
    for (const bool lasting : {false, true})
        sim::testWithEachCallFailing(
            {.prepare = prepare, .operation = [&] { return create(); }, .check = check, .isLasting = lasting});
}

// If the counter cannot be incremented, the new virtual port must be removed.
TEST_P(GeneratedNames, AreCountedForEachNewPort)
{
    sim::AdapterCalls outages(sim::AdapterCalls::outage(6));
    sim::testWithEachCallFailing({.operation = [&] { return create(); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name),
                                                    outcome.status ? Names{} : Names{generatedWwpn(1)});
                                          EXPECT_EQ(readNextIndex(), outcome.status ? 1 : 2);
                                      },
                                  .sources = {&outages}});
}

// The adapter accepts each write of the counter, but does not store it. The library must not try forever.
TEST_P(GeneratedNames, FailIfCounterIsNotStored)
{
    constexpr int UPDATE_CONFIG = 0x1B;  // a command to the adapter
    useGeneratedWwpn(1);
    ASSERT_EQ(readNextIndex(), 1);
    sim::injectFault({.call = "KDL_IssueUpdateCfgMBox", .times = 0, .status = 1});
    sim::injectFault({.command = UPDATE_CONFIG, .times = 0});
    EXPECT_EQ(create(), RM_STATUS_ERROR_WRITE_AUTOGEN_REGION);
}
