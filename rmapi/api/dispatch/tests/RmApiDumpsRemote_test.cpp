// CTest runs this file on a simulated host: --scenario none --net rm-dumps-there=10.62.2.1 --clock-speed 20
#include <gmock/gmock.h>

#include <iterator>
#include <sstream>
#include <thread>

#include "RmDiag.h"
#include "simulation/testing/CtTest.h"

// Tests dumps of remote ports that take longer than the request waits for its reply. The library then looks for a new
// file in the list of dumps.
class LongRemoteDump : public CtTest {
protected:
    static HBA_NAME remotePort(uint8_t board) { return {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, board}}; }
    RM_STATUS generateDump(uint8_t board) const { return RM_GenerateDump(agent.host(), remotePort(board)); }
    size_t countDumpRequests() const
    {
        std::istringstream receivedOpcodes(agent.query("opcodes"));
        return size_t(std::count(std::istream_iterator<std::string>(receivedOpcodes), {}, opcodes::GENERATE_DUMP));
    }
    struct ListRequests {
        int skipped, affected;
    };

    // Limits an order of refuse() or carryOutWithoutReply() for the list of dumps. The agent replies normally to the
    // first `skipped` requests, and carries out the order for the next `affected` requests.
    void limitPreviousOrderToListRequests(const ListRequests& requests) const
    {
        agent.sendOrder(std::string("after ") + opcodes::DUMP_FILE_NAMES + " " + std::to_string(requests.skipped));
        agent.sendOrder(std::string("times ") + opcodes::DUMP_FILE_NAMES + " " + std::to_string(requests.affected));
    }

    // The board numbers of some ports of the remote host. They belong to an SLI-3 adapter, two converged adapters, and
    // three SLI-4 adapters. The last of these adapters has no serial number.
    static constexpr uint8_t SLI3_PORT = 1, FIRST_FCOE_PORT = 9, SECOND_FCOE_PORT = 10, SLI4_PORT = 11,
                             OTHER_SLI4_PORT = 13, PORT_WITHOUT_SERIAL = 16;
    const sim::TestAgent agent{"rm-dumps-there=10.62.2.2", "", "second_host.scn"};
};

TEST_F(LongRemoteDump, SucceedsWhenNewFileIsListed)
{
    // Each of these ports creates its dump, but the reply of the agent is lost. The library then finds the new file.
    for (const uint8_t board : {SLI3_PORT, FIRST_FCOE_PORT, SLI4_PORT, SECOND_FCOE_PORT, PORT_WITHOUT_SERIAL}) {
        agent.replyNormally();
        agent.carryOutWithoutReply(opcodes::GENERATE_DUMP);
        EXPECT_EQ(generateDump(board), RM_STATUS_OK) << "board " << int(board);
    }

    // The host has no dump directory before its first dump. So the agent refuses the first request for the list of
    // dumps.
    agent.replyNormally();
    agent.refuse(opcodes::DUMP_FILE_NAMES, RM_STATUS_ERROR_FILE_NOT_FOUND);
    limitPreviousOrderToListRequests({.skipped = 0, .affected = 1});
    agent.carryOutWithoutReply(opcodes::GENERATE_DUMP);
    EXPECT_EQ(generateDump(OTHER_SLI4_PORT), RM_STATUS_OK);

    // To read the list of dumps, the library sends two requests: for the number of files, and for their names. It reads
    // the list before and after the dump. The two replies before the dump arrive, and the next reply is lost.
    agent.replyNormally();
    agent.carryOutWithoutReply(opcodes::DUMP_FILE_NAMES);
    limitPreviousOrderToListRequests({.skipped = 2, .affected = 1});
    agent.carryOutWithoutReply(opcodes::GENERATE_DUMP);
    EXPECT_EQ(generateDump(OTHER_SLI4_PORT), RM_STATUS_OK);

    // Again, the two replies before the dump are normal. The next two replies contain a number of files, but no names.
    agent.replyNormally();
    const std::string unusedWord = "000000c9", namesInThisReply = "00000000", allNames = "00000001";
    const std::string listWithoutNames = unusedWord + namesInThisReply + allNames;
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::DUMP_FILE_NAMES, listWithoutNames));
    limitPreviousOrderToListRequests({.skipped = 2, .affected = 2});
    agent.carryOutWithoutReply(opcodes::GENERATE_DUMP);
    EXPECT_EQ(generateDump(OTHER_SLI4_PORT), RM_STATUS_OK);
}

