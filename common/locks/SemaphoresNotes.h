// Notes about an adapter whose flash is half-written. Like the marks of a port (see SemaphoresMarks.h), all processes
// can read them, and they remain if a process dies.
#pragma once

#include <atomic>
#include <cstdint>

// These functions return a reference to a note, so that the caller can read and write it. Call them only if
// readPortMarks() has returned a value for this port. rmapi/adapters/flash/HalfWritten.h describes the notes.
std::atomic<uint32_t>& halfWrittenFlashParts(unsigned board);   // which parts of the flash are half-written
std::atomic<uint32_t>& halfWrittenPciFunction(unsigned board);  // the PCI function of the half-written adapter
