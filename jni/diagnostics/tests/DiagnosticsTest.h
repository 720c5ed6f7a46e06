// The fixture of these natives. Each file has another host, with the same adapters as this one.
#pragma once

#include <gmock/gmock.h>

#include <thread>

#include "RmDiag.h"
#include "platform/testing/CtTest.h"
#include "platform/testing/JavaTest.h"

class DiagnosticsTest : public LoadedJavaTest {
protected:
    // setup: commands for that host.
    explicit DiagnosticsTest(const std::string& network, const std::string& setup = "")
        : agent(startedOnce(network, setup))
    {
        agent.tell("normal");
    }

    static HBA_NAME there(uint16_t kind)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = nameOf(port(kind));
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }
    static Java holding(int value) { return make("GenericInt").set("value", value); }
    static std::string zeros(size_t count) { return std::string(2 * count, '0'); }

    void answer(const std::string& opcode, const std::string& payload) const
    {
        agent.tell(acceptWith(opcode, "000000c9" + payload));
    }
    // The payloads behind their first word, of the requests that the agent has got.
    std::vector<std::string> requests(std::initializer_list<int> opcodes) const
    {
        std::vector<std::string> payloads;
        for (const std::string& request : agent.received())
            if (std::ranges::count(opcodes, loadBe<uint16_t>(request.data() + 8)))
                payloads.push_back(hex(request.substr(108)));
        return payloads;
    }

    template <typename Condition>
    static bool eventually(Condition condition)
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
    static const sim::TestAgent& startedOnce(const std::string& network, const std::string& setup)
    {
        static const sim::TestAgent agent(network, setup);
        return agent;
    }
};
