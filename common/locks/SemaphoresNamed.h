// Named semaphores that are released even if the process that holds them dies.
//
// Each semaphore has a slot in the port holders' file (see SemaphoresHolders.h). A process first locks this slot, and
// then takes the semaphore. It releases them in the opposite order. Between users of this library, the lock of the slot
// is sufficient. The semaphore is for other programs that use the same port, and for the case that the port holders'
// file cannot be used.
//
// The kernel releases the lock of a dead process, but not its semaphore. So a flag in the slot says that the semaphore
// is taken. A process that gets the lock and finds this flag takes the semaphore over from the dead process.
//
// There are two exceptions:
// - A process that has given up the rights of root for good acquires no semaphores. It can only read what every user
//   can read.
// - The 32-bit library uses only the lock of the slot, because semaphores have another layout in 64-bit processes.
#pragma once

#include <semaphore.h>

#include <memory>
#include <optional>

#include "common/locks/SemaphoresHolders.h"

// An open semaphore. Copies of this object share the semaphore. It is closed when the last copy and the last
// SemaphoreHold have been destroyed.
class NamedSemaphore {
public:
    NamedSemaphore() = default;
    // Opens the semaphore. Creates it if it is missing, and replaces it if it belongs to another user. If closing the
    // semaphore fails later, reportCloseFailure() is called.
    NamedSemaphore(const char* name, unsigned slot,
                   void (*reportCloseFailure)(unsigned slot, uintptr_t handle) = nullptr);

    explicit operator bool() const { return m_semaphore || m_isLockOnly; }
    uintptr_t handle() const { return uintptr_t(m_semaphore.get()); }  // identifies the semaphore in trace messages

private:
    friend class SemaphoreHold;

    std::shared_ptr<sem_t> m_semaphore;
    unsigned m_slot = 0;
    bool m_isLockOnly = false;
    bool m_isOwnedByRoot = false;
};

// Holds a semaphore until release() is called or this object is destroyed. Any thread may release it. A copy in a
// forked child does not hold the semaphore.
class SemaphoreHold {
public:
    SemaphoreHold(const NamedSemaphore& semaphore, std::chrono::milliseconds limit);
    ~SemaphoreHold() { release(); }
    SemaphoreHold(const SemaphoreHold&) = delete;
    SemaphoreHold& operator=(const SemaphoreHold&) = delete;

    bool isHeld() const { return m_lock && !m_lock->isCopyInForkedChild(); }
    int error() const { return m_error; }  // 0 if acquiring succeeded, ETIMEDOUT after the limit, or another errno code
    bool release();                        // returns false if sem_post() fails

    std::optional<uint8_t> readCrashRecoveryMarks() const
    {
        return m_lock ? m_lock->readCrashRecoveryMarks() : std::nullopt;
    }
    void setCrashRecoveryMarks(uint8_t marks);

private:
    int takeSemaphore(SlotLock::Clock::time_point until);

    const std::shared_ptr<sem_t> m_semaphore;
    std::optional<SlotLock> m_lock;  // exists as long as the semaphore is held
    int m_error;
};
