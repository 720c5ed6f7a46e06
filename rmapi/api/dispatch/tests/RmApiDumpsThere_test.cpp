// run: simhost --scenario none --net rm-dumps-there=10.62.2.1 --speed 20
#include <gmock/gmock.h>

#include <iterator>
#include <sstream>
#include <thread>

#include "RmDiag.h"
#include "simulation/testing/CtTest.h"

using Orders = std::vector<std::string>;

// Dumps of another host that do not end while their request waits.
class LongDumps : public CtTest {
protected:
    static HBA_NAME portOf(uint8_t board) { return {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, board}}; }
    RM_STATUS dump(uint8_t board) const { return RM_GenerateDump(agent.host(), portOf(board)); }
    size_t dumpsAskedFor() const
    {
        std::istringstream opcodes(agent.query("opcodes"));
        return size_t(std::count(std::istream_iterator<std::string>(opcodes), {}, "11b"));
    }
    void tell(const Orders& orders) const
    {
        agent.sendOrder("normal");
        for (const std::string& order : orders)
            agent.sendOrder(order);
    }

    static constexpr uint8_t OLDER = 1, CONVERGED = 9, FUNCTION = 10, NEWER = 11, NEWEST = 13, NAMELESS = 16;
    const sim::TestAgent agent{"rm-dumps-there=10.62.2.2", "", "second_host.scn"};
};

TEST_F(LongDumps, AreDoneOnceTheyAreListed)
{
    for (const uint8_t board : {OLDER, CONVERGED, NEWER, FUNCTION, NAMELESS}) {
        tell({"silent 11b"});
        EXPECT_EQ(dump(board), 0u) << int(board);
    }
    const std::string aNameWithoutItsPage = "000000c9 00000000 00000001";
    const Orders oddLists[] = {
        {"refuse 10f ff 0 b2", "times 10f 1"},  // there is no directory before the first dump
        {"silent 10f", "after 10f 2", "times 10f 1"},
        {formatAcceptOrder("10f", aNameWithoutItsPage), "after 10f 2", "times 10f 2"},
    };
    for (const Orders& orders : oddLists) {
        SCOPED_TRACE(orders[0]);
        tell(orders);
        agent.sendOrder("silent 11b");
        EXPECT_EQ(dump(NEWEST), 0u);
    }
}

TEST_F(LongDumps, AreNotTakenForOlderOnes)
{
    ASSERT_EQ(dump(NEWER), 0u);
    tell({"silent 10f", "times 10f 2", "silent 11b"});
    EXPECT_EQ(dump(NEWER), 302u) << "nobody knows what was there before";
}

TEST_F(LongDumps, ThatFailAreNotDoneWhateverElseIsDumped)
{
    ASSERT_EQ(dump(NEWER), 0u) << "an older one";
    tell({"adapterctl fail KDL_SetDumpEnv board=11 times=0 result=4", "silent 11b " + formatHex(portOf(NEWER)),
          "silent 10f", "times 10f 1"});
    std::jthread other([&] {
        while (dumpsAskedFor() == 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        EXPECT_EQ(dump(OLDER), 0u);
        EXPECT_EQ(dump(NEWEST), 0u);
    });
    EXPECT_EQ(dump(NEWER), 302u);
}

TEST_F(LongDumps, AreBelievedWhenTheirHostDoesNotListThem)
{
    tell({"refuse 11b ff 0 fe"});
    EXPECT_EQ(dump(OLDER), 254u) << "the adapter restarts, and has left no dump";
    EXPECT_EQ(dumpsAskedFor(), 1u);
    for (const char* refusal : {"refuse 10f 1 0 0", "refuse 10f ff 0 0"}) {
        agent.sendOrder(refusal);
        EXPECT_EQ(dump(OLDER), 0u);
    }
}
