// What holds for a native that changes something:
//
//     sim::sweepWrite({.write = [&] { return native("JniSetTrunkMode", {HERE, name, 1}); },
//                      .isDone = [&] { return configuredMode() == 1; }});
#pragma once

#include <csignal>
#include <thread>

#include "common/Bytes.h"
#include "simulation/testing/Java.h"
#include "simulation/testing/Sweep.h"
#include "simulation/testing/TestAgent.h"

namespace sim {

inline bool isSetter(const std::string& call)
{
    return call.find(".set") != std::string::npos || call.find(".Set") != std::string::npos;
}

struct WritePlan {
    std::function<void()> prepare = [] { Store::get()->reset(); };
    std::function<Java()> write;
    std::function<bool()> isDone;
};

// For a port of this host. A getter that throws leaves all as it was; an adapter's failure is never success, and the
// write can be repeated after it.
inline void testWriteFailures(const WritePlan& plan)
{
    constexpr size_t ALIKE = 3;
    plan.prepare();
    const Java last = FrontEnd::runWithEachCallFailing(plan.write, [&](const std::string& call, const Java& result) {
        EXPECT_EQ(result, 1002) << call;
        EXPECT_EQ(plan.isDone(), isSetter(call)) << call;
        if (isSetter(call))
            plan.prepare();
    });
    EXPECT_EQ(last, 0);
    EXPECT_TRUE(plan.isDone());

    testWithEachCallFailing({.prepare = plan.prepare,
                             .operation = [&] { return uint32_t(plan.write().number()); },
                             .check =
                                 [&](const Outcome& outcome) {
                                     if (outcome.status != 0)
                                         plan.write();
                                     EXPECT_TRUE(plan.isDone()) << "after " << outcome.status;
                                 },
                             .sampleAbove = ALIKE});
}

// For a port of another host, whose agent the native asks this. Nothing is sent after a getter that throws, and a
// refusal is not success. Returns the request.
inline std::string testRequestFailures(const TestAgent& agent, const std::string& opcode,
                                       const std::function<Java()>& write)
{
    agent.sendOrder("normal");
    agent.sendOrder("refuse " + opcode + " ff 40 40");
    const Java refused = FrontEnd::runWithEachCallFailing(write, [&](const std::string& call, const Java& result) {
        EXPECT_EQ(result, 1002) << call;
        EXPECT_EQ(agent.receivedRequests().empty(), !isSetter(call)) << call;
        agent.sendOrder("forget");
    });
    EXPECT_GT(refused.number(), 0);
    EXPECT_LT(refused.number(), 1000);
    const std::vector<std::string> requests = agent.receivedRequests();
    agent.sendOrder("normal");
    for (const std::string& request : requests)
        if (loadBe<uint16_t>(&request[8]) == std::stoi(opcode, nullptr, 16))
            return request;
    ADD_FAILURE() << "the agent was not asked " << opcode;
    return {};
}

// Runs the write in a new process, which gets SIGTERM during the delay of the first such call to an adapter, and has to
// end with status 0. That process goes through the test up to here on its own.
inline void expectCleanExitOnSigterm(Fault call, const std::function<void()>& write)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a child with a VM is made by starting the program anew
    const auto interrupt = [&] {
        using namespace std::chrono_literals;
        call.takesEffect = true;
        injectFault(call);
        resetCallCounts();
        std::thread(write).detach();
        while (callCount(call.board, call.call, call.command) == 0)
            std::this_thread::sleep_for(1ms);
        raise(SIGTERM);
        for (;;)
            pause();
    };
    EXPECT_EXIT(interrupt(), testing::ExitedWithCode(0), "");
}

}  // namespace sim
