// How changes reach others: functions in this process, a ring in the host's memory for all processes.
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <climits>
#include <mutex>
#include <vector>

#include "simulation/adapters/Control.h"

namespace sim {
namespace {

constexpr uint64_t RING_SIZE = 1024;

struct EventRing {
    uint32_t wakeups;  // waited on; grows with each event and each stop()
    uint64_t count;
    Event events[RING_SIZE];
};

EventRing& ring(const Store& store)
{
    return store.record<EventRing>("events");
}

// A plain futex: a condition variable would not survive the death of a process that waits on it.
void wake(EventRing& events)
{
    std::atomic_ref(events.wakeups).fetch_add(1);
    syscall(SYS_futex, &events.wakeups, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
}

// Made at first use: listeners register themselves while libraries load.
std::vector<ChangeListener>& listeners()
{
    static std::vector<ChangeListener> all;
    return all;
}

}  // namespace

OnChange::OnChange(ChangeListener listener)
{
    listeners().push_back(listener);
}

void notifyChange(Port& port, Change change, uint32_t value)
{
    for (ChangeListener listener : listeners())
        listener(port, change);

    const Store& store = *Store::get();
    EventRing& events = ring(store);
    {
        std::lock_guard guard(store);
        events.events[events.count++ % RING_SIZE] = {port.index(), change, value};
    }
    wake(events);
}

EventReader::EventReader()
{
    if (const Store* store = Store::get()) {
        std::lock_guard guard(*store);
        m_next = ring(*store).count;
    }
}

bool EventReader::wait(Event& event)
{
    const Store* store = Store::get();
    if (!store)
        return false;
    EventRing& events = ring(*store);
    for (;;) {
        const uint32_t seen = std::atomic_ref(events.wakeups).load();
        if (m_stopped)
            return false;
        if (next(event))
            return true;
        syscall(SYS_futex, &events.wakeups, FUTEX_WAIT, seen, nullptr, nullptr, 0);
    }
}

bool EventReader::next(Event& event)
{
    const Store* store = Store::get();
    if (!store)
        return false;
    std::lock_guard guard(*store);
    EventRing& events = ring(*store);
    if (events.count > m_next + RING_SIZE)
        m_next = events.count - RING_SIZE;
    if (m_next >= events.count)
        return false;
    event = events.events[m_next++ % RING_SIZE];
    return true;
}

void EventReader::stop()
{
    m_stopped = true;
    if (const Store* store = Store::get())
        wake(ring(*store));
}

}  // namespace sim
