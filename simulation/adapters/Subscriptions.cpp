#include "simulation/adapters/Subscriptions.h"

#include <pthread.h>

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
    explicit Dispatcher(const Dispatcher* dispatcherOfParent) : m_dispatcherOfParent(dispatcherOfParent)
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
    static inline uint32_t m_lastId = 0;  // static, so that a forked child does not use the ids of its parent again
    uint32_t m_runningId = 0;
    std::thread::id m_worker;
    EventReader m_reader;
    // Never read. Without this pointer, leak checkers would report the dispatcher of the parent.
    const Dispatcher* const m_dispatcherOfParent;
};

Dispatcher* g_dispatcher = nullptr;
pthread_once_t g_creation = PTHREAD_ONCE_INIT;

// The thread of a dispatcher does not exist in a forked child. So the child creates a new dispatcher when it needs one.
const int g_forkHandler = pthread_atfork(nullptr, nullptr, [] { g_creation = PTHREAD_ONCE_INIT; });

// Returns the dispatcher of this process. It is never destroyed, because its thread may still use it when the process
// ends.
Dispatcher& getEventDispatcher()
{
    pthread_once(&g_creation, [] { g_dispatcher = new Dispatcher(g_dispatcher); });
    return *g_dispatcher;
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
