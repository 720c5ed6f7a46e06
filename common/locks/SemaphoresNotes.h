// Notes about an adapter whose flash is half-written. Each note is a number in memory that all processes share. Like
// the marks of a port (see SemaphoresMarks.h), the notes remain if a process dies.
#pragma once

#include <atomic>
#include <cstdint>

// The notes are a table. Each entry describes one adapter, and consists of two numbers. These functions return a
// reference to a number in shared memory, so that the caller can read and write it. Call them only after
// readCrashRecoveryMarks() has returned a value for a port of this host. Otherwise the shared memory may be missing.
// rmapi/adapters/flash/HalfWritten.cpp uses the table.
//
// The first number identifies the half-written parts of the flash (lower 8 bits), and contains the last 3 bytes of the
// adapter's port name (upper 24 bits). The second number identifies the PCI function of the adapter.
std::atomic<uint32_t>& getPartsAndNameOfHalfWrittenAdapter(unsigned index);
std::atomic<uint32_t>& getPciFunctionOfHalfWrittenAdapter(unsigned index);
