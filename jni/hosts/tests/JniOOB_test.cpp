// CTest runs this file on a simulated host: --scenario small_host.scn --net jni-hosts=10.93.0.1 --clock-speed 2
// docs/testing.md explains these options.
#include "jni/hosts/tests/HostsTest.h"
#include "simulation/testing/TestAgent.h"

// The remote host, which small_host2.scn describes, and one of its ports
constexpr char REMOTE_HOST[] = "10.93.0.2";
constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};

TEST_F(Hosts, ReadsNameAddressAndPortsOfThisHost)
{
    char name[256];
    ASSERT_EQ(gethostname(name, sizeof name), 0);
    EXPECT_EQ(callNative("JniGetLocalHostName"), std::string(name));
    EXPECT_EQ(callNative("JniGetLocalIpAddress"), parseAddress("10.93.0.1"));

    const Java ports = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetAllNodeAddr", {LOCAL_HOST, ports}), RM_STATUS_OK);
    ASSERT_EQ(ports.size(), 2);
    EXPECT_EQ(ports[1]["portWWN"], wwpnOf(port(DIREZOV_G5, 1)));
    // The flags of a port consist of the family of its adapter, and a bit for local ports.
    constexpr uint32_t LOCAL = 0x80000000;
    EXPECT_EQ(ports[1]["flags"], LOCAL | DIREZOV_G5);
    EXPECT_EQ(ports[1]["hbaTypeString"], std::string(port(DIREZOV_G5)->model));
}

TEST_F(Hosts, RemoteHostCanBeAddedListedAndRemoved)
{
    const sim::TestAgent agent("jni-hosts=10.93.0.2", "", "small_host2.scn");

    // The ports of a host can be read although the host has not been added. An agent cannot use the TCP ports below
    // 1024.
    constexpr int INVALID_TCP_PORT = 80, DEFAULT_TCP_PORT = 0;
    const Java host = createObject("HostInfo"), ports = createObject("ArrayList");
    EXPECT_EQ(callNative("JniRemoteOOBHostAddr", {REMOTE_HOST, INVALID_TCP_PORT, host}), RM_STATUS_ERROR_INVALID_ARG);
    ASSERT_EQ(callNative("JniRemoteOOBHostAddr", {REMOTE_HOST, DEFAULT_TCP_PORT, host}), RM_STATUS_OK);
    EXPECT_EQ(host["ipAddress"], agent.host());
    ASSERT_EQ(callNative("JniGetAllNodeAddr", {host["ipAddress"], ports}), RM_STATUS_OK);
    EXPECT_EQ(ports[0]["portWWN"], REMOTE_PORT);
    EXPECT_EQ(ports[0]["flags"], ZEVUDE) << "the flags of a remote port are only the family of its adapter";

    // After a host has been added, discovery finds its ports.
    const int queue = startDiscovery(ALL_PORTS);
    EXPECT_EQ(addHost(REMOTE_HOST), OOB_HOST_ADDED);
    EXPECT_EQ(addHost(REMOTE_HOST), OOB_HOST_LISTED);
    EXPECT_EQ(addHost("10.93.0.9"), OOB_HOST_INVALID) << "this host has neither an agent nor a CIM server";
    waitForEvent(queue, HBALIST_ADDED, REMOTE_PORT);

    // If one element of the list is not a text, no host is removed.
    const Java notText = createObject("Host");
    EXPECT_EQ(removeHosts({REMOTE_HOST, notText}), BRIDGE_NO_OBJECT);
    EXPECT_THAT(readHostList(), ElementsAre(REMOTE_HOST));

    // Hosts that were not added are ignored.
    EXPECT_EQ(removeHosts({"10.93.0.9", REMOTE_HOST}), RM_STATUS_OK);
    waitForEvent(queue, HBALIST_REMOVED, REMOTE_PORT);
    EXPECT_THAT(readHostList(), IsEmpty());
}

TEST_F(Hosts, ListsMoreHostsThanFirstBufferHolds)
{
    // The first buffer of the native has space for 16 hosts. So a list of 20 hosts needs a second buffer.
    // Write these hosts directly to the file that contains the list.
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
    const sim::TestAgent agents[] = {sim::TestAgent("jni-hosts=10.93.0.2", "", "small_host2.scn"),
                                     sim::TestAgent("jni-hosts=10.93.0.5", "", "storage_2.scn"),
                                     sim::TestAgent("jni-hosts=10.93.0.21", "", "lab_2.scn")};
    const Java elevenAddresses = createRange("10.93.0.2", "10.93.0.12");
    const Java twoAddresses = createRange("10.93.0.20", "10.93.0.21");
    EXPECT_EQ(runScan({elevenAddresses, twoAddresses}), RM_STATUS_OK);

    const Java statistics = readStatistics();
    EXPECT_EQ(statistics[ADDRESSES], 11 + 2);
    EXPECT_EQ(statistics[TRIED_ADDRESSES], 11 + 2);
    EXPECT_EQ(statistics[NEW_HOSTS], 3);
    EXPECT_EQ(statistics[STATUS], IDLE);
    EXPECT_THAT(readHostList(), UnorderedElementsAre("10.93.0.2", "10.93.0.5", "10.93.0.21"));
}
