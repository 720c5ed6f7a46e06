#include "rmapi/adapters/outofservice/UncutWork.h"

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

ProcessWide<Work, AfterFork::Keep> gWork;

// Of the thread: a signal's handler may call exit on it, and cannot wait for what it interrupts.
thread_local int gOwnCount;

Work& underWay()
{
    return gWork.get();
}

}  // namespace

sigset_t blockTerminationSignals()
{
    sigset_t signals, before;
    sigemptyset(&signals);
    for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM})
        sigaddset(&signals, signal);
    pthread_sigmask(SIG_BLOCK, &signals, &before);
    return before;
}

UncutWork::UncutWork() : m_previousSignalMask(blockTerminationSignals())
{
    // Registered this late, it runs before what the work needs is taken down.
    [[maybe_unused]] static const int waitsAtExit = atexit(forbidAndWait);
    Work& work = underWay();
    const std::lock_guard lock(work.mutex);
    if (work.process.exchange(thisProcess()) != thisProcess())
        work.count = 0;
    ++work.count;
    ++gOwnCount;
    m_canBegin = canBegin();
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
    pthread_sigmask(SIG_SETMASK, &m_previousSignalMask, nullptr);
}

bool UncutWork::waitInterruptibly(const std::function<bool()>& wait) const
{
    pthread_sigmask(SIG_SETMASK, &m_previousSignalMask, nullptr);
    const bool result = wait();
    blockTerminationSignals();
    return result;
}

bool UncutWork::canBegin()
{
    return !underWay().isEnding;
}

void UncutWork::forbidNewWork()
{
    underWay().isEnding = true;
}

void UncutWork::forbidAndWait()
{
    forbidNewWork();
    Work& work = underWay();
    if (work.process != thisProcess())
        return;
    std::unique_lock lock(work.mutex);
    work.ended.wait(lock, [&] { return work.count <= gOwnCount; });
}

void UncutWork::allowNewWork()
{
    underWay().isEnding = false;
}

void UncutWork::abandon()
{
    gWork.abandon();
}
