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

// The list of a client whose daemon pushes what the test tells it.
class PushedEnds : public testing::Test {
protected:
    using Types = std::vector<uint32_t>;

    PushedEnds()
    {
        EXPECT_EQ(RM_InitLib(), 0u);
        HBAList_EnumHbas(hear, this);
        EXPECT_EQ(next(2), Types(2, HBALIST_ADDED));
        EXPECT_TRUE(daemon.waitForRegistrations(1));
        EXPECT_EQ(nextRequest(), DISC_REQ_REGISTER);
        daemon.push(1);  // answers the start
        daemon.push(1);
        daemon.waitUntilRead();
    }
    ~PushedEnds() override
    {
        HBAList_TerminateEnum();
        RM_ExitLib();
    }

    // The types of the next callbacks; fewer when that takes too long.
    Types next(size_t count)
    {
        std::unique_lock lock(m_lock);
        m_change.wait_for(lock, ScriptedDaemon::PATIENCE, [&] { return m_types.size() >= count; });
        return std::exchange(m_types, {});
    }

    int32_t nextRequest()
    {
        int32_t code = 0;
        daemon.nextRequest().copy(reinterpret_cast<char*>(&code), sizeof code);
        return code;
    }
    static int removeHost()
    {
        char host[] = "10.1.2.3";
        char* hosts[] = {host};
        return HBAList_RemoveOOBHostsA(hosts, 1);
    }

    ScriptedDaemon daemon{{portBytes(1), portBytes(2)}};

private:
    static void hear(uint32_t type, hbalist_entry_info*, void* test)
    {
        auto& self = *static_cast<PushedEnds*>(test);
        const std::lock_guard lock(self.m_lock);
        self.m_types.push_back(type);
        self.m_change.notify_all();
    }

    std::mutex m_lock;
    std::condition_variable m_change;
    Types m_types;
};

}  // namespace

TEST_F(PushedEnds, AreToldOneByOne)
{
    for (const bool together : {false, true}) {
        HBAList_DoDiscoveryNow();
        EXPECT_EQ(HBAList_DirectedDiscoveryUpdate({}, 0), 1);
        if (!together)
            daemon.push(9);
        daemon.push(together ? 11 : 3);
        EXPECT_THAT(next(2), ElementsAre(HBALIST_DIRECTED_DONE, HBALIST_ON_DEMAND_CYCLE_DONE));
    }
}

TEST_F(PushedEnds, AreToldDuringARemovalOfHosts)
{
    EXPECT_EQ(HBAList_DirectedDiscoveryUpdate({}, 0), 1);
    EXPECT_EQ(nextRequest(), DISC_REQ_DIRECTED_DISCOVERY);
    std::thread removal([&] { EXPECT_EQ(removeHost(), 0); });
    EXPECT_EQ(nextRequest(), DISC_REQ_REMOVE_OOB_HOST);
    daemon.push(9);
    EXPECT_THAT(next(1), ElementsAre(HBALIST_DIRECTED_DONE));
    removal.join();
}

// The cycle that runs may have read the ports before the host was removed.
TEST_F(PushedEnds, OfACycleBeforeTheRemovalLeadToAnotherOne)
{
    daemon.setReplyStatus(0);
    removeHost();
    EXPECT_EQ(nextRequest(), DISC_REQ_REMOVE_OOB_HOST);
    EXPECT_EQ(nextRequest(), DISC_REQ_ON_DEMAND);
    daemon.setReplyStatus(1);
    daemon.push(3);
    EXPECT_EQ(nextRequest(), DISC_REQ_ON_DEMAND);
    daemon.setPorts({portBytes(1)});
    daemon.push(7);
    EXPECT_THAT(next(1), ElementsAre(HBALIST_REMOVED));
}
