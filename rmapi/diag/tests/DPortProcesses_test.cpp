// run: simhost --scenario out_of_service.scn --speed 20
//
// A link test goes on while nobody holds its port: what other processes see of it, and what becomes of it when its own
// is killed.
#include "RmPortControl.h"
#include "platform/testing/KillSweep.h"
#include "rmapi/diag/tests/DiagTest.h"

namespace {

class LinkTest : public AdapterTest {
protected:
    ~LinkTest() override { sim::withdrawAll(); }

    uint32_t start() const
    {
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagDPortTest(HERE, name, 0, &handle), 0u);
        return handle;
    }
    RM_STATUS finalStatus(uint32_t handle, int phases = 4) const
    {
        _RM_DIAG_RESULTS_DPORT record{};
        RM_STATUS status = 60;
        eventually([&] { return (status = RM_DiagGetResultsDPort(HERE, name, handle, &record)) != 60; });
        EXPECT_EQ(record.NumPhases, status == RM_STATUS_OK ? phases : 0);
        return status;
    }
    RM_STATUS startAndCancel() const
    {
        const uint32_t handle = start();
        EXPECT_TRUE(eventually([&] { return isUnderTest(); }));
        EXPECT_EQ(RM_DiagCancelDiagnostic(HERE, name, handle), 0u);
        return finalStatus(handle, 0);
    }
    bool isInService() const
    {
        std::lock_guard lock(own);
        return sim::isOnline(own) && !sim::linkTestsOf(own).isHeld;
    }
    bool isUnderTest() const
    {
        std::lock_guard lock(own);
        return sim::linkTestsOf(own).dport.running;
    }

    sim::Port& own = port(0xE300);
    const HBA_NAME name = nameOf(own);
};

}  // namespace

TEST_F(LinkTest, KilledAtAnyStepLeavesThePortToTheNextHolder)
{
    for (const bool isCanceled : {false, true}) {
        SCOPED_TRACE(isCanceled ? "canceled" : "to its end");
        const size_t kills = sim::sweepKills({
            .prepare = [&] { store().reset(); },
            .operation = [&] { return isCanceled ? startAndCancel() : finalStatus(start()); },
            .check =
                [&](const sim::Outcome& outcome) {
                    EXPECT_EQ(outcome.status, 0u);
                    EXPECT_TRUE(isInService());
                    EXPECT_EQ(finalStatus(start()), 0u);
                    EXPECT_TRUE(isInService());
                },
        });
        EXPECT_GE(kills, 8u);
    }
}

TEST_F(LinkTest, KilledWhereTheDriverTellsOfItLeavesThePortToTheNextHolder)
{
    own.changeSetting("shows-diagnostics", "1");
    Actor killed([&] {
        RM_InitLib();
        start();
        pause();
    });
    ASSERT_TRUE(eventually([&] { return isUnderTest(); }));
    killed.end(SIGKILL);
    EXPECT_TRUE(Actor([&] {
                    RM_InitLib();
                    EXPECT_EQ(sim::sweeping::readAttributes(own->board), 0u);
                }).endsWell());
    EXPECT_TRUE(isInService());
}

TEST_F(LinkTest, OfTheLivingIsLeftAloneButForAReset)
{
    own.changeSetting("dport-questions", "1000000");
    Actor tester([&] {
        RM_InitLib();
        EXPECT_EQ(finalStatus(start()), 28u);
    });
    ASSERT_TRUE(eventually([&] { return isUnderTest(); }));

    Actor other([&] {
        RM_InitLib();
        EXPECT_EQ(sim::sweeping::readAttributes(own->board), 0u);
        EXPECT_EQ(finalStatus(start()), 64u);
        EXPECT_TRUE(isUnderTest());
        sim::resetCallCounts();
        EXPECT_EQ(RM_ResetHBA(HERE, name), 0u);
    });
    EXPECT_TRUE(other.endsWell());
    EXPECT_TRUE(tester.endsWell());
    EXPECT_TRUE(isInService());
    EXPECT_EQ(sim::callCount(own->board, "KDL_ResetAdapter"), 1u);

    own.changeSetting("dport-questions", "2");
    EXPECT_TRUE(Actor([&] {
                    RM_InitLib();
                    EXPECT_EQ(finalStatus(start()), 0u);
                }).endsWell());
}
