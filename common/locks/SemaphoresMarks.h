// Marks on a port, which all processes can read. They say what must be repaired if a process dies or fails.
//
// Before a process brings a port into a temporary state, such as a test mode, it marks the port. It removes the mark
// when the port works normally again. The marks remain when the process releases the port or dies. The next process
// that acquires the port finds the remaining marks, and calls a function that brings the port back into service.
#pragma once

#include <cstdint>
#include <optional>

enum PortMark : uint8_t {
    IN_DUMP_ENVIRONMENT = 0x01,
    IN_LOOPBACK = 0x02,
    IN_CHIP_MAINTENANCE = 0x04,
    IN_EXCLUSIVE_ACCESS = 0x08,
    IN_LINK_TEST =
        0x10,  // A link test continues without the semaphore of the port, and holds its own slot of HolderLock.
    RESET_DUE = 0x20,
    KERNEL_WRITTEN = 0x40,  // in flash, but perhaps not started since: the next download must write the kernel again
};

// These functions do nothing if this process does not hold the port.
void addPortMarks(int board, uint8_t marks);
void clearPortMarks(int board, uint8_t marks);
// Returns nothing if this process does not hold the port, or if the marks cannot be read.
std::optional<uint8_t> readPortMarks(int board);

// Sets the function that brings a port back into service. It is called after a port with marks has been acquired, in
// the same thread. It must clear the marks of everything that it has repaired.
void setPortRestorer(void (*restorer)(int board, uint8_t marks));
