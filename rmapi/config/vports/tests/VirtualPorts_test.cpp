// CTest runs this file on a simulated host: --clock-speed 10
// ./test.sh tsan also runs this file, to find data races.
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

constexpr uint32_t ALL_CALLS = 0;     // for sim::Fault::times
constexpr int ANY_BOARD = -1;         // for sim::callCount()
constexpr uint32_t ALL_READY = 0xFF;  // all bits of RM_VportReadiness

class VirtualPorts : public StartedAdapterTest {
protected:
    // Creates a virtual port whose names end with this byte.
    RM_STATUS createPort(uint8_t last)
    {
        record = virtualPortAttributes(last);
        return RM_VPCreate(LOCAL_HOST, name, &record, "guest");
    }

    sim::Port& adapter = port(ZEVUDE);
    const HBA_NAME name = wwpnOf(adapter);
    RM_VPORT_ATTRIBUTES record{};
};

// Tests of virtual ports with generated names. They run for an SLI-3 and an SLI-4 adapter, because these adapters read
// and write the counter for generated names in different ways.
class GeneratedNames : public StartedAdapterTest, public testing::WithParamInterface<uint16_t> {
protected:
    // Creates a virtual port with generated names.
    RM_STATUS createPort(const char* text = "guest")
    {
        record = {.version = RM_VPORT_VERSION};
        return RM_VPAutoGenCreate(LOCAL_HOST, name, &record, text);
    }
    // Returns the generated WWPN with this number. The second byte of each generated WWPN is its number.
    HBA_NAME generatedWwpn(uint8_t index) const
    {
        HBA_NAME wwpn = loadLe<HBA_NAME>(adapter->factoryWwnn);
        wwpn.wwn[1] = index;
        return wwpn;
    }
    static constexpr int NO_MORE_NAMES = -1;  // a result of readNextIndex()
    // Returns the number of the next generated WWPN (its second byte), or NO_MORE_NAMES.
    int readNextIndex() const
    {
        HBA_NAME wwpn{}, wwnn{};
        const RM_STATUS status = RM_VPAutoGenGetNext(LOCAL_HOST, name, &wwpn, &wwnn);
        return status == RM_STATUS_OK ? wwpn.wwn[1] : NO_MORE_NAMES;
    }
    // Creates a virtual port with this WWPN. The library does not generate the name, so the counter does not change.
    void createPortWithWwpn(HBA_NAME wwpn)
    {
        RM_VPORT_ATTRIBUTES existing{.version = RM_VPORT_VERSION, .wwpn = wwpn, .wwnn = virtualWwpn(1)};
        ASSERT_EQ(RM_VPCreate(LOCAL_HOST, name, &existing, "older"), RM_STATUS_OK);
    }

    sim::Port& adapter = port(GetParam());
    const HBA_NAME name = wwpnOf(adapter);
    RM_VPORT_ATTRIBUTES record{};
};
INSTANTIATE_TEST_SUITE_P(ByLevel, GeneratedNames, testing::Values(PELLIX, ZEVUDE));

}  // namespace

