// run: simhost --net jni-machines=10.91.0.1
#include "simulation/testing/CtTest.h"
#include "simulation/testing/JavaTest.h"

namespace {

constexpr HBA_NAME THERE = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // of the second host, its board 8

class Machines : public LoadedJavaTest {
protected:
    Machines() { agent.sendOrder("normal"); }

    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent(
            "jni-machines=10.91.0.2", "adapterctl set 8 virtual-machines 120; adapterctl set 8 virtual-machine-unit 1");
        return agent;
    }
    static Java portOfMachine(uint8_t machine)
    {
        return createObject("VportInfo")
            .set("physicalPortWWN", THERE)
            .set("portWWN", HBA_NAME{{0x28, 0, 0, 0, 0, 0, machine}});
    }

    const sim::TestAgent& agent = startedOnce();
    const HBA_NAME host = agent.host();
};

}  // namespace

TEST_F(Machines, TheirHostGoesToAHolderThatTakesIt)
{
    const Java holder = createObject("VMHostInfoHolder");
    ASSERT_EQ(callNative("JniGetVMHostInfo", {host, THERE, holder}), 0);
    const Java info = holder["hostInfo"];
    EXPECT_EQ((JavaList{info["firstText"], info["secondText"], info["thirdText"], info["number"]}),
              (JavaList{"hypervisor", "Simulated", "7.0", 120}));
    EXPECT_EQ(callNative("JniGetVMHostInfo", {host, THERE, createObject("GenericInt")}), 0);
    EXPECT_EQ(callNative("JniGetVMHostInfo", {host, THERE, nullptr}), 0);
}

TEST_F(Machines, AreListedAndDescribed)
{
    const Java list = createObject("ArrayList"), info = createObject("VMInfo");
    ASSERT_EQ(callNative("JniGetVMachineList", {host, THERE, list}), 0);
    ASSERT_EQ(list.size(), 120);
    EXPECT_EQ(list[0], "vm0");
    EXPECT_EQ(list[119], "vm119");

    ASSERT_EQ(callNative("JniGetVMachineInfo", {host, THERE, "vm119", info}), 0);
    EXPECT_EQ(info.lastArguments("setVMInfo"), (JavaList{219, nullptr, "vm119", 120 * 1024, 5, "Guest"}));
    EXPECT_EQ(callNative("JniGetVMachineInfo", {host, THERE, std::string(300, 'x'), info}), 72);
    EXPECT_EQ(agent.receivedRequests().back().substr(104 + 16, 256), std::string(255, 'x') + '\0');

    failCall("setVMInfo");
    EXPECT_THROW(callNative("JniGetVMachineInfo", {host, THERE, "vm1", info}), std::runtime_error);
    failCall("setVMInfo");
    EXPECT_THROW(callNative("JniGetVMachineInfoFromVPort", {host, THERE, portOfMachine(1), info}), std::runtime_error);
}

TEST_F(Machines, AllTheirVirtualPortsAreListed)
{
    const Java list = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetVPortListFromVM", {host, THERE, "vm100", list}), 0);
    ASSERT_EQ(list.size(), 101);
    EXPECT_EQ(list[100]["proxyAddress"], host);
    EXPECT_EQ(list[100]["portWWN"], (HBA_NAME{{0x28, 0, 0, 0, 0, 0, 100, 100}}));
    EXPECT_EQ(list[100]["nodeWWN"], (HBA_NAME{{0x29}}));

    const Java filledUp = createObject("ArrayList");
    agent.sendOrder(formatAcceptOrder("206", "000000c9 00000000 00000001 28" + std::string(2 * 95, '0')));
    ASSERT_EQ(callNative("JniGetVPortListFromVM", {host, THERE, "vm2", filledUp}), 0);
    EXPECT_EQ(filledUp.size(), 1);
}

TEST_F(Machines, AVirtualPortLeadsToItsMachine)
{
    const Java info = createObject("VMInfo");
    EXPECT_EQ(callNative("JniGetVMachineFromVPort", {host, THERE, portOfMachine(7)}), "vm7");
    EXPECT_EQ(agent.receivedRequests().back().substr(104 + 16, 8), parseHex(formatHex(THERE)));
    EXPECT_EQ(callNative("JniGetVMachineInfoFromVPort", {host, THERE, portOfMachine(7), info}), 0);
    EXPECT_EQ(info["firstText"], "vm7");
    EXPECT_EQ(callNative("JniGetVMachineFromVPort", {host, THERE, portOfMachine(200)}), nullptr);
    EXPECT_EQ(callNative("JniGetVMachineInfoFromVPort", {host, THERE, portOfMachine(200), info}), 1);
    EXPECT_EQ(callNative("JniGetVMachineList", {LOCAL_HOST, wwpnOf(port(0xE200)), createObject("ArrayList")}), 2);
}

TEST_F(Machines, APortWithMoreVirtualOnesThanTheFirstRoomIsAskedAgain)
{
    const Java count = createObject("GenericInt");
    agent.sendOrder("refuse 1d7 16 0 0 112 12c");
    agent.sendOrder("times 1d7 1");
    ASSERT_EQ(callNative("JniGetVportCount", {host, THERE, count}), 0);
    const auto requests = agent.receivedRequests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(formatHex(requests[0].substr(104 + 24, 4) + requests[1].substr(104 + 24, 4)), "000001000000012c");
}
