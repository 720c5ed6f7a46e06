// What a holder leaves undone on a port, the next one makes up for.
//
// Before it brings a port into a state that must not last, the holder marks the port, and takes the mark away when the
// port is back. Neither releasing nor taking the port touches the marks. So a holder that failed and one that was
// killed leave the same thing, and whoever takes the port next, in whichever process, has the restorer called with it
// before his own work begins.
#pragma once

#include <cstdint>
#include <optional>

enum PortMark : uint8_t {
    IN_DUMP_ENVIRONMENT = 0x01,
    IN_LOOPBACK = 0x02,
    IN_CHIP_MAINTENANCE = 0x04,
    IN_EXCLUSIVE_ACCESS = 0x08,
    IN_LINK_TEST = 0x10,  // it outlives the hold; while somebody has its lock (HolderLock::LINK_TEST), it runs
    RESET_DUE = 0x20,
    KERNEL_WRITTEN = 0x40,  // in flash, but not known to run: the next download must write it again
};

// They have no effect on a port that this process does not hold.
void addPortMarks(int board, uint8_t marks);
void clearPortMarks(int board, uint8_t marks);
// Nothing when they cannot be read: the port is not held, or there is no holders' file.
std::optional<uint8_t> readPortMarks(int board);

// It runs on the thread that acquires, with the port held, and clears the marks of what it has brought back.
void setPortRestorer(void (*restorer)(int board, uint8_t marks));
