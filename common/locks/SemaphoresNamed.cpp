#include "common/locks/SemaphoresNamed.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <string>

#include "common/locks/OwnSharedMemory.h"

using Clock = HolderLock::Clock;

// The C library keeps a list of open semaphores, whose lock a child would find taken for good. Nobody takes another
// lock while he holds this one, nor this one while he holds another that forks take.
static std::mutex gListLock;
static void unlockList()
{
    gListLock.unlock();
}
static const int gForkGuard = pthread_atfork([] { gListLock.lock(); }, unlockList, unlockList);

template <typename... Options>
static sem_t* openSemaphore(const char* name, Options... options)
{
    const std::lock_guard lock(gListLock);
    return sem_open(name, options...);
}

static int closeSemaphore(sem_t* semaphore)
{
    const std::lock_guard lock(gListLock);
    return sem_close(semaphore);
}

static sem_t* openOrMake(const char* name, unsigned slot)
{
    const std::string file = std::string("sem.") + (name + 1);
    if (isRootSharedMemory(file))
        if (sem_t* present = openSemaphore(name, 0); present != SEM_FAILED)
            return present;
    // Taken before makeOwnSharedMemory takes its own lock, which this may need, too.
    HolderLock lock(slot, Clock::now());
    const auto create = [=](const std::string& suffix) {
        constexpr mode_t MODE = 0600;
        sem_t* made = openSemaphore((name + suffix).c_str(), O_CREAT | O_EXCL, MODE, 1);
        return made != SEM_FAILED && closeSemaphore(made) == 0;
    };
    const CreateResult making = createRootSharedMemory(file, create);
    if (making == CreateResult::Created)
        lock.setSemaphoreRecord(false);  // it speaks of one that somebody removed
    return making == CreateResult::Created || making == CreateResult::UseExisting ? openSemaphore(name, 0) : SEM_FAILED;
}

NamedSemaphore::NamedSemaphore(const char* name, unsigned slot, void (*closeFailed)(unsigned, uintptr_t))
    : m_slot(slot), m_isLockOnly(sizeof(void*) < sizeof(uint64_t)), m_isOwnedByRoot(geteuid() == 0)
{
    sem_t* semaphore = m_isLockOnly ? SEM_FAILED : openOrMake(name, slot);
    if (semaphore == SEM_FAILED)
        return;
    m_semaphore.reset(semaphore, [=](sem_t* opened) {
        if (closeSemaphore(opened) != 0 && closeFailed)
            closeFailed(slot, uintptr_t(opened));
    });
}

// 0 or an error number. The clock is one that nobody sets back.
static int waitUntil(sem_t* semaphore, Clock::time_point time)
{
    const auto sinceStart = time.time_since_epoch();
    const auto seconds = std::chrono::floor<std::chrono::seconds>(sinceStart);
    const timespec until{time_t(seconds.count()), long(std::chrono::nanoseconds(sinceStart - seconds).count())};
    while (sem_clockwait(semaphore, CLOCK_MONOTONIC, &until) != 0)
        if (errno != EINTR)
            return errno;
    return 0;
}

// Whoever can become root again may change an adapter a moment later.
static bool canBeRoot()
{
    uid_t real = 0, effective = 0, saved = 0;
    getresuid(&real, &effective, &saved);
    return real == 0 || effective == 0 || saved == 0;
}

SemaphoreHold::SemaphoreHold(const NamedSemaphore& semaphore, std::chrono::milliseconds limit)
    : m_semaphore(semaphore.m_semaphore), m_error(0)
{
    if (semaphore.m_isOwnedByRoot && !canBeRoot())
        return;
    const Clock::time_point until = Clock::now() + limit;
    m_lock.emplace(semaphore.m_slot, until);
    if (semaphore.m_isOwnedByRoot && !canBeRoot()) {  // since another thread gave it up meanwhile, and with it the file
        m_lock.reset();
        return;
    }
    m_error = take(until);
    if (m_error)
        m_lock.reset();
}

int SemaphoreHold::take(Clock::time_point until)
{
    if (m_lock->state() == HolderLock::State::Busy)
        return ETIMEDOUT;
    if (m_lock->state() == HolderLock::State::Failed)
        return errno;
    if (!m_semaphore)  // a record stays for the next one who can take the semaphore over
        return m_lock->state() == HolderLock::State::Held ? 0 : ENOENT;
    if (!m_lock->hasSemaphoreRecord()) {
        m_lock->setSemaphoreRecord(true);
        if (const int error = waitUntil(m_semaphore.get(), until)) {
            m_lock->setSemaphoreRecord(false);
            return error;
        }
    }
    // A dead holder may not have taken it yet, or have posted it already.
    while (sem_trywait(m_semaphore.get()) == 0) {
    }
    return 0;
}

void SemaphoreHold::setMarks(uint8_t marks)
{
    if (m_lock)
        m_lock->setMarks(marks);
}

bool SemaphoreHold::release()
{
    bool isPosted = true;
    if (m_semaphore && m_lock && !m_lock->isInherited()) {
        // It is free already when another program, which was taken for dead, has posted it.
        int value = 0;
        sem_getvalue(m_semaphore.get(), &value);
        isPosted = value > 0 || sem_post(m_semaphore.get()) == 0;
        m_lock->setSemaphoreRecord(!isPosted);
    }
    m_lock.reset();
    return isPosted;
}
