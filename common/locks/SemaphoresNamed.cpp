#include "common/locks/SemaphoresNamed.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <string>

#include "common/locks/OwnSharedMemory.h"

using Clock = SlotLock::Clock;

// While this mutex is locked, fork() waits. sem_open() and sem_close() use an internal lock of the C library. If
// another thread held it during a fork, the child could never open a semaphore. So call both functions only while
// gForkDelay is locked.
//
// To prevent deadlocks with the other locks for which fork() waits, never hold such a lock together with gForkDelay.
static std::mutex gForkDelay;
// Called after each fork, in the parent and in the child
static void unlockForkDelayMutex()
{
    gForkDelay.unlock();
}
static const int gForkGuard = pthread_atfork([] { gForkDelay.lock(); }, unlockForkDelayMutex, unlockForkDelayMutex);

// Like sem_open(), but delays a fork until the call has ended. Otherwise the child might never be able to open
// semaphores (see gForkDelay).
template <typename... Options>
static sem_t* openSemaphore(const char* name, Options... options)
{
    const std::lock_guard delayFork(gForkDelay);
    return sem_open(name, options...);
}

// Like sem_close(), but delays a fork until the call has ended. Otherwise the child might never be able to open
// semaphores (see gForkDelay).
static int closeSemaphore(sem_t* semaphore)
{
    const std::lock_guard delayFork(gForkDelay);
    return sem_close(semaphore);
}

// Opens a semaphore, and creates it if it is missing. `slot` is its slot in the port holders' file (see
// SemaphoresHolders.h), which also stores whether a process has taken the semaphore.
static sem_t* openOrCreateSemaphore(const char* name, unsigned slot)
{
    constexpr int EXISTING_ONLY = 0;
    constexpr size_t SLASH_LENGTH = 1;  // the semaphore "/name" is the file /dev/shm/sem.name
    const std::string file = std::string("sem.") + (name + SLASH_LENGTH);
    sem_t* const existing = isSharedMemoryOwnedByRoot(file) ? openSemaphore(name, EXISTING_ONLY) : SEM_FAILED;
    if (existing != SEM_FAILED)
        return existing;
    // Try to lock the slot, so that its flag can be cleared after the semaphore is created. Do not do this in create():
    // locking the slot can need RootLock("shm"), which createSharedMemoryOwnedByRoot() holds meanwhile.
    const Clock::time_point noWait = Clock::now();
    SlotLock lock(slot, noWait);
    // The suffix is not empty if the new semaphore first needs a temporary name (see OwnSharedMemory.h).
    const auto create = [=](const std::string& suffix) {
        constexpr mode_t MODE = 0600;
        constexpr unsigned INITIAL_VALUE = 1;  // the semaphore is free
        sem_t* created = openSemaphore((name + suffix).c_str(), O_CREAT | O_EXCL, MODE, INITIAL_VALUE);
        return created != SEM_FAILED && closeSemaphore(created) == 0;
    };
    const CreateResult result = createSharedMemoryOwnedByRoot(file, create);
    // Clear the flag that an older, removed semaphore may have left in the slot. If another process has locked the
    // slot, the flag belongs to that process, and setSemaphoreTaken() does nothing.
    if (result == CreateResult::Created)
        lock.setSemaphoreTaken(false);
    const bool isUsable = result == CreateResult::Created || result == CreateResult::UseExisting;
    return isUsable ? openSemaphore(name, EXISTING_ONLY) : SEM_FAILED;
}

static constexpr bool IS_32_BIT_PROCESS = sizeof(void*) == 4;

NamedSemaphore::NamedSemaphore(const char* name, unsigned slot,
                               void (*reportCloseFailure)(unsigned slot, uintptr_t handle))
    : m_slot(slot), m_isLockOnly(IS_32_BIT_PROCESS), m_isOwnedByRoot(geteuid() == 0)
{
    // Semaphores of 64-bit processes have another layout in memory. So a 32-bit process only locks the slot in the port
    // holders' file (see SemaphoresHolders.h).
    sem_t* semaphore = m_isLockOnly ? SEM_FAILED : openOrCreateSemaphore(name, slot);
    if (semaphore == SEM_FAILED)
        return;
    m_semaphore.reset(semaphore, [=](sem_t* opened) {
        if (closeSemaphore(opened) != 0 && reportCloseFailure)
            reportCloseFailure(slot, uintptr_t(opened));
    });
}

