// The fixture of tests of the natives for converged adapters. These stand on another host.
#pragma once

#include <gmock/gmock.h>

#include "common/HexText.h"
#include "platform/testing/AgentCalls.h"
#include "platform/testing/ConvergedNames.h"
#include "platform/testing/JavaTest.h"

class CnaTest : public LoadedJavaTest {
protected:
    explicit CnaTest(const std::string& network) : agent(startedOnce(network)) { deliver(); }

    void deliver() const
    {
        agent.tell("normal");
        agent.tell("deliver");
    }

    static Java valuesOf(const Java& object, std::initializer_list<const char*> names)
    {
        JavaList values;
        for (const char* name : names)
            values.push_back(object[name]);
        return values;
    }

    // A value of each element of a list.
    static Java column(const Java& list, const char* name)
    {
        JavaList values;
        for (const Java& element : list.elements())
            values.push_back(element[name]);
        return values;
    }

    // The list that an object holds loses its last element.
    static void shorten(const Java& owner, const char* list)
    {
        JavaList elements = owner[list].elements();
        elements.pop_back();
        owner.set(list, elements);
    }

    // The agent answers with these bytes, whose header says here that it accepts.
    void acceptWith(const std::string& opcode, const std::vector<uint8_t>& reply) const
    {
        const std::string head = "020000000a10200080024000";
        agent.tell("answer " + opcode + " " + head + hexText(reply.data(), reply.size()).substr(head.size()));
    }

    // Of the requests that the agent has received since the last call of this, the opcodes that are among these.
    std::vector<int> takeRequests(std::initializer_list<int> opcodes) const
    {
        sim::AgentCalls requests(agent);
        std::vector<int> found;
        for (const sim::Call& call : requests.calls())
            if (std::ranges::count(opcodes, call.command))
                found.push_back(call.command);
        requests.forget();
        return found;
    }

    // Each request of the operation is refused in turn; that is its result, and afterwards it can be done.
    void expectEachRefusalIsTold(const std::function<Java()>& operation) const
    {
        constexpr int CAPABILITY = 0x200;  // the library does without the answer
        sim::AgentCalls requests(agent);
        sim::sweep({.prepare = [&] { deliver(); },
                    .operation = [&] { return uint32_t(operation().number()); },
                    .check =
                        [&](const sim::Outcome& outcome) {
                            EXPECT_NE(outcome.status, 0u);
                            EXPECT_EQ(operation(), 0);
                        },
                    .sources = {&requests},
                    .only = [](const sim::Call& call) { return call.command != CAPABILITY; }});
    }

    const sim::TestAgent& agent;
    const HBA_NAME host = agent.host();

private:
    // The tests of a file share it.
    static const sim::TestAgent& startedOnce(const std::string& network)
    {
        static const sim::TestAgent agent(network, "", "converged.scn");
        return agent;
    }
};
