#include "discovery/PortInfo.h"

#include "discovery/PortReaders.h"
#include "discovery/PortWorker.h"
#include "discovery/tests/HbaListTest.h"
#include "discovery/tests/workers/Api.h"

namespace {

constexpr HBA_NAME PORT = wwn(1), SECOND_PORT = wwn(2);

// The result of a lite cycle, which only looks for changes, if it has found none
constexpr DiscoPortsResult NO_CHANGE = DISCO_PORTS_READY;

// A full cycle collects all local ports in a new list, and workers then read their details. A lite cycle only looks for
// changes, and collects the ports that workers must read again. After a change, a full cycle must follow.
//
// The simulated host has one port, PORT.
class PortInfo : public testing::Test {
protected:
    PortInfo()
    {
        api = {};
        runLiteCycle();  // forgets the storage ports of an earlier test, because the host has no port yet
        // The main list must not be locked during a call of the API. If it were, this function would wait endlessly.
        api.duringCall = [this] { std::lock_guard lock(*mainList); };
        addLocalPort(0, PORT);
        runFullCycleWithoutWorkers();
    }

    // ---- The simulated host

    static Api::LocalPort& addLocalPort(uint32_t board, const HBA_NAME& port, uint32_t flags = 0)
    {
        Api::LocalPort& added = api.localPorts[board];
        added.info = portInfo(port, "alpha");
        added.info.functionFlags = flags;
        return added;
    }
    static Api::LocalPort& simulatedPort() { return api.localPorts[0]; }

    // Returns a target. If isReady is false, the target does not have a SCSI address yet.
    static RM_NodeInfoEntry createTarget(const HBA_NAME& wwpn, bool isReady = false)
    {
        RM_NodeInfoEntry target = fcTarget(wwpn);
        target.nodeState = NODE_STATE_FCP | (isReady ? NODE_STATE_READY : 0);
        return target;
    }
    static RM_NodeInfoEntry createStorage(int number, bool isReady = false)
    {
        const HBA_NAME uniqueName = wwn(uint8_t(number), uint8_t(0x50 + number / 256));
        return createTarget(uniqueName, isReady);
    }
    static constexpr bool READY = true, NOT_READY = false;

    // ---- Cycles

    void runFullCycleWithoutWorkers()
    {
        collectPortsInNewList();
        mainList->MergeLists(*newList, IN_BAND, CYCLE_ENDED);
    }
    void runFullCycle()
    {
        collectPortsInNewList();
        letWorkersRead(newList);
        RecordStoragePorts(*newList);
        mainList->MergeLists(*newList, IN_BAND, CYCLE_ENDED);
    }
    // Runs a lite cycle, which only looks for changes. Does not let workers read the ports that the cycle has
    // collected.
    DiscoPortsResult runLiteCycle()
    {
        constexpr bool LITE = true;
        ++cycleNumber;
        const DiscoPortsResult result = ports.BuildDiscoPortsList(mainList, nullptr, nullptr, LITE, cycleNumber);
        EXPECT_EQ(ports.GetDiscoPortsList() == nullptr, result != DISCO_PORTS_READY)
            << "workers must get a list only if no full cycle follows";
        return result;
    }
    // Runs a lite cycle, and lets a worker read the ports that the cycle has collected. Returns the number of these
    // ports.
    uint32_t runLiteCycleAndCountReadPorts()
    {
        EXPECT_EQ(runLiteCycle(), NO_CHANGE);
        const uint32_t count = ports.GetNumberOfDiscoPorts();
        letWorkersRead(mainList);
        return count;
    }
    void letWorkersRead(const std::shared_ptr<CHbaList>& results)
    {
        constexpr unsigned ONE_WORKER = 1;
        constexpr int ONE_MINUTE = 60'000;
        PortReaders readers;
        readers.Start({.ports = ports.GetDiscoPortsList(), .results = results, .slowPorts = nullptr}, ONE_WORKER);
        EXPECT_TRUE(readers.WaitUntilDone(ONE_MINUTE)) << "the workers are still busy after a minute";
    }

    // ---- Single readings of the port, as a user can request them

