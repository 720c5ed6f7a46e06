// run: simhost --scenario small_host.scn --net jni-hosts=10.93.0.1 --speed 2
#include "jni/hosts/tests/HostsTest.h"
#include "simulation/testing/TestAgent.h"

constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};  // a port of small_host2.scn

TEST_F(Hosts, ReadsNameAddressAndPortsOfThisHost)
{
    char name[256];
    ASSERT_EQ(gethostname(name, sizeof name), 0);
    EXPECT_EQ(callNative("JniGetLocalHostName"), std::string(name));
    EXPECT_EQ(callNative("JniGetLocalIpAddress"), 0x0A5D0001);  // 10.93.0.1

    const Java ports = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetAllNodeAddr", {LOCAL_HOST, ports}), RM_STATUS_OK);
    ASSERT_EQ(ports.size(), 2);
    EXPECT_EQ(ports[1]["portWWN"], wwpnOf(port(0xE200, 1)));
    EXPECT_EQ(ports[1]["flags"], 0x8000E200) << "the highest bit must mark a local port";
    EXPECT_EQ(ports[1]["hbaTypeString"], std::string(port(0xE200)->model));
}

TEST_F(Hosts, RemoteHostCanBeAddedListedAndRemoved)
{
    const sim::TestAgent agent("jni-hosts=10.93.0.2", "", "small_host2.scn");

    // The ports of a host can be read without adding it.
    constexpr int INVALID_TCP_PORT = 80, DEFAULT_TCP_PORT = 0;
    const Java host = createObject("HostInfo"), ports = createObject("ArrayList");
    EXPECT_EQ(callNative("JniRemoteOOBHostAddr", {"10.93.0.2", INVALID_TCP_PORT, host}), RM_STATUS_ERROR_INVALID_ARG);
    ASSERT_EQ(callNative("JniRemoteOOBHostAddr", {"10.93.0.2", DEFAULT_TCP_PORT, host}), RM_STATUS_OK);
    EXPECT_EQ(host["ipAddress"], agent.host());
    ASSERT_EQ(callNative("JniGetAllNodeAddr", {host["ipAddress"], ports}), RM_STATUS_OK);
    EXPECT_EQ(ports[0]["portWWN"], REMOTE_PORT);
    EXPECT_EQ(ports[0]["flags"], 0xF400);

    // Discovery finds the ports of a host after it was added.
    const int slot = startDiscovery(false);
    EXPECT_EQ(addHost("10.93.0.2"), OOB_HOST_ADDED);
    EXPECT_EQ(addHost("10.93.0.2"), OOB_HOST_LISTED);
    EXPECT_EQ(addHost("10.93.0.9"), OOB_HOST_INVALID) << "this host has neither an agent nor a CIM server";
    waitForEvent(slot, HBALIST_ADDED, REMOTE_PORT);

    // If one element is invalid, no host is removed.
    EXPECT_EQ(removeHosts({"10.93.0.2", createObject("Host")}), BRIDGE_NO_OBJECT);
    EXPECT_THAT(readHostList(), ElementsAre("10.93.0.2"));
    EXPECT_EQ(removeHosts({"10.93.0.9", "10.93.0.2"}), RM_STATUS_OK);
    waitForEvent(slot, HBALIST_REMOVED, REMOTE_PORT);
    EXPECT_THAT(readHostList(), IsEmpty());
}

TEST_F(Hosts, ListsMoreHostsThanFirstBufferHolds)
{
    Texts addresses;
    std::ofstream file(hostsFile(), std::ios::app);
    for (int i = 1; i <= 20; ++i) {
        addresses.push_back("10.0.0." + std::to_string(i));
        file << addresses.back() << std::endl;
    }
    EXPECT_THAT(readHostList(), ElementsAreArray(addresses));
}

TEST_F(Hosts, ScanFindsAgentsInAddressRanges)
{
    const sim::TestAgent first("jni-hosts=10.93.0.2", "", "small_host2.scn"),
        second("jni-hosts=10.93.0.5", "", "storage_2.scn"), third("jni-hosts=10.93.0.21", "", "lab_2.scn");
    const Java elevenAddresses = createRange(0x0A5D0002, 0x0A5D000C);  // 10.93.0.2 to 10.93.0.12
    const Java twoAddresses = createRange(0x0A5D0014, 0x0A5D0015);     // 10.93.0.20 to 10.93.0.21
    EXPECT_EQ(startScan({elevenAddresses, twoAddresses}), RM_STATUS_OK);

    const Java statistics = readStatistics();
    EXPECT_EQ(statistics[ADDRESSES], 13);
    EXPECT_EQ(statistics[TRIED_ADDRESSES], 13);
    EXPECT_EQ(statistics[NEW_HOSTS], 3);
    EXPECT_EQ(statistics[STATUS], IDLE);
    EXPECT_THAT(readHostList(), UnorderedElementsAre("10.93.0.2", "10.93.0.5", "10.93.0.21"));
}
