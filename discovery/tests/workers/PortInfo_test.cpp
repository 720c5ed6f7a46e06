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
        liteCycle();                                               // the storage of an earlier test is gone
        api.duringCall = [this] { std::lock_guard lock(*mainList); };  // others use the list while a port is asked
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

    // Without the workers.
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
    // Of the port in the main list.
    CHbaEntry& known() { return *mainList->FindEntry(PORT); }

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

TEST_F(PortInfo, PortsThatCannotBeReadNowStayAsTheyAre)
{
    add(1, name(2));
    fullCycle();
    known().AddTarget(storage(1));
    api.calls.clear();
    api.callStatuses["GetLocalHBAInfoV4"] = {64, 64, 64, 0};
    fullCycle();
    EXPECT_EQ(api.countCalls("GetLocalHBAInfoV4"), 4);
    EXPECT_EQ(ports.GetNumberOfDiscoPorts(), 1u);
    EXPECT_EQ(formatNames(*mainList), "1 2 ");
    EXPECT_EQ(known().GetTargetCount(), 1u);
}

// Workers read them after this, and may find the adapter busy.
TEST_F(PortInfo, FullCycleKeepsWhatAPortHad)
{
    known().AddTarget(storage(1));
    known().AddVPort(CVPortEntry(name(2)));
    known().AddVF(name(3));
    fullCycle();
    EXPECT_EQ(known().GetTargetCount(), 1u);
    EXPECT_EQ(known().GetVPortCount(), 1u);
    EXPECT_EQ(known().GetVFCount(), 0u) << "workers only add functions";
}

TEST_F(PortInfo, LiteCycleAsksForAFullOneWhenAPortChanged)
{
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    api.localPorts[0].link = 6;
    EXPECT_EQ(liteCycle(), DISCO_PORTS_LINK_CHANGED);
    fullCycle();
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    api.localPorts[0].overheated = PORT_OVERHEATED;
    EXPECT_EQ(liteCycle(), DISCO_PORTS_LINK_CHANGED);
    fullCycle();
    EXPECT_EQ(known().GetLinkStatus(), LINK_STATUS_OVERHEATED);
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
}

TEST_F(PortInfo, LiteCycleAsksForAFullOneWhenStorageCameOrWent)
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

    api.nodes.push_back(fcTarget(name(3, 0x50)));  // no FCP target
    api.nodes.push_back(target(name(4)));          // a port of the maker
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
}

TEST_F(PortInfo, StorageThatAFullCycleFoundIsNoNews)
{
    api.nodes = {storage(400)};  // no other test has seen it
    api.nodes[0].nodeState |= NODE_STATE_READY;
    api.calls.clear();
    fullCycleWithWorkers();
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 2) << "once in each cycle";
}

// As after a link that came back: the full cycle that follows may be there before the storage is.
TEST_F(PortInfo, StorageThatChangesBackAfterAFullCycleIsNews)
{
    RM_NodeInfoEntry disks = storage(1);
    disks.nodeState |= NODE_STATE_READY;
    for (const bool isThere : {true, false}) {
        api.nodes.assign(isThere, disks);
        liteCycle();
        api.nodes.assign(!isThere, disks);
        fullCycleWithWorkers();
        api.nodes.assign(isThere, disks);
        EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED) << isThere;
    }
}

TEST_F(PortInfo, StorageThatTheListLeavesOutIsNewsOnce)
{
    api.driverType = 1;  // its targets count only when they are ready
    api.nodes = {storage(1)};
    EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    fullCycleWithWorkers();
    EXPECT_EQ(known().GetTargetCount(), 0u);
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
}

TEST_F(PortInfo, PortThatBecameATargetSeesNoStorage)
{
    api.nodes = {storage(1)};
    fullCycleWithWorkers();
    api.localPorts[0].info.adapterType |= ADAPTER_TYPE_TARGET_MODE;
    fullCycleWithWorkers();
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
}

