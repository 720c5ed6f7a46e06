// Threads, a pool of worker threads, and a lock.
//
// Terminate() does not kill a thread, but waits for its end. The thread must check Terminated() each time it wakes up,
// and return. A derived class must end its threads in its own destructor, because the threads may use its members.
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

    // These names are required by std::lock_guard.
    void lock() { GetLock(); }
    void unlock() { ReleaseLock(); }

private:
    pthread_mutex_t m_mutex;
};

// Counts running operations, so that another thread can wait until all of them have finished.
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

    // Starts a thread that runs procedure(userData). Returns its id, or 0 if this object already has a thread or if the
    // thread cannot be created. The last two parameters have no effect.
    pthread_t Create(ThreadProcedure procedure, void* userData, int unused = 0, int withoutRunThread = 0);
    void* RunThread();

    void Signal();
    void UnSignal();
    static constexpr int NO_TIME_LIMIT = -1;
    // Waits for a call of Signal(), and clears the signal. Returns 0 if there was a signal, and -1 if none came within
    // this time. Pass NO_TIME_LIMIT to wait without a limit.
    int WaitForSignal(int milliseconds);

    void Terminate();           // requests the end of the thread, and waits for it (except on the thread itself)
    void TerminateImmediate();  // requests the end of the thread, and does not wait
    bool Terminated() const;    // whether the end of the thread was requested
    int WaitForTermination(int unused = -1);  // waits for the end of the thread, without a time limit; returns 1
    void Resume();   // withdraws the request that the thread should end; does not wake the thread
    void Suspend();  // not supported: does nothing
    void CleanUp();  // does the same as Terminate()

protected:
    std::mutex m_mutex;  // guards m_id, and is locked when a signal is set, so that no thread misses the signal
    std::condition_variable m_change;  // notified after a signal, after SetIdle(), and when the thread has ended

private:
    pthread_t m_id = 0;        // 0 if there is no thread, or if pthread_join() has finished
    bool m_isJoining = false;  // another thread is waiting in pthread_join()
    std::atomic<bool> m_isEndRequested{false};
    std::atomic<bool> m_isSignalled{false};
    ThreadProcedure m_procedure = nullptr;
    void* m_userData = nullptr;
};

// A thread of a pool. It is busy from Enable() until its function calls SetIdle().
class CRizTpThread : public CRizThread {
public:
    ~CRizTpThread() override;

    void Enable();
    void Disable();
    bool IsEnabled() const;
    void SetIdle();
    bool IsIdle() const;
    bool WaitUntilIdle(std::chrono::steady_clock::time_point end);  // returns false if the thread is still busy then

private:
    std::atomic<bool> m_enabled{false};
    std::atomic<bool> m_busy{false};
};

// Waits on a separate thread until other threads have ended, and deletes them. So the caller does not have to wait.
class CThreadTerminator : public CRizThread {
public:
    CThreadTerminator();
    ~CThreadTerminator() override;  // waits until all threads have ended

    void TerminateThread(CRizThread* thread);  // requests the end of the thread, and becomes its owner
    void WaitUntilAllThreadsHaveEnded();

private:
    void DeleteThreadsUntilTerminated();
    void WaitForThreadsAndDeleteThem();

    bool m_started;  // false if the separate thread could not be started, so that TerminateThread() has to wait itself
    std::mutex m_listMutex;
    std::condition_variable m_done;                      // notified when m_threads has become empty
    std::vector<std::unique_ptr<CRizThread>> m_threads;  // the threads that have not ended yet
};

using WorkerFunction = void (*)(CRizTpThread* worker, void* userData);

// A pool of at most 15 threads that run the same function. The function must not call its own pool, which may be
// waiting for the end of the function.
class CRizThreadPool {
public:
    static constexpr unsigned MAX_THREADS = 15;

    CRizThreadPool();
    virtual ~CRizThreadPool();  // waits until all workers have ended, so first stop work that would never end
    CRizThreadPool(const CRizThreadPool&) = delete;
    CRizThreadPool& operator=(const CRizThreadPool&) = delete;

    // Starts or ends workers until there are `count` of them. Returns false if a thread cannot be started. The
    // parameter withoutRunThread has no effect.
    bool AdjustThreadCount(unsigned count, WorkerFunction function, void* userData, int withoutRunThread = 0);
    void EnableThreads();
    void DisableThreads();
    bool AllThreadsIdle();
    // Returns false if some workers are still busy after this time. All other member functions of the pool wait until
    // this function has returned.
    bool WaitUntilIdle(int milliseconds);
    void TerminateThreads();                  // waits until all workers have ended
    void TerminateThreadsImmediate();         // requests the end of all workers, and does not wait
    void WaitUntilRemovedThreadsHaveEnded();  // waits for all workers that TerminateThreadsImmediate() has removed

private:
    CRizThreadLock m_lock;
    std::vector<std::unique_ptr<CRizTpThread>> m_workers;
    std::unique_ptr<CThreadTerminator> m_terminator;
};
