#include "rmapi/adapters/outofservice/UncutWork.h"

#include <pthread.h>

#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <mutex>

#include "common/ProcessWide.h"
#include "common/ThisProcess.h"

namespace {

// The work of this process that must not be interrupted.
struct Work {
    std::mutex mutex;
    std::condition_variable ended;
    int count = 0;                       // number of UncutWork objects in this process, see UncutWork.h
    std::atomic<bool> isEnding = false;  // the process or the library is ending, so no new work may begin
    // The fork depth of the process to which the count belongs, see getForkDepth(). A forked child has another fork
    // depth than its parent, and must not wait for the work of its parent.
    std::atomic<unsigned> process = 0;

    bool belongsToThisProcess() const { return process == getForkDepth(); }
};

ProcessWide<Work, AfterFork::Keep> gWork;

// The number of UncutWork objects of this thread. exit() must not wait for them: if a signal handler calls exit(), the
// thread cannot continue its work before the handler returns.
thread_local int gCountOfThisThread;

Work& getUninterruptibleWorkState()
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

// Begins work that must not be interrupted: until the object is destroyed, exit() waits, and this thread does not
// receive the signals that request a process to end.
UncutWork::UncutWork() : m_previousSignalMask(blockTerminationSignals())
{
    // exit() calls the registered functions in reverse order. forbidNewWorkAndWaitForRunningWork() is registered when
    // the first work begins. So exit() waits for the work before it destroys the objects that the work needs.
    [[maybe_unused]] static const int isRegistered = atexit(forbidNewWorkAndWaitForRunningWork);
    Work& work = getUninterruptibleWorkState();
    const std::lock_guard lock(work.mutex);
    if (!work.belongsToThisProcess()) {  // a forked child does not count the work of its parent
        work.process = getForkDepth();
        work.count = 0;
    }
    ++work.count;
    ++gCountOfThisThread;
    m_canBegin = isNewUninterruptibleWorkAllowed();
}

// The work of this object has finished. If it was the last work, the process may end now.
UncutWork::~UncutWork()
{
    Work& work = getUninterruptibleWorkState();
    {
        const std::lock_guard lock(work.mutex);
        --work.count;
        --gCountOfThisThread;
    }
    work.ended.notify_all();  // exit() may be waiting for this work
    // From now on, this thread again receives the signals that request a process to end.
    pthread_sigmask(SIG_SETMASK, &m_previousSignalMask, nullptr);
}

bool UncutWork::waitWithSignalsUnblocked(const std::function<bool()>& wait) const
{
    pthread_sigmask(SIG_SETMASK, &m_previousSignalMask, nullptr);
    const bool result = wait();
    blockTerminationSignals();
    return result;
}

// Returns whether work that must not be interrupted can begin now.
bool UncutWork::isNewUninterruptibleWorkAllowed()
{
    return !getUninterruptibleWorkState().isEnding;
}

// Called before the process or the library ends. Work that has already begun may continue.
void UncutWork::forbidNewUninterruptibleWork()
{
    getUninterruptibleWorkState().isEnding = true;
}

void UncutWork::forbidNewWorkAndWaitForRunningWork()
{
    forbidNewUninterruptibleWork();
    Work& work = getUninterruptibleWorkState();
    if (!work.belongsToThisProcess())  // no work has begun in this process
        return;
    std::unique_lock lock(work.mutex);
    // The work of this thread cannot end while the thread is waiting here.
    work.ended.wait(lock, [&] { return work.count <= gCountOfThisThread; });
}

// Called when the library starts again. Then work that must not be interrupted may begin again.
void UncutWork::allowNewUninterruptibleWork()
{
    getUninterruptibleWorkState().isEnding = false;
}

// Called in a forked child. The child must not wait for the work of its parent process.
void UncutWork::discardAfterFork()
{
    gWork.discardAfterFork();
}
