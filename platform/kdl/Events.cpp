// Events of the adapters for software that registered itself. One thread of the library, started with the first
// registration, calls all handlers.
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "common/Bytes.h"
#include "platform/adapters/Control.h"
#include "platform/kdl/Calls.h"

namespace sim {
namespace {

constexpr uint8_t RSCN = 0x61;
constexpr uint8_t RSCN_PAGE_SIZE = 4;
constexpr uint8_t RSCN_SIZE = 8;  // with one page

struct Registration {
    int board;
    uint32_t mask;
    uint32_t payloadSize;
    KdlHandler handler;
};

uint32_t maskOf(Change change)
{
    switch (change) {
        case Change::Targets:
            return KDL_EVENT_RSCN;
        case Change::Temperature:
            return KDL_EVENT_TEMPERATURE;
        case Change::Dump:
            return KDL_EVENT_DUMP;
        default:
            return 0;
    }
}

void call(const Registration& registration, const Event& event)
{
    const auto board = static_cast<uint32_t>(registration.board);
    if (registration.mask == KDL_EVENT_TEMPERATURE) {
        const int celsius = Store::get()->port(event.port)->temperature;
        reinterpret_cast<KdlTemperatureHandler>(registration.handler)(board, event.value,
                                                                      static_cast<uint32_t>(celsius));
        return;
    }
    const auto handler = reinterpret_cast<KdlDataHandler>(registration.handler);
    if (registration.mask == KDL_EVENT_DUMP) {
        handler(board, nullptr, 0);
        return;
    }
    uint8_t payload[RSCN_SIZE] = {RSCN, RSCN_PAGE_SIZE, 0, RSCN_SIZE};
    storeBe(payload + 4, event.value);
    if (registration.payloadSize >= sizeof payload)
        handler(board, payload, sizeof payload);
}

class Dispatcher {
public:
    Dispatcher() : m_thread([this] { run(); }) { m_thread.detach(); }

    uint32_t add(const Registration& registration)
    {
        std::lock_guard lock(m_mutex);
        m_registrations[++m_lastId] = registration;
        return m_lastId;
    }

    bool remove(int board, uint32_t id)
    {
        std::unique_lock lock(m_mutex);
        const auto registration = m_registrations.find(id);
        if (registration == m_registrations.end() || registration->second.board != board)
            return false;
        m_registrations.erase(registration);
        // A handler may take itself back; everybody else waits until it has returned.
        if (std::this_thread::get_id() != m_worker)
            m_returned.wait(lock, [&] { return m_calling != id; });
        return true;
    }

private:
    void run()
    {
        {
            std::lock_guard lock(m_mutex);
            m_worker = std::this_thread::get_id();
        }
        for (Event event; m_reader.wait(event);)
            tell(event);
    }

    void tell(const Event& event)
    {
        const int board = Store::get()->port(event.port)->board;
        std::unique_lock lock(m_mutex);
        const uint32_t newest = m_lastId;
        for (auto next = m_registrations.begin(); next != m_registrations.end() && next->first <= newest;) {
            const auto [id, registration] = *next;
            if (registration.board == board && registration.mask == maskOf(event.change)) {
                m_calling = id;
                lock.unlock();
                call(registration, event);
                lock.lock();
                m_calling = 0;
                m_returned.notify_all();
            }
            next = m_registrations.upper_bound(id);
        }
    }

    std::mutex m_mutex;
    std::condition_variable m_returned;
    std::map<uint32_t, Registration> m_registrations;
    uint32_t m_lastId = 0;
    uint32_t m_calling = 0;
    std::thread::id m_worker;
    EventReader m_reader;
    std::thread m_thread;  // last: it uses the others
};

// Lives as long as the process: its thread may be in a handler when the process ends.
Dispatcher& dispatcher()
{
    static auto* one = new Dispatcher;
    return *one;
}

}  // namespace
}  // namespace sim

using namespace sim;

uint32_t KDL_RegisterForEvent(int board, uint32_t mask, uint32_t, uint32_t payloadSize, KdlHandler handler, uint32_t)
{
    uint32_t id = 0;
    const int result = onBoard(board, __func__, [&](Port&) {
        const bool known = mask == KDL_EVENT_RSCN || mask == KDL_EVENT_DUMP || mask == KDL_EVENT_TEMPERATURE;
        if (!known || !handler)
            return KDL_FAILED;
        id = dispatcher().add({board, mask, payloadSize, handler});
        return KDL_OK;
    });
    return result == KDL_OK ? id : 0;
}

int KDL_unRegisterForEvent(int board, uint32_t id)
{
    // Without the port's lock, which the handler that is waited for may need.
    Port* port = boardPort(board);
    Fault fault;
    if (!port)
        return KDL_FAILED;
    if (faultFor(board, __func__, -1, fault) && !fault.execute)
        return fault.result;
    return dispatcher().remove(board, id) ? KDL_OK : KDL_FAILED;
}
