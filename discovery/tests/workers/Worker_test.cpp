// run: simhost --scenario none --speed 50
#include "RmAttributes.h"
#include "discovery/tests/workers/WorkerTest.h"

namespace {

class Worker : public WorkerTest {
protected:
    Worker()
    {
        RM_NodeInfoEntry target = fcTarget(name(1, 0x50));
        target.nodeState = NODE_STATE_FCP | NODE_STATE_READY;
        api.nodes = {target};
        api.vports = {{name(11), name(21)}, {name(12), name(22)}};
    }
    ~Worker() override { m_pool.TerminateThreads(); }

    // Lets a worker read all ports in the list `ports`, and waits for its end.
    void run()
    {
        m_jobs.Set({ports, results, slow});
        m_pool.AdjustThreadCount(1, PortDiscoveryThreadProc, &m_jobs);
        ports->SelectFirstEntry();
        m_pool.EnableThreads();
        while (!m_pool.AllThreadsIdle())
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }

    std::shared_ptr<CHbaList> ports = std::make_shared<CHbaList>();
    std::shared_ptr<CHbaList> results = std::make_shared<CHbaList>();
    std::shared_ptr<CHbaList> slow = std::make_shared<CHbaList>();

    PortJobHolder m_jobs;
    CRizThreadPool m_pool;
};

}  // namespace

TEST_F(Worker, AddsNewPortsToTheResults)
{
    ports->AddEntry(port);
    run();
    const auto found = results->CopyEntry(PORT);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->GetHostName(), "alpha");
    EXPECT_EQ(found->GetTargetCount(), 1u);
    EXPECT_EQ(found->GetVPortCount(), 2u);
    EXPECT_TRUE(found->IsHbaInfoValid());
    EXPECT_TRUE(results->IsModified());
    EXPECT_EQ(slow->GetCount(), 0u);

    // The attributes of the port are valid now, so they are not read again.
    results = std::make_shared<CHbaList>();
    api.calls.clear();
    run();
    EXPECT_EQ(api.calls.front(), "GetDriverType");

    // A port in target mode has no targets and no virtual ports.
    results = std::make_shared<CHbaList>();
    ports->FindEntry(PORT)->GetHbaInfo().adapterType |= ADAPTER_TYPE_TARGET_MODE;
    api.calls.clear();
    run();
    EXPECT_TRUE(api.calls.empty());
    EXPECT_EQ(results->GetCount(), 1u);
}

TEST_F(Worker, UpdatesPortsThatAreInTheResults)
{
    port.SetHbaInfoValid(true);
    ports->AddEntry(port);
    port.SetOldTargetCount(1);
    results->AddEntry(port);
    results->SetModified(false);
    run();
    CHbaEntry* known = results->FindEntry(PORT);
    EXPECT_EQ(known->GetTargetCount(), 1u);
    EXPECT_EQ(known->GetVPortCount(), 2u);
    EXPECT_TRUE(results->IsModified()) << "the virtual ports are new";
    results->SetModified(false);
    run();
    EXPECT_FALSE(results->IsModified());
    EXPECT_EQ(known->GetTargetMapRetries(), 3u);

    known->SetOldTargetCount(0);
    run();
    EXPECT_TRUE(results->IsModified()) << "the number of targets has changed";
    EXPECT_EQ(known->GetTargetMapRetries(), 0u);
}

TEST_F(Worker, AddsPortsThatCannotBeReadToTheSlowList)
{
    const struct {
        std::vector<RM_STATUS> statuses;
        int calls;
        bool isRead;
    } rows[] = {{.statuses = {BUSY}, .calls = 5, .isRead = false},
                {.statuses = {UNAVAILABLE}, .calls = 5, .isRead = false},
                {.statuses = {NOT_RESPONDING}, .calls = 1, .isRead = false},
                {.statuses = {FAILED}, .calls = 1, .isRead = false},
                {.statuses = {OVERHEATED}, .calls = 1, .isRead = false},
                {.statuses = {TIMEOUT}, .calls = 1, .isRead = false},
                {.statuses = {BUSY, UNAVAILABLE, BUSY, BUSY, OK}, .calls = 5, .isRead = true}};
    ports->AddEntry(port);
    for (const auto& row : rows) {
        slow = std::make_shared<CHbaList>();
        api.calls.clear();
        api.callStatuses["GetDiscoveryAttributes"] = row.statuses;
        run();
        EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), row.calls) << row.statuses[0];
        EXPECT_EQ(slow->GetCount(), row.isRead ? 0u : 1u) << row.statuses[0];
        EXPECT_EQ(results->GetCount(), row.isRead ? 1u : 0u) << row.statuses[0];
    }

    // Incomplete attributes are read again. Without a slow list, the port is dropped.
    api.callStatuses.clear();
    api.attributes.erase(HostName);
    ports->FindEntry(PORT)->SetHbaInfoValid(false);
    results = std::make_shared<CHbaList>();
    api.calls.clear();
    slow = nullptr;
    run();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 5) << "a port with missing attributes must be read again";
    EXPECT_EQ(results->GetCount(), 0u);
}

// The worker is disabled during each call in turn. It must make no further call, and must not change the lists.
TEST_F(Worker, MakesNoFurtherCallAfterItIsDisabled)
{
    const struct {
        uint32_t functionType;
        bool isKnown;  // whether the results already contain the first port
        std::map<std::string, std::vector<RM_STATUS>> statuses;
        size_t calls;  // for each of the two ports
    } rows[] = {
        {.functionType = FUNCTION_TYPE_FC, .isKnown = false, .statuses = {}, .calls = 8},
        {.functionType = FUNCTION_TYPE_FC, .isKnown = true, .statuses = {}, .calls = 8},
        {.functionType = FUNCTION_TYPE_FC,
         .isKnown = false,
         .statuses = {{"GetDiscoveryAttributes", {NOT_SUPPORTED}}, {"GetAllNodeInfo", {BUSY}}},
         .calls = 13},
        {.functionType = FUNCTION_TYPE_ISCSI,
         .isKnown = false,
         .statuses = {{"iSCSI_GetTargets", {FAILED}}},
         .calls = 4},
        {.functionType = FUNCTION_TYPE_NIC, .isKnown = false, .statuses = {}, .calls = 2},
    };
    port.SetOldTargetCount(7);
    for (const auto& row : rows) {
        api.attributes[FunctionType] = row.functionType;
        api.adapterAttributes = api.attributes;
        for (size_t lastCall = 1; lastCall <= 2 * row.calls + 1; ++lastCall) {
            ports = std::make_shared<CHbaList>();
            ports->AddEntry(port);
            ports->AddEntry(CHbaEntry(name(2)));
            results = std::make_shared<CHbaList>();
            if (row.isKnown)
                results->AddEntry(port);
            results->SetModified(false);
            slow = std::make_shared<CHbaList>();
            api.callStatuses = row.statuses;
            api.calls.clear();
            api.duringCall = [&] {
                if (api.calls.size() == lastCall)
                    m_pool.DisableThreads();
            };
            run();
            EXPECT_EQ(api.calls.size(), std::min(lastCall, 2 * row.calls)) << "after " << api.calls.back();
            EXPECT_EQ(slow->GetCount(), 0u);
            EXPECT_EQ(results->IsModified(), lastCall > row.calls) << api.calls.back();
            EXPECT_TRUE(lastCall > row.calls || !row.isKnown || results->FindEntry(PORT)->GetTargetCount() == 0);
        }
    }
}
