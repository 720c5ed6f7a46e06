// Who holds which semaphore, so that one whose holder was killed can be taken over.
//
// All processes of the host share one record per semaphore. Each process draws a random number and locks the byte
// at that offset of the records' file, a lock that the kernel drops with the process. A holder leaves its number in
// the record. A waiter that finds the number's byte unlocked puts its own number there instead: so the semaphore
// passes from the dead holder to exactly one waiter, without ever being posted. An empty record belongs to a free
// semaphore or to a holder that keeps no records, which is taken for alive.
#pragma once

#include <atomic>
#include <cstdint>

#include "common/Files.h"

class SemaphoreHolders {
public:
    static constexpr unsigned PORTS = 256;      // the semaphores of adapter ports come first
    static constexpr unsigned RAMDISK = PORTS;  // who rebuilds the initial ramdisk
    static constexpr unsigned SIZE = PORTS + 1;

    // The first call draws the number. Make it before the wait: whoever dies between taking a semaphore and entering
    // it leaves no record.
    static SemaphoreHolders& get();

    void enter(unsigned semaphore);        // right after taking it
    void leave(unsigned semaphore);        // right before giving it back
    bool takeOver(unsigned semaphore);     // true: its holder was dead, and the caller holds it now
    bool isOwn(unsigned semaphore) const;  // held by this process
    // Stays open in a process that closes what it inherited, or others take it for dead. -1: none.
    int descriptor() const { return m_file.get(); }

private:
    using Record = std::atomic<uint64_t>;

    SemaphoreHolders();
    void drawNumber();
    bool isAlive(uint64_t holder) const;

    Record* m_records;
    uint64_t m_self = 0;  // the number of this process, 0 when it can keep no records
    Descriptor m_file;    // holds the lock of the number
};
