// The fixture of these natives. Each file has another host, with the same adapters as this one.
#pragma once

#include <gmock/gmock.h>

#include <thread>

#include "RmDiag.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/JavaTest.h"

class DiagnosticsTest : public LoadedJavaTest {
protected:
    // setup: commands for that host.
    explicit DiagnosticsTest(const std::string& network, const std::string& setup = "")
        : agent(getSharedAgent(network, setup))
    {
        agent.sendOrder("normal");
    }

    static HBA_NAME remoteWwpnOf(uint16_t kind)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(port(kind));
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }
    static Java createIntHolder(int value) { return createObject("GenericInt").set("value", value); }
    static std::string formatZeroBytes(size_t count) { return std::string(2 * count, '0'); }

    void setReply(const std::string& opcode, const std::string& payload) const
    {
        agent.sendOrder(formatAcceptOrder(opcode, "000000c9" + payload));
    }
    // The payloads behind their first word, of the requests that the agent has got.
    std::vector<std::string> getRequestPayloads(std::initializer_list<int> opcodes) const
    {
        std::vector<std::string> payloads;
        for (const std::string& request : agent.receivedRequests())
            if (std::ranges::count(opcodes, loadBe<uint16_t>(request.data() + 8)))
                payloads.push_back(formatHex(request.substr(108)));
        return payloads;
    }

    template <typename Condition>
    static bool waitUntil(Condition condition)
    {
        for (int look = 0; look < 30'000; ++look) {
            if (condition())
                return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        return false;
    }

    const sim::TestAgent& agent;
    const HBA_NAME host = agent.host();

private:
    static const sim::TestAgent& getSharedAgent(const std::string& network, const std::string& setup)
    {
        static const sim::TestAgent agent(network, setup);
        return agent;
    }
};
