// run: simhost --scenario small_host.scn --net jni-moved=10.124.0.1
#include "jni/discovery/tests/DiscoveryTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};  // a port of small_host2.scn

class MovedAgents : public DiscoveryTest {};

}  // namespace

TEST_F(MovedAgents, RequestsGoToNewTcpPortOfAgent)
{
    const sim::TestAgent agent("jni-moved=10.124.0.2", "", "small_host2.scn");
    HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_AT_ONCE);
    const int slot = startDiscovery(false), otherSlot = startDiscovery(false);
    const auto waitForHostOfNewPort = [](int ofSlot) {
        return waitForEvent(ofSlot, HBALIST_ADDED, REMOTE_PORT)["port"].lastArguments("SetPortInfo")[0];
    };
    const auto readAttributes = [](const Java& host) {
        return callNative("JniGetAdapterAttributes", {host.name(), REMOTE_PORT, createObject("HbaAttributes"), false});
    };

    // The agent is added with one TCP port, and then removed.
    ASSERT_EQ(addHost(("10.124.0.2:" + std::to_string(agent::PLAIN_PORT)).c_str()), OOB_HOST_ADDED);
    EXPECT_EQ(readAttributes(waitForHostOfNewPort(slot)), RM_STATUS_OK);
    ASSERT_EQ(callNative("JniRemoveOOBHosts", {Java(JavaList{"10.124.0.2"})}), RM_STATUS_OK);
    waitForEvent(slot, HBALIST_REMOVED, REMOTE_PORT);

    // The agent is added with another TCP port. The old one does not reply any more.
    agent.sendOrder("cut 0");
    ASSERT_EQ(addHost("10.124.0.2"), OOB_HOST_ADDED);
    const Java host = waitForHostOfNewPort(slot);
    EXPECT_EQ(readAttributes(host), RM_STATUS_OK);

    // The other slot still contains the event for the old TCP port. This event has the new address too.
    EXPECT_EQ(waitForHostOfNewPort(otherSlot), host);
    EXPECT_EQ(readAttributes(host), RM_STATUS_OK);
}
