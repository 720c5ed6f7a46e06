// run: simhost --net jni-machines=10.91.0.1
#include "simulation/testing/CtTest.h"
#include "simulation/testing/JavaTest.h"

namespace {

constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // board 8 of the remote host

// Requests to the remote host begin with a header of this size.
constexpr size_t HEADER_SIZE = 104;

class Machines : public LoadedJavaTest {
protected:
    Machines() { agent.sendOrder("normal"); }

    static const sim::TestAgent& getSharedAgent()
    {
        static const sim::TestAgent agent(
            "jni-machines=10.91.0.2", "adapterctl set 8 virtual-machines 120; adapterctl set 8 virtual-machine-unit 1");
        return agent;
    }
    static Java createPortOfMachine(uint8_t machine)
    {
        return createObject("VportInfo")
            .set("physicalPortWWN", REMOTE_PORT)
            .set("portWWN", HBA_NAME{{0x28, 0, 0, 0, 0, 0, machine}});
    }

    const sim::TestAgent& agent = getSharedAgent();
    const HBA_NAME host = agent.host();
};

}  // namespace

TEST_F(Machines, PassesHostInfoIfObjectHasSetter)
{
    const Java holder = createObject("VMHostInfoHolder");
    ASSERT_EQ(callNative("JniGetVMHostInfo", {host, REMOTE_PORT, holder}), RM_STATUS_OK);
    const Java info = holder["hostInfo"];
    EXPECT_EQ((JavaList{info["firstText"], info["secondText"], info["thirdText"], info["number"]}),
              (JavaList{"hypervisor", "Simulated", "7.0", 120}));

    // An object without the setter, and null, are accepted.
    EXPECT_EQ(callNative("JniGetVMHostInfo", {host, REMOTE_PORT, createObject("GenericInt")}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetVMHostInfo", {host, REMOTE_PORT, nullptr}), RM_STATUS_OK);
}

TEST_F(Machines, ListsAndDescribesMachines)
{
    const Java list = createObject("ArrayList"), info = createObject("VMInfo");
    ASSERT_EQ(callNative("JniGetVMachineList", {host, REMOTE_PORT, list}), RM_STATUS_OK);
    ASSERT_EQ(list.size(), 120);
    EXPECT_EQ(list[0], "vm0");
    EXPECT_EQ(list[119], "vm119");

    // Describe one machine. A name that is too long is truncated, and so the machine is not found.
    ASSERT_EQ(callNative("JniGetVMachineInfo", {host, REMOTE_PORT, "vm119", info}), RM_STATUS_OK);
    EXPECT_EQ(info.lastArguments("setVMInfo"), (JavaList{219, nullptr, "vm119", 120 * 1024, 5, "Guest"}));
    EXPECT_EQ(callNative("JniGetVMachineInfo", {host, REMOTE_PORT, std::string(300, 'x'), info}),
              RM_STATUS_ERROR_NOT_FOUND);
    EXPECT_EQ(agent.receivedRequests().back().substr(HEADER_SIZE + 16, 256), std::string(255, 'x') + '\0');

    // An exception of the setter reaches the Java code that has called the native.
    failCall("setVMInfo");
    EXPECT_THROW(callNative("JniGetVMachineInfo", {host, REMOTE_PORT, "vm1", info}), std::runtime_error);
    failCall("setVMInfo");
    EXPECT_THROW(callNative("JniGetVMachineInfoFromVPort", {host, REMOTE_PORT, createPortOfMachine(1), info}),
                 std::runtime_error);
}

TEST_F(Machines, ListsVirtualPortsOfMachine)
{
    const Java list = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetVPortListFromVM", {host, REMOTE_PORT, "vm100", list}), RM_STATUS_OK);
    ASSERT_EQ(list.size(), 101);
    EXPECT_EQ(list[100]["proxyAddress"], host);
    EXPECT_EQ(list[100]["portWWN"], (HBA_NAME{{0x28, 0, 0, 0, 0, 0, 100, 100}}));
    EXPECT_EQ(list[100]["nodeWWN"], (HBA_NAME{{0x29}}));

    // The reply has an unused entry, which contains zeros.
    const Java shortList = createObject("ArrayList");
    agent.sendOrder(formatAcceptOrder("206", "000000c9 00000000 00000001 28" + std::string(2 * 95, '0')));
    ASSERT_EQ(callNative("JniGetVPortListFromVM", {host, REMOTE_PORT, "vm2", shortList}), RM_STATUS_OK);
    EXPECT_EQ(shortList.size(), 1);
}

TEST_F(Machines, FindsMachineOfVirtualPort)
{
    const Java info = createObject("VMInfo");
    EXPECT_EQ(callNative("JniGetVMachineFromVPort", {host, REMOTE_PORT, createPortOfMachine(7)}), "vm7");
    EXPECT_EQ(agent.receivedRequests().back().substr(HEADER_SIZE + 16, 8), parseHex(formatHex(REMOTE_PORT)));
    EXPECT_EQ(callNative("JniGetVMachineInfoFromVPort", {host, REMOTE_PORT, createPortOfMachine(7), info}),
              RM_STATUS_OK);
    EXPECT_EQ(info["firstText"], "vm7");

    // There is no machine 200, and this host does not support virtual machines.
    EXPECT_EQ(callNative("JniGetVMachineFromVPort", {host, REMOTE_PORT, createPortOfMachine(200)}), nullptr);
    EXPECT_EQ(callNative("JniGetVMachineInfoFromVPort", {host, REMOTE_PORT, createPortOfMachine(200), info}),
              RM_STATUS_ERROR);
    EXPECT_EQ(callNative("JniGetVMachineList", {LOCAL_HOST, wwpnOf(port(0xE200)), createObject("ArrayList")}),
              RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(Machines, CountsMoreVirtualPortsThanFirstBufferHolds)
{
    const Java count = createObject("GenericInt");
    // The remote host requires a buffer for 300 ports. The second request announces such a buffer.
    constexpr size_t CAPACITY_OFFSET = HEADER_SIZE + 24;
    agent.sendOrder("refuse 1d7 16 0 0 112 12c");
    agent.sendOrder("times 1d7 1");
    ASSERT_EQ(callNative("JniGetVportCount", {host, REMOTE_PORT, count}), RM_STATUS_OK);
    const auto requests = agent.receivedRequests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(formatHex(requests[0].substr(CAPACITY_OFFSET, 4) + requests[1].substr(CAPACITY_OFFSET, 4)),
              "000001000000012c");
}
