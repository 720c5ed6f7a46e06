// run: simhost
// run: threads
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
    sim::Port& port = this->port(0xE300);
    const HBA_HANDLE handle = openAdapter(port);
    const auto name = loadLe<HBA_WWN>(port->wwpn);
    Listener listener;
    HBA_CALLBACKHANDLE callback;
    ASSERT_EQ(HBA_RegisterForAdapterPortEvents(Listener::onEvent, &listener, handle, name, &callback), HBA_STATUS_OK);

    // The link goes down and up again, and a target changes. The event of another port is not reported.
    const std::string board = std::to_string(port->board);
    ASSERT_EQ(adapterctl("link " + board + " down"), 0);
    sim::setLink(this->port(0xF100), sim::LinkState::Down);
    ASSERT_EQ(adapterctl("link " + board + " up"), 0);
    sim::notifyChange(port, sim::Change::Targets, 0x010203);
    EXPECT_EQ(listener.waitForEvents(3),
              (std::vector<PortEvent>{
                  {HBA_EVENT_PORT_OFFLINE, 0}, {HBA_EVENT_PORT_ONLINE, 0}, {HBA_EVENT_PORT_FABRIC, 0x010203}}));

    // The callback is removed while events arrive. After that, it receives no more events.
    std::thread notifier([&] {
        for (int i = 0; i < 200; ++i)
            sim::notifyChange(port, sim::Change::Targets, 1);
    });
    listener.waitForEvents(10);
    EXPECT_EQ(HBA_RemoveCallback(callback), HBA_STATUS_OK);
    const size_t countAtRemoval = listener.waitForEvents(0).size();
    notifier.join();
    sim::notifyChange(port, sim::Change::Targets, 2);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(listener.waitForEvents(0).size(), countAtRemoval);
}
