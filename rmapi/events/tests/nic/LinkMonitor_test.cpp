// CTest runs this file on a simulated host: --scenario converged.scn
// ./test.sh tsan also runs this file, to find data races.
#include "rmapi/events/NicLinkMonitor.h"

#include <atomic>

#include "common/Files.h"
#include "rmapi/events/tests/PortEventsTest.h"
#include "rmapi/events/tests/nic/Below.h"

using namespace std::chrono_literals;

namespace {

// The link of a virtual network interface. It is connected to a second interface. Switching off the second interface
// brings the link down.
class VirtualLink {
public:
    explicit VirtualLink(std::string name) : m_name(std::move(name))
    {
        runIpTool({"link", "add", m_name, "type", "veth", "peer", "name", m_name + "peer"});
        runIpTool({"link", "set", m_name, "up"});
        setState("up");
    }
    ~VirtualLink() { runIpTool({"link", "del", m_name}); }
    // Switches the interface at the other end of the link "up" or "down". The link follows.
    void setState(const char* state) { runIpTool({"link", "set", m_name + "peer", state}); }

private:
    static void runIpTool(std::vector<std::string> arguments)
    {
        arguments.insert(arguments.begin(), "/sbin/ip");
        const std::string& interfaceName = arguments[3];
        EXPECT_EQ(runProgram(arguments), 0) << interfaceName;
    }
    std::string m_name;
};

class LinkMonitorTest : public ModelTest {
protected:
    // Adds an adapter with a dead controller before the other adapters. The monitor must ignore the dead adapter, and
    // continue with the next one.
    LinkMonitorTest()
    {
        service::Node& dead = service.root().findOrCreateNode("Bandcore0");
        dead.set("ControllerStatus", "Dead");
        dead.findOrCreateNode("NICPhysicalHBA0");
    }

    static constexpr int MONITOR_NOT_STOPPED = 0;  // returned by unSubscribeForEvent()

    VirtualLink m_links[2] = {VirtualLink(INTERFACES[0]), VirtualLink(INTERFACES[1])};
    Registrations m_registrations;
};

}  // namespace

TEST_F(LinkMonitorTest, ReportsLatestStateOfEachLink)
{
    // m_links contains the network interfaces of the NIC functions 0 and 1. Both links are up.
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK), RM_STATUS_OK);

    // When the first link goes down, the callback must receive an event with all data.
    const auto start = std::chrono::steady_clock::now();
    m_links[0].setState("down");
    const ReceivedEvent down = waitForEvent().value();
    EXPECT_EQ(down.port, nic(0));
    EXPECT_EQ(down.type, PORT_EVENT_LINK);
    EXPECT_EQ(down.data.size(), sizeof(PortEventRecord));
    EXPECT_EQ(down.getRecord().port, nic(0));
    EXPECT_EQ(down.getRecord().kind, PORT_DISCONNECTED);
    EXPECT_STREQ(down.getRecord().text, "Port Disconnected");

    // A change of another link is reported immediately.
    m_links[1].setState("down");
    const ReceivedEvent other = waitForEvent().value();
    EXPECT_EQ(other.port, nic(1));
    EXPECT_EQ(other.getRecord().kind, PORT_DISCONNECTED);

    // Further changes of the first link are reported only after a second, as one event with the latest state. A slow
    // machine can need more than a second for the changes.
    m_links[0].setState("up");
    m_links[0].setState("down");
    m_links[0].setState("up");
    const bool isWithinSameSecond = std::chrono::steady_clock::now() - start < 1s;
    const ReceivedEvent up = waitForEvent().value();
    EXPECT_EQ(up.port, nic(0));
    EXPECT_EQ(up.getRecord().kind, PORT_CONNECTED);
    EXPECT_STREQ(up.getRecord().text, "Port Connected");
    EXPECT_GE(up.time - start, 1s);
    if (isWithinSameSecond) {
        EXPECT_FALSE(waitForEvent(100ms)) << "there must be no event for the states in between";
    }
}

TEST_F(LinkMonitorTest, RunsWhileCallbackIsRegistered)
{
    // The monitor is not running yet, so it cannot be stopped.
    EXPECT_EQ(unSubscribeForEvent(), MONITOR_NOT_STOPPED);

    // Two callbacks are registered, so the monitor cannot be stopped either.
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK), RM_STATUS_OK);
    EXPECT_EQ(unSubscribeForEvent(), MONITOR_NOT_STOPPED);

    // The first registration ends. The monitor still reports events for the second one.
    EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[0]), RM_STATUS_OK);
    m_links[0].setState("down");
    m_links[1].setState("down");
    EXPECT_EQ(waitForEvent().value().port, nic(1));
    EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[1]), RM_STATUS_OK);

    // After a new start, the monitor reads the state of each link again. So it does not report an earlier change.
    m_links[1].setState("up");
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK), RM_STATUS_OK);
    m_links[1].setState("down");
    EXPECT_EQ(waitForEvent().value().getRecord().kind, PORT_DISCONNECTED);
    EXPECT_FALSE(waitForEvent(100ms)) << "the change before the new start must not be reported";
}

TEST_F(LinkMonitorTest, IgnoresRegistrationsForOtherEvents)
{
    // One registration is for events of the fabric, the other one for events of a link.
    ASSERT_EQ(m_registrations.add(wwpnOf(port(DIREZOV_G5)), PORT_EVENT_RSCN), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), RM_STATUS_OK);
    void* const linkRegistration = m_registrations.handles[1];
    m_links[0].setState("down");
    EXPECT_TRUE(waitForEvent());

    // The monitor stops with the last registration for links, although the other registration remains. So
    // unSubscribeForEvent() finds no running monitor.
    EXPECT_EQ(UnRegisterForAdapterPortEvents(linkRegistration), RM_STATUS_OK);
    EXPECT_EQ(unSubscribeForEvent(), MONITOR_NOT_STOPPED);
}

TEST_F(LinkMonitorTest, CallbackCanStopMonitorAndStartItAgain)
{
    // This callback ends its own registration, which stops the monitor. Then it registers another callback, which
    // starts the monitor again.
    static std::atomic<void*> handle;
    const auto registerAnew = [](HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length) {
        EXPECT_EQ(UnRegisterForAdapterPortEvents(handle), RM_STATUS_OK);
        void* next = nullptr;
        EXPECT_EQ(RegisterForAdapterPortEvents(storeReceivedEvent, port, &type, &next), RM_STATUS_OK);
        handle = next;
        storeReceivedEvent(port, type, data, length);
    };
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK, registerAnew), RM_STATUS_OK);
    handle = m_registrations.handles[0];
    m_links[0].setState("down");
    EXPECT_EQ(waitForEvent().value().getRecord().kind, PORT_DISCONNECTED);

    // The new registration has started a new link monitor. It has read the state of the link from the simulated
    // management service, which always reports "up". So only the change to "down" is an event.
    m_links[0].setState("up");
    m_links[0].setState("down");
    EXPECT_EQ(waitForEvent().value().getRecord().kind, PORT_DISCONNECTED);
    EXPECT_EQ(UnRegisterForAdapterPortEvents(handle), RM_STATUS_OK);
}
