// run: simhost --scenario converged.scn
// run: threads
#include "rmapi/events/NicLinkMonitor.h"

#include <atomic>

#include "common/Files.h"
#include "rmapi/events/tests/PortEventsTest.h"
#include "rmapi/events/tests/nic/Below.h"

using namespace std::chrono_literals;

namespace {

// Two virtual interfaces that are connected by a cable. Switching off the other interface brings down the link of this
// one.
class Link {
public:
    explicit Link(std::string name) : m_name(std::move(name))
    {
        ip({"link", "add", m_name, "type", "veth", "peer", "name", m_name + "peer"});
        ip({"link", "set", m_name, "up"});
        set("up");
    }
    ~Link() { ip({"link", "del", m_name}); }
    void set(const char* state) { ip({"link", "set", m_name + "peer", state}); }

private:
    static void ip(std::vector<std::string> arguments)
    {
        arguments.insert(arguments.begin(), "/sbin/ip");
        EXPECT_EQ(runProgram(arguments), 0) << arguments[3];
    }
    std::string m_name;
};

class LinkMonitorTest : public ModelTest {
protected:
    // The first adapter has a dead controller. The monitor must ignore it and continue with the next adapter.
    LinkMonitorTest()
    {
        service::Node& dead = service.root().findOrCreate("Bandcore0");
        dead.set("ControllerStatus", "Dead");
        dead.findOrCreate("NICPhysicalHBA0");
    }

    Link m_links[2] = {Link(INTERFACES[0]), Link(INTERFACES[1])};
    Registrations m_registrations;
};

}  // namespace

TEST_F(LinkMonitorTest, ReportsLatestStateOfEachLink)
{
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK), RM_STATUS_OK);

    const auto start = std::chrono::steady_clock::now();
    m_links[0].set("down");
    const ReceivedEvent down = waitForEvent().value();
    EXPECT_EQ(down.port, nic(0));
    EXPECT_EQ(down.type, PORT_EVENT_LINK);
    EXPECT_EQ(down.data.size(), 144U);
    EXPECT_EQ(down.as().port, nic(0));
    EXPECT_EQ(down.as().kind, PORT_DISCONNECTED);
    EXPECT_STREQ(down.as().text, "Port Disconnected");

    // A change of another link is reported immediately. The same link is reported again only after a second, with its
    // latest state.
    m_links[1].set("down");
    const ReceivedEvent other = waitForEvent().value();
    EXPECT_EQ(other.port, nic(1));
    EXPECT_EQ(other.as().kind, PORT_DISCONNECTED);
    m_links[0].set("up");
    m_links[0].set("down");
    m_links[0].set("up");
    const bool isWithinSameSecond = std::chrono::steady_clock::now() - start < 1s;
    const ReceivedEvent up = waitForEvent().value();
    EXPECT_EQ(up.port, nic(0));
    EXPECT_EQ(up.as().kind, PORT_CONNECTED);
    EXPECT_STREQ(up.as().text, "Port Connected");
    EXPECT_GE(up.time - start, 1s);
    EXPECT_FALSE(isWithinSameSecond && waitForEvent(100ms));
}

TEST_F(LinkMonitorTest, RunsWhileCallbackIsRegistered)
{
    EXPECT_EQ(unSubscribeForEvent(), 0);
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK), RM_STATUS_OK);
    EXPECT_EQ(unSubscribeForEvent(), 0);
    EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[0]), RM_STATUS_OK);
    m_links[0].set("down");
    m_links[1].set("down");
    EXPECT_EQ(waitForEvent().value().port, nic(1));
    EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[1]), RM_STATUS_OK);

    // After a new start, the monitor begins with the current state of each link.
    m_links[1].set("up");
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK), RM_STATUS_OK);
    m_links[1].set("down");
    EXPECT_EQ(waitForEvent().value().as().kind, PORT_DISCONNECTED);
    EXPECT_FALSE(waitForEvent(100ms));
}

TEST_F(LinkMonitorTest, IgnoresRegistrationsForOtherEvents)
{
    ASSERT_EQ(m_registrations.add(wwpnOf(port(0xE200)), PORT_EVENT_RSCN), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), RM_STATUS_OK);
    m_links[0].set("down");
    EXPECT_TRUE(waitForEvent());
    EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[1]), RM_STATUS_OK);
    EXPECT_EQ(unSubscribeForEvent(), 0);  // the monitor has already stopped
}

TEST_F(LinkMonitorTest, CallbackCanStopMonitorAndStartItAgain)
{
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
    m_links[0].set("down");
    EXPECT_EQ(waitForEvent().value().as().kind, PORT_DISCONNECTED);
    m_links[0].set("up");
    m_links[0].set("down");
    EXPECT_EQ(waitForEvent().value().as().kind, PORT_DISCONNECTED);
    EXPECT_EQ(UnRegisterForAdapterPortEvents(handle), RM_STATUS_OK);
}
