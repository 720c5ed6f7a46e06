#include "rmapi/remote/ct/HostTurn.h"

#include <pthread.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "rmapi/remote/transport/OobTransport.h"

namespace {

// Contains all HostTurn objects in the order of their creation. The first object for a host and purpose has its turn,
// and later objects for them wait.
struct HostTurnQueues {
    std::mutex mutex;  // guards the list `turns`, and the members of the objects in this list
    std::vector<HostTurn*> turns;
};

HostTurnQueues& getHostTurnQueues()
{
    static auto& queues =
        *new HostTurnQueues;  // never deleted, because other threads can still run when main() has returned
    return queues;
}

// Called in a forked child. The forking thread has locked the mutex before the fork.
void clearAndUnlockQueuesInForkedChild()
{
    getHostTurnQueues().turns.clear();
    getHostTurnQueues().mutex.unlock();
}

// A forked child must clear the queues, because the waiting threads exist only in the parent. The handlers are
// installed when the library is loaded, before another thread can fork.
const int gForkHandlers = pthread_atfork([] { getHostTurnQueues().mutex.lock(); },
                                         [] { getHostTurnQueues().mutex.unlock(); }, clearAndUnlockQueuesInForkedChild);

}  // namespace

HostTurn::HostTurn(const RM_IP_INFO& host, std::chrono::seconds limitPerTurn, Purpose purpose)
    : m_host(host), m_purpose(purpose)
{
    m_host.port = 0;
    std::unique_lock lock(getHostTurnQueues().mutex);
    getHostTurnQueues().turns.push_back(this);
    const auto waitStart = std::chrono::steady_clock::now();
    m_turnStart = waitStart;  // if the queue is not empty, the destructor of the previous object corrects this time
    // Wait until this object is the head of its queue. The time limit begins again with each new head.
    for (const HostTurn* head = findFirstTurnForSameHost(); head != this; head = findFirstTurnForSameHost()) {
        const auto deadline = std::max(waitStart, head->m_turnStart) + limitPerTurn;
        if (deadline <= std::chrono::steady_clock::now())
            return;  // without a turn; the destructor removes this object from the queue
        m_becameHead.wait_until(lock, deadline);
    }
    m_hasTurn = true;
}

HostTurn::~HostTurn()
{
    std::lock_guard lock(getHostTurnQueues().mutex);
    const bool wasHead = findFirstTurnForSameHost() == this;
    std::erase(getHostTurnQueues().turns, this);
    HostTurn* const next = findFirstTurnForSameHost();
    if (!wasHead || !next)
        return;
    // This object had its turn. Now the turn of the next object in the queue begins.
    next->m_turnStart = std::chrono::steady_clock::now();
    next->m_becameHead.notify_one();
}

// Returns the first object in the list that has the same host and purpose as this object, or null if there is none.
HostTurn* HostTurn::findFirstTurnForSameHost() const
{
    const auto head = std::ranges::find_if(getHostTurnQueues().turns, [this](const HostTurn* turn) {
        return turn->m_purpose == m_purpose && OOB_RizIpInfoEqual(&turn->m_host, &m_host);
    });
    return head == getHostTurnQueues().turns.end() ? nullptr : *head;
}
