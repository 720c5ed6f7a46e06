// The lock that a process holds while it uses a port. If the process dies, the kernel releases this lock.
//
// All processes of the host share one file, the port holders' file. To hold slot n, a process locks byte n of this
// file. The slots are:
// - one for each port, in the order of the board numbers,
// - one for rebuilding the initial ramdisk,
// - one for the link test of each port.
//
// Each lock has its own descriptor. So the lock also works between threads, and any thread can release it.
//
// The kernel cannot wait for such a lock with a time limit, and a process that only tried again and again might never
// get a busy port. So there is a queue: each waiting thread also locks a byte far beyond the end of the file. The
// offset of this byte contains the slot, and the time at which the thread began to wait. A thread tries to lock the
// slot only if no other thread has waited longer.
//
// 32-bit and 64-bit processes can use the same file.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "common/ThisProcess.h"

class SlotLock {
public:
    using Clock = std::chrono::steady_clock;

    static constexpr unsigned PORT_COUNT = 256;
    static constexpr unsigned RAMDISK_SLOT = PORT_COUNT;                // held while the initial ramdisk is rebuilt
    static constexpr unsigned FIRST_LINK_TEST_SLOT = RAMDISK_SLOT + 1;  // add the board number; held during a link test
    static constexpr unsigned SLOT_COUNT = FIRST_LINK_TEST_SLOT + PORT_COUNT;

    enum class State {
        Held,
        Busy,    // Another thread or process held the slot until the time limit.
        NoFile,  // The file belongs to another user, or cannot be created.
        Failed,  // A temporary failure, such as too many open files. errno contains the reason.
    };

    // Waits for the slot until this time. Tries at least once, even if the time has already passed.
    SlotLock(unsigned slot, Clock::time_point until);
    ~SlotLock();
    SlotLock(const SlotLock&) = delete;
    SlotLock& operator=(const SlotLock&) = delete;

    State state() const { return m_state; }
    // Returns whether this object is a copy in a forked child. The child does not hold the lock.
    bool isCopyInForkedChild() const;

    // A slot also stores data that remain when the lock is released: whether the semaphore is taken (see
    // SemaphoresNamed.h), and the marks of the port (see SemaphoresMarks.h). Without the lock, these functions do
    // nothing.
    bool isSemaphoreTaken() const;
    void setSemaphoreTaken(bool isTaken);
    std::optional<uint8_t> readCrashRecoveryMarks() const;
    void setCrashRecoveryMarks(uint8_t marks);

    struct Slot;

private:
    bool openPortHoldersFileAndFindSlot();
    void addThisThreadToQueue(Clock::time_point arrival);
    State waitAndLockPortSlot(Clock::time_point until);
    // Returns whether a thread began to wait for this slot between these two times, and is still waiting.
    bool hasThreadThatBeganToWaitBetween(Clock::time_point from, Clock::time_point before) const;

    const unsigned m_slotNumber;
    const unsigned m_process = getForkDepth();
    int m_file = -1;
    Slot* m_slot = nullptr;
    bool m_isInQueue = false;
    State m_state;
};
