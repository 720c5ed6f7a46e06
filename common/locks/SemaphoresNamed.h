// A named semaphore of the host that no ending process leaves taken.
//
// Users of this library keep each other out by the slot's HolderLock, which covers a hold from before the semaphore is
// taken until after it is posted. The semaphore keeps other programs out, and serves alone where the holders' file
// cannot be had. The slot's record is made before the taking and cleared after the posting: who gets the lock and finds
// one follows a holder that died, and takes the semaphore over as it is.
//
// Who has given up root for good holds nothing and waits for nobody, also where he has root's semaphores from his
// parent: he could not record that he holds one, and nobody could tell that he has ended. The driver lets him only read
// what any account can.
//
// A named semaphore has another layout in a 32-bit process than in a 64-bit one. So the 32-bit library opens none, and
// holds by the lock alone.
//
// Nothing else in the library touches a named semaphore.
#pragma once

#include <semaphore.h>

#include <memory>
#include <optional>

#include "common/locks/SemaphoresHolders.h"

// Copies share it; it is closed with the last of them and of its holds.
class NamedSemaphore {
public:
    NamedSemaphore() = default;
    // Makes it when it is missing or a stranger's. closeFailed hears the handle.
    NamedSemaphore(const char* name, unsigned slot, void (*reportCloseFailure)(unsigned slot, uintptr_t handle) = nullptr);

    explicit operator bool() const { return m_semaphore || m_isLockOnly; }
    uintptr_t handle() const { return uintptr_t(m_semaphore.get()); }  // for traces

private:
    friend class SemaphoreHold;

    std::shared_ptr<sem_t> m_semaphore;
    unsigned m_slot = 0;
    bool m_isLockOnly = false;
    bool m_isOwnedByRoot = false;
};

// Holds an open semaphore from construction to release() or destruction, on whichever thread. In a forked child it
// holds nothing.
class SemaphoreHold {
public:
    SemaphoreHold(const NamedSemaphore& semaphore, std::chrono::milliseconds limit);
    ~SemaphoreHold() { release(); }
    SemaphoreHold(const SemaphoreHold&) = delete;
    SemaphoreHold& operator=(const SemaphoreHold&) = delete;

    bool isHeld() const { return m_lock && !m_lock->isInherited(); }
    int error() const { return m_error; }  // of taking it: 0, ETIMEDOUT after the limit, or another error number
    bool release();                        // false: the semaphore could not be posted

    std::optional<uint8_t> readMarks() const { return m_lock ? m_lock->readMarks() : std::nullopt; }
    void setMarks(uint8_t marks);

private:
    int take(HolderLock::Clock::time_point until);

    const std::shared_ptr<sem_t> m_semaphore;
    std::optional<HolderLock> m_lock;  // there as long as the hold lasts
    int m_error;
};
