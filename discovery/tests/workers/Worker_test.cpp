// CTest runs this file on a simulated host: --scenario none --clock-speed 50
// docs/testing.md explains the line above. The clock is fast because repeated calls have pauses between them.
#include "RmAttributes.h"
#include "discovery/tests/workers/WorkerTest.h"

namespace {

// A worker reads the ports of a list, and adds them to the results. The simulated port has one target and two virtual
// ports.
class Worker : public WorkerTest {
protected:
    Worker()
    {
        RM_NodeInfoEntry target = fcTarget(wwn(1, 0x50));
        target.nodeState = NODE_STATE_FCP | NODE_STATE_READY;
        api.nodes = {target};
        api.vports = {{wwn(11), wwn(21)}, {wwn(12), wwn(22)}};
    }
    ~Worker() override { m_pool.TerminateThreads(); }

    // Lets a worker read all ports in the list `ports`, and waits until the worker is idle.
    void runWorker()
    {
        m_jobs.Set({.ports = ports, .results = results, .slowPorts = slowPorts});
        m_pool.AdjustThreadCount(/* count */ 1, PortDiscoveryThreadProc, &m_jobs);
        ports->SelectFirstEntry();
        m_pool.EnableThreads();
        while (!m_pool.AllThreadsIdle())
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }

    std::shared_ptr<CHbaList> ports = std::make_shared<CHbaList>();
    std::shared_ptr<CHbaList> results = std::make_shared<CHbaList>();
    std::shared_ptr<CHbaList> slowPorts = std::make_shared<CHbaList>();  // receives ports that cannot be read

    PortJobHolder m_jobs;
    CRizThreadPool m_pool;
};

}  // namespace

TEST_F(Worker, AddsNewPortsToTheResults)
{
    // The worker reads one port. The results do not contain this port yet. The port has one target and two virtual
    // ports.
    ports->AddEntry(port);
    runWorker();
    const auto found = results->CopyEntry(PORT);
    ASSERT_TRUE(found) << "the port is not in the results";
    EXPECT_EQ(found->GetHostName(), "alpha");
    EXPECT_EQ(found->GetTargetCount(), 1u);
    EXPECT_EQ(found->GetVPortCount(), 2u);
    EXPECT_TRUE(found->IsHbaInfoValid());
    EXPECT_TRUE(results->IsModified());
    EXPECT_EQ(slowPorts->GetCount(), 0u);

    // The attributes of the port are valid now, so the worker begins with the targets. Its first call is GetDriverType,
    // because drivers report targets in different ways.
    results = std::make_shared<CHbaList>();
    api.calls.clear();
    runWorker();
    EXPECT_EQ(api.calls.front(), "GetDriverType");

    // A port in target mode has no targets and no virtual ports. So there is nothing to read.
    results = std::make_shared<CHbaList>();
    ports->FindEntry(PORT)->GetHbaInfo().adapterType |= ADAPTER_TYPE_TARGET_MODE;
    api.calls.clear();
    runWorker();
    EXPECT_EQ(api.calls, std::vector<std::string>());
    EXPECT_EQ(results->GetCount(), 1u);
}

TEST_F(Worker, UpdatesPortsThatAreInTheResults)
{
    // The results already contain the port, but without virtual ports. SetOldTargetCount() says that the port had one
    // target before, and the worker finds one target. So only the virtual ports are a change.
    port.SetHbaInfoValid(true);
    ports->AddEntry(port);
    port.SetOldTargetCount(1);
    results->AddEntry(port);
    results->SetModified(false);
    runWorker();
    CHbaEntry* known = results->FindEntry(PORT);
    EXPECT_EQ(known->GetTargetCount(), 1u);
    EXPECT_EQ(known->GetVPortCount(), 2u);
    EXPECT_TRUE(results->IsModified()) << "the virtual ports are new";

    // Some targets appear late, so the next three cycles read the targets again. The worker now finds no change, so all
    // three retries are left.
    results->SetModified(false);
    runWorker();
    EXPECT_FALSE(results->IsModified());
    EXPECT_EQ(known->GetTargetMapRetries(), 3u);

    // The number of targets is different from the number that was stored before. This is a change, and ends the
    // retries.
    known->SetOldTargetCount(0);
    runWorker();
    EXPECT_TRUE(results->IsModified()) << "the number of targets has changed";
    EXPECT_EQ(known->GetTargetMapRetries(), 0u);
}

