// What is noted of a port beside its marks (SemaphoresMarks.h), in the holders' file behind the slots, and lasts as
// they do.
#pragma once

#include <atomic>
#include <cstdint>

// Which parts of the adapter's flash are half written (rmapi/adapters/flash/HalfWritten.h). Only for whoever can read
// the marks.
std::atomic<uint32_t>& halfWrittenFlashParts(unsigned board);
std::atomic<uint32_t>& halfWrittenFlashFunction(unsigned board);  // and of which PCI function
