#include "discovery/PortInfo.h"

#include "discovery/PortReaders.h"
#include "discovery/PortWorker.h"
#include "discovery/tests/HbaListTest.h"
#include "discovery/tests/workers/Api.h"

namespace {

constexpr HBA_NAME PORT = name(1);

class PortInfo : public testing::Test {
protected:
    PortInfo()
    {
        api = {};
        liteCycle();                                                   // forgets the storage ports of an earlier test
        api.duringCall = [this] { std::lock_guard lock(*mainList); };  // the main list must not be locked during a call
        add(0, PORT);
        fullCycle();
    }

    static Api::LocalPort& add(uint32_t board, const HBA_NAME& port, uint32_t flags = 0)
    {
        Api::LocalPort& added = api.localPorts[board];
        added.info = portInfo(port, "alpha");
        added.info.functionFlags = flags;
        return added;
    }
    static RM_NodeInfoEntry target(const HBA_NAME& port)
    {
        RM_NodeInfoEntry target = fcTarget(port);
        target.nodeState = NODE_STATE_FCP;
        return target;
    }
    static RM_NodeInfoEntry storage(int number) { return target(name(uint8_t(number), uint8_t(0x50 + number / 256))); }

    // Runs a full cycle without workers.
    void fullCycle()
    {
        newList = std::make_shared<CHbaList>();
        EXPECT_EQ(ports.BuildDiscoPortsList(mainList, newList, nullptr, false, 0), DISCO_PORTS_READY);
        mainList->MergeLists(*newList, true, true);
    }
    void fullCycleWithWorkers()
    {
        fullCycle();
        letWorkersRead(newList);
        RecordStoragePorts(*newList);
        mainList->MergeLists(*newList, true, true);
    }
    DiscoPortsResult liteCycle()
    {
        const DiscoPortsResult result = ports.BuildDiscoPortsList(mainList, nullptr, nullptr, true, ++mark);
        EXPECT_EQ(ports.GetDiscoPortsList() == nullptr, result != DISCO_PORTS_READY);
        return result;
    }
    void letWorkersRead(const std::shared_ptr<CHbaList>& results)
    {
        PortReaders readers;
        readers.Start({ports.GetDiscoPortsList(), results, nullptr}, 1);
        EXPECT_TRUE(readers.WaitUntilDone(60000));
    }
    // The entry of the port in the main list
    CHbaEntry& knownPort() { return *mainList->FindEntry(PORT); }

    const std::shared_ptr<CHbaList> mainList = std::make_shared<CHbaList>();
    std::shared_ptr<CHbaList> newList;
    CPortInfo ports;
    uint32_t mark = 0;
};

}  // namespace

TEST_F(PortInfo, FullCycleFindsAllPorts)
{
    for (uint32_t board = 1; board < 300; ++board)
        add(2 * board, name(uint8_t(board), uint8_t(0x20 + board / 256)), FUNCTION_FC_SLI4).link = 0x103;
    api.emptyBoards = 2;
    fullCycle();
    EXPECT_EQ(mainList->GetCount(), 300u);
    EXPECT_EQ(ports.GetNumberOfDiscoPorts(), 300u);
    const CHbaEntry& port = *mainList->FindEntry(name(7, 0x20));
    EXPECT_TRUE(port.IsLocalPort() && port.IsHbaInfoValid());
    EXPECT_EQ(port.GetLinkStatus(), 0x103u);
    EXPECT_EQ(port.GetSpecialFeatures(), uint32_t(FUNCTION_FC_SLI4));

    api.localPorts.erase(2);
    fullCycle();
    EXPECT_EQ(mainList->GetCount(), 299u);
}

TEST_F(PortInfo, PortThatCannotBeReadStaysUnchanged)
{
    add(1, name(2));
    fullCycle();
    knownPort().AddTarget(storage(1));
    api.calls.clear();
    api.callStatuses["GetLocalHBAInfoV4"] = {BUSY, BUSY, BUSY, OK};
    fullCycle();
    EXPECT_EQ(api.countCalls("GetLocalHBAInfoV4"), 4);
    EXPECT_EQ(ports.GetNumberOfDiscoPorts(), 1u);
    EXPECT_EQ(formatNames(*mainList), "1 2 ");
    EXPECT_EQ(knownPort().GetTargetCount(), 1u);
}

