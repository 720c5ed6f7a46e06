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

std::function<void(int nic)> gOnLink;

void onLink(HBA_NAME port, CNA_PortEventType_s, void*, uint32_t)
{
    gOnLink(int(std::ranges::find(NIC_NAMES, port) - NIC_NAMES));
}

// Reports a link event, like the link monitor, but on the thread of the caller.
void reportLinkEvent(int number)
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

TEST_F(PortEventsThreads, AcceptsOnlyEventsOfPortType)
{
    for (uint32_t type : {PORT_EVENT_LINK, PORT_EVENT_DUMP, PORT_EVENT_RSCN})
        EXPECT_EQ(m_registrations.add(ISCSI_FUNCTION, type), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(m_registrations.add(nic(0), PORT_EVENT_RSCN), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), RM_STATUS_OK);
    EXPECT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK), PORT_EVENT_REGISTERED_ALREADY);
}

TEST_F(PortEventsThreads, WritesDumpBeforeItReportsEvent)
{
    ASSERT_EQ(m_registrations.add(m_fcName, PORT_EVENT_DUMP), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(m_fcName, PORT_EVENT_TEMPERATURE), RM_STATUS_OK);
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
    gOnLink = [&](int) {
        entered.count_down();
        std::this_thread::sleep_for(50ms);
        returned = true;
    };
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK, onLink), RM_STATUS_OK);
    std::thread source(reportLinkEvent, 0);
    entered.wait();
    EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[0]), RM_STATUS_OK);
    EXPECT_TRUE(returned);
    source.join();
}

TEST_F(PortEventsThreads, CallbackWaitsForOtherCallbackWhoseRegistrationItEnds)
{
    std::latch entered(1);
    std::atomic<bool> returned = false;
    gOnLink = [&](int number) {
        if (number == 1) {
            EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[0]), RM_STATUS_OK);
            EXPECT_TRUE(returned);
            return;
        }
        entered.count_down();
        std::this_thread::sleep_for(50ms);
        returned = true;
    };
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK, onLink), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK, onLink), RM_STATUS_OK);
    std::thread source(reportLinkEvent, 0);
    entered.wait();
    reportLinkEvent(1);
    source.join();
}

TEST_F(PortEventsThreads, CallbacksCanEndEachOther)
{
    // One of the two callbacks runs on the thread of the driver library.
    const auto onRscn = [](HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length) {
        gOnLink(1);
        storeReceivedEvent(port, type, data, length);
    };
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK, onLink), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(m_fcName, PORT_EVENT_RSCN, onRscn), RM_STATUS_OK);
    std::latch bothEntered(2);
    std::atomic<int> ended = 0;
    gOnLink = [&](int own) {
        bothEntered.arrive_and_wait();
        ended += UnRegisterForAdapterPortEvents(m_registrations.handles[1 - own]) == RM_STATUS_OK;
    };
    sim::notifyChange(m_fcPort, sim::Change::Targets, 1);
    reportLinkEvent(0);
    ASSERT_TRUE(waitForEvent());
    EXPECT_EQ(ended, 2);
}

TEST_F(PortEventsThreads, DoesNotCallBackAfterEndOfRegistration)
{
    std::atomic<bool> registered[NIC_COUNT] = {};
    std::atomic<int> lateCalls = 0, calls = 0;
    gOnLink = [&](int number) {
        lateCalls += !registered[number];
        std::this_thread::sleep_for(20us);
        lateCalls += !registered[number];
        ++calls;
    };
    std::atomic<bool> done = false;
    std::vector<std::thread> sources, clients;
    for (int i = 0; i < NIC_COUNT; ++i)
        sources.emplace_back([&] {
            for (int number = 0; !done; number = (number + 1) % NIC_COUNT)
                reportLinkEvent(number);
        });
    for (int number = 0; number < NIC_COUNT; ++number)
        clients.emplace_back([&, number] {
            for (int round = 0; round < 100; ++round) {
                Registrations registrations;
                registered[number] = true;
                ASSERT_EQ(registrations.add(nic(number), PORT_EVENT_LINK, onLink), RM_STATUS_OK);
                std::this_thread::sleep_for(100us);
                EXPECT_EQ(UnRegisterForAdapterPortEvents(registrations.handles[0]), RM_STATUS_OK);
                registered[number] = false;
                std::this_thread::sleep_for(100us);
            }
        });
    for (std::thread& client : clients)
        client.join();
    done = true;
    for (std::thread& source : sources)
        source.join();
    EXPECT_EQ(lateCalls, 0);
    EXPECT_GT(calls, 0);
}
