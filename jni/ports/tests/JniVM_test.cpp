// CTest runs this file on a simulated host: --net jni-machines=10.91.0.1
// The remote host of these tests is in the simulated network "jni-machines". docs/testing.md explains the options
// above.
#include "RmVirtualMachines.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/JavaTest.h"

namespace {

constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // board 8 of the remote host

// Requests and replies begin with a header of this size.
constexpr size_t HEADER_SIZE = 104;

// The remote host has 120 virtual machines, from "vm0" to "vm119". Machine N has N + 1 virtual ports.
class Machines : public LoadedJavaTest {
protected:
    Machines() { agent.replyNormally(); }

    static const sim::TestAgent& getSharedAgent()
    {
        static const sim::TestAgent agent(
            "jni-machines=10.91.0.2", "adapterctl set 8 virtual-machines 120; adapterctl set 8 virtual-machine-unit 1");
        return agent;
    }
    // Creates the Java object for the first virtual port of a virtual machine. `machine` is the number of the machine.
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
    EXPECT_EQ(info["firstText"], "hypervisor");
    EXPECT_EQ(info["secondText"], "Simulated");
    EXPECT_EQ(info["thirdText"], "7.0");
    EXPECT_EQ(info["number"], 120);  // virtual machines of the remote host

    // The native stores its result with the setter setVMHostInfo(). It also accepts an object that does not have this
    // setter, and null.
    EXPECT_EQ(callNative("JniGetVMHostInfo", {host, REMOTE_PORT, createObject("GenericInt")}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetVMHostInfo", {host, REMOTE_PORT, nullptr}), RM_STATUS_OK);
}

TEST_F(Machines, ListsAndDescribesMachines)
{
    // The remote host has 120 virtual machines, from "vm0" to "vm119".
    const Java list = createObject("ArrayList"), info = createObject("VMInfo");
    ASSERT_EQ(callNative("JniGetVMachineList", {host, REMOTE_PORT, list}), RM_STATUS_OK);
    ASSERT_EQ(list.size(), 120);
    EXPECT_EQ(list[0], "vm0");
    EXPECT_EQ(list[119], "vm119");

    // Describe machine 119. The test agent calculates its number and the size of its memory from 119. The state is
    // always 5.
    const Java noHostInfo = nullptr;
    ASSERT_EQ(callNative("JniGetVMachineInfo", {host, REMOTE_PORT, "vm119", info}), RM_STATUS_OK);
    EXPECT_EQ(info.lastArguments("setVMInfo"),
              (JavaList{100 + 119, noHostInfo, "vm119", 1024 * (119 + 1), 5, "Guest"}));

    // Other hosts send 2 or 4 bytes for each character. They also expect the name in this form.
    for (const char* characterSize : {"2", "4"}) {
        SCOPED_TRACE(characterSize);
        agent.sendOrder("adapterctl set 8 virtual-machine-unit " + std::string(characterSize));
        const Java wideList = createObject("ArrayList"), wideInfo = createObject("VMInfo");
        ASSERT_EQ(callNative("JniGetVMachineList", {host, REMOTE_PORT, wideList}), RM_STATUS_OK);
        EXPECT_EQ(wideList[119], "vm119");
        ASSERT_EQ(callNative("JniGetVMachineInfo", {host, REMOTE_PORT, "vm119", wideInfo}), RM_STATUS_OK);
        EXPECT_EQ(wideInfo.lastArguments("setVMInfo"), info.lastArguments("setVMInfo"));
    }

    // The list of the host contains two machines with the same name. So it is not known which of them to describe.
    agent.sendOrder("adapterctl set 8 virtual-machine-unit 2");
    constexpr char16_t NAME[] = u"vm1";
    std::string machine(reinterpret_cast<const char*>(NAME), sizeof NAME);
    machine.resize(sizeof(RM_VM_ID));
    const std::string twoUnusedWords = "000000c9 00000000", machineCount = "00000002";
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::VIRTUAL_MACHINES,
                                                  twoUnusedWords + machineCount + formatHex(machine + machine)));
    EXPECT_EQ(callNative("JniGetVMachineInfo", {host, REMOTE_PORT, "vm1", info}), RM_STATUS_ERROR_NOT_FOUND);
    agent.sendOrder("adapterctl set 8 virtual-machine-unit 1");

    // The name is too long. The request contains only the part that fits into its field together with a NUL. So the
    // remote host does not find the machine.
    constexpr size_t NAME_OFFSET = HEADER_SIZE + 16, NAME_SIZE = 256;
    agent.replyNormally();  // also forgets the requests
    EXPECT_EQ(callNative("JniGetVMachineInfo", {host, REMOTE_PORT, std::string(300, 'x'), info}),
              RM_STATUS_ERROR_NOT_FOUND);
    EXPECT_EQ(agent.receivedRequests().front().substr(NAME_OFFSET, NAME_SIZE), std::string(NAME_SIZE - 1, 'x') + '\0');

