// Notes about an adapter whose flash is half-written. Each note is a number in memory that all processes share. Like
// the marks of a port (see SemaphoresMarks.h), the notes remain if a process dies.
#pragma once

#include <atomic>
#include <cstdint>

// These functions return a reference to a number in shared memory, so that the caller can read and write it. Call them
// only if readPortMarks() has returned a value for this port. rmapi/adapters/flash/HalfWritten.h describes the numbers.
std::atomic<uint32_t>& getHalfWrittenNameAndParts(unsigned board);  // which parts of the flash are half-written
std::atomic<uint32_t>& getHalfWrittenPciFunction(unsigned board);   // the PCI function of the half-written adapter