    void readTargetsOnRequest()
    {
        readOnRequest(
            [](CHbaEntry& port, CRizTpThread& worker) { AddTargetInfo(&port, &worker, REFRESH_TARGETS, IN_BAND); });
    }
    void readVPortsOnRequest()
    {
        readOnRequest([](CHbaEntry& port, CRizTpThread& worker) { AddVPortInfo(&port, &worker, IN_BAND); });
    }
    void readAllOnRequest()
    {
        readOnRequest([](CHbaEntry& port, CRizTpThread& worker) {
            AddTargetInfo(&port, &worker, REFRESH_TARGETS, IN_BAND);
            AddVPortInfo(&port, &worker, IN_BAND);
        });
    }
    template <typename Read>
    void readOnRequest(const Read& read)
    {
        CRizTpThread worker;
        worker.Enable();
        CHbaEntry port = listedPort();
        read(port, worker);
        listedPort().MergeHbaEntry(port);
    }

    // Returns the entry of PORT in the main list.
    CHbaEntry& listedPort() { return *mainList->FindEntry(PORT); }

    const std::shared_ptr<CHbaList> mainList = std::make_shared<CHbaList>();
    std::shared_ptr<CHbaList> newList;
    CPortInfo ports;
    uint32_t cycleNumber = 0;  // how often runLiteCycle() was called

private:
    // Begins a full cycle.
    void collectPortsInNewList()
    {
        newList = std::make_shared<CHbaList>();
        constexpr bool FULL = false;
        constexpr uint32_t NO_MARK = 0;
        EXPECT_EQ(ports.BuildDiscoPortsList(mainList, newList, nullptr, FULL, NO_MARK), DISCO_PORTS_READY);
    }
};

}  // namespace

TEST_F(PortInfo, FullCycleFindsAllPorts)
{
    // The host gets 299 more ports. It also has two boards without a port, which the API counts as well.
    constexpr uint32_t LINK_STATUS = 0x103;  // the states of the port (byte 0) and of its physical port (byte 1)
    for (uint32_t i = 1; i < 300; ++i) {
        const uint32_t board = 2 * i;  // the numbers of boards can have gaps
        const HBA_NAME uniqueName = wwn(uint8_t(i), uint8_t(0x20 + i / 256));
        addLocalPort(board, uniqueName, FUNCTION_FC_SLI4).link = LINK_STATUS;
    }
    api.emptyBoards = 2;
    runFullCycleWithoutWorkers();
    EXPECT_EQ(mainList->GetCount(), 300u);
    EXPECT_EQ(ports.GetNumberOfDiscoPorts(), 300u);
    const CHbaEntry& port = *mainList->FindEntry(wwn(7, 0x20));  // one of the new ports
    EXPECT_TRUE(port.IsLocalPort());
    EXPECT_TRUE(port.IsHbaInfoValid());
    EXPECT_EQ(port.GetLinkStatus(), LINK_STATUS);
    EXPECT_EQ(port.GetSpecialFeatures(), uint32_t(FUNCTION_FC_SLI4));

    // The port of board 2 is removed.
    api.localPorts.erase(2);
    runFullCycleWithoutWorkers();
    EXPECT_EQ(mainList->GetCount(), 299u);
}

TEST_F(PortInfo, PortThatCannotBeReadStaysUnchanged)
{
    // The host has two ports. The first one has a target.
    addLocalPort(1, SECOND_PORT);
    runFullCycleWithoutWorkers();
    listedPort().AddTarget(createStorage(1));

    // The first port is busy at all three attempts. The fourth call reads the second port.
    api.calls.clear();
    api.callStatuses["GetLocalHBAInfoV4"] = {BUSY, BUSY, BUSY, OK};
    runFullCycleWithoutWorkers();
    EXPECT_EQ(api.countCalls("GetLocalHBAInfoV4"), 4);
    EXPECT_EQ(ports.GetNumberOfDiscoPorts(), 1u) << "workers must read only the second port";
    EXPECT_EQ(numbersOf(*mainList), (std::vector{1, 2}));
    EXPECT_EQ(listedPort().GetTargetCount(), 1u);
}

TEST_F(PortInfo, FullCycleKeepsOldTargetsAndVirtualPorts)
{
    // If the adapter is busy when workers read the targets and virtual ports, the new entries of the full cycle must
    // still contain the old data.
    listedPort().AddTarget(createStorage(1));
    listedPort().AddVPort(CVPortEntry(wwn(2)));
    listedPort().AddVF(wwn(3));
    runFullCycleWithoutWorkers();
    EXPECT_EQ(listedPort().GetTargetCount(), 1u);
    EXPECT_EQ(listedPort().GetVPortCount(), 1u);
    EXPECT_EQ(listedPort().GetVFCount(), 0u) << "workers only add virtual functions, so the old ones must be removed";
}

