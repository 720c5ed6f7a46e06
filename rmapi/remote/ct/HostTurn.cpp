#include "rmapi/remote/ct/HostTurn.h"

#include <pthread.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "rmapi/remote/transport/OobTransport.h"

namespace {

// The queues of all hosts and purposes, in one list. The first object for a host and a purpose has the turn, and the
// others wait.
struct Queues {
    std::mutex mutex;  // guards turns, and the members of the objects in it
    std::vector<HostTurn*> turns;
};

Queues& queues()
{
    static auto& queues = *new Queues;  // never deleted, because other threads can still run when main() has returned
    return queues;
}

void clearQueuesInChild()
{
    queues().turns.clear();
    queues().mutex.unlock();
}

// A forked child must clear the queues, because it does not have the threads that are waiting in them. The handlers are
// installed when the library is loaded. Otherwise, a fork during the first use of the queues would be without them.
const int gForkHandlers =
    pthread_atfork([] { queues().mutex.lock(); }, [] { queues().mutex.unlock(); }, clearQueuesInChild);

}  // namespace

HostTurn::HostTurn(const RM_IP_INFO& host, std::chrono::seconds limit, Purpose purpose)
    : m_host(host), m_purpose(purpose)
{
    m_host.port = 0;
    std::unique_lock lock(queues().mutex);
    queues().turns.push_back(this);
    m_waitStart = std::chrono::steady_clock::now();
    for (const HostTurn* head = findQueueHead(); head != this; head = findQueueHead()) {
        const auto deadline = std::max(m_waitStart, head->m_waitStart) + limit;
        if (deadline <= std::chrono::steady_clock::now())
            return;
        m_becameHead.wait_until(lock, deadline);
    }
    m_hasTurn = true;
}

HostTurn::~HostTurn()
{
    std::lock_guard lock(queues().mutex);
    const bool wasHead = findQueueHead() == this;
    std::erase(queues().turns, this);
    HostTurn* const next = findQueueHead();
    if (!wasHead || !next)
        return;
    next->m_waitStart = std::chrono::steady_clock::now();
    next->m_becameHead.notify_one();
}

// Returns the first object with the same host and purpose as this one, or null if there is none.
HostTurn* HostTurn::findQueueHead() const
{
    const auto head = std::ranges::find_if(queues().turns, [this](const HostTurn* turn) {
        return turn->m_purpose == m_purpose && OOB_RizIpInfoEqual(&turn->m_host, &m_host);
    });
    return head == queues().turns.end() ? nullptr : *head;
}
