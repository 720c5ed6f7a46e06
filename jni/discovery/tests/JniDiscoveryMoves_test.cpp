// CTest runs this file on a simulated host: --scenario small_host.scn --net jni-moved=10.124.0.1
// The network "jni-moved" connects this host with the remote host of the tests (see docs/testing.md).
#include "jni/discovery/tests/DiscoveryTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

constexpr char REMOTE_HOST[] = "10.124.0.2";
constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};  // a port of small_host2.scn

class MovedAgents : public DiscoveryTest {
protected:
    // Waits for the event that discovery has found the remote port. Returns the address of the remote host, which is a
    // part of this event.
    static Java waitForHostOfRemotePort(int queue)
    {
        constexpr int HOST = 0;
        return waitForEvent(queue, HBALIST_ADDED, REMOTE_PORT)["port"].lastArguments("SetPortInfo")[HOST];
    }
    static Java readAttributes(const Java& host)
    {
        constexpr bool IS_NEW_THREAD = false;
        const Java attributes = createObject("HbaAttributes");
        return callNative("JniGetAdapterAttributes", {host.name(), REMOTE_PORT, attributes, IS_NEW_THREAD});
    }
};

}  // namespace

TEST_F(MovedAgents, RequestsGoToNewTcpPortOfAgent)
{
    const sim::TestAgent agent("jni-moved=10.124.0.2", "", "small_host2.scn");
    HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_AT_ONCE);  // so that a removed host leaves the list at once
    const int queue = startDiscovery(ALL_PORTS), unreadQueue = startDiscovery(ALL_PORTS);

    // Add the agent with the TCP port for plain connections. The event of its port contains an address of the host,
    // with which native methods can reach the agent.
    ASSERT_EQ(addHost((REMOTE_HOST + (":" + std::to_string(agent::PLAIN_PORT))).c_str()), OOB_HOST_ADDED);
    EXPECT_EQ(readAttributes(waitForHostOfRemotePort(queue)), RM_STATUS_OK);

    // Remove the host, so that it can be added with another TCP port.
    ASSERT_EQ(callNative("JniRemoveOOBHosts", {Java(JavaList{REMOTE_HOST})}), RM_STATUS_OK);
    waitForEvent(queue, HBALIST_REMOVED, REMOTE_PORT);

    // Add the agent with its default TCP port. From now on, the agent sends no replies to the old TCP port.
    agent.sendOrder("cut 0");
    ASSERT_EQ(addHost(REMOTE_HOST), OOB_HOST_ADDED);
    const Java host = waitForHostOfRemotePort(queue);
    EXPECT_EQ(readAttributes(host), RM_STATUS_OK);

    // The other event queue still contains the first event, which was created for the old TCP port. When the event is
    // read, it must contain the new address of the host.
    EXPECT_EQ(waitForHostOfRemotePort(unreadQueue), host);
    EXPECT_EQ(readAttributes(host), RM_STATUS_OK);
}