TEST_F(PortInfo, LiteCycleDetectsChangedLink)
{
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);

    // A lite cycle only looks for changes. After each change, a full cycle reads the port. Then the next lite cycle
    // must find no change.
    simulatedPort().link = HBA_PORTSTATE_LINKDOWN;
    EXPECT_EQ(runLiteCycle(), DISCO_PORTS_LINK_CHANGED);
    runFullCycleWithoutWorkers();
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);

    simulatedPort().overheated = PORT_OVERHEATED;
    EXPECT_EQ(runLiteCycle(), DISCO_PORTS_LINK_CHANGED);
    runFullCycleWithoutWorkers();
    EXPECT_EQ(listedPort().GetLinkStatus(), LINK_STATUS_OVERHEATED);
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);
}

TEST_F(PortInfo, LiteCycleDetectsNewAndLostStorage)
{
    // A lite cycle only looks for changes, and returns the kind of the change. After a change, a full cycle reads the
    // port. The port finds two targets.
    api.nodes = {createStorage(1), createStorage(2)};
    EXPECT_EQ(runLiteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    runFullCycleWithoutWorkers();
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);

    // The port loses its second target, and then finds it again.
    api.nodes.pop_back();
    EXPECT_EQ(runLiteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    EXPECT_EQ(runLiteCycle(), NO_CHANGE) << "a change must be reported only once";
    api.nodes.push_back(createStorage(2));
    EXPECT_EQ(runLiteCycle(), DISCO_PORTS_TARGETS_CHANGED);

    // Two more targets appear, but do not count as storage: the first one does not support FCP, and the second one is a
    // port of an adapter, whose name begins with 0x10.
    const RM_NodeInfoEntry targetWithoutFcp = fcTarget(wwn(3, 0x50)), adapterPort = createTarget(wwn(4, 0x10));
    api.nodes.push_back(targetWithoutFcp);
    api.nodes.push_back(adapterPort);
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);
}

TEST_F(PortInfo, LiteCycleDoesNotReportStorageThatAFullCycleHasFound)
{
    // The full cycle finds new storage, so the next lite cycle must report no change. Other tests must not use this
    // storage, because the process remembers it.
    constexpr int UNUSED_NUMBER = 400;
    api.nodes = {createStorage(UNUSED_NUMBER, READY)};
    api.calls.clear();
    runFullCycle();
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 2) << "the targets must be read once in each cycle";
}

TEST_F(PortInfo, LiteCycleReportsStorageThatChangesBackAfterAFullCycle)
{
    // When a link has come back, a full cycle can run before the storage is visible again. So the storage seems to
    // disappear and to come back.
    for (const bool isVisibleInLiteCycles : {true, false}) {
        SCOPED_TRACE(isVisibleInLiteCycles ? "only the lite cycles find the storage"
                                           : "only the full cycle finds the storage");

        // The lite cycles before and after the full cycle find the same storage. The second one must report a change
        // nevertheless, because the full cycle between them has found something else.
        const std::vector<RM_NodeInfoEntry> storage = {createStorage(1, READY)}, noStorage;
        const auto& foundByLiteCycles = isVisibleInLiteCycles ? storage : noStorage;
        const auto& foundByFullCycle = isVisibleInLiteCycles ? noStorage : storage;
        api.nodes = foundByLiteCycles;
        runLiteCycle();
        api.nodes = foundByFullCycle;
        runFullCycle();
        api.nodes = foundByLiteCycles;
        EXPECT_EQ(runLiteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    }
}

TEST_F(PortInfo, LiteCycleReportsStorageThatIsNotReadyOnlyOnce)
{
    // A full cycle does not list storage that is not ready. The next lite cycle must not report it again, because each
    // report causes a full cycle.
    constexpr uint32_t DRIVER_THAT_MARKS_READY_TARGETS = 1;  // discovery ignores targets without this mark
    api.driverType = DRIVER_THAT_MARKS_READY_TARGETS;
    api.nodes = {createStorage(/* number */ 1, NOT_READY)};
    EXPECT_EQ(runLiteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    runFullCycle();
    EXPECT_EQ(listedPort().GetTargetCount(), 0u);
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);
}

TEST_F(PortInfo, PortInTargetModeHasNoStorage)
{
    // The port changes to target mode, in which it finds no storage. The full cycle has read all data, so the lite
    // cycle after it must report no change.
    api.nodes = {createStorage(1)};
    runFullCycle();
    simulatedPort().info.adapterType |= ADAPTER_TYPE_TARGET_MODE;
    runFullCycle();
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);
}

