// CTest runs this file on a simulated host: --clock-speed 5
// ./test.sh tsan also runs this file, to find data races.
#include <gmock/gmock.h>

#include <condition_variable>

#include "RmLibrary.h"
#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "hbalist.h"

namespace {

using testing::ElementsAre;

// The reasons of the pushes in these tests. Each push reports the end of a cycle, or of a directed update of a port.
constexpr uint32_t SCHEDULED_CYCLE = DISC_REASON_EVERY;
constexpr uint32_t REQUESTED_CYCLE = DISC_REASON_EVERY | DISC_REASON_FORCED;
constexpr uint32_t PORT_UPDATE = DISC_REASON_EVERY | DISC_REASON_DIRECTED;

// A cached list of two ports, which is updated when a scripted daemon sends a new list (a push).
class EndsOfRequests : public testing::Test {
protected:
    using Types = std::vector<uint32_t>;

    EndsOfRequests()
    {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        HBAList_EnumHbas(recordEventType, this);
        EXPECT_EQ(waitForEvents(2), Types(2, HBALIST_ADDED));
        EXPECT_TRUE(daemon.waitForRegistrations(1));
        EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::REGISTER);
        daemon.push(SCHEDULED_CYCLE);  // the client library counts this push as the reply to HBADisc_StartupEx()
        daemon.push(SCHEDULED_CYCLE);
        daemon.waitUntilRead();
    }
    ~EndsOfRequests() override
    {
        HBAList_TerminateEnum();
        RM_ExitLib();
    }

    // Waits until the callback has received this number of events, and returns their types. Returns fewer after a time
    // limit.
    Types waitForEvents(size_t count)
    {
        std::unique_lock lock(m_lock);
        m_change.wait_for(lock, ScriptedDaemon::PATIENCE, [&] { return m_types.size() >= count; });
        return std::exchange(m_types, {});
    }

    static void requestPortUpdate()
    {
        constexpr uint32_t ALL_ITEMS = 0;
        constexpr int REQUEST_SENT = 1;
        EXPECT_EQ(HBAList_DirectedDiscoveryUpdate({}, ALL_ITEMS), REQUEST_SENT);
    }
    static int removeHost()
    {
        char host[] = "10.1.2.3";
        char* hosts[] = {host};
        return HBAList_RemoveOOBHostsA(hosts, 1);
    }
    // Adds a host while another cycle is running, so that the daemon refuses the cycle for this host.
    void addHostDuringCycle()
    {
        constexpr int CYCLE_REFUSED = 0;
        static_assert(OOB_HOST_ADDED == CYCLE_REFUSED);  // the daemon sends the same status in reply to both requests
        daemon.setReplyStatus(CYCLE_REFUSED);
        char host[] = "10.1.2.3";
        EXPECT_EQ(HBAList_AddOOBHostA(host, /* startCycle */ 1), OOB_HOST_ADDED);
        EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::ADD_OOB_HOST);
        EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::START_CYCLE);
    }

    ScriptedDaemon daemon{{portBytes(1), portBytes(2)}};

private:
    static void recordEventType(uint32_t type, hbalist_entry_info*, void* test)
    {
        auto& self = *static_cast<EndsOfRequests*>(test);
        const std::lock_guard lock(self.m_lock);
        self.m_types.push_back(type);
        self.m_change.notify_all();
    }

    std::mutex m_lock;
    std::condition_variable m_change;
    Types m_types;
};

}  // namespace

TEST_F(EndsOfRequests, AreReportedSeparatelyEvenIfOnePushReportsBoth)
{
    // The program requests a cycle and a directed update. One push reports the end of the update, and another push the
    // end of the cycle.
    HBAList_DoDiscoveryNow();
    requestPortUpdate();
    daemon.push(PORT_UPDATE);
    daemon.push(REQUESTED_CYCLE);
    EXPECT_THAT(waitForEvents(2), ElementsAre(HBALIST_DIRECTED_DONE, HBALIST_ON_DEMAND_CYCLE_DONE));

    // The program sends the same two requests again. Now one push reports the end of the cycle and the end of the
    // update.
    HBAList_DoDiscoveryNow();
    requestPortUpdate();
    daemon.push(REQUESTED_CYCLE | PORT_UPDATE);
    EXPECT_THAT(waitForEvents(2), ElementsAre(HBALIST_DIRECTED_DONE, HBALIST_ON_DEMAND_CYCLE_DONE));
}

