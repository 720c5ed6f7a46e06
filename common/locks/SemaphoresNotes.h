// Notes about adapters whose flash is half-written. Like the marks of a port (see SemaphoresMarks.h), they are shared
// by all processes, and remain if a process dies.
#pragma once

#include <atomic>
#include <cstdint>

// Each note consists of two numbers in shared memory, which the caller can read and write. The shared memory exists
// only after readCrashRecoveryMarks() has returned a value.
//
// The first number contains the half-written parts of the flash (lower 8 bits), and the last 3 bytes of the adapter's
// port name. The second number identifies the PCI function of the adapter.
std::atomic<uint32_t>& getPartsAndNameOfHalfWrittenAdapter(unsigned index);
std::atomic<uint32_t>& getPciFunctionOfHalfWrittenAdapter(unsigned index);