TEST_F(PortInfo, StorageStaysWhileItsPortCannotTell)
{
    api.nodes = {storage(1)};
    EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    for (const char* call : {"GetAllNodeInfo", "GetLocalHBAInfoV4"}) {
        api.callStatuses[call] = {64};
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY) << call;
        api.callStatuses.clear();
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY) << call;
    }
    api.localPorts.clear();
    EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED) << "the port itself has gone";
}

TEST_F(PortInfo, NoStorageIsTooMuch)
{
    for (int i = 0; i < 300; ++i)
        api.nodes.push_back(storage(i));
    EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    const struct {
        std::vector<RM_STATUS> answers;
        bool admitsShortage;
    } cases[] = {{{}, true}, {{}, false}, {{191, 0}, true}};
    for (const auto& [answers, admitsShortage] : cases) {
        api.isTooSmallReported = admitsShortage;
        api.callStatuses["GetAllNodeInfo"] = answers;
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
        api.nodes.pop_back();
        api.callStatuses["GetAllNodeInfo"] = answers;
        EXPECT_EQ(liteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    }
}

TEST_F(PortInfo, LiteCycleAsksForAFullOneWhenFunctionsCameOrWent)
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
        known().AddVF(function);
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    api.virtualFunctions.clear();
    api.callStatuses["GetVirtualFunctionList"] = {251};
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY) << "nothing is known of them";
}

TEST_F(PortInfo, TargetsAreLookedForAFewTimes)
{
    known().AddTarget(storage(1));
    for (const uint32_t expected : {1, 1, 1, 0}) {
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
        EXPECT_EQ(ports.GetNumberOfDiscoPorts(), expected);
    }
    EXPECT_EQ(known().GetOldTargetCount(), 1u);
    EXPECT_EQ(known().GetDiscoveryMark(), mark);

    add(1, name(2));
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    EXPECT_EQ(formatNames(*ports.GetDiscoPortsList()), "2 ") << "a new port";
    EXPECT_EQ(formatNames(*mainList), "1 2 ");
    EXPECT_TRUE(mainList->IsModified());
}

// In the cycles of a daemon and on request, each time in an outage.
TEST_F(PortInfo, WhatAReadingLeftOutIsReadInTheNextCycles)
{
    RM_NodeInfoEntry disks = storage(1);
    disks.nodeState |= NODE_STATE_READY;
    api.nodes = {disks};
    api.vports = {{name(11), name(21)}, {name(12), name(22)}};
    api.vportTargets = {{.PortWWN = name(1, 0x50)}};
    const auto isWhole = [&] {
        discovery_vport_info vports[2];
        uint32_t count = 2;
        known().GetVPorts(vports, &count);
        return known().GetTargetCount() == 1 && count == 2 && vports[0].targetCount + vports[1].targetCount == 2;
    };
    const auto readInLiteCycle = [&] {
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
        const uint32_t count = ports.GetNumberOfDiscoPorts();
        letWorkersRead(mainList);
        return count;
    };
    const auto onRequest = [&](bool targets, bool vports) {
        CRizTpThread worker;
        worker.Enable();
        CHbaEntry port = known();
        if (targets)
            AddTargetInfo(&port, &worker, true, true);
        if (vports)
            AddVPortInfo(&port, &worker, true);
        known().MergeHbaEntry(port);
    };
    const std::function<void()> later =
                                    [&] {
                                        newList = std::make_shared<CHbaList>();
                                        ports.BuildDiscoPortsList(mainList, newList, nullptr, false, 0);
                                        letWorkersRead(newList);
                                        RecordStoragePorts(*newList);
                                        mainList->MergeLists(*newList, true, true);
                                    },
                                first = [&] { mainList->RemoveEntry(PORT), later(); },
                                ofTargets = [&] { onRequest(true, false); }, ofVPorts = [&] { onRequest(false, true); };
    later();
    const struct {
        const std::function<void()>& read;
        const char* call;
        std::vector<RM_STATUS> answers;
    } rows[] = {
        {first, "VPList", {1}},           {first, "VPListTargets", {1, 0}},    {later, "VPList", {1}},
        {later, "VPListTargets", {1, 0}}, {ofVPorts, "VPListTargets", {0, 1}}, {ofTargets, "GetAllNodeInfo", {1}}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        row.read();
        while (readInLiteCycle()) {
        }
        EXPECT_TRUE(isWhole());
        row.read();
        EXPECT_EQ(readInLiteCycle(), 0u) << "it read well";

        api.callStatuses[row.call] = row.answers;
        row.read();
        api.callStatuses.clear();
        EXPECT_EQ(readInLiteCycle(), 1u);
        EXPECT_TRUE(isWhole());
        while (readInLiteCycle()) {
        }

        api.callStatuses[row.call] = {1};
        row.read();
        for (const uint32_t expected : {1, 1, 1, 0, 0})
            EXPECT_EQ(readInLiteCycle(), expected) << "it never answers";
        api.callStatuses.clear();
        onRequest(true, true);
    }

    api.callStatuses["VPList"] = {1};
    later();
    readInLiteCycle(), readInLiteCycle();
    api.callStatuses["GetAllNodeInfo"] = {1};
    EXPECT_EQ(readInLiteCycle(), 1u);
    api.callStatuses.clear();
    EXPECT_EQ(readInLiteCycle(), 1u) << "the last reading was the first without the targets";
    EXPECT_TRUE(isWhole());
}