TEST_F(VirtualPorts, CanBeCreatedListedReadAndRemoved)
{
    // createPort() stores the attributes of the new virtual port in `record`. Its argument is the last byte of the
    // names of this port.
    ASSERT_EQ(createPort(1), RM_STATUS_OK);
    EXPECT_STREQ(record.name, "guest");
    EXPECT_EQ(record.readiness, ALL_READY);
    ASSERT_EQ(createPort(2), RM_STATUS_OK);
    EXPECT_EQ(createPort(2), RM_STATUS_ERROR_VPORT_EXISTS);

    // List both virtual ports, also with a list that is too small. Their fabric addresses follow the address of the
    // physical port.
    for (const uint32_t capacity : {0, 1, 2, 3}) {
        SCOPED_TRACE(testing::Message() << "capacity " << capacity);
        ListBuffer<RM_VPORT_LIST> list(capacity);
        EXPECT_EQ(RM_VPList(LOCAL_HOST, name, list.get()), capacity < 2 ? RM_STATUS_ERROR_MORE_DATA : RM_STATUS_OK);
        EXPECT_EQ(list->count, 2u);
        for (uint8_t i = 0; i < std::min(capacity, 2u); ++i) {
            EXPECT_EQ(list->entries[i].wwnn, virtualPortAttributes(i + 1).wwnn);
            EXPECT_EQ(list->entries[i].fcId, adapter->fcId + 1 + i);
        }
    }

    // Read the attributes. The call replaces the version 1 by the version of the driver's record, which is 3.
    constexpr uint8_t ONLINE = 1;
    record = {.version = 1};
    ASSERT_EQ(RM_VPGetAttributes(LOCAL_HOST, name, virtualWwpn(1), &record), RM_STATUS_OK);
    EXPECT_EQ(record.version, 3);
    EXPECT_EQ(record.wwpn, virtualWwpn(1));
    EXPECT_EQ(record.fcId, adapter->fcId + 1);
    EXPECT_EQ(record.state, ONLINE);
    EXPECT_EQ(record.readiness, ALL_READY);
    EXPECT_EQ(record.reserved1, 0u);
    EXPECT_EQ(record.reserved2, 0u);

    // The simulated driver fills all other fields with the ascending bytes 0x11 to 0x2A. So the test fails if the
    // library confuses two fields.
    EXPECT_EQ(record.driverBytes[0], 0x11);
    EXPECT_EQ(record.driverBytes[1], 0x12);
    EXPECT_EQ(record.driverBytes[2], 0x13);
    EXPECT_EQ(record.driverByte, 0x18);
    EXPECT_EQ(record.flags, 0x19);
    EXPECT_EQ(record.driverByte2, 0x1A);
    EXPECT_EQ(uint64_t(record.driverValue), 0x1B1C1D1E1F202122u);
    EXPECT_EQ(uint64_t(record.driverValue2), 0x232425262728292Au);

    // Remove the first virtual port. Calls for this port then fail.
    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(1)), RM_STATUS_OK);
    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(1)), RM_STATUS_ERROR_VIRTUAL_WWPN);
    EXPECT_EQ(RM_VPGetAttributes(LOCAL_HOST, name, virtualWwpn(1), &record), RM_STATUS_ERROR_VIRTUAL_WWPN);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{virtualWwpn(2)});
}

TEST_F(VirtualPorts, ListTargetsWithoutAddressesOfFabric)
{
    // The port finds two targets with two LUNs each, and two services of the fabric.
    ASSERT_EQ(createPort(1), RM_STATUS_OK);
    const sim::Target secondTarget = sim::targets(adapter)[1];
    // Without the flag "not a target", the library must recognise these services by their fixed addresses.
    adapter.changeSetting("fabric-address-flags", "0");

    // A list for three entries is too small. The necessary capacity is 6: four LUNs and two services of the fabric.
    // The third entry is the first LUN of the second target.
    ListBuffer<RM_VPORT_TARGET_LIST> tooSmall(3);
    EXPECT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), tooSmall.get()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(tooSmall->count, 6u);
    EXPECT_EQ(tooSmall->entries[2].FcId, secondTarget.fcId);

    // A list that is large enough contains the four LUNs, and no service of the fabric.
    ListBuffer<RM_VPORT_TARGET_LIST> all(6);
    ASSERT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), all.get()), RM_STATUS_OK);
    ASSERT_EQ(all->count, 4u);
    const RM_FcpScsiEntry& last = all->entries[3];
    EXPECT_EQ(last.PortWWN, loadLe<HBA_NAME>(secondTarget.wwpn));
    EXPECT_EQ(last.NodeWWN, loadLe<HBA_NAME>(secondTarget.wwnn));
    EXPECT_EQ(last.ScsiTargetNumber, uint32_t(secondTarget.scsiId));
    EXPECT_EQ(last.FcpLun, 0x0100u) << "LUN 1 in the format of SCSI, read as a little-endian number";
    EXPECT_TRUE(std::string(last.OSDeviceName).starts_with("/dev/")) << last.OSDeviceName;

    // The driver reports the flag "not a target" for the second target. So the list contains only the two LUNs of the
    // first target.
    adapter.changeSetting("flagged-address", std::to_string(secondTarget.fcId));
    ListBuffer<RM_VPORT_TARGET_LIST> withoutFlagged(6);
    ASSERT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), withoutFlagged.get()), RM_STATUS_OK);
    EXPECT_EQ(withoutFlagged->count, 2u);

    const HBA_NAME unknownVirtualPort = virtualWwpn(9);
    EXPECT_EQ(RM_VPListTargets(LOCAL_HOST, name, unknownVirtualPort, all.get()), RM_STATUS_ERROR_VIRTUAL_WWPN);
}

