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

    // One cycle of a pool, over the ports of the list.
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

TEST_F(Worker, FilesNewPorts)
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

    // What is known already is not asked again; a port in target mode sees nothing.
    results = std::make_shared<CHbaList>();
    api.calls.clear();
    run();
    EXPECT_EQ(api.calls.front(), "GetDriverType");
    results = std::make_shared<CHbaList>();
    ports->FindEntry(PORT)->GetHbaInfo().adapterType |= ADAPTER_TYPE_TARGET_MODE;
    api.calls.clear();
    run();
    EXPECT_TRUE(api.calls.empty());
    EXPECT_EQ(results->GetCount(), 1u);
}

TEST_F(Worker, RefreshesKnownPorts)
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
    EXPECT_TRUE(results->IsModified()) << "it had no virtual ports";
    results->SetModified(false);
    run();
    EXPECT_FALSE(results->IsModified());
    EXPECT_EQ(known->GetTargetMapRetries(), 3u);

    known->SetOldTargetCount(0);
    run();
    EXPECT_TRUE(results->IsModified()) << "the number of targets changed";
    EXPECT_EQ(known->GetTargetMapRetries(), 0u);
}

TEST_F(Worker, PostponesPortsThatCannotBeRead)
{
    const struct {
        std::vector<RM_STATUS> answers;
        int calls;
        bool isRead;
    } rows[] = {{{64}, 5, false},
                {{253}, 5, false},
                {{303}, 1, false},
                {{1}, 1, false},
                {{231}, 1, false},
                {{302}, 1, false},
                {{64, 253, 64, 64, 0}, 5, true}};
    ports->AddEntry(port);
    for (const auto& row : rows) {
        slow = std::make_shared<CHbaList>();
        api.calls.clear();
        api.callStatuses["GetDiscoveryAttributes"] = row.answers;
        run();
        EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), row.calls) << row.answers[0];
        EXPECT_EQ(slow->GetCount(), row.isRead ? 0u : 1u) << row.answers[0];
        EXPECT_EQ(results->GetCount(), row.isRead ? 1u : 0u) << row.answers[0];
    }

    api.callStatuses.clear();
    api.attributes.erase(HostName);
    ports->FindEntry(PORT)->SetHbaInfoValid(false);
    results = std::make_shared<CHbaList>();
    api.calls.clear();
    slow = nullptr;
    run();
    EXPECT_EQ(api.countCalls("GetDiscoveryAttributes"), 5) << "it may still become complete";
    EXPECT_EQ(results->GetCount(), 0u);
}

// Whatever call a worker is stopped in, it makes no other one, and the lists stay as they are.
TEST_F(Worker, EndsWithTheCallInWhichItIsStopped)
{
    const struct {
        uint32_t functionType;
        bool isKnown;
        std::map<std::string, std::vector<RM_STATUS>> answers;
        size_t calls;  // for each of two ports
    } rows[] = {
        {FUNCTION_TYPE_FC, false, {}, 8},
        {FUNCTION_TYPE_FC, true, {}, 8},
        {FUNCTION_TYPE_FC, false, {{"GetDiscoveryAttributes", {2}}, {"GetAllNodeInfo", {64}}}, 13},
        {FUNCTION_TYPE_ISCSI, false, {{"iSCSI_GetTargets", {1}}}, 4},
        {FUNCTION_TYPE_NIC, false, {}, 2},
    };
    port.SetOldTargetCount(7);
    for (const auto& row : rows) {
        api.attributes[FunctionType] = row.functionType;
        api.adapterAttributes = api.attributes;
        for (size_t last = 1; last <= 2 * row.calls + 1; ++last) {
            ports = std::make_shared<CHbaList>();
            ports->AddEntry(port);
            ports->AddEntry(CHbaEntry(name(2)));
            results = std::make_shared<CHbaList>();
            if (row.isKnown)
                results->AddEntry(port);
            results->SetModified(false);
            slow = std::make_shared<CHbaList>();
            api.callStatuses = row.answers;
            api.calls.clear();
            api.duringCall = [&] {
                if (api.calls.size() == last)
                    m_pool.DisableThreads();
            };
            run();
            EXPECT_EQ(api.calls.size(), std::min(last, 2 * row.calls)) << "after " << api.calls.back();
            EXPECT_EQ(slow->GetCount(), 0u);
            EXPECT_EQ(results->IsModified(), last > row.calls) << api.calls.back();
            EXPECT_TRUE(last > row.calls || !row.isKnown || results->FindEntry(PORT)->GetTargetCount() == 0);
        }
    }
}
