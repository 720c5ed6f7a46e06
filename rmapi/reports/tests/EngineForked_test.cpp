// CTest runs this file on a simulated host: --scenario small_host.scn --net reports=10.71.0.1,fd71::1
#include <future>

#include "rmapi/reports/tests/ReportTest.h"
#include "simulation/testing/ForkedChild.h"

using ForkedReport = ReportTest;

TEST_F(ForkedReport, IsWrittenWhileParentWritesAnotherReport)
{
    // The remote host makes the report of the parent wait.
    const sim::TestAgent agent("reports=10.71.0.2", NO_SETUP, "two_adapters.scn");
    writeHostList("10.71.0.2 # other\n");

    // The agent delays one reply by three seconds, so the parent is still writing its report when it forks. The child
    // must be able to write a report too.
    agent.delayReplies(opcodes::PORT_LIST, 3000);
    agent.sendOrder("times " + std::string(opcodes::PORT_LIST) + " 1");
    const auto write = [&](const char* name) { return RM_GenerateSANReport(folder.path(name).c_str(), CSV); };
    auto parent = std::async(std::launch::async, write, "parent");
    while (agent.receivedRequests().empty())
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(runInChild([&] { return write("child") == RM_STATUS_OK; }));
    EXPECT_EQ(parent.get(), RM_STATUS_OK);
}
