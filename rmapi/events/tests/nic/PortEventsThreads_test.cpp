// CTest runs this file on a simulated host: --scenario converged.scn
// ./test.sh tsan also runs this file, to find data races.
#include <atomic>
#include <functional>
#include <latch>
#include <thread>

#include "rmapi/events/tests/PortEventsTest.h"
#include "rmapi/events/tests/nic/Below.h"

using namespace std::chrono_literals;

namespace {

// The callbacks of the tests call gOnEvent. `number` says which callback has made the call. onLink() passes the number
// of the NIC port that has reported the event.
std::function<void(int number)> gOnEvent;

// A callback for link events. It calls the function that the test has stored in gOnEvent.
void onLink(HBA_NAME port, CNA_PortEventType_s, void*, uint32_t)
{
    gOnEvent(int(std::ranges::find(NIC_NAMES, port) - NIC_NAMES));
}

// Reports a link event, like the link monitor, but on the thread of the caller.
void reportLinkEvent(int number)
{
    notifyPortEvent(nic(number), PORT_EVENT_LINK, PORT_CONNECTED, "");
}

class PortEventsThreads : public ModelTest {
protected:
    sim::Port& m_fcPort = port(DIREZOV_G5);
    HBA_NAME m_fcName = wwpnOf(m_fcPort);
    Registrations m_registrations;
};

}  // namespace

TEST_F(PortEventsThreads, AcceptsOnlyEventsOfPortType)
{
    // An iSCSI port has no events, and a NIC port only has link events.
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

    // The library must write its dump before it calls the callback. If it wrote the dump later, describeLastDump()
    // would return an old text.
    const std::string board = std::to_string(m_fcPort->board);
    sim::notifyChange(m_fcPort, sim::Change::Dump);
    ASSERT_TRUE(waitForEvent());
    EXPECT_EQ(describeLastDump(), "driver " + board);

    // The port is too hot, with 105 degrees Celsius. The event has the type 1 (critical).
    constexpr bool OVERHEATED = true;
    sim::setTemperature(m_fcPort, 105, OVERHEATED);
    ASSERT_TRUE(waitForEvent());
    EXPECT_EQ(describeLastDump(), "temperature " + board + " 1 105");
}

TEST_F(PortEventsThreads, UnregisteringWaitsForTheCallback)
{
    // The callback takes 50 ms. UnRegisterForAdapterPortEvents() must not return before the callback has finished. The
    // callback onLink() calls gOnEvent.
    std::latch hasBegun(1);
    std::atomic<bool> hasFinished = false;
    gOnEvent = [&](int) {
        hasBegun.count_down();
        std::this_thread::sleep_for(50ms);
        hasFinished = true;
    };
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK, onLink), RM_STATUS_OK);

    // The callback runs on another thread. End its registration in the meantime.
    std::thread eventThread(reportLinkEvent, 0);
    hasBegun.wait();
    EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[0]), RM_STATUS_OK);
    EXPECT_TRUE(hasFinished);
    eventThread.join();
}

TEST_F(PortEventsThreads, CallbackThatUnregistersSlowCallbackWaitsForIt)
{
    // While one callback is slow, another callback ends its registration, and must wait until the slow callback has
    // finished. onLink() calls gOnEvent with the number of the NIC port.
    std::latch slowCallbackHasBegun(1);
    std::atomic<bool> slowCallbackHasFinished = false;
    const auto slowCallback = [&] {
        slowCallbackHasBegun.count_down();
        std::this_thread::sleep_for(50ms);
        slowCallbackHasFinished = true;
    };
    const auto endSlowCallback = [&] {
        // handles[0] is the registration of the slow callback, for the NIC port 0.
        EXPECT_EQ(UnRegisterForAdapterPortEvents(m_registrations.handles[0]), RM_STATUS_OK);
        EXPECT_TRUE(slowCallbackHasFinished);
    };
    gOnEvent = [&](int number) { number == 0 ? slowCallback() : endSlowCallback(); };
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK, onLink), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(nic(1), PORT_EVENT_LINK, onLink), RM_STATUS_OK);

    // The slow callback runs on another thread. In the meantime, the other callback runs on this thread.
    std::thread eventThread(reportLinkEvent, 0);
    slowCallbackHasBegun.wait();
    reportLinkEvent(1);
    eventThread.join();
}

TEST_F(PortEventsThreads, TwoCallbacksCanUnregisterEachOther)
{
    // Two callbacks end each other's registration at the same time. Neither may wait for the other one forever. Both
    // call gOnEvent with the index of their registration.
    const auto onRscn = [](HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length) {
        gOnEvent(1);
        storeReceivedEvent(port, type, data, length);
    };
    ASSERT_EQ(m_registrations.add(nic(0), PORT_EVENT_LINK, onLink), RM_STATUS_OK);
    ASSERT_EQ(m_registrations.add(m_fcName, PORT_EVENT_RSCN, onRscn), RM_STATUS_OK);
    std::latch bothHaveBegun(2);
    std::atomic<int> endedRegistrations = 0;
    gOnEvent = [&](int own) {
        bothHaveBegun.arrive_and_wait();
        const int other = 1 - own;
        if (UnRegisterForAdapterPortEvents(m_registrations.handles[other]) == RM_STATUS_OK)
            ++endedRegistrations;
    };

    // The callback for the driver runs on a thread of the driver library, and the callback for the link on this thread.
    sim::notifyChange(m_fcPort, sim::Change::Targets, 1);
    reportLinkEvent(0);
    ASSERT_TRUE(waitForEvent());
    EXPECT_EQ(endedRegistrations, 2);
}

TEST_F(PortEventsThreads, DoesNotCallBackAfterEndOfRegistration)
{
    // The callback counts how often it begins or ends while its NIC port is not registered. onLink() calls gOnEvent
    // with the number of the NIC port.
    std::atomic<bool> isRegistered[NIC_COUNT] = {};
    std::atomic<int> lateCalls = 0, calls = 0;
    gOnEvent = [&](int number) {
        if (!isRegistered[number])
            ++lateCalls;
        std::this_thread::sleep_for(20us);
        if (!isRegistered[number])
            ++lateCalls;
        ++calls;
    };

    // Some threads report events for all NIC functions, one after the other.
    std::atomic<bool> areClientsDone = false;
    std::vector<std::thread> sources, clients;
    for (int i = 0; i < NIC_COUNT; ++i)
        sources.emplace_back([&] {
            for (int number = 0; !areClientsDone; number = (number + 1) % NIC_COUNT)
                reportLinkEvent(number);
        });

    // For each NIC function, another thread registers the callback, and ends the registration again.
    for (int number = 0; number < NIC_COUNT; ++number)
        clients.emplace_back([&, number] {
            for (int round = 0; round < 100; ++round) {
                Registrations registrations;
                isRegistered[number] = true;
                ASSERT_EQ(registrations.add(nic(number), PORT_EVENT_LINK, onLink), RM_STATUS_OK);
                std::this_thread::sleep_for(100us);
                EXPECT_EQ(UnRegisterForAdapterPortEvents(registrations.handles[0]), RM_STATUS_OK);
                isRegistered[number] = false;
                std::this_thread::sleep_for(100us);
            }
        });
    for (std::thread& client : clients)
        client.join();
    areClientsDone = true;
    for (std::thread& source : sources)
        source.join();
    EXPECT_EQ(lateCalls, 0);
    EXPECT_GT(calls, 0) << "the callback must have been called at all";
}
