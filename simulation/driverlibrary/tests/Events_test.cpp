// run: simhost
// run: threads
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using DriverEvents = AdapterTest;

namespace {

struct ReceivedEvent {
    uint32_t board;
    uint32_t kind;   // only for temperature events
    uint32_t value;  // only for temperature events
    std::vector<uint8_t> data;
    std::thread::id thread;  // on which the handler was called
};

std::mutex g_mutex;  // guards g_events
std::condition_variable g_eventArrived;
std::vector<ReceivedEvent> g_events;

void storeEvent(ReceivedEvent event)
{
    std::lock_guard lock(g_mutex);
    event.thread = std::this_thread::get_id();
    g_events.push_back(event);
    g_eventArrived.notify_all();
}

void onTemperature(uint32_t board, uint32_t kind, uint32_t celsius)
{
    storeEvent({board, kind, celsius, {}, {}});
}

void onData(uint32_t board, void* data, uint32_t size)
{
    const auto* bytes = static_cast<uint8_t*>(data);
    storeEvent({board, 0, 0, std::vector<uint8_t>(bytes, bytes + size), {}});
}

template <typename Handler>
uint32_t registerHandler(const sim::Port& port, uint32_t mask, uint32_t size, Handler handler)
{
    return KDL_RegisterForEvent(port->board, mask, 0, size, reinterpret_cast<KdlHandler>(handler), 0);
}

// Waits for the next event, and removes it from the list. Returns an empty event if none arrives within 20 seconds.
ReceivedEvent waitForEvent()
{
    std::unique_lock lock(g_mutex);
    if (!g_eventArrived.wait_for(lock, std::chrono::seconds(20), [] { return !g_events.empty(); }))
        return {};
    const ReceivedEvent event = g_events.front();
    g_events.erase(g_events.begin());
    return event;
}

}  // namespace

TEST_F(DriverEvents, CallsHandlersOnThreadOfLibraryUntilUnregistered)
{
    sim::Port& port = this->port(0xE200);
    const uint32_t temperature = registerHandler(port, KDL_EVENT_TEMPERATURE, 0, onTemperature);
    const uint32_t rscn = registerHandler(port, KDL_EVENT_RSCN, 1024, onData);
    ASSERT_NE(temperature, 0u);
    ASSERT_NE(rscn, 0u);

    // Another process changes the temperature.
    ASSERT_EQ(adapterctl("temperature " + std::to_string(port->board) + " 105 overheated"), 0);
    const ReceivedEvent overheated = waitForEvent();
    EXPECT_EQ(overheated.board, static_cast<uint32_t>(port->board));
    EXPECT_EQ(overheated.kind, uint32_t{KDL_TEMPERATURE_CRITICAL});
    EXPECT_EQ(overheated.value, 105u);
    EXPECT_NE(overheated.thread, std::this_thread::get_id());

    // The payload of an RSCN ends with the address that has changed.
    sim::notifyChange(port, sim::Change::Targets, 0x01020304);
    EXPECT_EQ(waitForEvent().data, (std::vector<uint8_t>{0x61, 4, 0, 8, 1, 2, 3, 4}));

    // An unregistered handler receives no events, and the other handler receives no events of other ports.
    EXPECT_EQ(KDL_unRegisterForEvent(port->board, temperature), KDL_OK);
    EXPECT_EQ(KDL_unRegisterForEvent(port->board, temperature), KDL_FAILED);
    sim::setTemperature(port, 40, false);
    sim::notifyChange(this->port(0xE300), sim::Change::Targets, 1);
    sim::notifyChange(port, sim::Change::Targets, 2);
    EXPECT_EQ(waitForEvent().data.back(), 2);
    EXPECT_EQ(KDL_unRegisterForEvent(port->board, rscn), KDL_OK);
}

TEST_F(DriverEvents, RejectsUnknownEventAndMissingHandler)
{
    constexpr uint32_t UNKNOWN_EVENT = 4;
    const sim::Port& port = this->port(0xE200);
    EXPECT_EQ(registerHandler(port, UNKNOWN_EVENT, 0, onTemperature), 0u);
    EXPECT_EQ(KDL_RegisterForEvent(port->board, KDL_EVENT_DUMP, 0, 0, nullptr, 0), 0u);
}