TEST_F(PortInfo, StorageStaysWhileItsPortCannotBeRead)
{
    // The port finds storage. runLiteCycle() returns what has changed since the last cycle.
    api.nodes = {createStorage(1)};
    EXPECT_EQ(runLiteCycle(), DISCO_PORTS_TARGETS_CHANGED);

    // The port is busy during one cycle. Neither this cycle nor the next one must report a change.
    for (const char* busyCall : {"GetAllNodeInfo", "GetLocalHBAInfoV4"}) {
        SCOPED_TRACE(busyCall);
        api.callStatuses[busyCall] = {BUSY};
        EXPECT_EQ(runLiteCycle(), NO_CHANGE);
        api.callStatuses.clear();
        EXPECT_EQ(runLiteCycle(), NO_CHANGE);
    }

    api.localPorts.clear();
    EXPECT_EQ(runLiteCycle(), DISCO_PORTS_TARGETS_CHANGED) << "the port itself has been removed";
}

TEST_F(PortInfo, DetectsLostStorageInLongLists)
{
    // The port finds 300 targets. runLiteCycle() returns what has changed since the last cycle.
    for (int i = 0; i < 300; ++i)
        api.nodes.push_back(createStorage(i));
    EXPECT_EQ(runLiteCycle(), DISCO_PORTS_TARGETS_CHANGED);

    // The first list is too small for all targets. The API reports this in three ways. In each case, the cycle must
    // read all targets, and notice that the last one is lost.
    const struct {
        const char* report;
        std::vector<RM_STATUS> statuses;  // for Api::callStatuses
        bool isTooSmallReported;          // for Api::isTooSmallReported
    } cases[] = {
        // By default, the simulated API reports in this way that a list is too small.
        {.report = "RM_STATUS_ERROR_MORE_DATA", .statuses = {}, .isTooSmallReported = true},
        // The call succeeds, but the returned count is larger than the list.
        {.report = "success with a larger count", .statuses = {}, .isTooSmallReported = false},
        // `statuses` contains the results of the first and the second call.
        {.report = "RM_STATUS_ERROR_BUFFER_TOO_SMALL", .statuses = {TOO_SMALL, OK}, .isTooSmallReported = true},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.report);
        api.isTooSmallReported = row.isTooSmallReported;
        api.callStatuses["GetAllNodeInfo"] = row.statuses;
        EXPECT_EQ(runLiteCycle(), NO_CHANGE);
        api.nodes.pop_back();
        api.callStatuses["GetAllNodeInfo"] = row.statuses;
        EXPECT_EQ(runLiteCycle(), DISCO_PORTS_TARGETS_CHANGED);
    }
}

TEST_F(PortInfo, LiteCycleDetectsChangedNumberOfVirtualFunctions)
{
    // The port is a NIC without virtual functions.
    simulatedPort().info.functionFlags = FUNCTION_CNA | FUNCTION_NIC;
    api.calls.clear();
    runFullCycleWithoutWorkers();
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 0) << "a NIC has no targets";

    // The NIC has 70 virtual functions now. Each cycle reports this change, until the functions are in the main list.
    for (uint8_t i = 0; i < 70; ++i)
        api.virtualFunctions.push_back(wwn(i));
    EXPECT_EQ(runLiteCycle(), DISCO_PORTS_FUNCTIONS_CHANGED);
    for (const HBA_NAME& function : api.virtualFunctions)
        listedPort().AddVF(function);
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);

    api.virtualFunctions.clear();
    api.callStatuses["GetVirtualFunctionList"] = {NO_SUCH_FEATURE};
    EXPECT_EQ(runLiteCycle(), NO_CHANGE) << "a failed read must not count as a change";
}

