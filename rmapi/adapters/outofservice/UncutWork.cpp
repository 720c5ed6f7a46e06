#include "rmapi/adapters/outofservice/UncutWork.h"

#include <pthread.h>

#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <mutex>

#include "common/ProcessWide.h"
#include "common/ThisProcess.h"

namespace {

// The uncut work of this process, which must not be interrupted.
struct Work {
    std::mutex mutex;
    std::condition_variable ended;
    int count = 0;  // number of UncutWork objects in this process
    std::atomic<bool> isEnding = false;
    // The process to which the count belongs. A forked child must not wait for the work of its parent.
    std::atomic<unsigned> process = 0;
};

ProcessWide<Work, AfterFork::Keep> gWork;

// The number of UncutWork objects of this thread. exit() waits until the uncut work of all other threads has finished.
// But a signal handler can call exit() during the uncut work of its own thread. exit() must not wait for this work,
// because the thread cannot finish it before the signal handler returns.
thread_local int gCountOfThisThread;

Work& getWork()
{
    return gWork.get();
}

}  // namespace

sigset_t blockTerminationSignals()
{
    sigset_t signals, previousMask;
    sigemptyset(&signals);
    for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM})
        sigaddset(&signals, signal);
    pthread_sigmask(SIG_BLOCK, &signals, &previousMask);
    return previousMask;
}

// Begins work that must not be interrupted.
UncutWork::UncutWork() : m_previousSignalMask(blockTerminationSignals())
{
    // exit() calls the registered functions in reverse order. This function is registered when the first work begins.
    // So exit() waits for the work before it destroys the objects that the work needs.
    [[maybe_unused]] static const int isRegistered = atexit(forbidNewWorkAndWait);
    Work& work = getWork();
    const std::lock_guard lock(work.mutex);
    if (work.process.exchange(thisProcess()) != thisProcess())  // a forked child does not count the work of its parent
        work.count = 0;
    ++work.count;
    ++gCountOfThisThread;
    m_canBegin = canBegin();
}

// The work has finished, and the process may end.
UncutWork::~UncutWork()
{
    Work& work = getWork();
    {
        const std::lock_guard lock(work.mutex);
        --work.count;
        --gCountOfThisThread;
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
    return !getWork().isEnding;
}

// Called before the process or the library ends.
void UncutWork::forbidNewWork()
{
    getWork().isEnding = true;
}

void UncutWork::forbidNewWorkAndWait()
{
    forbidNewWork();
    Work& work = getWork();
    if (work.process != thisProcess())  // no work has begun in this process
        return;
    std::unique_lock lock(work.mutex);
    // The work of this thread cannot end while the thread is waiting here.
    work.ended.wait(lock, [&] { return work.count <= gCountOfThisThread; });
}

// Called when the library starts again.
void UncutWork::allowNewWork()
{
    getWork().isEnding = false;
}

void UncutWork::discardAfterFork()
{
    gWork.discardAfterFork();
}
