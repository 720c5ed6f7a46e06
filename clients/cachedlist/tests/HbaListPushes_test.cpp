// run: simhost --speed 5
// run: threads
#include <gmock/gmock.h>

#include <condition_variable>

#include "RmLibrary.h"
#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "daemon/SocketProtocol.h"
#include "hbalist.h"

namespace {

using testing::ElementsAre;

// The values of HbaDiscReason in the pushes of these tests.
constexpr uint32_t EVERY = DISC_REASON_EVERY, FORCED = EVERY | DISC_REASON_FORCED,
                   DIRECTED = EVERY | DISC_REASON_DIRECTED;

// A cached list that receives pushes from a scripted daemon.
class EndsOfRequests : public testing::Test {
protected:
    using Types = std::vector<uint32_t>;

    static constexpr uint32_t ALL_ITEMS = 0;  // for HBAList_DirectedDiscoveryUpdate()
    static constexpr int REQUEST_SENT = 1;    // its result

    EndsOfRequests()
    {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        HBAList_EnumHbas(recordType, this);
        EXPECT_EQ(waitForEvents(2), Types(2, HBALIST_ADDED));
        EXPECT_TRUE(daemon.waitForRegistrations(1));
        EXPECT_EQ(waitForRequest(), DISC_REQ_REGISTER);
        daemon.push(EVERY);  // the library counts the first push as the reply to its start
        daemon.push(EVERY);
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

    // Waits for the next request of the client, and returns its code.
    int32_t waitForRequest()
    {
        int32_t requestCode = 0;
        daemon.nextRequest().copy(reinterpret_cast<char*>(&requestCode), sizeof requestCode);
        return requestCode;
    }
    static int removeHost()
    {
        char host[] = "10.1.2.3";
        char* hosts[] = {host};
        return HBAList_RemoveOOBHostsA(hosts, 1);
    }

    ScriptedDaemon daemon{{portBytes(1), portBytes(2)}};

private:
    static void recordType(uint32_t type, hbalist_entry_info*, void* test)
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

TEST_F(EndsOfRequests, AreReportedSeparatelyAlsoIfOnePushContainsBoth)
{
    for (const bool inOnePush : {false, true}) {
        HBAList_DoDiscoveryNow();
        EXPECT_EQ(HBAList_DirectedDiscoveryUpdate({}, ALL_ITEMS), REQUEST_SENT);
        if (!inOnePush)
            daemon.push(DIRECTED);
        daemon.push(inOnePush ? FORCED | DIRECTED : FORCED);
        EXPECT_THAT(waitForEvents(2), ElementsAre(HBALIST_DIRECTED_DONE, HBALIST_ON_DEMAND_CYCLE_DONE));
    }
}

TEST_F(EndsOfRequests, AreReportedDuringARemovalOfHosts)
{
    constexpr int HOST_REMOVED = 0;
    EXPECT_EQ(HBAList_DirectedDiscoveryUpdate({}, ALL_ITEMS), REQUEST_SENT);
    EXPECT_EQ(waitForRequest(), DISC_REQ_DIRECTED_DISCOVERY);
    std::thread removal([&] { EXPECT_EQ(removeHost(), HOST_REMOVED); });
    EXPECT_EQ(waitForRequest(), DISC_REQ_REMOVE_OOB_HOST);
    daemon.push(DIRECTED);
    EXPECT_THAT(waitForEvents(1), ElementsAre(HBALIST_DIRECTED_DONE));
    removal.join();
}

// The running cycle may have read the ports of the host before its removal. So another cycle must follow.
TEST_F(EndsOfRequests, OfACycleThatRanDuringARemovalStartAnotherCycle)
{
    constexpr int CYCLE_REFUSED = 0, CYCLE_STARTED = 1;
    daemon.setReplyStatus(CYCLE_REFUSED);
    removeHost();
    EXPECT_EQ(waitForRequest(), DISC_REQ_REMOVE_OOB_HOST);
    EXPECT_EQ(waitForRequest(), DISC_REQ_ON_DEMAND);
    daemon.setReplyStatus(CYCLE_STARTED);
    daemon.push(FORCED);
    EXPECT_EQ(waitForRequest(), DISC_REQ_ON_DEMAND);
    daemon.setPorts({portBytes(1)});
    daemon.push(FORCED | DISC_REASON_CHANGED);
    EXPECT_THAT(waitForEvents(1), ElementsAre(HBALIST_REMOVED));
}
