// run: simhost --scenario small_host.scn --net jni-moved=10.124.0.1
#include "jni/discovery/tests/DiscoveryTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

constexpr HBA_NAME FAR = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};  // of small_host2.scn

class MovedAgents : public DiscoveryTest {};

}  // namespace

TEST_F(MovedAgents, AHostThatIsAddedWithAnotherPortIsAskedThere)
{
    const sim::TestAgent agent("jni-moved=10.124.0.2", "", "small_host2.scn");
    HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_AT_ONCE);
    const int slot = startSlot(false), late = startSlot(false);
    const auto addedHost = [](int at) {
        return waitForEvent(at, HBALIST_ADDED, FAR)["port"].lastArguments("SetPortInfo")[0];
    };
    const auto ask = [](const Java& host) {
        return callNative("JniGetAdapterAttributes", {host.name(), FAR, createObject("HbaAttributes"), false});
    };
    ASSERT_EQ(addHost(("10.124.0.2:" + std::to_string(agent::PLAIN_PORT)).c_str()), 0);
    EXPECT_EQ(ask(addedHost(slot)), 0);
    ASSERT_EQ(callNative("JniRemoveOOBHosts", {Java(JavaList{"10.124.0.2"})}), 0);
    waitForEvent(slot, HBALIST_REMOVED, FAR);

    agent.sendOrder("cut 0");  // the former port answers no more
    ASSERT_EQ(addHost("10.124.0.2"), 0);
    const Java host = addedHost(slot);
    EXPECT_EQ(ask(host), 0);
    EXPECT_EQ(addedHost(late), host) << "the event from before the move";
    EXPECT_EQ(ask(host), 0);
}