// Returns 0 or an errno code. Uses the monotonic clock, because the system time can be changed during the wait.
static int waitForSemaphore(sem_t* semaphore, Clock::time_point time)
{
    const auto sinceStart = time.time_since_epoch();
    const auto seconds = std::chrono::floor<std::chrono::seconds>(sinceStart);
    const timespec until{time_t(seconds.count()), long(std::chrono::nanoseconds(sinceStart - seconds).count())};
    while (sem_clockwait(semaphore, CLOCK_MONOTONIC, &until) != 0)
        if (errno != EINTR)
            return errno;
    return 0;
}

// Returns whether the process is root or can become root again. Such a process may later send commands that change an
// adapter.
static bool isRootOrCanBecomeRoot()
{
    uid_t real = 0, effective = 0, saved = 0;
    getresuid(&real, &effective, &saved);
    return real == 0 || effective == 0 || saved == 0;
}

// Acquires the semaphore: locks its slot, and then takes the semaphore itself. All slots are in the port holders' file
// (see SemaphoresHolders.h).
SemaphoreHold::SemaphoreHold(const NamedSemaphore& semaphore, std::chrono::milliseconds limit)
    : m_semaphore(semaphore.m_semaphore), m_error(0)
{
    // A process that has given up the rights of root for good cannot disturb other users of the port. So it needs no
    // semaphore, and this counts as success.
    if (semaphore.m_isOwnedByRoot && !isRootOrCanBecomeRoot())
        return;
    const Clock::time_point until = Clock::now() + limit;
    m_lock.emplace(semaphore.m_slot, until);
    // Check the rights again, because another thread may have given up the rights of root during the wait. The process
    // may then have been unable to open the port holders' file.
    if (semaphore.m_isOwnedByRoot && !isRootOrCanBecomeRoot()) {
        m_lock.reset();
        return;
    }
    m_error = takeSemaphore(until);
    if (m_error)
        m_lock.reset();
}

static void reduceToZero(sem_t* semaphore)
{
    while (sem_trywait(semaphore) == 0) {
    }
}

// Takes the semaphore after its slot was locked. A flag in the slot says that a process has taken the semaphore. If
// this process dies, the flag remains set.
int SemaphoreHold::takeSemaphore(Clock::time_point until)
{
    if (m_lock->state() == SlotLock::State::Busy)
        return ETIMEDOUT;
    if (m_lock->state() == SlotLock::State::Failed)
        return errno;  // set by the constructor of SlotLock
    // Without an open semaphore, the lock of the slot is sufficient, unless the port holders' file is missing. Keep the
    // flag: a dead process may not have released the semaphore.
    if (!m_semaphore)
        return m_lock->state() == SlotLock::State::NoFile ? ENOENT : 0;
    // If the flag is already set, take the semaphore over from the dead process, without waiting.
    if (!m_lock->isSemaphoreTaken()) {
        m_lock->setSemaphoreTaken(true);
        if (const int error = waitForSemaphore(m_semaphore.get(), until)) {
            m_lock->setSemaphoreTaken(false);
            return error;
        }
    }
    // The semaphore may be free although the flag was set, if the previous holder died shortly before it took the
    // semaphore, or shortly after it posted the semaphore.
    reduceToZero(m_semaphore.get());
    return 0;
}

// The marks of a port say what must be repaired if this process dies (see SemaphoresMarks.h).
void SemaphoreHold::setCrashRecoveryMarks(uint8_t marks)
{
    if (m_lock)
        m_lock->setCrashRecoveryMarks(marks);
}

bool SemaphoreHold::release()
{
    bool isPosted = true;
    if (m_semaphore && m_lock && !m_lock->isCopyInForkedChild()) {
        // Do not post a semaphore whose value is already above 0. Another program may have posted it after this process
        // had taken it over, because the program seemed to be dead.
        int value = 0;
        sem_getvalue(m_semaphore.get(), &value);
        isPosted = value > 0 || sem_post(m_semaphore.get()) == 0;
        m_lock->setSemaphoreTaken(!isPosted);
    }
    m_lock.reset();
    return isPosted;
}