// The driver returns success, and a count that is larger than the capacity of the list.
TEST_F(VirtualPorts, ReportIncompleteListIfCountExceedsCapacity)
{
    ASSERT_EQ(createPort(1), RM_STATUS_OK);
    ASSERT_EQ(createPort(2), RM_STATUS_OK);
    // Each call fills the list, but returns KDL_OK instead of KDL_MORE_DATA. The fault replaces the result only if it
    // has a status (see sim::Fault::callTakesEffect).
    constexpr uint32_t ANY_STATUS = 1;
    sim::injectFault({.times = ALL_CALLS, .result = KDL_OK, .status = ANY_STATUS, .callTakesEffect = true});
    ListBuffer<RM_VPORT_LIST> ports(1);
    ListBuffer<RM_VPORT_TARGET_LIST> targets(1);
    EXPECT_EQ(RM_VPList(LOCAL_HOST, name, ports.get()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(RM_VPListTargets(LOCAL_HOST, name, virtualWwpn(1), targets.get()), RM_STATUS_ERROR_MORE_DATA);
}

TEST_F(VirtualPorts, ReportReasonIfTheyCannotBeCreatedOrRemoved)
{
    // Each row meets one requirement more than the row before. The status must name the most important requirement that
    // is not met.
    const struct {
        uint32_t mostImportantMissing;
        RM_STATUS expectedStatus;
    } rows[] = {
        {VPORT_READY_SUPPORTED, RM_STATUS_ERROR_HBA_WITHOUT_VPORTS},
        {VPORT_READY_ENABLED, RM_STATUS_ERROR_NPIV_DISABLED},
        {VPORT_READY_SLI3, RM_STATUS_ERROR_SLI3_IN_USE},
        {VPORT_READY_ADAPTER_RESOURCES, RM_STATUS_ERROR_HBA_RESOURCES},
        {VPORT_READY_LINK_UP, RM_STATUS_ERROR_VPORT_LINK_DOWN},
        {VPORT_READY_FABRIC, RM_STATUS_ERROR_NO_FABRIC},
        {VPORT_READY_FABRIC_SUPPORTS, RM_STATUS_ERROR_FABRIC_WITHOUT_VPORTS},
        {VPORT_READY_FABRIC_RESOURCES, RM_STATUS_ERROR_FABRIC_RESOURCES},
    };
    uint32_t met = 0;
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "met requirements: " << met);
        adapter.changeSetting("npiv-lacks", std::to_string(ALL_READY & ~met));
        EXPECT_EQ(createPort(1), row.expectedStatus);
        uint32_t readiness = 0;
        int32_t isSupported = -1;
        EXPECT_EQ(RM_VPReadyStatus(LOCAL_HOST, name, &readiness, &isSupported), RM_STATUS_OK);
        EXPECT_EQ(readiness, met);
        EXPECT_EQ(isSupported, met & VPORT_READY_SUPPORTED ? 1 : 0);
        met |= row.mostImportantMissing;
    }

    // All requirements are met, but the driver refuses.
    adapter.changeSetting("npiv-lacks", "0");
    sim::injectFault({.call = "KDL_VPCreate", .result = KDL_FAILED});
    EXPECT_EQ(createPort(1), RM_STATUS_ERROR);

    // A virtual port that another program has created cannot be removed.
    ASSERT_EQ(runAdapterctl("add-virtual-port " + std::to_string(adapter->board) + " 28:00:00:00:00:00:00:05"), 0);
    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(5)), RM_STATUS_ERROR_FOREIGN_VPORT);

    // Without a link, the library reports this reason instead.
    sim::setLink(adapter, sim::LinkState::Unplugged);
    EXPECT_EQ(RM_VPDelete(LOCAL_HOST, name, virtualWwpn(5)), RM_STATUS_ERROR_VPORT_LINK_DOWN);
}

