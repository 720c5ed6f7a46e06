#include "rmapi/remote/ct/HostTurn.h"

#include <pthread.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "rmapi/remote/transport/OobTransport.h"

namespace {

// Who has a turn or waits for one, for all hosts and purposes.
struct Line {
    std::mutex mutex;
    std::vector<HostTurn*> turns;
};

Line& line()
{
    static auto& line = *new Line;  // stays for threads that outlive main
    return line;
}

void clearInChild()
{
    line().turns.clear();
    line().mutex.unlock();
}

// A forked child does not have the threads whose turns these are. The handlers are there from the start, since a fork
// may meet the first use.
const int gForkGuard = pthread_atfork([] { line().mutex.lock(); }, [] { line().mutex.unlock(); }, clearInChild);

}  // namespace

HostTurn::HostTurn(const RM_IP_INFO& host, std::chrono::seconds limit, Purpose purpose)
    : m_host(host), m_purpose(purpose)
{
    m_host.port = 0;
    std::unique_lock lock(line().mutex);
    line().turns.push_back(this);
    m_waitStart = std::chrono::steady_clock::now();
    const HostTurn* first;
    while ((first = firstInLine()) != this) {
        const auto end = std::max(m_waitStart, first->m_waitStart) + limit;
        if (end <= std::chrono::steady_clock::now())
            return;
        m_change.wait_until(lock, end);
    }
    m_hasTurn = true;
}

HostTurn::~HostTurn()
{
    std::lock_guard lock(line().mutex);
    const bool wasFirst = firstInLine() == this;
    std::erase(line().turns, this);
    HostTurn* const next = firstInLine();
    if (!wasFirst || !next)
        return;
    next->m_waitStart = std::chrono::steady_clock::now();
    next->m_change.notify_one();
}

HostTurn* HostTurn::firstInLine() const
{
    const auto first = std::ranges::find_if(line().turns, [this](const HostTurn* turn) {
        return turn->m_purpose == m_purpose && OOB_RizIpInfoEqual(&turn->m_host, &m_host);
    });
    return first == line().turns.end() ? nullptr : *first;
}
