// Fixture for tests of the natives for converged adapters. Only the remote host has such adapters.
#pragma once

#include <gmock/gmock.h>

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

    // Returns the value with this name of each element of a list.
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

    // The remote host replies with these bytes. The first bytes are replaced by a header that accepts the request.
    void setAcceptReply(const std::string& opcode, const std::vector<uint8_t>& reply) const
    {
        const std::string header = "020000000a10200080024000";
        agent.sendOrder("answer " + opcode + " " + header + hexText(reply.data(), reply.size()).substr(header.size()));
    }

    // Returns the opcodes of the requests that the remote host has received since the last call. Other opcodes than
    // those in `opcodes` are left out.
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

    // Runs the operation several times, while the remote host refuses one request after the other. Expects that the
    // operation fails each time, and that it succeeds afterwards.
    void expectEachFailureIsReported(const std::function<Java()>& operation) const
    {
        constexpr int CAPABILITY = 0x200;  // the management library ignores a failure of this request
        sim::AgentCalls requests(agent);
        sim::testWithEachCallFailing({.prepare = [&] { resetAdapters(); },
                                      .operation = [&] { return uint32_t(operation().number()); },
                                      .check =
                                          [&](const sim::Outcome& outcome) {
                                              EXPECT_NE(outcome.status, RM_STATUS_OK);
                                              EXPECT_EQ(operation(), RM_STATUS_OK);
                                          },
                                      .sources = {&requests},
                                      .filter = [](const sim::Call& call) { return call.command != CAPABILITY; }});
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
