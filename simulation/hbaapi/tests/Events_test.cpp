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

using Told = std::pair<HBA_UINT32, HBA_UINT32>;  // event, port address

struct Listener {
    std::mutex mutex;
    std::condition_variable arrived;
    std::vector<Told> told;

    static void onEvent(void* data, HBA_WWN, HBA_UINT32 event, HBA_UINT32 fabricPortId)
    {
        auto& self = *static_cast<Listener*>(data);
        std::lock_guard lock(self.mutex);
        self.told.push_back({event, fabricPortId});
        self.arrived.notify_all();
    }
    std::vector<Told> wait(size_t count)
    {
        std::unique_lock lock(mutex);
        arrived.wait_for(lock, std::chrono::seconds(20), [&] { return told.size() >= count; });
        return told;
    }
};

}  // namespace

using HbaEvents = HbaTest;

TEST_F(HbaEvents, TellOfTheLinkAndOfTheFabric)
{
    sim::Port& port = this->port(0xE300);
    const HBA_HANDLE handle = openAdapter(port);
    const auto name = loadLe<HBA_WWN>(port->wwpn);
    Listener listener;
    HBA_CALLBACKHANDLE callback;
    ASSERT_EQ(HBA_RegisterForAdapterPortEvents(Listener::onEvent, &listener, handle, name, &callback), HBA_STATUS_OK);
    const std::string board = std::to_string(port->board);
    ASSERT_EQ(adapterctl("link " + board + " down"), 0);
    sim::setLink(this->port(0xF100), sim::LinkState::Down);
    ASSERT_EQ(adapterctl("link " + board + " up"), 0);
    sim::notifyChange(port, sim::Change::Targets, 0x010203);
    EXPECT_EQ(listener.wait(3),
              (std::vector<Told>{
                  {HBA_EVENT_PORT_OFFLINE, 0}, {HBA_EVENT_PORT_ONLINE, 0}, {HBA_EVENT_PORT_FABRIC, 0x010203}}));

    // Taken back while events arrive.
    std::thread busy([&] {
        for (int i = 0; i < 200; ++i)
            sim::notifyChange(port, sim::Change::Targets, 1);
    });
    listener.wait(10);
    EXPECT_EQ(HBA_RemoveCallback(callback), HBA_STATUS_OK);
    const size_t last = listener.wait(0).size();
    busy.join();
    sim::notifyChange(port, sim::Change::Targets, 2);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(listener.wait(0).size(), last);
}
