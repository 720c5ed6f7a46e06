// run: simhost --scenario small_host.scn --net jni-hosts=10.93.0.1 --speed 2
#include "jni/hosts/tests/HostsTest.h"
#include "simulation/testing/TestAgent.h"

constexpr HBA_NAME FAR = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};  // of small_host2.scn

TEST_F(Hosts, ThisOneHasANameAnAddressAndPorts)
{
    char name[256];
    ASSERT_EQ(gethostname(name, sizeof name), 0);
    EXPECT_EQ(callNative("JniGetLocalHostName"), std::string(name));
    EXPECT_EQ(callNative("JniGetLocalIpAddress"), 0x0A5D0001);
    const Java ports = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetAllNodeAddr", {LOCAL_HOST, ports}), 0);
    ASSERT_EQ(ports.size(), 2);
    EXPECT_EQ(ports[1]["portWWN"], wwpnOf(port(0xE200, 1)));
    EXPECT_EQ(ports[1]["flags"], 0x8000E200);
    EXPECT_EQ(ports[1]["hbaTypeString"], std::string(port(0xE200)->model));
}

TEST_F(Hosts, AnotherIsAddedListedAndRemoved)
{
    const sim::TestAgent agent("jni-hosts=10.93.0.2", "", "small_host2.scn");
    const Java info = createObject("HostInfo"), ports = createObject("ArrayList");
    EXPECT_EQ(callNative("JniRemoteOOBHostAddr", {"10.93.0.2", 80, info}), 4);
    ASSERT_EQ(callNative("JniRemoteOOBHostAddr", {"10.93.0.2", 0, info}), 0);
    EXPECT_EQ(info["ipAddress"], agent.host());
    ASSERT_EQ(callNative("JniGetAllNodeAddr", {info["ipAddress"], ports}), 0);
    EXPECT_EQ(ports[0]["portWWN"], FAR);
    EXPECT_EQ(ports[0]["flags"], 0xF400);

    const int slot = startSlot(false);
    EXPECT_EQ(addHost("10.93.0.2"), OOB_HOST_ADDED);
    EXPECT_EQ(addHost("10.93.0.2"), OOB_HOST_LISTED);
    EXPECT_EQ(addHost("10.93.0.9"), OOB_HOST_INVALID) << "nor has it a CIM server";
    waitForEvent(slot, HBALIST_ADDED, FAR);
    EXPECT_EQ(removeHosts("JniRemoveOOBHosts", {"10.93.0.2", createObject("Host")}), 1003);
    EXPECT_THAT(readHostList(), ElementsAre("10.93.0.2"));
    EXPECT_EQ(removeHosts("JniRemoveOOBHosts", {"10.93.0.9", "10.93.0.2"}), 0);
    waitForEvent(slot, HBALIST_REMOVED, FAR);
    EXPECT_THAT(readHostList(), IsEmpty());
}

TEST_F(Hosts, MoreThanSixteenAreListed)
{
    Texts addresses;
    for (int i = 1; i <= 20; ++i)
        std::ofstream(hostsFile(), std::ios::app) << addresses.emplace_back("10.0.0." + std::to_string(i)) << "\n";
    EXPECT_THAT(readHostList(), ElementsAreArray(addresses));
}

TEST_F(Hosts, AScanFindsThreeAgents)
{
    const sim::TestAgent first("jni-hosts=10.93.0.2", "", "small_host2.scn"),
        second("jni-hosts=10.93.0.5", "", "storage_2.scn"), third("jni-hosts=10.93.0.21", "", "lab_2.scn");
    EXPECT_EQ(startScan({createRange(0x0A5D0002, 0x0A5D000C), createRange(0x0A5D0014, 0x0A5D0015)}), 0);
    EXPECT_EQ(statistics(), (JavaList{13, 13, 3, 1}));
    EXPECT_THAT(readHostList(), UnorderedElementsAre("10.93.0.2", "10.93.0.5", "10.93.0.21"));
}