TEST_F(PortInfo, WorkersReadWhatALiteCycleCollected)
{
    add(1, name(2));
    api.nodes = {target(name(9))};
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    letWorkersRead(mainList);
    for (const auto& [name, port] : *mainList)
        EXPECT_EQ(port.GetTargetCount(), 1u) << int(name.wwn[7]);
}

TEST_F(PortInfo, LiteCycleRefreshesIscsiFunctions)
{
    api.calls.clear();
    api.localPorts[0].info.functionFlags = FUNCTION_CNA | FUNCTION_ISCSI;
    api.iscsiTargets = {iscsiTarget("iqn.one"), iscsiTarget("iqn.two")};
    mainList->RemoveEntry(PORT);
    fullCycle();
    EXPECT_STREQ(known().GetISCSINames().GetDefaultName(), "iqn.default");
    const struct {
        const char* what;
        std::function<void()> change;
        bool isChange;
    } cases[] = {
        {"the first reading", [] {}, true},
        {"nothing", [] {}, false},
        {"connected", [] { api.iscsiTargets[0].flags = ISCSI_TARGET_CONNECTED; }, true},
        {"sessions", [] { api.iscsiTargets[1].flags = ISCSI_TARGET_SESSIONS; }, true},
        {"a reserved bit", [] { api.iscsiTargets[1].flags |= 1; }, false},
        {"another target", [] { copyText(api.iscsiTargets[1].name, "iqn.three"); }, true},
        {"fewer targets", [] { api.iscsiTargets.pop_back(); }, true},
        {"another name", [this] { known().GetISCSINames().SetNames("iqn.old", "", ""); }, true},
    };
    for (const auto& row : cases) {
        row.change();
        EXPECT_EQ(liteCycle(), DISCO_PORTS_READY) << row.what;
        EXPECT_EQ(mainList->IsModified(), row.isChange) << row.what;
    }
    EXPECT_EQ(known().GetTargetCount(), 1u);
    EXPECT_STREQ(known().GetISCSINames().GetInitiatorName(), "iqn.initiator");
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 0) << "it has no Fibre Channel";

    api.callStatuses["iSCSI_GetInitiatorProperties"] = {1};
    EXPECT_EQ(liteCycle(), DISCO_PORTS_READY);
    EXPECT_EQ(known().GetTargetCount(), 1u) << "a port without names is left alone";
}
