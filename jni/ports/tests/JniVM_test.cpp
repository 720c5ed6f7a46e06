// run: simhost --net jni-machines=10.91.0.1
#include "platform/testing/CtTest.h"
#include "platform/testing/JavaTest.h"

namespace {

constexpr HBA_NAME THERE = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // of the second host, its board 8

class Machines : public LoadedJavaTest {
protected:
    Machines() { agent.tell("normal"); }

    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent(
            "jni-machines=10.91.0.2", "adapterctl set 8 virtual-machines 120; adapterctl set 8 virtual-machine-unit 1");
        return agent;
    }
    static Java portOfMachine(uint8_t machine)
    {
        return make("VportInfo").set("physicalPortWWN", THERE).set("portWWN", HBA_NAME{{0x28, 0, 0, 0, 0, 0, machine}});
    }

    const sim::TestAgent& agent = startedOnce();
    const HBA_NAME host = agent.host();
};

}  // namespace

TEST_F(Machines, TheirHostGoesToAHolderThatTakesIt)
{
    const Java holder = make("VMHostInfoHolder");
    ASSERT_EQ(native("JniGetVMHostInfo", {host, THERE, holder}), 0);
    const Java info = holder["hostInfo"];
    EXPECT_EQ((JavaList{info["firstText"], info["secondText"], info["thirdText"], info["number"]}),
              (JavaList{"hypervisor", "Simulated", "7.0", 120}));
    EXPECT_EQ(native("JniGetVMHostInfo", {host, THERE, make("GenericInt")}), 0);
    EXPECT_EQ(native("JniGetVMHostInfo", {host, THERE, nullptr}), 0);
}

TEST_F(Machines, AreListedAndDescribed)
{
    const Java list = make("ArrayList"), info = make("VMInfo");
    ASSERT_EQ(native("JniGetVMachineList", {host, THERE, list}), 0);
    ASSERT_EQ(list.size(), 120);
    EXPECT_EQ(list[0], "vm0");
    EXPECT_EQ(list[119], "vm119");

    ASSERT_EQ(native("JniGetVMachineInfo", {host, THERE, "vm119", info}), 0);
    EXPECT_EQ(info.arguments("setVMInfo"), (JavaList{219, nullptr, "vm119", 120 * 1024, 5, "Guest"}));
    EXPECT_EQ(native("JniGetVMachineInfo", {host, THERE, std::string(300, 'x'), info}), 72);
    EXPECT_EQ(agent.received().back().substr(104 + 16, 256), std::string(255, 'x') + '\0');

    failCall("setVMInfo");
    EXPECT_THROW(native("JniGetVMachineInfo", {host, THERE, "vm1", info}), std::runtime_error);
    failCall("setVMInfo");
    EXPECT_THROW(native("JniGetVMachineInfoFromVPort", {host, THERE, portOfMachine(1), info}), std::runtime_error);
}

TEST_F(Machines, AllTheirVirtualPortsAreListed)
{
    const Java list = make("ArrayList");
    ASSERT_EQ(native("JniGetVPortListFromVM", {host, THERE, "vm100", list}), 0);
    ASSERT_EQ(list.size(), 101);
    EXPECT_EQ(list[100]["proxyAddress"], host);
    EXPECT_EQ(list[100]["portWWN"], (HBA_NAME{{0x28, 0, 0, 0, 0, 0, 100, 100}}));
    EXPECT_EQ(list[100]["nodeWWN"], (HBA_NAME{{0x29}}));

    const Java filledUp = make("ArrayList");
    agent.tell(acceptWith("206", "000000c9 00000000 00000001 28" + std::string(2 * 95, '0')));
    ASSERT_EQ(native("JniGetVPortListFromVM", {host, THERE, "vm2", filledUp}), 0);
    EXPECT_EQ(filledUp.size(), 1);
}

TEST_F(Machines, AVirtualPortLeadsToItsMachine)
{
    const Java info = make("VMInfo");
    EXPECT_EQ(native("JniGetVMachineFromVPort", {host, THERE, portOfMachine(7)}), "vm7");
    EXPECT_EQ(agent.received().back().substr(104 + 16, 8), bytes(hex(THERE)));
    EXPECT_EQ(native("JniGetVMachineInfoFromVPort", {host, THERE, portOfMachine(7), info}), 0);
    EXPECT_EQ(info["firstText"], "vm7");
    EXPECT_EQ(native("JniGetVMachineFromVPort", {host, THERE, portOfMachine(200)}), nullptr);
    EXPECT_EQ(native("JniGetVMachineInfoFromVPort", {host, THERE, portOfMachine(200), info}), 1);
    EXPECT_EQ(native("JniGetVMachineList", {HERE, nameOf(port(0xE200)), make("ArrayList")}), 2);
}

TEST_F(Machines, APortWithMoreVirtualOnesThanTheFirstRoomIsAskedAgain)
{
    const Java count = make("GenericInt");
    agent.tell("refuse 1d7 16 0 0 112 12c");
    agent.tell("times 1d7 1");
    ASSERT_EQ(native("JniGetVportCount", {host, THERE, count}), 0);
    const auto requests = agent.received();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(hex(requests[0].substr(104 + 24, 4) + requests[1].substr(104 + 24, 4)), "000001000000012c");
}
