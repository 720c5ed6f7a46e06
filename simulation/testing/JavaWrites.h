// Tests how native methods that change something handle failures. The functions call the native method many times, and
// each time a different call to Java, an adapter or an agent fails. Only expectCleanExitOnSigterm() interrupts the
// native method instead.
//
//     sim::testWriteFailures({.write = [&] { return callNative("JniSetTrunkMode", {LOCAL_HOST, name, 1}); },
//                             .isDone = [&] { return configuredMode() == 1; }});
#pragma once

#include <csignal>
#include <thread>

#include "common/Bytes.h"
#include "simulation/testing/Java.h"
#include "simulation/testing/Sweep.h"
#include "simulation/testing/TestAgent.h"

namespace sim {

// Status codes from 1000 on report problems between a native method and Java, see BridgeStatus in
// jni/support/JniSupport.h.
constexpr int FIRST_JNI_STATUS = 1000, JAVA_EXCEPTION = 1002;

inline bool isSetter(const std::string& call)
{
    return call.find(".set") != std::string::npos || call.find(".Set") != std::string::npos;
}

struct WritePlan {
    // Restores the initial state of the adapters, and so undoes the change that `write` has made.
    std::function<void()> prepare = [] { Store::get()->restoreInitialState(); };
    std::function<Java()> write;   // calls the native method, and returns its result
    std::function<bool()> isDone;  // returns whether the change has been made
};

// Tests a native method that changes a local port:
// - If a Java getter throws an exception, the native method must not make the change.
// - If a call to the adapter fails, the native method must make the change, or report a failure. After a failure, its
//   next call must make the change.
inline void testWriteFailures(const WritePlan& plan)
{
    plan.prepare();
    // The native method makes the change after it has called all getters, and before it calls a setter.
    const auto checkJavaFailure = [&](const std::string& call, const Java& result) {
        const bool mustBeDone = isSetter(call);
        EXPECT_EQ(result, JAVA_EXCEPTION) << call;
        EXPECT_EQ(plan.isDone(), mustBeDone) << call;
        if (mustBeDone)
            plan.prepare();  // undoes the change
    };
    const Java unfailedResult = FrontEnd::repeatWithEachJavaCallFailing(plan.write, checkJavaFailure);
    EXPECT_EQ(unfailedResult, RM_STATUS_OK);
    EXPECT_TRUE(plan.isDone());

    const auto checkAdapterFailure = [&](const Outcome& outcome) {
        const bool hasFailed = outcome.status != RM_STATUS_OK;
        if (hasFailed)
            plan.write();
        EXPECT_TRUE(plan.isDone()) << "the native has returned " << outcome.status
                                   << (hasFailed ? ", so the next call must make the change"
                                                 : ", so it must have made the change");
    };
    // Saves time: if the native method repeats a call more than three times, only three of these calls fail.
    constexpr size_t MAX_SIMILAR_CALLS = 3;
    testWithEachCallFailing({.prepare = plan.prepare,
                             .operation = [&] { return uint32_t(plan.write().number()); },
                             .check = checkAdapterFailure,
                             .maxSimilarCalls = MAX_SIMILAR_CALLS});
}

// Tests a native method that sends a request to an agent. If a getter throws an exception, the native method must send
// nothing. If the agent refuses the request, the native method must return the agent's status. Returns the request.
inline std::string testRequestFailures(const TestAgent& agent, const std::string& opcode,
                                       const std::function<Java()>& write)
{
    // The order "refuse" needs the reason, the explanation and the vendor code of the refusal.
    const std::string vendorSpecificRefusal = "ff 40 40";
    agent.replyNormally();
    agent.sendOrder("refuse " + opcode + " " + vendorSpecificRefusal);
    const Java resultWithoutException =
        FrontEnd::repeatWithEachJavaCallFailing(write, [&](const std::string& call, const Java& result) {
            EXPECT_EQ(result, JAVA_EXCEPTION) << call;
            // The native method calls getters before it sends the request, and setters afterwards.
            const bool hasSentRequest = !agent.receivedRequests().empty();
            EXPECT_EQ(hasSentRequest, isSetter(call)) << call;
            agent.sendOrder("forget");
        });
    // In the last run, no call into Java fails. The result must then be a status of the agent, and not of the bridge
    // to Java.
    EXPECT_GT(resultWithoutException.number(), 0);
    EXPECT_LT(resultWithoutException.number(), FIRST_JNI_STATUS);
    const std::vector<std::string> requests = agent.receivedRequests();
    agent.replyNormally();
    constexpr size_t OPCODE_OFFSET = 8;
    for (const std::string& request : requests)
        if (loadBe<uint16_t>(&request[OPCODE_OFFSET]) == std::stoi(opcode, nullptr, 16))
            return request;
    ADD_FAILURE() << "the agent has not received a request " << opcode;
    return {};
}

// Tests that a process ends with exit status 0 if it receives SIGTERM during `call`, which must have a delay. `write`
// makes this call to the adapter.
//
// `write` runs in a new process, which first repeats the test up to the call of this function.
inline void expectCleanExitOnSigterm(Fault call, const std::function<void()>& write)
{
    // With this setting, GoogleTest starts the test program again instead of forking it. This is necessary because a
    // forked child cannot use the Java VM.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto interrupt = [&] {
        using namespace std::chrono_literals;
        call.callTakesEffect = true;  // after its delay, the call succeeds
        injectFault(call);
        resetCallCounts();
        std::thread(write).detach();
        while (callCount(call.board, call.call, call.command) == 0)  // counts the call when it begins
            std::this_thread::sleep_for(1ms);
        raise(SIGTERM);
        for (;;)
            pause();
    };
    EXPECT_EXIT(interrupt(), testing::ExitedWithCode(0), "");
}

}  // namespace sim
