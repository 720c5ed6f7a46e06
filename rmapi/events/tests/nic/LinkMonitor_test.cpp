// run: simhost --scenario converged.scn
// run: threads
#include "rmapi/events/NicLinkMonitor.h"

#include <atomic>

#include "common/Files.h"
#include "rmapi/events/tests/PortEventsTest.h"
#include "rmapi/events/tests/nic/Below.h"

using namespace std::chrono_literals;

namespace {

// A pair of interfaces with a cable between them; what happens to the other end shows as the link of this one.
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
    // A dead controller comes first, and is not asked.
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

TEST_F(LinkMonitorTest, ClientsHearOfTheLastStateOfTheirOwnLink)
{
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), 0U);
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK), 0U);

    const auto start = std::chrono::steady_clock::now();
    m_links[0].set("down");
    const ReceivedEvent down = waitForEvent().value();
    EXPECT_EQ(down.port, nic(0));
    EXPECT_EQ(down.type, PORT_EVENT_LINK);
    EXPECT_EQ(down.data.size(), 144U);
    EXPECT_EQ(down.as().port, nic(0));
    EXPECT_EQ(down.as().kind, 2U);
    EXPECT_STREQ(down.as().text, "Port Disconnected");

    // Another link is told at once; the same one not before a second has passed, and only with its last state.
    m_links[1].set("down");
    const ReceivedEvent other = waitForEvent().value();
    EXPECT_EQ(other.port, nic(1));
    EXPECT_EQ(other.as().kind, 2U);
    m_links[0].set("up");
    m_links[0].set("down");
    m_links[0].set("up");
    const bool isInThatSecond = std::chrono::steady_clock::now() - start < 1s;
    const ReceivedEvent up = waitForEvent().value();
    EXPECT_EQ(up.port, nic(0));
    EXPECT_EQ(up.as().kind, 1U);
    EXPECT_STREQ(up.as().text, "Port Connected");
    EXPECT_GE(up.time - start, 1s);
    EXPECT_FALSE(isInThatSecond && waitForEvent(100ms));
}

TEST_F(LinkMonitorTest, RunsWhileSomebodyIsRegistered)
{
    EXPECT_EQ(unSubscribeForEvent(), 0);
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), 0U);
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK), 0U);
    EXPECT_EQ(unSubscribeForEvent(), 0);
    EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[0]), 0U);
    m_links[0].set("down");
    m_links[1].set("down");
    EXPECT_EQ(waitForEvent().value().port, nic(1));
    EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[1]), 0U);

    // A new start takes over the devices as they are then.
    m_links[1].set("up");
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK), 0U);
    m_links[1].set("down");
    EXPECT_EQ(waitForEvent().value().as().kind, 2U);
    EXPECT_FALSE(waitForEvent(100ms));
}

TEST_F(LinkMonitorTest, OtherRegistrationsNeitherKeepItFromStartingNorFromEnding)
{
    ASSERT_EQ(m_registrations.add(wwpnOf(port(0xE200)), PORT_EVENT_RSCN), 0U);
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), 0U);
    m_links[0].set("down");
    EXPECT_TRUE(waitForEvent());
    EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[1]), 0U);
    EXPECT_EQ(unSubscribeForEvent(), 0);  // it has ended
}

TEST_F(LinkMonitorTest, ACallbackMayEndTheMonitorAndStartItAgain)
{
    static std::atomic<void*> handle;
    const auto registerAnew = [](HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length) {
        EXPECT_EQ(UnRegisterForAdapterPortEvents(handle), 0U);
        void* next = nullptr;
        EXPECT_EQ(RegisterForAdapterPortEvents(storeReceivedEvent, port, &type, &next), 0U);
        handle = next;
        storeReceivedEvent(port, type, data, length);
    };
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK, registerAnew), 0U);
    handle = m_registrations.handles[0];
    m_links[0].set("down");
    EXPECT_EQ(waitForEvent().value().as().kind, 2U);
    m_links[0].set("up");
    m_links[0].set("down");
    EXPECT_EQ(waitForEvent().value().as().kind, 2U);
    EXPECT_EQ(UnRegisterForAdapterPortEvents(handle), 0U);
}
