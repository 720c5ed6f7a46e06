// Threads, a pool of workers, and the lock that the tables of the libraries are guarded with.
//
// A thread is asked to end (Terminate) and ends by itself: its procedure tests Terminated() after each wake-up.
// A class derived from CRizThread or CRizThreadPool ends its threads in its own destructor, before its members go.
#pragma once

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

class CRizThreadLock {
public:
    CRizThreadLock();
    ~CRizThreadLock();
    CRizThreadLock(const CRizThreadLock&) = delete;
    CRizThreadLock& operator=(const CRizThreadLock&) = delete;

    int GetLock();
    int ReleaseLock();

    // For std::lock_guard and its kin.
    void lock() { GetLock(); }
    void unlock() { ReleaseLock(); }

private:
    pthread_mutex_t m_mutex;
};

// Counts what is still running, for somebody who waits until nothing is.
class RunCounter {
public:
    void Add(int runs)
    {
        std::lock_guard lock(m_lock);
        m_runs += runs;
        m_change.notify_all();
    }
    void WaitUntilNone(std::chrono::seconds limit)
    {
        std::unique_lock lock(m_lock);
        m_change.wait_for(lock, limit, [this] { return m_runs == 0; });
    }

private:
    std::mutex m_lock;
    std::condition_variable m_change;
    int m_runs = 0;
};

using ThreadProcedure = void* (*)(void*);

class CRizThread {
public:
    CRizThread();
    virtual ~CRizThread();
    CRizThread(const CRizThread&) = delete;
    CRizThread& operator=(const CRizThread&) = delete;

    // Starts the thread. Returns its id, or 0 when one exists already or none could be created.
    pthread_t Create(ThreadProcedure procedure, void* userData, int unused = 0, int direct = 0);
    void* RunThread();

    void Signal();
    void UnSignal();
    // 0 when signalled (the signal is then used up), -1 after that many milliseconds; negative: no limit.
    int WaitForSignal(int milliseconds);

    void Terminate();           // asks the thread to end and joins it; on the thread itself it only asks
    void TerminateImmediate();  // asks only
    bool Terminated() const;
    int WaitForTermination(int milliseconds = -1);  // joins, without a limit; 1
    void Resume();
    void Suspend();
    void CleanUp();  // ends a thread that is still there

protected:
    std::mutex m_mutex;                // over the id, and over signals so that none is missed
    std::condition_variable m_change;  // a signal came, a worker became idle, or the thread has been joined

private:
    pthread_t m_id = 0;  // until the thread has been joined
    bool m_joining = false;
    std::atomic<bool> m_isEndRequested{false};
    std::atomic<bool> m_isSignalled{false};
    ThreadProcedure m_procedure = nullptr;
    void* m_userData = nullptr;
};

// A worker of a pool: busy from Enable() until its function calls SetIdle().
class CRizTpThread : public CRizThread {
public:
    ~CRizTpThread() override;

    void Enable();
    void Disable();
    bool IsEnabled() const;
    void SetIdle();
    bool IsIdle() const;
    bool WaitUntilIdle(std::chrono::steady_clock::time_point end);  // false: it is still busy then

private:
    std::atomic<bool> m_enabled{false};
    std::atomic<bool> m_busy{false};
};

// Joins and deletes the threads that are handed to it, on a thread of its own.
class CThreadTerminator : public CRizThread {
public:
    CThreadTerminator();
    ~CThreadTerminator() override;  // after everything handed over has been joined

    void TerminateThread(CRizThread* thread);
    void WaitUntilDone();  // until nothing handed over is left

private:
    void Loop();
    void DeleteThreads();

    bool m_started;  // else each thread is joined and deleted as it is handed over
    std::mutex m_listMutex;
    std::condition_variable m_done;
    std::vector<std::unique_ptr<CRizThread>> m_threads;  // each stays until it has ended
};

using WorkerFunction = void (*)(CRizTpThread* worker, void* userData);

// At most 15 workers that run one function. A worker must not call operations of its own pool. One whose thread
// cannot be started is left out, so that nobody waits for it, and AdjustThreadCount gives false.
class CRizThreadPool {
public:
    static constexpr unsigned MAX_THREADS = 15;

    CRizThreadPool();
    virtual ~CRizThreadPool();  // waits until all workers have ended: end endless work first
    CRizThreadPool(const CRizThreadPool&) = delete;
    CRizThreadPool& operator=(const CRizThreadPool&) = delete;

    bool AdjustThreadCount(unsigned count, WorkerFunction function, void* userData, int direct = 0);
    void EnableThreads();
    void DisableThreads();
    bool AllThreadsIdle();
    bool WaitUntilIdle(int milliseconds);  // false: some are still busy. The pool's other operations wait as long
    void TerminateThreads();               // joins them
    void TerminateThreadsImmediate();      // leaves the joining to the terminator
    void WaitUntilTerminated();            // until the threads of all earlier TerminateThreadsImmediate calls are gone

private:
    CRizThreadLock m_lock;
    std::vector<std::unique_ptr<CRizTpThread>> m_workers;
    std::unique_ptr<CThreadTerminator> m_terminator;
};