TEST_F(VirtualPorts, SendNothingToDriverForInvalidArguments)
{
    for (const uint8_t unknownVersion : {0, RM_VPORT_VERSION + 1}) {
        SCOPED_TRACE(testing::Message() << "version " << int(unknownVersion));
        record = {.version = unknownVersion};
        EXPECT_EQ(RM_VPCreate(LOCAL_HOST, name, &record, ""), RM_STATUS_ERROR_VPORT_VERSION);
        EXPECT_EQ(RM_VPGetAttributes(LOCAL_HOST, name, virtualWwpn(1), &record), RM_STATUS_ERROR_VPORT_VERSION);
    }

    record = virtualPortAttributes(1);
    EXPECT_EQ(RM_VPCreate(LOCAL_HOST, name, &record, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPAutoGenCreate(LOCAL_HOST, name, nullptr, ""), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPAutoGenGetNext(LOCAL_HOST, name, &record.wwpn, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPReadyStatus(LOCAL_HOST, name, nullptr, nullptr), RM_STATUS_ERROR_NULL_BUFFER);

    // The port is unknown, or does not support virtual ports.
    const HBA_NAME unknownPort = virtualWwpn(9);
    EXPECT_EQ(LRM_VPCreate(unknownPort, &record, ""), RM_STATUS_ERROR_INVALID_HANDLE);
    getInventory().GetHbaPortObject(name)->m_Features[FEATURE_VPORT] = 0;
    EXPECT_EQ(RM_VPCreate(LOCAL_HOST, name, &record, ""), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    EXPECT_EQ(sim::callCount(ANY_BOARD, "KDL_VPCreate"), 0u);
    EXPECT_EQ(sim::callCount(ANY_BOARD, "KDL_VPGetAttrib"), 0u);
}

TEST_F(VirtualPorts, WaitForLoginWhenTheyAreCreated)
{
    // The library reads the state of a new virtual port once per second. It gives up after one second more than the
    // driver parameter "nodev-tmo", which means at most four reads. createPort() stores the last state in `record`.
    constexpr uint32_t TEMPORARILY = 0;
    ASSERT_EQ(SetDriverParam(name, "nodev-tmo=3", TEMPORARILY), RM_STATUS_OK);

    // States of a virtual port
    enum : uint8_t { UNKNOWN = 0, ONLINE = 1, FAILED = 3, INITIALIZING = 7 };
    const struct {
        const char* title;
        int readsUntilLogin = 0;  // how often the state is read before the login has finished
        uint8_t stateDuringLogin = UNKNOWN, stateAfterLogin = ONLINE;
        RM_STATUS expectedStatus = RM_STATUS_OK;
        uint8_t expectedState;
        uint32_t expectedReads;
    } rows[] = {
        // The driver already returns the state when it creates the port.
        {.title = "the login has finished at once",  //
         .expectedState = ONLINE,
         .expectedReads = 0},
        {.title = "the login takes two seconds",
         .readsUntilLogin = 2,
         .stateDuringLogin = INITIALIZING,
         .expectedState = ONLINE,
         .expectedReads = 2},
        {.title = "the login fails after two seconds",
         .readsUntilLogin = 2,
         .stateAfterLogin = FAILED,
         .expectedStatus = RM_STATUS_ERROR_VPORT_FAILED,
         .expectedState = FAILED,
         .expectedReads = 2},
        {.title = "the login has not finished after the time limit",
         .readsUntilLogin = 9,
         .stateDuringLogin = INITIALIZING,
         .expectedStatus = RM_STATUS_ERROR_VPORT_FAILED,
         .expectedState = INITIALIZING,
         .expectedReads = 4},
        {.title = "after the time limit, the state is still unknown, which is no failure",
         .readsUntilLogin = 9,
         .expectedState = UNKNOWN,
         .expectedReads = 4},
    };
    uint8_t lastByteOfNames = 0;  // each virtual port needs its own names
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        adapter.changeSetting("virtual-port-login-reads", std::to_string(row.readsUntilLogin));
        adapter.changeSetting("virtual-port-login-state", std::to_string(row.stateDuringLogin));
        adapter.changeSetting("virtual-port-state", std::to_string(row.stateAfterLogin));
        sim::resetCallCounts();
        EXPECT_EQ(createPort(++lastByteOfNames), row.expectedStatus);
        EXPECT_EQ(record.state, row.expectedState);
        EXPECT_EQ(sim::callCount(ANY_BOARD, "KDL_VPGetAttrib"), row.expectedReads);
    }
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name).size(), std::size(rows))
        << "ports whose login failed must still exist";
}

