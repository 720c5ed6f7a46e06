// Notes on an adapter, which are stored in the holders' file like the marks of a port (see SemaphoresMarks.h).
#pragma once

#include <atomic>
#include <cstdint>

// These functions return a reference to a note, so that the caller can read and write it. Call them only if
// readPortMarks() has returned a value for this port. rmapi/adapters/flash/HalfWritten.h describes the notes.
std::atomic<uint32_t>& halfWrittenFlashParts(unsigned board);   // which parts of the flash are half-written
std::atomic<uint32_t>& halfWrittenPciFunction(unsigned board);  // the PCI function of the half-written adapter
