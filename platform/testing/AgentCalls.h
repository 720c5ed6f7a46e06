// The requests to an agent, for the sweep (Sweep.h). Their command is the opcode.
//
//     sim::AgentCalls refused(agent);                      // each is refused with status 1
//     sim::AgentCalls unknown(agent, "refuse", "1 0 0");   // or any other order of platform/agent/Orders.h
#pragma once

#include "platform/testing/Sweep.h"
#include "platform/testing/TestAgent.h"

namespace sim {

class AgentCalls : public CallSource {
public:
    explicit AgentCalls(const TestAgent& agent, std::string order = "refuse", std::string arguments = "ff 1 1")
        : m_agent(agent), m_order(std::move(order)), m_arguments(std::move(arguments))
    {
    }

    void forget() override { m_agent.tell("forget"); }
    std::vector<Call> calls() const override
    {
        std::vector<Call> calls;
        std::istringstream lines(m_agent.ask("opcodes"));
        for (int opcode; lines >> std::hex >> opcode;)
            calls.push_back({.name = "the agent", .command = opcode});
        return calls;
    }
    void fail(const Call& call, uint32_t skip, bool lasting) override
    {
        m_opcode = (testing::Message() << std::hex << call.command).GetString();
        tell(m_order, m_arguments);
        tell("after", std::to_string(skip));
        if (!lasting)
            tell("times", "1");
    }
    void heal() override { tell("heal", ""); }

private:
    void tell(const std::string& order, const std::string& arguments) const
    {
        m_agent.tell(order + " " + m_opcode + " " + arguments);
    }

    const TestAgent& m_agent;
    const std::string m_order, m_arguments;
    std::string m_opcode;
};

}  // namespace sim
