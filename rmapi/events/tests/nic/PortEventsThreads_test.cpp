// run: simhost --scenario converged.scn
// run: threads
#include <atomic>
#include <functional>
#include <latch>
#include <thread>

#include "rmapi/events/tests/PortEventsTest.h"
#include "rmapi/events/tests/nic/Below.h"

using namespace std::chrono_literals;

namespace {

std::function<void(int nic)> g_onLink;

void onLink(HBA_NAME port, CNA_PortEventType_s, void*, uint32_t)
{
    g_onLink(int(std::ranges::find(NIC_NAMES, port) - NIC_NAMES));
}

// As the link monitor does, on any thread.
void bringLinkEvent(int number)
{
    notifyPortEvent(nic(number), PORT_EVENT_LINK, PORT_CONNECTED, "");
}

class PortEventsThreads : public ModelTest {
protected:
    sim::Port& m_fcPort = port(0xE200);
    HBA_NAME m_fcName = wwpnOf(m_fcPort);
    Registrations m_registrations;
};

}  // namespace

TEST_F(PortEventsThreads, EachKindOfPortHasItsEvents)
{
    for (uint32_t type : {PORT_EVENT_LINK, PORT_EVENT_DUMP, PORT_EVENT_RSCN})
        EXPECT_EQ(m_registrations.add(ISCSI_FUNCTION, type), 2U);
    EXPECT_EQ(m_registrations.add(nic(0), PORT_EVENT_RSCN), 2U);
    EXPECT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), 0U);
    EXPECT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), 440U);
}

TEST_F(PortEventsThreads, ADumpIsWrittenBeforeTheClientHearsOfIt)
{
    ASSERT_EQ(m_registrations.add(m_fcName, PORT_EVENT_DUMP), 0U);
    ASSERT_EQ(m_registrations.add(m_fcName, PORT_EVENT_TEMPERATURE), 0U);
    const std::string board = std::to_string(m_fcPort->board);
    sim::notifyChange(m_fcPort, sim::Change::Dump);
    ASSERT_TRUE(waitForEvent());
    EXPECT_EQ(lastDump(), "driver " + board);
    sim::setTemperature(m_fcPort, 105, true);
    ASSERT_TRUE(waitForEvent());
    EXPECT_EQ(lastDump(), "temperature " + board + " 1 105");
}

TEST_F(PortEventsThreads, UnregisteringWaitsForTheCallback)
{
    std::latch entered(1);
    std::atomic<bool> returned = false;
    g_onLink = [&](int) {
        entered.count_down();
        std::this_thread::sleep_for(50ms);
        returned = true;
    };
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK, onLink), 0U);
    std::thread source(bringLinkEvent, 0);
    entered.wait();
    EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[0]), 0U);
    EXPECT_TRUE(returned);
    source.join();
}

TEST_F(PortEventsThreads, ACallbackThatEndsAnotherWaitsForIt)
{
    std::latch entered(1);
    std::atomic<bool> returned = false;
    g_onLink = [&](int number) {
        if (number == 1) {
            EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[0]), 0U);
            EXPECT_TRUE(returned);
            return;
        }
        entered.count_down();
        std::this_thread::sleep_for(50ms);
        returned = true;
    };
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK, onLink), 0U);
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK, onLink), 0U);
    std::thread source(bringLinkEvent, 0);
    entered.wait();
    bringLinkEvent(1);
    source.join();
}

TEST_F(PortEventsThreads, CallbacksMayEndOneAnother)
{
    // One of them on the driver's thread.
    const auto onRscn = [](HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length) {
        g_onLink(1);
        storeReceivedEvent(port, type, data, length);
    };
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK, onLink), 0U);
    ASSERT_EQ(m_registrations.add(m_fcName, PORT_EVENT_RSCN, onRscn), 0U);
    std::latch bothEntered(2);
    std::atomic<int> ended = 0;
    g_onLink = [&](int own) {
        bothEntered.arrive_and_wait();
        ended += UnRegisterForAdapterPortEvents(m_registrations.handles[1 - own]) == RM_STATUS_OK;
    };
    sim::notifyChange(m_fcPort, sim::Change::Targets, 1);
    bringLinkEvent(0);
    ASSERT_TRUE(waitForEvent());
    EXPECT_EQ(ended, 2);
}

TEST_F(PortEventsThreads, NoCallComesAfterTheEndWhateverTheThreadsDo)
{
    std::atomic<bool> registered[NIC_COUNT] = {};
    std::atomic<int> late = 0, calls = 0;
    g_onLink = [&](int number) {
        late += !registered[number];
        std::this_thread::sleep_for(20us);
        late += !registered[number];
        ++calls;
    };
    std::atomic<bool> done = false;
    std::vector<std::thread> sources, clients;
    for (int i = 0; i < NIC_COUNT; ++i)
        sources.emplace_back([&] {
            for (int number = 0; !done; number = (number + 1) % NIC_COUNT)
                bringLinkEvent(number);
        });
    for (int number = 0; number < NIC_COUNT; ++number)
        clients.emplace_back([&, number] {
            for (int round = 0; round < 100; ++round) {
                Registrations registrations;
                registered[number] = true;
                ASSERT_EQ(registrations.add(nic(number), PORT_EVENT_LINK, onLink), 0U);
                std::this_thread::sleep_for(100us);
                EXPECT_EQ(UnRegisterForAdapterPortEvents(registrations.handles[0]), 0U);
                registered[number] = false;
                std::this_thread::sleep_for(100us);
            }
        });
    for (std::thread& client : clients)
        client.join();
    done = true;
    for (std::thread& source : sources)
        source.join();
    EXPECT_EQ(late, 0);
    EXPECT_GT(calls, 0);
}
