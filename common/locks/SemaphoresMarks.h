// Marks on a port, which all processes can read. They say what must be repaired if a process dies or fails.
//
// Before a process brings a port into a temporary state, such as a test mode, it marks the port. It removes the mark
// when the port works normally again. The marks remain when the process releases the port or dies. The next process
// that acquires the port finds the remaining marks, and calls a function that brings the port back into service.
#pragma once

#include <cstdint>
#include <optional>

enum RecoveryMark : uint8_t {
    IN_DUMP_ENVIRONMENT = 0x01,
    IN_LOOPBACK = 0x02,
    IN_CHIP_MAINTENANCE = 0x04,
    IN_EXCLUSIVE_ACCESS = 0x08,
    // A link test is running. It does not hold the semaphore of the port, but a separate lock (see
    // SlotLock::FIRST_LINK_TEST_SLOT).
    IN_LINK_TEST = 0x10,
    RESET_DUE = 0x20,
    // A download has written a kernel to the flash, but the adapter may still run its old kernel, and report the old
    // version. So the next download cannot find out which kernel the flash contains, and must write the kernel again.
    KERNEL_WRITTEN = 0x40,
};

// These functions add marks to a port, or remove them. They do nothing if this process does not hold the port.
void addCrashRecoveryMarks(int board, uint8_t marks);
void clearCrashRecoveryMarks(int board, uint8_t marks);
// Returns nullopt if this process does not hold the port, or if the marks cannot be read.
std::optional<uint8_t> readCrashRecoveryMarks(int board);

// Sets the function that brings a port back into service. If a process dies while a port is in a temporary state, such
// as a test mode, the marks of the port remain. The next thread that acquires the port calls this function with these
// marks. The function must end the states that the marks name, and then clear these marks.
void setPortRecoveryFunction(void (*recover)(int board, uint8_t marks));
