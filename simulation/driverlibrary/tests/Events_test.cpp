// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/ForkedChild.h"

using DriverEvents = AdapterTest;

namespace {

struct ReceivedEvent {
    uint32_t board;
    uint32_t kind = 0;               // only for temperature events: a KDL_TEMPERATURE_ number
    uint32_t celsius = 0;            // only for temperature events
    std::vector<uint8_t> data = {};  // only for events with data, such as RSCNs
    std::thread::id thread = {};     // the thread that called the handler; storeEvent() sets this member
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

void storeTemperatureEvent(uint32_t board, uint32_t kind, uint32_t celsius)
{
    storeEvent({.board = board, .kind = kind, .celsius = celsius});
}

// The handler for events with data, such as RSCNs.
void storeDataEvent(uint32_t board, void* data, uint32_t size)
{
    const auto* bytes = static_cast<uint8_t*>(data);
    storeEvent({.board = board, .data = std::vector<uint8_t>(bytes, bytes + size)});
}

// Registers a handler for one kind of event. `size` is the size of the largest payload that the handler can receive.
// Returns the id of the registration, or 0 after a failure.
template <typename Handler>
uint32_t registerHandler(const sim::Port& port, uint32_t mask, uint32_t size, Handler handler)
{
    constexpr uint32_t RESERVED = 0;
    return KDL_RegisterForEvent(port->board, mask, RESERVED, size, reinterpret_cast<KdlHandler>(handler), RESERVED);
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
    // One handler receives temperatures, and the other one RSCNs: notifications of the fabric about a changed address.
    constexpr uint32_t NO_PAYLOAD = 0, LARGEST_PAYLOAD = 1024;
    sim::Port& port = this->port(DIREZOV_G5);
    const uint32_t temperature = registerHandler(port, KDL_EVENT_TEMPERATURE, NO_PAYLOAD, storeTemperatureEvent);
    const uint32_t rscn = registerHandler(port, KDL_EVENT_RSCN, LARGEST_PAYLOAD, storeDataEvent);
    ASSERT_NE(temperature, 0u);
    ASSERT_NE(rscn, 0u);

    // Another process changes the temperature.
    ASSERT_EQ(runAdapterctl("temperature " + std::to_string(port->board) + " 105 overheated"), 0);
    const ReceivedEvent overheated = waitForEvent();
    EXPECT_EQ(overheated.board, static_cast<uint32_t>(port->board));
    EXPECT_EQ(overheated.kind, uint32_t{KDL_TEMPERATURE_CRITICAL});
    EXPECT_EQ(overheated.celsius, 105u);
    EXPECT_NE(overheated.thread, std::this_thread::get_id());

    // The payload of an RSCN consists of its code, the size of an entry, its own size, and one entry: the last argument
    // of notifyChange().
    constexpr uint8_t RSCN_CODE = 0x61, ENTRY_SIZE = 4, PAYLOAD_SIZE = 8;
    sim::notifyChange(port, sim::Change::Targets, 0x01020304);
    EXPECT_EQ(waitForEvent().data,
              (std::vector<uint8_t>{RSCN_CODE, ENTRY_SIZE, 0, PAYLOAD_SIZE, 0x01, 0x02, 0x03, 0x04}));

    EXPECT_EQ(KDL_unRegisterForEvent(port->board, temperature), KDL_OK);
    EXPECT_EQ(KDL_unRegisterForEvent(port->board, temperature), KDL_FAILED) << "it is already unregistered";

    // Only the RSCN handler of this port is still registered, so only the last of the three events is reported.
    constexpr uint32_t ADDRESS = 1, LAST_ADDRESS = 2;
    constexpr int NORMAL_CELSIUS = 40;
    constexpr bool IS_OVERHEATED = false;
    sim::setTemperature(port, NORMAL_CELSIUS, IS_OVERHEATED);
    sim::notifyChange(this->port(DIREZOV_G6), sim::Change::Targets, ADDRESS);
    sim::notifyChange(port, sim::Change::Targets, LAST_ADDRESS);
    EXPECT_EQ(waitForEvent().data.back(), LAST_ADDRESS);
    EXPECT_EQ(KDL_unRegisterForEvent(port->board, rscn), KDL_OK);
}

TEST_F(DriverEvents, CallsHandlersThatForkedChildHasRegistered)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer ends a forked child that starts a thread";
#endif
    // The registration of the parent starts a thread, which does not exist in the child.
    constexpr uint32_t NO_PAYLOAD = 0;
    sim::Port& port = this->port(DIREZOV_G5);
    const uint32_t idOfParent = registerHandler(port, KDL_EVENT_TEMPERATURE, NO_PAYLOAD, storeTemperatureEvent);
    ASSERT_NE(idOfParent, 0u);

    EXPECT_TRUE(runInChild([&] {
        constexpr int CELSIUS = 95;
        constexpr bool IS_OVERHEATED = false;
        const uint32_t id = registerHandler(port, KDL_EVENT_TEMPERATURE, NO_PAYLOAD, storeTemperatureEvent);
        sim::setTemperature(port, CELSIUS, IS_OVERHEATED);
        return id != idOfParent && waitForEvent().celsius == CELSIUS;
    })) << "the child must receive the event, and its registration must have an id of its own";
    EXPECT_EQ(waitForEvent().celsius, 95u) << "the parent must also receive the event";
    EXPECT_EQ(KDL_unRegisterForEvent(port->board, idOfParent), KDL_OK);
}

TEST_F(DriverEvents, RejectsUnknownEventAndMissingHandler)
{
    constexpr uint32_t UNKNOWN_EVENT = 4, NO_PAYLOAD = 0, FAILED = 0;
    const sim::Port& port = this->port(DIREZOV_G5);
    constexpr KdlHandler NO_HANDLER = nullptr;
    EXPECT_EQ(registerHandler(port, UNKNOWN_EVENT, NO_PAYLOAD, storeTemperatureEvent), FAILED);
    EXPECT_EQ(registerHandler(port, KDL_EVENT_DUMP, NO_PAYLOAD, NO_HANDLER), FAILED);
}