TEST_F(PortInfo, TargetsAreReadAgainInEachOfThreeLiteCycles)
{
    // Some targets of a new port appear late. So the next three lite cycles must read the targets of this port again.
    listedPort().AddTarget(createStorage(1));
    const uint32_t expectedPortsToRead[] = {1, 1, 1, 0};  // in four successive lite cycles
    for (const uint32_t expectedPorts : expectedPortsToRead) {
        SCOPED_TRACE(testing::Message() << "lite cycle " << cycleNumber + 1);
        EXPECT_EQ(runLiteCycle(), NO_CHANGE);
        EXPECT_EQ(ports.GetNumberOfDiscoPorts(), expectedPorts);
    }
    EXPECT_EQ(listedPort().GetOldTargetCount(), 1u);  // the number of targets before the last reading
    EXPECT_EQ(listedPort().GetDiscoveryMark(), cycleNumber) << "the last cycle has found the port";

    // The next lite cycle adds a second new port to the main list. The result must be NO_CHANGE nevertheless, because
    // the other ports need not be read again.
    addLocalPort(1, SECOND_PORT);
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);
    EXPECT_EQ(numbersOf(*ports.GetDiscoPortsList()), std::vector{2});
    EXPECT_EQ(numbersOf(*mainList), (std::vector{1, 2}));
    EXPECT_TRUE(mainList->IsModified());
}

TEST_F(PortInfo, DataThatCouldNotBeReadAreReadInTheNextCycles)
{
    // Each row reads the port without a failure, with one failure, and with a call that fails each time.
    // Lite cycles normally only look for changes, but they must also read the missing data. The port has one target and
    // two virtual ports.
    api.nodes = {createStorage(1, READY)};
    api.vports = {{wwn(11), wwn(21)}, {wwn(12), wwn(22)}};
    api.vportTargets = {{.PortWWN = wwn(1, 0x50)}};
    const auto isPortComplete = [&] {
        discovery_vport_info vports[2];
        uint32_t count = 2;
        listedPort().GetVPorts(vports, &count);
        return listedPort().GetTargetCount() == 1 && count == 2 && vports[0].targetCount == 1 &&
               vports[1].targetCount == 1;
    };
    const auto runLiteCyclesUntilNothingIsRead = [&] {
        while (runLiteCycleAndCountReadPorts() != 0) {
        }
    };
    const std::function<void()> readInFullCycle = [&] { runFullCycle(); };
    const std::function<void()> readAsNewPort = [&] {
        mainList->RemoveEntry(PORT);
        runFullCycle();
    };
    const std::function<void()> readTargets = [&] { readTargetsOnRequest(); };
    const std::function<void()> readVPorts = [&] { readVPortsOnRequest(); };
    const struct {
        const char* situation;
        const std::function<void()>& read;
        const char* failingCall;
        std::vector<RM_STATUS> statuses;  // the results of the successive calls; the last result is repeated
    } rows[] = {
        {.situation = "the virtual ports of a new port cannot be read",
         .read = readAsNewPort,
         .failingCall = "VPList",
         .statuses = {FAILED}},
        {.situation = "the targets of a new port's first virtual port cannot be read",
         .read = readAsNewPort,
         .failingCall = "VPListTargets",
         .statuses = {FAILED, OK}},
        {.situation = "the virtual ports of a known port cannot be read",
         .read = readInFullCycle,
         .failingCall = "VPList",
         .statuses = {FAILED}},
        {.situation = "the targets of a known port's first virtual port cannot be read",
         .read = readInFullCycle,
         .failingCall = "VPListTargets",
         .statuses = {FAILED, OK}},
        {.situation = "on request, the targets of the second virtual port cannot be read",
         .read = readVPorts,
         .failingCall = "VPListTargets",
         .statuses = {OK, FAILED}},
        {.situation = "on request, the targets of the port cannot be read",
         .read = readTargets,
         .failingCall = "GetAllNodeInfo",
         .statuses = {FAILED}},
    };
    constexpr int MAX_RETRIES = 3;
    runFullCycle();
    for (const auto& row : rows) {
        SCOPED_TRACE(row.situation);

        // No failure: the port is read until it is complete. Then it is read once more, and the next lite cycle must
        // not read it again.
        row.read();
        runLiteCyclesUntilNothingIsRead();
        EXPECT_TRUE(isPortComplete()) << "targets or virtual ports are missing, although no call has failed";
        row.read();
        EXPECT_EQ(runLiteCycleAndCountReadPorts(), 0u) << "the port has been read completely";

        // One failure: the next lite cycle reads the missing data.
        api.callStatuses[row.failingCall] = row.statuses;
        row.read();
        api.callStatuses.clear();
        EXPECT_EQ(runLiteCycleAndCountReadPorts(), 1u);
        EXPECT_TRUE(isPortComplete()) << "the lite cycle has not read the missing data";
        runLiteCyclesUntilNothingIsRead();

        // The call fails each time: three lite cycles try to read the data again, and later cycles do not.
        api.callStatuses[row.failingCall] = {FAILED};
        row.read();
        for (int retry = 0; retry < MAX_RETRIES; ++retry)
            EXPECT_EQ(runLiteCycleAndCountReadPorts(), 1u);
        EXPECT_EQ(runLiteCycleAndCountReadPorts(), 0u);
        EXPECT_EQ(runLiteCycleAndCountReadPorts(), 0u);

        // The next row begins with a complete port.
        api.callStatuses.clear();
        readAllOnRequest();
    }

    // The virtual ports cannot be read. After two of the three retries, the targets cannot be read either. This new
    // failure must start the retries again.
    api.callStatuses["VPList"] = {FAILED};
    runFullCycle();
    for (int retry = 0; retry < MAX_RETRIES - 1; ++retry)
        runLiteCycleAndCountReadPorts();
    api.callStatuses["GetAllNodeInfo"] = {FAILED};
    EXPECT_EQ(runLiteCycleAndCountReadPorts(), 1u);
    api.callStatuses.clear();
    EXPECT_EQ(runLiteCycleAndCountReadPorts(), 1u) << "the new failure must start the retries again";
    EXPECT_TRUE(isPortComplete()) << "the last lite cycle has not read the missing data";
}