TEST_F(VirtualPorts, AreCreatedEvenIfOneCallFailsDuringLogin)
{
    // The login of a new virtual port finishes after the library has read its state twice. This is well within the time
    // limit, which is one second more than the driver parameter "nodev-tmo".
    constexpr uint32_t TEMPORARILY = 0;
    constexpr char INITIALIZING[] = "7";
    constexpr uint8_t ONLINE = 1;
    ASSERT_EQ(SetDriverParam(name, "nodev-tmo=9", TEMPORARILY), RM_STATUS_OK);
    adapter.changeSetting("virtual-port-login-reads", "2");
    adapter.changeSetting("virtual-port-login-state", INITIALIZING);

    // The library reads the time limit with GetCfgParam, and the state with KDL_VPGetAttrib.
    uint8_t lastByteOfNames = 0;  // each virtual port needs its own names
    for (const char* call : {"GetCfgParam", "KDL_VPGetAttrib"}) {
        SCOPED_TRACE(call);
        const auto letCallFail = [&](uint32_t times) {
            return sim::injectFault({.call = call, .times = times, .result = sim::getDefaultFailure(call)});
        };

        // If the call fails once, the library repeats the call, and then finds that the login has finished.
        letCallFail(1);
        EXPECT_EQ(createPort(++lastByteOfNames), RM_STATUS_OK);
        EXPECT_EQ(record.state, ONLINE);

        // If the call always fails, the library gives up after a few calls.
        const int lastingFault = letCallFail(ALL_CALLS);
        sim::resetCallCounts();
        EXPECT_EQ(createPort(++lastByteOfNames), RM_STATUS_ERROR_VPORT_FAILED);
        EXPECT_LE(sim::callCount(ANY_BOARD, call), 4u);
        sim::removeFault(lastingFault);
    }

    // With a time limit of two seconds, the library reads the state only twice. It must not count a failed read as one
    // of these two reads.
    ASSERT_EQ(SetDriverParam(name, "nodev-tmo=1", TEMPORARILY), RM_STATUS_OK);
    sim::injectFault({.call = "KDL_VPGetAttrib", .result = KDL_FAILED});
    EXPECT_EQ(createPort(++lastByteOfNames), RM_STATUS_OK);
}

TEST_F(VirtualPorts, ExistOnlyAfterSuccess)
{
    const auto countPorts = [&] { return listVirtualPorts(LOCAL_HOST, name).size(); };

    // Create a virtual port many times, and let a different call to the driver fail each time. The virtual port must
    // exist only if its creation reports success.
    sim::testWithEachCallFailing({
        .operation = [&] { return createPort(1); },
        .check =
            [&](const sim::Outcome& outcome) { EXPECT_EQ(countPorts(), outcome.status == RM_STATUS_OK ? 1u : 0u); },
    });

    // After a failed removal, the virtual port must still exist. After a successful removal, it must be gone.
    sim::testWithEachCallFailing({
        .prepare =
            [&] {
                simulatedAdapters().restoreInitialState();
                createPort(1);
            },
        .operation = [&] { return RM_VPDelete(LOCAL_HOST, name, virtualWwpn(1)); },
        .check =
            [&](const sim::Outcome& outcome) { EXPECT_EQ(countPorts(), outcome.status == RM_STATUS_OK ? 0u : 1u); },
    });
}

