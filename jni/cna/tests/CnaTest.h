// The fixture of tests of the natives for converged adapters. These stand on another host.
#pragma once

#include <gmock/gmock.h>

#include "common/HexText.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/JavaTest.h"

class CnaTest : public LoadedJavaTest {
protected:
    explicit CnaTest(const std::string& network) : agent(getSharedAgent(network)) { resetAdapters(); }

    void resetAdapters() const
    {
        agent.sendOrder("normal");
        agent.sendOrder("deliver");
    }

    static Java getValues(const Java& object, std::initializer_list<const char*> names)
    {
        JavaList values;
        for (const char* name : names)
            values.push_back(object[name]);
        return values;
    }

    // A value of each element of a list.
    static Java collectValues(const Java& list, const char* name)
    {
        JavaList values;
        for (const Java& element : list.elements())
            values.push_back(element[name]);
        return values;
    }

    // The list that an object holds loses its last element.
    static void eraseLastElement(const Java& owner, const char* list)
    {
        JavaList elements = owner[list].elements();
        elements.pop_back();
        owner.set(list, elements);
    }

    // The agent answers with these bytes, whose header says here that it accepts.
    void setAcceptReply(const std::string& opcode, const std::vector<uint8_t>& reply) const
    {
        const std::string head = "020000000a10200080024000";
        agent.sendOrder("answer " + opcode + " " + head + hexText(reply.data(), reply.size()).substr(head.size()));
    }

    // Of the requests that the agent has received since the last call of this, the opcodes that are among these.
    std::vector<int> takeRequestOpcodes(std::initializer_list<int> opcodes) const
    {
        sim::AgentCalls requests(agent);
        std::vector<int> found;
        for (const sim::Call& call : requests.calls())
            if (std::ranges::count(opcodes, call.command))
                found.push_back(call.command);
        requests.clearCalls();
        return found;
    }

    // Each request of the operation is refused in turn; that is its result, and afterwards it can be done.
    void expectEachFailureIsReported(const std::function<Java()>& operation) const
    {
        constexpr int CAPABILITY = 0x200;  // the library does without the answer
        sim::AgentCalls requests(agent);
        sim::testWithEachCallFailing({.prepare = [&] { resetAdapters(); },
                                      .operation = [&] { return uint32_t(operation().number()); },
                                      .check =
                                          [&](const sim::Outcome& outcome) {
                                              EXPECT_NE(outcome.status, 0u);
                                              EXPECT_EQ(operation(), 0);
                                          },
                                      .sources = {&requests},
                                      .filter = [](const sim::Call& call) { return call.command != CAPABILITY; }});
    }

    const sim::TestAgent& agent;
    const HBA_NAME host = agent.host();

private:
    // The tests of a file share it.
    static const sim::TestAgent& getSharedAgent(const std::string& network)
    {
        static const sim::TestAgent agent(network, "", "converged.scn");
        return agent;
    }
};