TEST_F(LongRemoteDump, FailsIfOlderFilesAreNotKnown)
{
    // Before the second dump, both attempts to read the list of dumps fail. So the library cannot know whether a file
    // that it finds later is new.
    ASSERT_EQ(generateDump(SLI4_PORT), RM_STATUS_OK);
    agent.replyNormally();
    agent.carryOutWithoutReply(opcodes::DUMP_FILE_NAMES);
    limitPreviousOrderToListRequests({.skipped = 0, .affected = 2});
    agent.carryOutWithoutReply(opcodes::GENERATE_DUMP);
    EXPECT_EQ(generateDump(SLI4_PORT), RM_STATUS_ERROR_OOB_TIMEOUT);
}

TEST_F(LongRemoteDump, FailsIfOnlyOtherPortsHaveNewFiles)
{
    // The port already has a dump.
    ASSERT_EQ(generateDump(SLI4_PORT), RM_STATUS_OK);
    agent.replyNormally();

    // The adapter fails to create the next dump, and the agent does not reply to the request for it.
    const std::string allCalls = "times=0";  // each call fails, and not only the first one
    agent.sendOrder("adapterctl fail KDL_SetDumpEnv " + allCalls + " result=4 board=" + std::to_string(SLI4_PORT));
    agent.sendOrder(std::string("silent ") + opcodes::GENERATE_DUMP + " " + formatHex(remotePort(SLI4_PORT)));
    // The agent also does not reply to the first request for the list of dumps.
    agent.carryOutWithoutReply(opcodes::DUMP_FILE_NAMES);
    limitPreviousOrderToListRequests({.skipped = 0, .affected = 1});

    // While the library waits for the dump, two other ports create dumps. The library must not mistake their files for
    // the missing dump.
    std::jthread otherDumps([&] {
        while (countDumpRequests() == 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        EXPECT_EQ(generateDump(SLI3_PORT), RM_STATUS_OK);
        EXPECT_EQ(generateDump(OTHER_SLI4_PORT), RM_STATUS_OK);
    });
    EXPECT_EQ(generateDump(SLI4_PORT), RM_STATUS_ERROR_OOB_TIMEOUT);
}

TEST_F(LongRemoteDump, SucceedsWithoutNewFileIfHostCannotListDumps)
{
    // The request for the dump ends with a timeout. So the library looks for a new file in the list of dumps. The list
    // contains no new file, so the dump has failed.
    agent.replyNormally();
    agent.refuse(opcodes::GENERATE_DUMP, RM_STATUS_ERROR_RESPONSE_TIMEOUT);
    EXPECT_EQ(generateDump(SLI3_PORT), RM_STATUS_ERROR_RESPONSE_TIMEOUT);
    EXPECT_EQ(countDumpRequests(), 1u) << "the request must not be repeated";

    // Now the agent also refuses to list its dumps. Then the dump counts as successful when the adapter replies again.
    // Each refusal consists of a reason, an explanation and a status code.
    const std::string unknownRequest = " 1 0 0", refusalWithoutStatus = " ff 0 0";
    for (const std::string& refusal : {unknownRequest, refusalWithoutStatus}) {
        agent.sendOrder(std::string("refuse ") + opcodes::DUMP_FILE_NAMES + refusal);
        EXPECT_EQ(generateDump(SLI3_PORT), RM_STATUS_OK) << "refusal" << refusal;
    }
}