TEST_P(GeneratedNames, CountFrom1To255)
{
    // createPort() creates a virtual port with generated names, and stores them in `record`. Each new port gets the
    // next number, even if the older ports no longer exist.
    for (int index = 1; index <= 255; ++index) {
        ASSERT_EQ(createPort(), RM_STATUS_OK) << index;
        ASSERT_EQ(record.wwpn, generatedWwpn(uint8_t(index)));
        ASSERT_EQ(record.wwnn, loadLe<HBA_NAME>(adapter->factoryWwnn));
        ASSERT_EQ(RM_VPDelete(LOCAL_HOST, name, record.wwpn), RM_STATUS_OK);
    }
    EXPECT_EQ(createPort(), RM_STATUS_ERROR_AUTOGEN_VPORTS_FULL);

    // Region 18 contains a WWPN, the WWNN and the counter. Each name is stored as two 32-bit numbers.
    constexpr uint32_t REGION = 18, REGION_SIZE = 20, WWNN_OFFSET = 8, COUNTER_OFFSET = 16;
    uint8_t region[REGION_SIZE];
    uint32_t length = sizeof region;
    constexpr uint32_t UNUSED_PORT = 0, OFFSET = 0;
    ASSERT_EQ(KDL_IssueDumpMBox(adapter->board, KDL_DUMP_REGION, UNUSED_PORT, REGION, OFFSET, region, &length), KDL_OK);
    const uint8_t* wwnn = adapter->factoryWwnn;
    EXPECT_EQ(loadLe<uint32_t>(region + WWNN_OFFSET), loadBe<uint32_t>(wwnn));
    EXPECT_EQ(loadLe<uint32_t>(region + WWNN_OFFSET + 4), loadBe<uint32_t>(wwnn + 4));
    EXPECT_EQ(loadLe<uint32_t>(region + COUNTER_OFFSET), 256u);

    // Special names are commands, and create no port. Only the second command resets the counter.
    EXPECT_EQ(createPort("***READONLY***"), RM_STATUS_ERROR);
    EXPECT_EQ(readNextIndex(), NO_MORE_NAMES);
    EXPECT_EQ(createPort("***reset***"), RM_STATUS_ERROR);
    EXPECT_EQ(readNextIndex(), 1);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{});
}

TEST_P(GeneratedNames, AreNotCountedIfLoginFails)
{
    // The virtual port is created with the first generated name, but its login fails. So the counter must not change.
    constexpr char LOGIN_FAILED[] = "4";
    adapter.changeSetting("virtual-port-state", LOGIN_FAILED);
    EXPECT_EQ(createPort(), RM_STATUS_ERROR_VPORT_FAILED);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{generatedWwpn(1)});
    EXPECT_EQ(readNextIndex(), 1) << "the name can be used again after the port has been removed";
}

TEST_P(GeneratedNames, NeedTheCounterAndTheSemaphoreOfThePort)
{
    // The counter is the number of the next generated name. After a failed read, the adapter returns the same result as
    // for an empty region. The library must read the counter again, and must not initialise it.
    constexpr int NO_CONTENT = 5;
    ASSERT_EQ(createPort(), RM_STATUS_OK);
    sim::injectFault({.board = adapter->board, .call = "KDL_IssueDumpMBox", .result = NO_CONTENT});
    EXPECT_EQ(readNextIndex(), 2);
    sim::removeAllFaults();

    // This thread holds the semaphore of the port. So another thread cannot create a virtual port.
    {
        const AdapterLock lock(adapter->board);
        auto otherThread = std::async(std::launch::async, [&] { return createPort(); });
        EXPECT_EQ(otherThread.get(), RM_STATUS_ERROR_HBA_BUSY);
    }

    // The adapter returns only the first 16 bytes of the region. The counter is stored behind them, so it cannot be
    // read.
    adapter.changeSetting("claimed-length", "16");
    EXPECT_EQ(createPort(), RM_STATUS_ERROR_READ_AUTOGEN_REGION);
    EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{generatedWwpn(1)});
}

