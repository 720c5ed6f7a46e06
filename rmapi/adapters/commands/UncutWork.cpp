#include "rmapi/adapters/commands/UncutWork.h"

#include <pthread.h>

#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <mutex>

#include "common/ProcessWide.h"
#include "common/ThisProcess.h"

namespace {

struct Work {
    std::mutex mutex;
    std::condition_variable ended;
    int count = 0;
    std::atomic<bool> isEnding = false;
    std::atomic<unsigned> process = 0;  // a child does not wait for that of its parent
};

ProcessWide<Work, InChild::IsKept> gWork;

// Of the thread: a signal's handler may call exit on it, and cannot wait for what it interrupts.
thread_local int gOwnCount;

Work& underWay()
{
    return gWork.get();
}

}  // namespace

sigset_t blockEndingSignals()
{
    sigset_t signals, before;
    sigemptyset(&signals);
    for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM})
        sigaddset(&signals, signal);
    pthread_sigmask(SIG_BLOCK, &signals, &before);
    return before;
}

UncutWork::UncutWork() : m_blockedBefore(blockEndingSignals())
{
    // Registered this late, it runs before what the work needs is taken down.
    [[maybe_unused]] static const int waitsAtExit = atexit(endAll);
    Work& work = underWay();
    const std::lock_guard lock(work.mutex);
    if (work.process.exchange(thisProcess()) != thisProcess())
        work.count = 0;
    ++work.count;
    ++gOwnCount;
    m_mayBegin = mayBegin();
}

UncutWork::~UncutWork()
{
    Work& work = underWay();
    {
        const std::lock_guard lock(work.mutex);
        --work.count;
        --gOwnCount;
    }
    work.ended.notify_all();
    pthread_sigmask(SIG_SETMASK, &m_blockedBefore, nullptr);
}

bool UncutWork::interruptibly(const std::function<bool()>& wait) const
{
    pthread_sigmask(SIG_SETMASK, &m_blockedBefore, nullptr);
    const bool result = wait();
    blockEndingSignals();
    return result;
}

bool UncutWork::mayBegin()
{
    return !underWay().isEnding;
}

void UncutWork::forbid()
{
    underWay().isEnding = true;
}

void UncutWork::endAll()
{
    forbid();
    Work& work = underWay();
    if (work.process != thisProcess())
        return;
    std::unique_lock lock(work.mutex);
    work.ended.wait(lock, [&] { return work.count <= gOwnCount; });
}

void UncutWork::allow()
{
    underWay().isEnding = false;
}

void UncutWork::abandon()
{
    gWork.abandon();
}
