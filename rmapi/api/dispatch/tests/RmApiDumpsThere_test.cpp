// run: simhost --scenario none --net rm-dumps-there=10.62.2.1 --speed 20
#include <gmock/gmock.h>

#include <iterator>
#include <sstream>
#include <thread>

#include "RmDiag.h"
#include "simulation/testing/CtTest.h"

using Orders = std::vector<std::string>;

// The codes of the requests to which the agent does not reply, or which it refuses, in the format that sendOrder()
// expects.
static const std::string LIST_DUMPS = "10f", GENERATE_DUMP = "11b";

// A dump of a remote port that takes longer than the request waits for its reply. The library then looks for the new
// files in the list of dumps.
class LongRemoteDump : public CtTest {
protected:
    static HBA_NAME remotePort(uint8_t board) { return {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, board}}; }
    RM_STATUS generateDump(uint8_t board) const { return RM_GenerateDump(agent.host(), remotePort(board)); }
    size_t countDumpRequests() const
    {
        std::istringstream opcodes(agent.query("opcodes"));
        return size_t(std::count(std::istream_iterator<std::string>(opcodes), {}, GENERATE_DUMP));
    }
    // Replaces all earlier orders.
    void setOrders(const Orders& orders) const
    {
        agent.sendOrder("normal");
        for (const std::string& order : orders)
            agent.sendOrder(order);
    }

    // Boards of the remote host. NAMELESS has no serial number, and FUNCTION belongs to a converged adapter.
    static constexpr uint8_t OLDER = 1, CONVERGED = 9, FUNCTION = 10, NEWER = 11, NEWEST = 13, NAMELESS = 16;
    const sim::TestAgent agent{"rm-dumps-there=10.62.2.2", "", "second_host.scn"};
};

TEST_F(LongRemoteDump, SucceedsWhenNewFileIsListed)
{
    for (const uint8_t board : {OLDER, CONVERGED, NEWER, FUNCTION, NAMELESS}) {
        setOrders({"silent " + GENERATE_DUMP});
        EXPECT_EQ(generateDump(board), RM_STATUS_OK) << int(board);
    }
    const std::string incompleteList = "000000c9 00000000 00000001";
    const Orders failedLists[] = {
        // The first list fails with RM_STATUS_ERROR_FILE_NOT_FOUND, because the first dump creates the directory.
        {"refuse " + LIST_DUMPS + " ff 0 b2", "times " + LIST_DUMPS + " 1"},
        // After the dump, a reply is lost, or contains a number of files, but no names.
        {"silent " + LIST_DUMPS, "after " + LIST_DUMPS + " 2", "times " + LIST_DUMPS + " 1"},
        {formatAcceptOrder(LIST_DUMPS, incompleteList), "after " + LIST_DUMPS + " 2", "times " + LIST_DUMPS + " 2"},
    };
    for (const Orders& orders : failedLists) {
        SCOPED_TRACE(orders[0]);
        setOrders(orders);
        agent.sendOrder("silent " + GENERATE_DUMP);
        EXPECT_EQ(generateDump(NEWEST), RM_STATUS_OK);
    }
}

TEST_F(LongRemoteDump, FailsIfOlderFilesAreNotKnown)
{
    ASSERT_EQ(generateDump(NEWER), RM_STATUS_OK);
    setOrders({"silent " + LIST_DUMPS, "times " + LIST_DUMPS + " 2", "silent " + GENERATE_DUMP});
    EXPECT_EQ(generateDump(NEWER), RM_STATUS_ERROR_OOB_TIMEOUT) << "a listed file could be an older dump";
}

TEST_F(LongRemoteDump, FailsIfOnlyOtherPortsHaveNewFiles)
{
    ASSERT_EQ(generateDump(NEWER), RM_STATUS_OK) << "the port needs an older dump";
    setOrders({"adapterctl fail KDL_SetDumpEnv board=11 times=0 result=4",
               "silent " + GENERATE_DUMP + " " + formatHex(remotePort(NEWER)), "silent " + LIST_DUMPS,
               "times " + LIST_DUMPS + " 1"});
    std::jthread otherDumps([&] {
        while (countDumpRequests() == 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        EXPECT_EQ(generateDump(OLDER), RM_STATUS_OK);
        EXPECT_EQ(generateDump(NEWEST), RM_STATUS_OK);
    });
    EXPECT_EQ(generateDump(NEWER), RM_STATUS_ERROR_OOB_TIMEOUT);
}

TEST_F(LongRemoteDump, SucceedsWithoutNewFileIfHostCannotListDumps)
{
    setOrders({"refuse " + GENERATE_DUMP + " ff 0 fe"});
    EXPECT_EQ(generateDump(OLDER), RM_STATUS_ERROR_RESPONSE_TIMEOUT) << "the list contains no new dump";
    EXPECT_EQ(countDumpRequests(), 1u);
    for (const std::string refusal : {" 1 0 0", " ff 0 0"}) {
        agent.sendOrder("refuse " + LIST_DUMPS + refusal);
        EXPECT_EQ(generateDump(OLDER), RM_STATUS_OK);
    }
}
