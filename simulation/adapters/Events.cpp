// Reports changes of the simulated ports to the listeners in this process, and through shared memory to the event
// readers of all processes.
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
    uint32_t wakeups;  // the futex on which readers wait; incremented by each event and each stop()
    uint64_t count;    // number of all events, including those that newer events have overwritten
    Event events[RING_SIZE];
};

EventRing& getEventRing(const Store& store)
{
    return store.record<EventRing>("events");
}

// Wakes all waiting readers. They wait on a futex and not on a condition variable, because a condition variable stops
// working if a process dies while it waits.
void wakeEventReaders(EventRing& events)
{
    std::atomic_ref(events.wakeups).fetch_add(1);
    syscall(SYS_futex, &events.wakeups, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
}

// Returns the registered listeners. The list is a static variable of this function, because listeners register
// themselves while the libraries are being loaded. A global variable may not exist yet at that time.
std::vector<ChangeListener>& getPortChangeListeners()
{
    static std::vector<ChangeListener> registered;
    return registered;
}

}  // namespace

OnChange::OnChange(ChangeListener listener)
{
    getPortChangeListeners().push_back(listener);
}

void notifyChange(Port& port, Change change, uint32_t value)
{
    for (ChangeListener listener : getPortChangeListeners())
        listener(port, change);

    const Store& store = *Store::get();
    EventRing& events = getEventRing(store);
    {
        std::lock_guard guard(store);
        events.events[events.count++ % RING_SIZE] = {port.index(), change, value};
    }
    wakeEventReaders(events);
}

EventReader::EventReader()
{
    if (const Store* store = Store::get()) {
        std::lock_guard guard(*store);
        m_next = getEventRing(*store).count;  // skips all events that have already been sent
    }
}

bool EventReader::wait(Event& event)
{
    const Store* store = Store::get();
    if (!store)
        return false;
    EventRing& events = getEventRing(*store);
    for (;;) {
        // The counter is read before the check for events. If an event arrives after this check, the counter has
        // changed, and FUTEX_WAIT returns at once.
        const uint32_t wakeups = std::atomic_ref(events.wakeups).load();
        if (m_stopped)
            return false;
        if (next(event))
            return true;
        syscall(SYS_futex, &events.wakeups, FUTEX_WAIT, wakeups, nullptr, nullptr, 0);
    }
}

bool EventReader::next(Event& event)
{
    const Store* store = Store::get();
    if (!store)
        return false;
    std::lock_guard guard(*store);
    EventRing& events = getEventRing(*store);
    if (events.count > m_next + RING_SIZE)
        m_next = events.count - RING_SIZE;  // newer events have overwritten the events before this one
    if (m_next >= events.count)
        return false;
    event = events.events[m_next++ % RING_SIZE];
    return true;
}

void EventReader::stop()
{
    m_stopped = true;
    if (const Store* store = Store::get())
        wakeEventReaders(getEventRing(*store));
}

}  // namespace sim
