#include "simulation/adapters/Subscriptions.h"

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

namespace sim {
namespace {

struct Subscription {
    int32_t port;  // index in the store
    std::function<void(const Event&)> function;
};

class Dispatcher {
public:
    Dispatcher()
    {
        std::thread([this] { dispatchEvents(); }).detach();
    }

    uint32_t add(Subscription subscription)
    {
        std::lock_guard lock(m_mutex);
        m_subscriptions[++m_lastId] = std::move(subscription);
        return m_lastId;
    }

    bool remove(int32_t port, uint32_t id)
    {
        std::unique_lock lock(m_mutex);
        const auto subscription = m_subscriptions.find(id);
        if (subscription == m_subscriptions.end() || subscription->second.port != port)
            return false;
        m_subscriptions.erase(subscription);
        // Wait until the subscriber's function has returned. The worker thread must not wait: there, this function
        // itself is ending its subscription.
        if (std::this_thread::get_id() != m_worker)
            m_returned.wait(lock, [&] { return m_runningId != id; });
        return true;
    }

private:
    void dispatchEvents()
    {
        {
            std::lock_guard lock(m_mutex);
            m_worker = std::this_thread::get_id();
        }
        for (Event event; m_reader.wait(event);)
            callFunctions(event);
    }

    void callFunctions(const Event& event)
    {
        // The mutex is unlocked while a function runs, so that the function can add and remove subscriptions. This can
        // invalidate `next`.
        std::unique_lock lock(m_mutex);
        const uint32_t newest = m_lastId;  // functions that are added from now on do not get this event
        auto next = m_subscriptions.begin();
        while (next != m_subscriptions.end() && next->first <= newest) {
            const auto [id, subscription] = *next;
            if (subscription.port == event.portIndex) {
                m_runningId = id;
                lock.unlock();
                subscription.function(event);
                lock.lock();
                m_runningId = 0;
                m_returned.notify_all();
            }
            next = m_subscriptions.upper_bound(id);
        }
    }

    std::mutex m_mutex;
    std::condition_variable m_returned;
    std::map<uint32_t, Subscription> m_subscriptions;
    uint32_t m_lastId = 0;
    uint32_t m_runningId = 0;
    std::thread::id m_worker;
    EventReader m_reader;
};

// Returns the dispatcher of this process. It is never destroyed, because its thread may still use it when the process
// ends.
Dispatcher& getEventDispatcher()
{
    static auto* instance = new Dispatcher;
    return *instance;
}

}  // namespace

uint32_t subscribeToEvents(const Port& port, std::function<void(const Event&)> function)
{
    return getEventDispatcher().add({port.index(), std::move(function)});
}

bool unsubscribeFromEvents(const Port& port, uint32_t id)
{
    return getEventDispatcher().remove(port.index(), id);
}

}  // namespace sim
