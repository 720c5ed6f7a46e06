// Fixture for tests of the natives for converged adapters. Only the remote host has such adapters. Their settings,
// which the tests expect, are in simulation/scenarios (the files converged*.tree).
#pragma once

#include <gmock/gmock.h>

#include <map>

#include "common/HexText.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/JavaTest.h"

class CnaTest : public LoadedJavaTest {
protected:
    explicit CnaTest(const std::string& network) : agent(getSharedAgent(network)) { resetAdapters(); }

    // The tested natives return one of these codes if a Java class does not exist, if Java throws an exception, or if a
    // value cannot be read from a Java object.
    static constexpr int BRIDGE_NO_CLASS = 1000, BRIDGE_EXCEPTION = 1002, BRIDGE_NO_OBJECT = 1003;

    // Restores the initial state of the remote adapters, and lets the remote host reply normally again.
    void resetAdapters() const
    {
        agent.replyNormally();
        agent.sendOrder("deliver");
    }

    static Java getValues(const Java& object, std::initializer_list<const char*> names)
    {
        JavaList values;
        for (const char* name : names)
            values.push_back(object[name]);
        return values;
    }

    // Reads the value `name` from each element of a list. Returns a list of these values.
    static Java collectValues(const Java& list, const char* name)
    {
        JavaList values;
        for (const Java& element : list.elements())
            values.push_back(element[name]);
        return values;
    }

    // Removes the last element of a list. `owner` is the object that contains the list.
    static void eraseLastElement(const Java& owner, const char* list)
    {
        JavaList elements = owner[list].elements();
        elements.pop_back();
        owner.set(list, elements);
    }

    // Sets the reply of the remote host to each request with this opcode. A header that reports success replaces the
    // first bytes of `reply`.
    void setAcceptReply(const std::string& opcode, const std::vector<uint8_t>& reply) const
    {
        const std::string header = "020000000a10200080024000";
        agent.sendOrder("reply " + opcode + " " + header + hexText(reply.data(), reply.size()).substr(header.size()));
    }

    // Returns the requests that the remote host has received since the last call, in their order. `titles` contains a
    // title for each opcode. Requests with other opcodes are left out.
    using Titles = std::vector<std::string>;
    Titles takeRequests(const std::map<std::string, std::string>& titles) const
    {
        Titles found;
        for (const sim::Call& call : sim::AgentCalls(agent).calls())
            if (const auto title = titles.find(formatOpcode(call)); title != titles.end())
                found.push_back(title->second);
        forgetReceivedRequests();
        return found;
    }
    void forgetReceivedRequests() const { agent.sendOrder("forget"); }
    static std::string formatOpcode(const sim::Call& request)
    {
        return (testing::Message() << std::hex << request.command).GetString();
    }

    // Lets the remote host refuse each request of the operation in turn. The operation must fail, and succeed when it
    // is repeated without a refusal.
    void expectEachFailureIsReported(const std::function<Java()>& operation) const
    {
        const auto callOperation = [&] { return uint32_t(operation().number()); };
        const auto expectFailureAndRepeat = [&](const sim::Outcome& outcome) {
            EXPECT_NE(outcome.status, RM_STATUS_OK);
            EXPECT_EQ(operation(), RM_STATUS_OK) << "without a refusal, the operation must succeed";
        };
        // The management library ignores failures of requests that read a capability.
        const auto canCauseFailure = [](const sim::Call& request) { return formatOpcode(request) != opcodes::FEATURE; };
        sim::AgentCalls requests(agent);
        sim::testWithEachCallFailing({.prepare = [&] { resetAdapters(); },
                                      .operation = callOperation,
                                      .check = expectFailureAndRepeat,
                                      .sources = {&requests},
                                      .filter = canCauseFailure});
    }

    const sim::TestAgent& agent;
    const HBA_NAME host = agent.host();

private:
    // All tests of a file use the same remote host.
    static const sim::TestAgent& getSharedAgent(const std::string& network)
    {
        static const sim::TestAgent agent(network, "", "converged.scn");
        return agent;
    }
};
