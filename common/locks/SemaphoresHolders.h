// The lock that lies over every hold of a semaphore, and that the kernel drops with its process.
//
// All processes of the host share the holders' file. It has a slot for each semaphore: the ports by board number, then
// the ramdisk; and behind them one for the link test of each port, which has no semaphore. Who holds a slot has a write
// lock on the byte whose offset is the slot's number, through a descriptor that serves no other hold meanwhile: so
// threads are kept apart like processes, and any thread can end the hold.
//
// A byte lock has no wait with a limit, and who only tries it at times starves beside a busy caller. So each waiter
// also locks a byte far behind the end of the file, whose offset tells the slot and when it came. It tries the slot
// only when nobody who came earlier still waits, and sleeps on the slot's count of releases in between. This queue
// makes it fair and quick; only the slot's byte decides who holds.
//
// The file is the same for 32-bit and 64-bit processes, and nothing here knows of named semaphores.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "common/ThisProcess.h"

class HolderLock {
public:
    using Clock = std::chrono::steady_clock;

    static constexpr unsigned PORT_COUNT = 256;
    static constexpr unsigned RAMDISK_SLOT = PORT_COUNT;          // who rebuilds the initial ramdisk
    static constexpr unsigned FIRST_LINK_TEST_SLOT = RAMDISK_SLOT + 1;  // + board: who has the link of a port under test
    static constexpr unsigned SLOT_COUNT = FIRST_LINK_TEST_SLOT + PORT_COUNT;

    enum class State {
        Held,
        Busy,    // until the time was over
        NoFile,  // it belongs to somebody else, or cannot be made
        Failed,  // for the moment, as without a free descriptor; errno tells
    };

    // Tries at least once.
    HolderLock(unsigned slot, Clock::time_point until);
    ~HolderLock();
    HolderLock(const HolderLock&) = delete;
    HolderLock& operator=(const HolderLock&) = delete;

    State state() const { return m_state; }
    // A forked child has a copy of this object, but nothing of the lock.
    bool isInherited() const;

    // What stands in the slot outlives its holder: the record of the semaphore (SemaphoresNamed.h), and the marks of
    // the port (SemaphoresMarks.h). Without the lock there are none, and none are made.
    bool hasSemaphoreRecord() const;
    void setSemaphoreRecord(bool isSet);
    std::optional<uint8_t> readMarks() const;
    void setMarks(uint8_t marks);

    struct Slot;

private:
    bool open();
    State take(Clock::time_point until);
    bool hasWaiterBetween(Clock::time_point from, Clock::time_point before) const;

    const unsigned m_slotNumber;
    const unsigned m_process = thisProcess();
    int m_file = -1;
    Slot* m_slot = nullptr;
    bool m_hasWaited = false;
    State m_state;
};