// Workers read the port after this step. If the adapter is busy then, the old data are still there.
TEST_F(PortInfo, FullCycleKeepsOldTargetsAndVirtualPorts)
{
    knownPort().AddTarget(storage(1));
    knownPort().AddVPort(CVPortEntry(name(2)));
    knownPort().AddVF(name(3));
    fullCycle();
    EXPECT_EQ(knownPort().GetTargetCount(), 1u);
    EXPECT_EQ(knownPort().GetVPortCount(), 1u);
    EXPECT_EQ(knownPort().GetVFCount(), 0u) << "workers only add virtual functions, so the old ones must be removed";
}

TEST_F(PortInfo, LiteCycleDetectsChangedLink)
{
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    api.localPorts[0].link = HBA_PORTSTATE_LINKDOWN;
    EXPECT_EQ(liteCycle(), DISCO_PORTS_LINK_CHANGED);
    fullCycle();
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    api.localPorts[0].overheated = PORT_OVERHEATED;
    EXPECT_EQ(liteCycle(), DISCO_PORTS_LINK_CHANGED);
    fullCycle();
    EXPECT_EQ(knownPort().GetLinkStatus(), LINK_STATUS_OVERHEATED);
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
}

TEST_F(PortInfo, LiteCycleDetectsNewAndLostStorage)
{
    api.nodes = {storage(1), storage(2)};
    EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    fullCycle();
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    api.nodes.pop_back();
    EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    api.nodes.push_back(storage(2));
    EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED);

    api.nodes.push_back(fcTarget(name(3, 0x50)));  // not an FCP target
    api.nodes.push_back(target(name(4)));          // a port of one of our own adapters
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
}

TEST_F(PortInfo, StorageOfAFullCycleIsNoChangeForTheNextLiteCycle)
{
    api.nodes = {storage(400)};  // a port that no other test uses
    api.nodes[0].nodeState |= NODE_STATE_READY;
    api.calls.clear();
    fullCycleWithWorkers();
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 2) << "the targets must be read once in each cycle";
}

// When a link has come back, a full cycle can run before the storage is visible again. So the storage seems to
// disappear and to come back.
TEST_F(PortInfo, StorageThatChangesBackAfterAFullCycleIsAChange)
{
    RM_NodeInfoEntry disks = storage(1);
    disks.nodeState |= NODE_STATE_READY;
    for (const bool isStorageVisible : {true, false}) {
        api.nodes.assign(isStorageVisible, disks);
        liteCycle();
        api.nodes.assign(!isStorageVisible, disks);
        fullCycleWithWorkers();
        api.nodes.assign(isStorageVisible, disks);
        EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED) << isStorageVisible;
    }
}

TEST_F(PortInfo, StorageThatIsNotReadyIsAChangeOnlyOnce)
{
    constexpr uint32_t OTHER_DRIVER = 1;  // for this driver, workers ignore targets that are not ready
    api.driverType = OTHER_DRIVER;
    api.nodes = {storage(1)};
    EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    fullCycleWithWorkers();
    EXPECT_EQ(knownPort().GetTargetCount(), 0u);
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
}

TEST_F(PortInfo, PortInTargetModeHasNoStorage)
{
    api.nodes = {storage(1)};
    fullCycleWithWorkers();
    api.localPorts[0].info.adapterType |= ADAPTER_TYPE_TARGET_MODE;
    fullCycleWithWorkers();
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
}

TEST_F(PortInfo, StorageStaysWhileItsPortCannotBeRead)
{
    api.nodes = {storage(1)};
    EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    for (const char* call : {"GetAllNodeInfo", "GetLocalHBAInfoV4"}) {
        api.callStatuses[call] = {BUSY};
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY) << call;
        api.callStatuses.clear();
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY) << call;
    }
    api.localPorts.clear();
    EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED) << "the port itself has been removed";
}

