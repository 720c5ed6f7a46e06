// run: simhost --speed 5 --scenario none --net remotecallers=10.84.0.1
// Many threads ask agents that fall silent, lose connections and start anew.
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "RmStorage.h"
#include "common/AttributeList.h"
#include "common/CallList.h"
#include "simulation/testing/CtTest.h"

struct RemotePort {
    HBA_NAME host, name;

    RM_STATUS ask() const
    {
        alignas(RM_AttributeBlock) uint8_t block[4096];
        uint32_t size = sizeof block;
        const RM_STATUS status = RM_GetPortAttributes(host, name, reinterpret_cast<RM_AttributeBlock*>(block), &size);
        EXPECT_TRUE(status != 0 || AttributeValues(block, size).name(PortWWN) == name) << "another caller's reply";
        return status;
    }
};

static std::vector<RemotePort> portsOf(const sim::TestAgent& agent)
{
    std::vector<RemotePort> ports;
    for (const HBA_NAME host : {agent.host(), agent.plainHost()}) {
        CallList<RM_NodeAddrList, HBA_NAME> names(16);
        EXPECT_EQ(RM_GetAllNodeAddr(host, names.PrepareList()), 0u);
        for (const HBA_NAME& name : names.GetEntries())
            ports.push_back({host, name});
    }
    return ports;
}

TEST(RemoteCallers, GetTheirOwnReplyOrAStatusAndLeaveNoConnectionBehind)
{
    constexpr size_t CALLERS = 40;
    ASSERT_EQ(RM_InitLib(), 0u);
    sim::TestAgent agent("remotecallers=10.84.0.2", "", "ten_ports.scn");
    const std::vector<RemotePort> ports = portsOf(agent);
    ASSERT_EQ(ports.size(), 20u);
    std::atomic<bool> ends = false;
    std::atomic<int> answers = 0;
    std::vector<std::jthread> callers;
    for (size_t i = 0; i < CALLERS; ++i)
        callers.emplace_back([&, i] {
            for (size_t call = i; !ends; call += 7) {
                const RM_STATUS status = ports[call % ports.size()].ask();
                EXPECT_THAT(status, testing::AnyOf(0u, 1u, 301u, 302u, 303u, 304u));
                answers += status == 0;
            }
        });
    const auto during = [&](std::initializer_list<const char*> orders) {
        for (const char* order : orders)
            agent.sendOrder(order);
        for (const int before = answers; answers < before + 40;)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
    };
    during({"silent 103", "times 103 10"});
    during({"late 103 40000", "times 103 10"});
    for (const char* order : {"cut 0", "cut 20", "cut 200"})  // the other port still answers
        during({order});
    agent.restart();
    during({});
    ends = true;
    callers.clear();
    for (const RemotePort& port : ports) {
        port.ask();  // its connection may have been lost since
        EXPECT_EQ(port.ask(), 0u);
    }
    EXPECT_LE(countOpenSockets(), 16);
    RM_ExitLib();
    EXPECT_EQ(countOpenSockets(), 0);
}