TEST_F(PortInfo, WorkersReadPortsThatALiteCycleHasCollected)
{
    // A lite cycle collects the ports whose details workers must read.
    //
    // No worker has read the two ports of the host yet, so the lite cycle must collect both. Each port has one target.
    addLocalPort(1, SECOND_PORT);
    api.nodes = {createTarget(wwn(9))};
    EXPECT_EQ(runLiteCycle(), NO_CHANGE) << "a new port must not cause a full cycle";
    letWorkersRead(mainList);
    for (const auto& [name, port] : *mainList)
        EXPECT_EQ(port.GetTargetCount(), 1u) << "port " << int(name.wwn[7]);
}

TEST_F(PortInfo, LiteCycleReadsTargetsAndNamesOfIscsiFunctions)
{
    // A lite cycle only looks for changes that need a full cycle. But for iSCSI functions, it also reads the targets
    // and names itself. If these have changed, the main list is marked as modified, and the result is still NO_CHANGE.

    // The simulated port becomes an iSCSI function with two targets. A full cycle adds it to the main list again, with
    // its names. The targets are missing, because workers would read them after this step.
    api.calls.clear();
    simulatedPort().info.functionFlags = FUNCTION_CNA | FUNCTION_ISCSI;
    api.iscsiTargets = {iscsiTarget("iqn.one"), iscsiTarget("iqn.two")};
    mainList->RemoveEntry(PORT);
    runFullCycleWithoutWorkers();
    EXPECT_STREQ(listedPort().GetISCSINames().GetDefaultName(), "iqn.default");

    constexpr uint8_t RESERVED_FLAG = 1;
    const struct {
        const char* situation;
        std::function<void()> change;
        bool isModified;  // whether the change must mark the main list as modified
    } cases[] = {
        {"the first reading", [] {}, true},
        {"no change", [] {}, false},
        {"a target is connected now", [] { api.iscsiTargets[0].flags = ISCSI_TARGET_CONNECTED; }, true},
        {"a target has sessions now", [] { api.iscsiTargets[1].flags = ISCSI_TARGET_SESSIONS; }, true},
        {"a flag without a meaning is set", [] { api.iscsiTargets[1].flags |= RESERVED_FLAG; }, false},
        {"another target", [] { copyText(api.iscsiTargets[1].name, "iqn.three"); }, true},
        {"fewer targets", [] { api.iscsiTargets.pop_back(); }, true},
        {"the main list has another name", [this] { listedPort().GetISCSINames().SetNames("iqn.old", "", ""); }, true},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.situation);
        row.change();
        EXPECT_EQ(runLiteCycle(), NO_CHANGE);
        EXPECT_EQ(mainList->IsModified(), row.isModified);
    }
    EXPECT_EQ(listedPort().GetTargetCount(), 1u);
    EXPECT_STREQ(listedPort().GetISCSINames().GetInitiatorName(), "iqn.initiator");
    EXPECT_EQ(api.countCalls("GetAllNodeInfo"), 0) << "Fibre Channel targets must not be read";

    // The names cannot be read. This must not change the port.
    api.callStatuses["iSCSI_GetInitiatorProperties"] = {FAILED};
    EXPECT_EQ(runLiteCycle(), NO_CHANGE);
    EXPECT_EQ(listedPort().GetTargetCount(), 1u) << "a port whose names cannot be read must not change";
}
