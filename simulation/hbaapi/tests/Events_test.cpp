// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "simulation/hbaapi/tests/HbaTest.h"
#include "simulation/testing/Processes.h"

namespace {

using PortEvent = std::pair<HBA_UINT32, HBA_UINT32>;  // code of the event, address of the port

// Stores the events that the callback receives.
struct Listener {
    std::mutex mutex;  // guards events
    std::condition_variable eventArrived;
    std::vector<PortEvent> events;

    static void onEvent(void* data, HBA_WWN, HBA_UINT32 event, HBA_UINT32 fabricPortId)
    {
        auto& self = *static_cast<Listener*>(data);
        std::lock_guard lock(self.mutex);
        self.events.push_back({event, fabricPortId});
        self.eventArrived.notify_all();
    }
    // Waits until this number of events has arrived, but not longer than 20 seconds. Returns all events.
    std::vector<PortEvent> waitForEvents(size_t count)
    {
        std::unique_lock lock(mutex);
        eventArrived.wait_for(lock, std::chrono::seconds(20), [&] { return events.size() >= count; });
        return events;
    }
};

}  // namespace

using HbaEvents = HbaTest;

TEST_F(HbaEvents, CallbackReceivesEventsOfItsPortUntilRemoved)
{
    sim::Port& port = this->port(DIREZOV_G6);
    const HBA_HANDLE handle = openAdapter(port);
    const auto name = loadLe<HBA_WWN>(port->wwpn);
    Listener listener;
    HBA_CALLBACKHANDLE callback;
    ASSERT_EQ(HBA_RegisterForAdapterPortEvents(Listener::onEvent, &listener, handle, name, &callback), HBA_STATUS_OK);

    // The callback must receive the three events of its own port, but not the event of the other port.
    constexpr uint32_t TARGET_ADDRESS = 0x010203, NO_ADDRESS = 0;
    const std::string board = std::to_string(port->board);
    ASSERT_EQ(runAdapterctl("link " + board + " down"), 0);
    sim::setLink(this->port(PELLIX), sim::LinkState::Down);
    ASSERT_EQ(runAdapterctl("link " + board + " up"), 0);
    sim::notifyChange(port, sim::Change::Targets, TARGET_ADDRESS);
    EXPECT_EQ(listener.waitForEvents(3), (std::vector<PortEvent>{{HBA_EVENT_PORT_OFFLINE, NO_ADDRESS},
                                                                 {HBA_EVENT_PORT_ONLINE, NO_ADDRESS},
                                                                 {HBA_EVENT_PORT_FABRIC, TARGET_ADDRESS}}));

    // The callback is removed while another thread causes events.
    std::thread notifier([&] {
        for (int i = 0; i < 200; ++i)
            sim::notifyChange(port, sim::Change::Targets, TARGET_ADDRESS);
    });
    listener.waitForEvents(10);
    EXPECT_EQ(HBA_RemoveCallback(callback), HBA_STATUS_OK);

    // The thread continues to cause events, and later the test causes one more. The removed callback must not receive
    // any of them.
    const auto countReceivedEvents = [&] { return listener.waitForEvents(0).size(); };
    const size_t countAtRemoval = countReceivedEvents();
    notifier.join();
    sim::notifyChange(port, sim::Change::Targets, TARGET_ADDRESS);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(countReceivedEvents(), countAtRemoval);
}