TEST_F(PortInfo, DetectsLostStorageInLongLists)
{
    for (int i = 0; i < 300; ++i)
        api.nodes.push_back(storage(i));
    EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED);

    // The first list is too small for all targets. The API reports this in different ways.
    const struct {
        std::vector<RM_STATUS> statuses;
        bool isTooSmallReported;
    } cases[] = {{.statuses = {}, .isTooSmallReported = true},
                 {.statuses = {}, .isTooSmallReported = false},
                 {.statuses = {TOO_SMALL, OK}, .isTooSmallReported = true}};
    for (const auto& [statuses, isTooSmallReported] : cases) {
        api.isTooSmallReported = isTooSmallReported;
        api.callStatuses["GetAllNodeInfo"] = statuses;
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
        api.nodes.pop_back();
        api.callStatuses["GetAllNodeInfo"] = statuses;
        EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    }
}

TEST_F(PortInfo, LiteCycleDetectsChangedNumberOfVirtualFunctions)
{
    api.localPorts[0].info.functionFlags = FUNCTION_CNA | FUNCTION_NIC;
    api.calls.clear();
    fullCycle();
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 0) << "a NIC has no targets";
    for (uint8_t i = 0; i < 70; ++i)
        api.virtualFunctions.push_back(name(i));
    EXPECT_EQ(liteCycle(), DISCO_PORTS_FUNCTIONS_CHANGED);
    for (const HBA_NAME& function : api.virtualFunctions)
        knownPort().AddVF(function);
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    api.virtualFunctions.clear();
    api.callStatuses["GetVirtualFunctionList"] = {NO_SUCH_FEATURE};
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY) << "a failed read must not count as a change";
}

TEST_F(PortInfo, TargetsAreReadAgainInThreeLiteCycles)
{
    knownPort().AddTarget(storage(1));
    for (const uint32_t expectedPorts : {1, 1, 1, 0}) {
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
        EXPECT_EQ(ports.GetNumberOfDiscoPorts(), expectedPorts);
    }
    EXPECT_EQ(knownPort().GetOldTargetCount(), 1u);
    EXPECT_EQ(knownPort().GetDiscoveryMark(), mark);

    // A new port is read at once.
    add(1, name(2));
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    EXPECT_EQ(formatNames(*ports.GetDiscoPortsList()), "2 ");
    EXPECT_EQ(formatNames(*mainList), "1 2 ");
    EXPECT_TRUE(mainList->IsModified());
}