    // An exception of the setter reaches the Java code that has called the native. Two natives use this setter.
    makeCallFail("setVMInfo");
    EXPECT_THROW(callNative("JniGetVMachineInfo", {host, REMOTE_PORT, "vm1", info}), std::runtime_error);
    makeCallFail("setVMInfo");
    EXPECT_THROW(callNative("JniGetVMachineInfoFromVPort", {host, REMOTE_PORT, createPortOfMachine(1), info}),
                 std::runtime_error);
}

TEST_F(Machines, ListsVirtualPortsOfMachine)
{
    // Machine 100 has 101 virtual ports, with the numbers 0 to 100. The names of a virtual port contain the numbers of
    // the machine and of the port.
    constexpr int MACHINE = 100, LAST_PORT = 100;
    const Java list = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetVPortListFromVM", {host, REMOTE_PORT, "vm100", list}), RM_STATUS_OK);
    ASSERT_EQ(list.size(), LAST_PORT + 1);
    const Java last = list[LAST_PORT];
    EXPECT_EQ(last["proxyAddress"], host);
    EXPECT_EQ(last["portWWN"], (HBA_NAME{{0x28, 0, 0, 0, 0, 0, MACHINE, LAST_PORT}}));
    EXPECT_EQ(last["nodeWWN"], (HBA_NAME{{0x29}}));

    // The list in the reply has four entries, but only the first entry contains a port. The other three entries contain
    // zeros, and must not be listed.
    constexpr size_t ENTRY_SIZE = 24, ENTRY_COUNT = 4;
    std::string entries(ENTRY_COUNT * ENTRY_SIZE, 0);
    entries[0] = 0x28;
    const std::string twoUnusedWords = "000000c9 00000000", portCount = "00000001";
    const Java shortList = createObject("ArrayList");
    agent.sendOrder(
        formatOrderToReplyWithPayload(opcodes::VIRTUAL_MACHINE_PORTS, twoUnusedWords + portCount + formatHex(entries)));
    ASSERT_EQ(callNative("JniGetVPortListFromVM", {host, REMOTE_PORT, "vm2", shortList}), RM_STATUS_OK);
    EXPECT_EQ(shortList.size(), 1);
}

TEST_F(Machines, FindsMachineOfVirtualPort)
{
    // The request contains the name of the physical port.
    constexpr size_t PHYSICAL_PORT_OFFSET = HEADER_SIZE + 16;
    const Java info = createObject("VMInfo");
    EXPECT_EQ(callNative("JniGetVMachineFromVPort", {host, REMOTE_PORT, createPortOfMachine(7)}), "vm7");
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(PHYSICAL_PORT_OFFSET, sizeof REMOTE_PORT)),
              formatHex(REMOTE_PORT));

    // The description of the machine can also be read by its virtual port.
    EXPECT_EQ(callNative("JniGetVMachineInfoFromVPort", {host, REMOTE_PORT, createPortOfMachine(7), info}),
              RM_STATUS_OK);
    EXPECT_EQ(info["firstText"], "vm7");

    // There is no machine 200.
    const Java unknownPort = createPortOfMachine(200);
    EXPECT_EQ(callNative("JniGetVMachineFromVPort", {host, REMOTE_PORT, unknownPort}), nullptr);
    EXPECT_EQ(callNative("JniGetVMachineInfoFromVPort", {host, REMOTE_PORT, unknownPort, info}), RM_STATUS_ERROR);

    // Ports of this host do not support virtual machines.
    EXPECT_EQ(callNative("JniGetVMachineList", {LOCAL_HOST, wwpnOf(port(DIREZOV_G5)), createObject("ArrayList")}),
              RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(Machines, CountsMoreVirtualPortsThanFirstBufferHolds)
{
    // The 300 virtual ports do not fit into the first buffer. The agent refuses the first request with the reason "more
    // data" (0x16), and reports the number 300 at the byte COUNT_OFFSET.
    constexpr size_t COUNT_OFFSET = HEADER_SIZE + 8;
    const std::string opcode = opcodes::VIRTUAL_PORTS, reason = " 16 0 0 ", count300 = " 12c";
    agent.sendOrder("refuse " + opcode + reason + std::to_string(COUNT_OFFSET) + count300);
    agent.sendOrder("times " + opcode + " 1");
    ASSERT_EQ(callNative("JniGetVportCount", {host, REMOTE_PORT, createObject("GenericInt")}), RM_STATUS_OK);

    // Each request contains the capacity of the buffer: first 256 ports, and then 300 ports.
    constexpr size_t CAPACITY_OFFSET = HEADER_SIZE + 24, WORD_SIZE = 4;
    const std::vector<std::string> requests = agent.receivedRequests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(loadBe<uint32_t>(requests[0].substr(CAPACITY_OFFSET, WORD_SIZE).data()), 256u);
    EXPECT_EQ(loadBe<uint32_t>(requests[1].substr(CAPACITY_OFFSET, WORD_SIZE).data()), 300u);
}