TEST_F(EndsOfRequests, AreReportedDuringARemovalOfHosts)
{
    // While hosts are being removed, a push does not change the list. But it must still report the end of a request.
    constexpr int HOST_REMOVED = 0;
    requestPortUpdate();
    EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::DIRECTED_DISCOVERY);

    // The directed update ends while another thread removes a host. The removal takes at least two seconds.
    std::thread removal([&] { EXPECT_EQ(removeHost(), HOST_REMOVED); });
    EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::REMOVE_OOB_HOST);
    daemon.push(PORT_UPDATE);
    EXPECT_THAT(waitForEvents(1), ElementsAre(HBALIST_DIRECTED_DONE));
    removal.join();
}

TEST_F(EndsOfRequests, LetTheListRequestARefusedCycleAgain)
{
    // After the removal of a host, the library requests a discovery cycle. The daemon refuses the request, because
    // another cycle is running. That cycle may have read the ports of the host before the removal.
    constexpr int CYCLE_REFUSED = 0, CYCLE_STARTED = 1;
    daemon.setReplyStatus(CYCLE_REFUSED);
    removeHost();
    EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::REMOVE_OOB_HOST);
    EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::START_CYCLE);

    // The running cycle ends. The library must now repeat its request.
    daemon.setReplyStatus(CYCLE_STARTED);
    daemon.push(REQUESTED_CYCLE);
    EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::START_CYCLE);

    // The new cycle finds only one of the two ports. The other port must be removed without being reported as
    // undiscovered first.
    daemon.setPorts({portBytes(1)});
    daemon.push(REQUESTED_CYCLE | DISC_REASON_CHANGED);
    EXPECT_THAT(waitForEvents(1), ElementsAre(HBALIST_REMOVED));
}

TEST_F(EndsOfRequests, LetTheListRequestARefusedCycleForANewHostAgain)
{
    // The running cycle may have read the host list before the host was added. So the library must repeat its request
    // when this cycle has ended.
    addHostDuringCycle();
    daemon.push(REQUESTED_CYCLE);
    EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::START_CYCLE);
}

TEST_F(EndsOfRequests, DoNotEndAPause)
{
    // The library must not repeat its request during a pause, because the request would end the pause. So the next
    // requests are those of removeHost(), which takes two seconds, and of requestPortUpdate().
    addHostDuringCycle();
    HBAList_PauseDiscovery();
    daemon.push(REQUESTED_CYCLE);
    daemon.waitUntilRead();
    removeHost();
    requestPortUpdate();
    EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::REMOVE_OOB_HOST);
    EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::START_CYCLE);
    EXPECT_EQ(daemon.nextRequestCode(), ScriptedDaemon::DIRECTED_DISCOVERY);
}

TEST_F(EndsOfRequests, AreReportedEvenIfTheDaemonHasRepliedTooLate)
{
    // The daemon hangs, so it does not reply. The request must return nevertheless.
    daemon.holdNextCycleReply();
    HBAList_PauseDiscovery();
    HBAList_DoDiscoveryNow();

    // The daemon continues, and carries out the request.
    daemon.push(REQUESTED_CYCLE);
    EXPECT_THAT(waitForEvents(1), ElementsAre(HBALIST_ON_DEMAND_CYCLE_DONE));

    // The request has ended the pause, so the callback must receive later changes.
    daemon.setPorts({portBytes(1)});
    daemon.push(SCHEDULED_CYCLE | DISC_REASON_CHANGED);
    EXPECT_THAT(waitForEvents(1), ElementsAre(HBALIST_UNDISCOVERED));
}