// An older virtual port already has the first generated name. The library must not remove this port, whatever call
// fails.
TEST_P(GeneratedNames, SkipNamesOfExistingPorts)
{
    // Before each attempt to create a port, another port receives the first generated name. This does not change the
    // counter, so the library generates the same name again.
    const auto prepare = [&] {
        simulatedAdapters().restoreInitialState();
        createPortWithWwpn(generatedWwpn(1));
    };
    const auto check = [&](const sim::Outcome& outcome) {
        // The new port gets the second name. After a failure, only the old port exists. The fault has been removed
        // before this check, so a port can now be created.
        if (outcome.status == RM_STATUS_OK) {
            EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), (Names{generatedWwpn(1), generatedWwpn(2)}));
        } else {
            EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), Names{generatedWwpn(1)});
            EXPECT_EQ(createPort(), RM_STATUS_OK);
        }
        EXPECT_EQ(record.wwpn, generatedWwpn(2));
        EXPECT_EQ(readNextIndex(), 3);
    };
    for (const bool isLasting : {false, true}) {
        SCOPED_TRACE(isLasting ? "the call also fails when it is repeated" : "the call fails once");
        sim::testWithEachCallFailing({
            .prepare = prepare,
            .operation = [&] { return createPort(); },
            .check = check,
            .isLasting = isLasting,
        });
    }
}

// The driver accepts the name of a virtual port on another port of the host. Both virtual ports could lose their disks.
TEST_P(GeneratedNames, SkipNamesOfVirtualPortsOnOtherPorts)
{
    const HBA_NAME otherPort = wwpnOf(port(DIREZOV_G6));
    RM_VPORT_ATTRIBUTES moved{.version = RM_VPORT_VERSION, .wwpn = generatedWwpn(1), .wwnn = virtualWwpn(1)};
    ASSERT_EQ(RM_VPCreate(LOCAL_HOST, otherPort, &moved, "moved"), RM_STATUS_OK);

    // The adapter of the other port can take minutes to reply, so the library must not send it a command.
    sim::resetCallCounts();
    EXPECT_EQ(createPort(), RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(port(DIREZOV_G6)->board), 0u);
    EXPECT_EQ(record.wwpn, generatedWwpn(2));
    EXPECT_EQ(readNextIndex(), 3);
}

// The library must remove the new virtual port, because the next one would receive the same names.
TEST_P(GeneratedNames, PortIsRemovedIfCounterCannotBeIncremented)
{
    const auto check = [&](const sim::Outcome& outcome) {
        const bool isCreated = outcome.status == RM_STATUS_OK;
        EXPECT_EQ(listVirtualPorts(LOCAL_HOST, name), isCreated ? Names{generatedWwpn(1)} : Names{});
        EXPECT_EQ(readNextIndex(), isCreated ? 2 : 1);
    };
    // In each round, six calls fail in succession. The library tries four times to write the counter. So the first
    // attempts to remove the new port can fail, too.
    constexpr uint32_t FAILING_CALLS = 6;
    sim::AdapterCalls outages(sim::AdapterCalls::createOutage(FAILING_CALLS));
    sim::testWithEachCallFailing({
        .operation = [&] { return createPort(); },
        .check = check,
        .sources = {&outages},
    });
}

// The adapter accepts each write of the counter, but does not store it. The library must not try forever.
TEST_P(GeneratedNames, FailIfCounterIsNotStored)
{
    // The first name is in use, so the library must increment the counter to find another name.
    createPortWithWwpn(generatedWwpn(1));
    ASSERT_EQ(readNextIndex(), 1);

    // Older and newer adapters store the counter by different commands. With these faults, both commands return KDL_OK,
    // but store nothing.
    constexpr int UPDATE_CONFIG = 0x1B;
    sim::injectFault({.call = "KDL_IssueUpdateCfgMBox", .times = ALL_CALLS, .result = KDL_OK});
    sim::injectFault({.command = UPDATE_CONFIG, .times = ALL_CALLS, .result = KDL_OK});
    EXPECT_EQ(createPort(), RM_STATUS_ERROR_WRITE_AUTOGEN_REGION);
}