TEST_F(Worker, AddsPortsThatCannotBeReadToTheSlowList)
{
    // The attributes are read up to five times if the port is busy or its link is not available. Other failures end the
    // attempts at once.
    const struct {
        std::vector<RM_STATUS> statuses;  // the results of the successive calls; the last result is repeated
        int expectedCalls;
        bool isRead;
    } rows[] = {{.statuses = {BUSY}, .expectedCalls = 5, .isRead = false},
                {.statuses = {UNAVAILABLE}, .expectedCalls = 5, .isRead = false},
                {.statuses = {NOT_RESPONDING}, .expectedCalls = 1, .isRead = false},
                {.statuses = {FAILED}, .expectedCalls = 1, .isRead = false},
                {.statuses = {OVERHEATED}, .expectedCalls = 1, .isRead = false},
                {.statuses = {TIMEOUT}, .expectedCalls = 1, .isRead = false},
                {.statuses = {BUSY, UNAVAILABLE, BUSY, BUSY, OK}, .expectedCalls = 5, .isRead = true}};
    ports->AddEntry(port);
    for (const auto& row : rows) {
        SCOPED_TRACE(formatStatuses(row.statuses));
        slowPorts = std::make_shared<CHbaList>();
        api.calls.clear();
        api.callStatuses["GetDiscoveryAttributes"] = row.statuses;
        runWorker();
        EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), row.expectedCalls);
        EXPECT_EQ(slowPorts->GetCount(), row.isRead ? 0u : 1u);
        EXPECT_EQ(results->GetCount(), row.isRead ? 1u : 0u);
    }

    // The host reports no host name. Incomplete attributes are read again, too. After that, the worker ignores the
    // port, because `slowPorts`, the list of ports that cannot be read, is missing.
    api.callStatuses.clear();
    api.attributes.erase(HostName);
    ports->FindEntry(PORT)->SetHbaInfoValid(false);
    results = std::make_shared<CHbaList>();
    api.calls.clear();
    slowPorts = nullptr;
    runWorker();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 5) << "a port with missing attributes must be read again";
    EXPECT_EQ(results->GetCount(), 0u);
}

TEST_F(Worker, MakesNoFurtherCallAfterItIsDisabled)
{
    // The worker reads two ports. The test disables it during the first call, then during the second call, and so on.
    // The worker must then make no further call, and must not store the current port. In the last run, the worker is
    // not disabled.
    //
    // The comment before each row lists the calls for one port. VPList is called twice, because the first list is too
    // small. GetAllNodeInfo is called up to five times if the port is busy.
    const struct {
        const char* port;
        uint32_t functionType;
        bool isKnown;  // whether the results already contain the first port
        std::map<std::string, std::vector<RM_STATUS>> callStatuses;
        size_t callsPerPort;
    } rows[] = {
        // 8 calls: GetDiscoveryAttributes, GetDriverType, GetBindingSupport, GetAllNodeInfo, 2 VPList, 2 VPListTargets
        {.port = "new Fibre Channel port",
         .functionType = FUNCTION_TYPE_FC,
         .isKnown = false,
         .callStatuses = {},
         .callsPerPort = 8},
        {.port = "known Fibre Channel port",
         .functionType = FUNCTION_TYPE_FC,
         .isKnown = true,
         .callStatuses = {},
         .callsPerPort = 8},
        // 13 calls: GetDiscoveryAttributes, GetHBAAttributes, GetDriverType, GetBindingSupport, 5 GetAllNodeInfo,
        // 2 VPList, 2 VPListTargets
        {.port = "busy port of an older host, with repeated calls",
         .functionType = FUNCTION_TYPE_FC,
         .isKnown = false,
         .callStatuses = {{"GetDiscoveryAttributes", {NOT_SUPPORTED}}, {"GetAllNodeInfo", {BUSY}}},
         .callsPerPort = 13},
        // 4 calls: GetDiscoveryAttributes, iSCSI_GetInitiatorProperties, 2 iSCSI_GetTargets
        {.port = "iSCSI function whose targets cannot be read",
         .functionType = FUNCTION_TYPE_ISCSI,
         .isKnown = false,
         .callStatuses = {{"iSCSI_GetTargets", {FAILED}}},
         .callsPerPort = 4},
        // 2 calls: GetDiscoveryAttributes, GetVirtualFunctionList
        {.port = "NIC function",
         .functionType = FUNCTION_TYPE_NIC,
         .isKnown = false,
         .callStatuses = {},
         .callsPerPort = 2},
    };
    // A complete reading always modifies the results, because it does not find this number of targets.
    constexpr uint32_t WRONG_TARGET_COUNT = 7;
    port.SetOldTargetCount(WRONG_TARGET_COUNT);
    const auto prepareLists = [&](bool isFirstPortKnown) {
        ports = std::make_shared<CHbaList>();
        ports->AddEntry(port);
        ports->AddEntry(CHbaEntry(wwn(2)));
        results = std::make_shared<CHbaList>();
        if (isFirstPortKnown)
            results->AddEntry(port);
        results->SetModified(false);
        slowPorts = std::make_shared<CHbaList>();
    };
    const auto runWorkerAndDisableItDuringCall = [&](size_t number) {
        api.calls.clear();
        api.duringCall = [this, number] {
            if (api.calls.size() == number)
                m_pool.DisableThreads();
        };
        runWorker();
    };
    for (const auto& row : rows) {
        api.attributes[FunctionType] = row.functionType;
        api.adapterAttributes = api.attributes;
        const size_t allCalls = 2 * row.callsPerPort;
        for (size_t lastCall = 1; lastCall <= allCalls + 1; ++lastCall) {
            SCOPED_TRACE(testing::Message() << row.port << ", disabled during call " << lastCall);

            prepareLists(row.isKnown);
            api.callStatuses = row.callStatuses;
            runWorkerAndDisableItDuringCall(lastCall);
            EXPECT_EQ(api.calls.size(), std::min(lastCall, allCalls)) << "the last call was " << api.calls.back();
            EXPECT_EQ(slowPorts->GetCount(), 0u);

            // Only a port that was read completely is stored.
            const bool isFirstPortComplete = lastCall > row.callsPerPort;
            EXPECT_EQ(results->IsModified(), isFirstPortComplete);
            if (row.isKnown && !isFirstPortComplete) {
                EXPECT_EQ(results->FindEntry(PORT)->GetTargetCount(), 0u);
            }
        }
    }
}
