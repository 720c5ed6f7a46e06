// The pool of worker threads, and the thread that waits for workers to end.
#include <algorithm>

#include "common/Threads.h"

// CRizTpThread is a worker thread of a thread pool ("Tp").
CRizTpThread::~CRizTpThread()
{
    // End the thread here, and not in the base class, because the thread uses members of this class.
    Terminate();
}

void CRizTpThread::Enable()
{
    m_enabled = true;
    m_busy = true;  // from now on, so that WaitUntilIdle() also waits for work that the thread has not begun yet
    Signal();
}

void CRizTpThread::Disable()
{
    m_enabled = false;
}

bool CRizTpThread::IsEnabled() const
{
    return m_enabled;
}

void CRizTpThread::SetIdle()
{
    std::lock_guard lock(m_mutex);
    m_busy = false;
    m_change.notify_all();
}

bool CRizTpThread::IsIdle() const
{
    return !m_busy;
}

bool CRizTpThread::WaitUntilIdle(std::chrono::steady_clock::time_point end)
{
    std::unique_lock lock(m_mutex);
    return m_change.wait_until(lock, end, [this] { return IsIdle(); });
}

CThreadTerminator::CThreadTerminator()
{
    const auto runLoop = [](void* self) -> void* {
        static_cast<CThreadTerminator*>(self)->DeleteThreadsUntilTerminated();
        return nullptr;
    };
    m_started = Create(runLoop, this) != 0;
}

CThreadTerminator::~CThreadTerminator()
{
    Terminate();
}

void CThreadTerminator::TerminateThread(CRizThread* thread)
{
    thread->TerminateImmediate();
    if (!m_started) {
        // The separate thread, which waits for the end of other threads, could not be started. So this thread waits, in
        // the destructor.
        delete thread;
        return;
    }
    {
        std::lock_guard lock(m_listMutex);
        m_threads.emplace_back(thread);
    }
    Signal();
}

void CThreadTerminator::WaitUntilAllThreadsHaveEnded()
{
    std::unique_lock lock(m_listMutex);
    m_done.wait(lock, [this] { return m_threads.empty(); });
}

void CThreadTerminator::DeleteThreadsUntilTerminated()
{
    while (!Terminated()) {
        WaitForSignal(NO_TIME_LIMIT);
        WaitForThreadsAndDeleteThem();
    }
}

void CThreadTerminator::WaitForThreadsAndDeleteThem()
{
    std::unique_lock lock(m_listMutex);
    while (!m_threads.empty()) {
        CRizThread& thread = *m_threads.front();
        lock.unlock();
        thread.WaitForTermination();  // without the lock, so that other threads can call TerminateThread() meanwhile
        lock.lock();
        m_threads.erase(m_threads.begin());
    }
    m_done.notify_all();
}

CRizThreadPool::CRizThreadPool() = default;

CRizThreadPool::~CRizThreadPool()
{
    // This call hands the workers over to m_terminator. The destructor of m_terminator then waits until they have
    // ended.
    TerminateThreadsImmediate();
}

namespace {
struct WorkerStart {
    CRizTpThread* worker;
    WorkerFunction function;
    void* userData;
};
}  // namespace

static void* runWorker(void* workerStart)
{
    const std::unique_ptr<WorkerStart> start(static_cast<WorkerStart*>(workerStart));
    start->function(start->worker, start->userData);
    return nullptr;
}

// Returns null if the thread cannot be started. The parameter withoutRunThread has no effect (see
// CRizThread::Create()).
static std::unique_ptr<CRizTpThread> startWorker(WorkerFunction function, void* userData, int withoutRunThread)
{
    auto worker = std::make_unique<CRizTpThread>();
    auto start = std::make_unique<WorkerStart>(WorkerStart{worker.get(), function, userData});
    constexpr int UNUSED = 0;
    if (!worker->Create(runWorker, start.get(), UNUSED, withoutRunThread))
        return nullptr;
    start.release();  // runWorker() deletes it
    return worker;
}

// The parameter withoutRunThread has no effect (see CRizThread::Create()).
bool CRizThreadPool::AdjustThreadCount(unsigned count, WorkerFunction function, void* userData, int withoutRunThread)
{
    std::lock_guard lock(m_lock);
    if (!m_terminator)
        m_terminator = std::make_unique<CThreadTerminator>();
    count = std::min(count, MAX_THREADS);
    while (m_workers.size() < count) {
        auto worker = startWorker(function, userData, withoutRunThread);
        if (!worker)
            return false;
        m_workers.push_back(std::move(worker));
    }
    while (m_workers.size() > count) {
        m_workers.back()->Disable();
        // The destructor of the worker ends its thread, and waits for this.
        m_workers.pop_back();
    }
    return true;
}

void CRizThreadPool::EnableThreads()
{
    std::lock_guard lock(m_lock);
    for (auto& worker : m_workers)
        worker->Enable();
}

void CRizThreadPool::DisableThreads()
{
    std::lock_guard lock(m_lock);
    for (auto& worker : m_workers)
        worker->Disable();
}

bool CRizThreadPool::AllThreadsIdle()
{
    std::lock_guard lock(m_lock);
    return std::all_of(m_workers.begin(), m_workers.end(), [](auto& worker) { return worker->IsIdle(); });
}

bool CRizThreadPool::WaitUntilIdle(int milliseconds)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
    std::lock_guard lock(m_lock);
    return std::all_of(m_workers.begin(), m_workers.end(), [end](auto& worker) { return worker->WaitUntilIdle(end); });
}

void CRizThreadPool::TerminateThreads()
{
    std::lock_guard lock(m_lock);
    for (auto& worker : m_workers) {
        worker->Disable();
        worker->TerminateImmediate();  // does not wait, so that all workers end at the same time
    }
    m_workers.clear();  // waits for each worker
}

void CRizThreadPool::TerminateThreadsImmediate()
{
    std::lock_guard lock(m_lock);
    // Disable all workers first, so that they begin no new work. TerminateThread() may have to wait for each of them.
    for (auto& worker : m_workers)
        worker->Disable();
    for (auto& worker : m_workers)
        m_terminator->TerminateThread(worker.release());
    m_workers.clear();
}

// Waits until all workers have ended that TerminateThreadsImmediate() has removed from the pool.
void CRizThreadPool::WaitUntilRemovedThreadsHaveEnded()
{
    CThreadTerminator* terminator;
    {
        std::lock_guard lock(m_lock);
        terminator = m_terminator.get();
    }
    if (terminator)
        terminator->WaitUntilAllThreadsHaveEnded();
}
