// The marks on a port say what must be repaired if a process dies or fails. All processes can read them.
//
// A process marks a port before it brings the port into a temporary state, such as a test mode, and removes the mark
// afterwards. If a mark remains, the next process that acquires the port brings it back into service.
#pragma once

#include <cstdint>
#include <optional>

enum RecoveryMark : uint8_t {
    IN_DUMP_ENVIRONMENT = 0x01,
    IN_LOOPBACK = 0x02,
    IN_CHIP_MAINTENANCE = 0x04,  // stored for all ports of the adapter that the process holds
    IN_EXCLUSIVE_ACCESS = 0x08,
    // A link test is running. It does not hold the semaphore of the port, but a separate lock (see
    // SlotLock::FIRST_LINK_TEST_SLOT).
    IN_LINK_TEST = 0x10,
    RESET_DUE = 0x20,
    // A download has written a kernel to the flash, but the adapter may still run and report its old kernel. So the
    // next download must write the kernel again.
    KERNEL_WRITTEN = 0x40,
};

// These functions add marks to a port, or remove them. They do nothing if this process does not hold the port.
void addCrashRecoveryMarks(int board, uint8_t marks);
void clearCrashRecoveryMarks(int board, uint8_t marks);
// Returns nullopt if this process does not hold the port, or if the marks cannot be read.
std::optional<uint8_t> readCrashRecoveryMarks(int board);

// Sets the function that brings a port back into service. The next thread that acquires a port with remaining marks
// calls this function. It must end the states that the marks name, and then clear the marks.
void setPortRecoveryFunction(void (*recover)(int board, uint8_t marks));
