// Starts the test agent on another simulated host, and sends orders to it (see simulation/testagent/Orders.h). In
// CMake, the test program must depend on testagent.
//
//     // CTest runs this file on a simulated host: --net lab=10.1.0.1
//     sim::TestAgent agent("lab=10.1.0.2");
//     agent.refuse(opcodes::SET_DRIVER_PARAMETER, RM_STATUS_ERROR_INVALID_HANDLE);
#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <cstring>
#include <optional>
#include <sstream>

#include "RmHost.h"
#include "common/Files.h"
#include "simulation/simhost/Host.h"
#include "simulation/testagent/Agent.h"
#include "simulation/testing/AdditionalHost.h"
#include "simulation/testing/Opcodes.h"

namespace sim {

class TestAgent {
public:
    // The shell of the new host runs the commands in setup before the agent starts, for example "adapterctl set 8
    // virtual-functions 3".
    explicit TestAgent(const std::string& network, const std::string& setup = "",
                       const std::string& scenario = "second_host.scn")
        : m_network(network), m_setup(setup), m_scenario(scenario)
    {
        start();
    }

    // Ends the host with its agent, and starts both again.
    void restart()
    {
        stop();
        start();
    }
    void stop() { m_host.reset(); }

    // Returns the name by which calls of the API identify the host. The orders "cut" and "announce" only work on the
    // TCP port agent::PLAIN_PORT.
    HBA_NAME host(uint16_t port = agent::TRANSPORT_PORT) const
    {
        HBA_NAME host{{HOST_OUT_OF_BAND}};
        memcpy(host.wwn + 2, &port, sizeof port);
        inet_pton(AF_INET, ipv4().c_str(), host.wwn + 4);
        return host;
    }
    HBA_NAME plainHost() const { return host(agent::PLAIN_PORT); }
    RM_IP_INFO address() const
    {
        RM_IP_INFO info{};
        inet_pton(AF_INET, ipv4().c_str(), info.address);
        return info;
    }

    void sendOrder(const std::string& order) const { EXPECT_EQ(query(order), "ok") << order; }
    std::string query(const std::string& order) const  // returns the agent's reply
    {
        const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in agent{};
        agent.sin_family = AF_INET;
        agent.sin_port = htons(agent::CONTROL_PORT);
        inet_pton(AF_INET, ipv4().c_str(), &agent.sin_addr);
        if (connect(socket.get(), reinterpret_cast<sockaddr*>(&agent), sizeof agent) != 0)
            return "no agent";
        (void)!send(socket.get(), order.data(), order.size(), MSG_NOSIGNAL);  // after a failure, the reply is empty
        shutdown(socket.get(), SHUT_WR);
        std::string reply;
        char buffer[4096];
        for (ssize_t size; (size = recv(socket.get(), buffer, sizeof buffer, 0)) > 0;)
            reply.append(buffer, size_t(size));
        return reply;
    }

    // These functions change the replies to all requests with this opcode, until the test calls replyNormallyTo() or
    // replyNormally(). Most functions of the API return the vendor code of a refused request.
    void refuse(const std::string& opcode, uint32_t vendorCode) const
    {
        std::ostringstream order;
        order << "refuse " << opcode << " ff 0 " << std::hex << vendorCode;
        sendOrder(order.str());
    }
    void carryOutWithoutReply(const std::string& opcode) const { sendOrder("silent " + opcode); }
    void delayReplies(const std::string& opcode, int milliseconds) const
    {
        sendOrder("late " + opcode + ' ' + std::to_string(milliseconds));
    }
    void replyNormallyTo(const std::string& opcode) const { sendOrder("heal " + opcode); }

    // Cancels all orders, and clears the lists of received requests. Changes to the simulated adapters remain.
    void replyNormally() const { sendOrder("normal"); }

    // Returns the bytes of all requests since the last order "normal" or "forget".
    std::vector<std::string> receivedRequests() const
    {
        std::vector<std::string> requests;
        std::istringstream lines(query("received"));
        for (std::string line; std::getline(lines, line);)
            requests.push_back(parseHex(line));
        return requests;
    }

private:
    void start()
    {
        int ready[2];
        ASSERT_EQ(pipe(ready), 0);
        const std::string command = std::string("PATH=") + sim::BUILD_DIR + "/bin:$PATH\n" + m_setup +
                                    "\nexec testagent " + std::to_string(ready[1]);
        m_host.emplace(
            std::vector<std::string>{"--net", m_network, "--scenario", m_scenario, "--", "sh", "-c", command});
        close(ready[1]);
        char byte;
        EXPECT_EQ(read(ready[0], &byte, 1), 1) << "the agent did not start";
        close(ready[0]);
    }

    std::string ipv4() const
    {
        const size_t begin = m_network.find('=') + 1;
        return m_network.substr(begin, m_network.find(',') - begin);
    }

    static std::string parseHex(const std::string& hex)
    {
        std::string bytes;
        for (size_t i = 0; i < hex.size(); i += 2)
            bytes += char(std::stoi(hex.substr(i, 2), nullptr, 16));
        return bytes;
    }

    const std::string m_network, m_setup, m_scenario;
    std::optional<AdditionalHost> m_host;
};

}  // namespace sim
