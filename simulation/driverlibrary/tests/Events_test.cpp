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

struct Told {
    uint32_t board;
    uint32_t kind;
    uint32_t value;
    std::vector<uint8_t> data;
    std::thread::id thread;
};

std::mutex g_mutex;
std::condition_variable g_arrived;
std::vector<Told> g_told;

void keep(Told told)
{
    std::lock_guard lock(g_mutex);
    told.thread = std::this_thread::get_id();
    g_told.push_back(told);
    g_arrived.notify_all();
}

void onTemperature(uint32_t board, uint32_t kind, uint32_t celsius)
{
    keep({board, kind, celsius, {}, {}});
}

void onData(uint32_t board, void* data, uint32_t size)
{
    const auto* bytes = static_cast<uint8_t*>(data);
    keep({board, 0, 0, std::vector<uint8_t>(bytes, bytes + size), {}});
}

template <typename Handler>
uint32_t listen(const sim::Port& port, uint32_t mask, uint32_t size, Handler handler)
{
    return KDL_RegisterForEvent(port->board, mask, 0, size, reinterpret_cast<KdlHandler>(handler), 0);
}

Told next()
{
    std::unique_lock lock(g_mutex);
    if (!g_arrived.wait_for(lock, std::chrono::seconds(20), [] { return !g_told.empty(); }))
        return {};
    const Told told = g_told.front();
    g_told.erase(g_told.begin());
    return told;
}

}  // namespace

TEST_F(DriverEvents, ComeFromAnyProcessOnAThreadOfTheLibrary)
{
    sim::Port& port = this->port(0xE200);
    const uint32_t temperature = listen(port, KDL_EVENT_TEMPERATURE, 0, onTemperature);
    const uint32_t rscn = listen(port, KDL_EVENT_RSCN, 1024, onData);
    ASSERT_NE(temperature, 0u);
    ASSERT_NE(rscn, 0u);

    ASSERT_EQ(adapterctl("temperature " + std::to_string(port->board) + " 105 overheated"), 0);
    const Told hot = next();
    EXPECT_EQ(hot.board, static_cast<uint32_t>(port->board));
    EXPECT_EQ(hot.kind, uint32_t{KDL_TEMPERATURE_CRITICAL});
    EXPECT_EQ(hot.value, 105u);
    EXPECT_NE(hot.thread, std::this_thread::get_id());

    sim::notifyChange(port, sim::Change::Targets, 0x01020304);
    EXPECT_EQ(next().data, (std::vector<uint8_t>{0x61, 4, 0, 8, 1, 2, 3, 4}));

    // Nothing more after the end of a registration, and nothing of other ports.
    EXPECT_EQ(KDL_unRegisterForEvent(port->board, temperature), 0);
    EXPECT_EQ(KDL_unRegisterForEvent(port->board, temperature), 1);
    sim::setTemperature(port, 40, false);
    sim::notifyChange(this->port(0xE300), sim::Change::Targets, 1);
    sim::notifyChange(port, sim::Change::Targets, 2);
    EXPECT_EQ(next().data.back(), 2);
    EXPECT_EQ(KDL_unRegisterForEvent(port->board, rscn), 0);
}

TEST_F(DriverEvents, UnknownOnesAreRefused)
{
    const sim::Port& port = this->port(0xE200);
    EXPECT_EQ(listen(port, 4, 0, onTemperature), 0u);
    EXPECT_EQ(KDL_RegisterForEvent(port->board, KDL_EVENT_DUMP, 0, 0, nullptr, 0), 0u);
}
