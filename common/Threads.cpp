#include "common/Threads.h"

#include <chrono>
#include <csignal>
#include <cstdio>

CRizThreadLock::CRizThreadLock()
{
    pthread_mutex_init(&m_mutex, nullptr);
}

CRizThreadLock::~CRizThreadLock()
{
    pthread_mutex_destroy(&m_mutex);
}

int CRizThreadLock::GetLock()
{
    return pthread_mutex_lock(&m_mutex);
}

int CRizThreadLock::ReleaseLock()
{
    return pthread_mutex_unlock(&m_mutex);
}

CRizThread::CRizThread()
{
    // Without a handler, the signal SIGALRM would end the whole process if any code called alarm(). An existing handler
    // is kept.
    struct sigaction action;
    if (sigaction(SIGALRM, nullptr, &action) == 0 && action.sa_handler == SIG_DFL) {
        action.sa_handler = [](int) {};
        action.sa_flags = SA_RESTART | SA_ONSTACK;
        sigaction(SIGALRM, &action, nullptr);
    }
}

CRizThread::~CRizThread()
{
    // CleanUp() waits until the thread has ended, and then sets m_id to 0. But if this destructor runs on the thread
    // itself, CleanUp() cannot wait, and m_id does not change.
    CleanUp();
    const bool isRunningOnThisThread = m_id != 0;
    if (isRunningOnThisThread)
        pthread_detach(m_id);
}

static void* runThread(void* thread)
{
    return static_cast<CRizThread*>(thread)->RunThread();
}

pthread_t CRizThread::Create(ThreadProcedure procedure, void* userData, int /* unused */, int withoutRunThread)
{
    std::lock_guard lock(m_mutex);
    if (m_id)
        return 0;
    m_isEndRequested = false;
    m_procedure = procedure;
    m_userData = userData;
    // The parameter withoutRunThread belongs to the fixed interface of this class, but has no effect: the thread calls
    // the procedure either directly, or through RunThread(), which does nothing else.
    const ThreadProcedure start = withoutRunThread ? procedure : runThread;
    if (pthread_create(&m_id, nullptr, start, withoutRunThread ? userData : this) != 0) {
        m_id = 0;
        printf("ERROR: CRizThread::Create: pthread_create\n");
        fflush(stdout);
    }
    return m_id;
}

void* CRizThread::RunThread()
{
    return m_procedure(m_userData);
}

void CRizThread::Signal()
{
    std::lock_guard lock(m_mutex);
    m_isSignalled = true;
    m_change.notify_all();
}

// Clears a signal that WaitForSignal() has not received yet.
void CRizThread::UnSignal()
{
    m_isSignalled = false;
}

int CRizThread::WaitForSignal(int milliseconds)
{
    const auto takeSignal = [this] { return m_isSignalled.exchange(false); };
    std::unique_lock lock(m_mutex);
    if (milliseconds >= 0)
        return m_change.wait_for(lock, std::chrono::milliseconds(milliseconds), takeSignal) ? 0 : -1;
    m_change.wait(lock, takeSignal);
    return 0;
}

void CRizThread::Terminate()
{
    TerminateImmediate();
    WaitForTermination();
}

// Only requests the end of the thread, and does not wait. The thread itself must check Terminated() and return.
void CRizThread::TerminateImmediate()
{
    std::lock_guard lock(m_mutex);
    if (!m_id)
        return;
    m_isEndRequested = true;
    // Wake the thread if it is waiting for a signal.
    m_isSignalled = true;
    m_change.notify_all();
}

// Returns whether the end of the thread was requested. The thread may still be running.
bool CRizThread::Terminated() const
{
    return m_isEndRequested;
}

// The parameter has no effect, because there is no time limit. The result is always 1, and has no meaning. If the
// thread calls this function on itself, the function returns at once.
int CRizThread::WaitForTermination(int /* unused */)
{
    std::unique_lock lock(m_mutex);
    if (!m_id || pthread_equal(m_id, pthread_self()))
        return 1;
    // Only one thread may call pthread_join(). If another thread is already doing this, wait for its result.
    if (m_isJoining) {
        m_change.wait(lock, [this] { return !m_isJoining; });
        return 1;
    }
    m_isJoining = true;
    lock.unlock();
    pthread_join(m_id, nullptr);
    lock.lock();
    m_isJoining = false;
    m_id = 0;
    m_change.notify_all();
    return 1;
}

// Despite its name, this function does not wake the thread. It withdraws the request of Terminate() or
// TerminateImmediate() that the thread should end.
void CRizThread::Resume()
{
    std::lock_guard lock(m_mutex);
    if (m_id)
        m_isEndRequested = false;
}

// Despite its name, this function does nothing: threads cannot be suspended.
void CRizThread::Suspend() {}

// Ends the thread and waits for it. There is nothing else to clean up.
void CRizThread::CleanUp()
{
    Terminate();
}