// Each row reads the port in a different way, and lets one call fail. The following lite cycles must read the missing
// data.
TEST_F(PortInfo, DataThatCouldNotBeReadAreReadInTheNextCycles)
{
    RM_NodeInfoEntry disks = storage(1);
    disks.nodeState |= NODE_STATE_READY;
    api.nodes = {disks};
    api.vports = {{name(11), name(21)}, {name(12), name(22)}};
    api.vportTargets = {{.PortWWN = name(1, 0x50)}};
    const auto isComplete = [&] {
        discovery_vport_info vports[2];
        uint32_t count = 2;
        knownPort().GetVPorts(vports, &count);
        return knownPort().GetTargetCount() == 1 && count == 2 && vports[0].targetCount + vports[1].targetCount == 2;
    };
    const auto readInLiteCycle = [&] {
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
        const uint32_t count = ports.GetNumberOfDiscoPorts();
        letWorkersRead(mainList);
        return count;
    };
    const auto readOnRequest = [&](bool targets, bool vports) {
        CRizTpThread worker;
        worker.Enable();
        CHbaEntry port = knownPort();
        if (targets)
            AddTargetInfo(&port, &worker, true, true);
        if (vports)
            AddVPortInfo(&port, &worker, true);
        knownPort().MergeHbaEntry(port);
    };
    const std::function<void()> runFullCycle = [&] {
        newList = std::make_shared<CHbaList>();
        ports.BuildDiscoPortsList(mainList, newList, nullptr, false, 0);
        letWorkersRead(newList);
        RecordStoragePorts(*newList);
        mainList->MergeLists(*newList, true, true);
    };
    const std::function<void()> runFullCycleWithNewPort = [&] {
        mainList->RemoveEntry(PORT);
        runFullCycle();
    };
    const std::function<void()> readTargets = [&] { readOnRequest(true, false); };
    const std::function<void()> readVPorts = [&] { readOnRequest(false, true); };
    runFullCycle();
    const struct {
        const std::function<void()>& read;
        const char* call;
        std::vector<RM_STATUS> statuses;
    } rows[] = {
        {.read = runFullCycleWithNewPort, .call = "VPList", .statuses = {FAILED}},
        {.read = runFullCycleWithNewPort, .call = "VPListTargets", .statuses = {FAILED, OK}},
        {.read = runFullCycle, .call = "VPList", .statuses = {FAILED}},
        {.read = runFullCycle, .call = "VPListTargets", .statuses = {FAILED, OK}},
        {.read = readVPorts, .call = "VPListTargets", .statuses = {OK, FAILED}},
        {.read = readTargets, .call = "GetAllNodeInfo", .statuses = {FAILED}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        // Without a failure, nothing has to be read again.
        row.read();
        while (readInLiteCycle()) {
        }
        EXPECT_TRUE(isComplete());
        row.read();
        EXPECT_EQ(readInLiteCycle(), 0u) << "the port has been read completely";

        // One failure: the next lite cycle reads the missing data.
        api.callStatuses[row.call] = row.statuses;
        row.read();
        api.callStatuses.clear();
        EXPECT_EQ(readInLiteCycle(), 1u);
        EXPECT_TRUE(isComplete());
        while (readInLiteCycle()) {
        }

        // The call fails each time: after three more lite cycles, nobody tries again.
        api.callStatuses[row.call] = {FAILED};
        row.read();
        for (const uint32_t expectedPorts : {1, 1, 1, 0, 0})
            EXPECT_EQ(readInLiteCycle(), expectedPorts);
        api.callStatuses.clear();
        readOnRequest(true, true);
    }

    // A new failure starts the retries again, although only one was left.
    api.callStatuses["VPList"] = {FAILED};
    runFullCycle();
    readInLiteCycle();
    readInLiteCycle();
    api.callStatuses["GetAllNodeInfo"] = {FAILED};
    EXPECT_EQ(readInLiteCycle(), 1u);
    api.callStatuses.clear();
    EXPECT_EQ(readInLiteCycle(), 1u) << "the targets were missing for the first time";
    EXPECT_TRUE(isComplete());
}

TEST_F(PortInfo, WorkersReadPortsThatALiteCycleHasCollected)
{
    add(1, name(2));
    api.nodes = {target(name(9))};
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    letWorkersRead(mainList);
    for (const auto& [name, port] : *mainList)
        EXPECT_EQ(port.GetTargetCount(), 1u) << int(name.wwn[7]);
}

TEST_F(PortInfo, LiteCycleReadsTargetsAndNamesOfIscsiFunctions)
{
    api.calls.clear();
    api.localPorts[0].info.functionFlags = FUNCTION_CNA | FUNCTION_ISCSI;
    api.iscsiTargets = {iscsiTarget("iqn.one"), iscsiTarget("iqn.two")};
    mainList->RemoveEntry(PORT);
    fullCycle();
    EXPECT_STREQ(knownPort().GetISCSINames().GetDefaultName(), "iqn.default");
    const struct {
        const char* what;
        std::function<void()> change;
        bool isModified;  // whether the change must mark the main list as modified
    } cases[] = {
        {"the first reading", [] {}, true},
        {"no change", [] {}, false},
        {"a target is connected now", [] { api.iscsiTargets[0].flags = ISCSI_TARGET_CONNECTED; }, true},
        {"a target has sessions now", [] { api.iscsiTargets[1].flags = ISCSI_TARGET_SESSIONS; }, true},
        {"a reserved bit", [] { api.iscsiTargets[1].flags |= 1; }, false},
        {"another target", [] { copyText(api.iscsiTargets[1].name, "iqn.three"); }, true},
        {"fewer targets", [] { api.iscsiTargets.pop_back(); }, true},
        {"another name", [this] { knownPort().GetISCSINames().SetNames("iqn.old", "", ""); }, true},
    };
    for (const auto& row : cases) {
        row.change();
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY) << row.what;
        EXPECT_EQ(mainList->IsModified(), row.isModified) << row.what;
    }
    EXPECT_EQ(knownPort().GetTargetCount(), 1u);
    EXPECT_STREQ(knownPort().GetISCSINames().GetInitiatorName(), "iqn.initiator");
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 0) << "Fibre Channel targets must not be read";

    api.callStatuses["iSCSI_GetInitiatorProperties"] = {FAILED};
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    EXPECT_EQ(knownPort().GetTargetCount(), 1u) << "a port whose names cannot be read must not change";
}
