// Lets the requests to an agent fail in a sweep, instead of the calls to local adapters (see Sweep.h). Call::command is
// then the opcode of the request.
//
//     sim::AgentCalls refused(agent);                      // the agent refuses a request with status 1
//     sim::AgentCalls unknown(agent, "refuse", "1 0 0");   // the agent does not support the request
//
// The last two arguments are an order for the agent, see simulation/testagent/Orders.h.
#pragma once

#include "simulation/testing/Sweep.h"
#include "simulation/testing/TestAgent.h"

namespace sim {

class AgentCalls : public CallSource {
public:
    explicit AgentCalls(const TestAgent& agent, std::string order = "refuse", std::string arguments = "ff 1 1")
        : m_agent(agent), m_order(std::move(order)), m_arguments(std::move(arguments))
    {
    }

    void clearCalls() override { m_agent.sendOrder("forget"); }
    std::vector<Call> calls() const override
    {
        std::vector<Call> calls;
        std::istringstream lines(m_agent.query("opcodes"));
        for (int opcode; lines >> std::hex >> opcode;)
            calls.push_back({.name = "the agent", .command = opcode});
        return calls;
    }
    void injectFailure(const Call& call, uint32_t skip, bool lasting) override
    {
        m_opcode = (testing::Message() << std::hex << call.command).GetString();
        sendOrder(m_order, m_arguments);
        sendOrder("after", std::to_string(skip));
        if (!lasting)
            sendOrder("times", "1");
    }
    void removeFailure() override { sendOrder("heal", ""); }

private:
    void sendOrder(const std::string& order, const std::string& arguments) const
    {
        m_agent.sendOrder(order + " " + m_opcode + " " + arguments);
    }

    const TestAgent& m_agent;
    const std::string m_order, m_arguments;
    std::string m_opcode;
};

}  // namespace sim
