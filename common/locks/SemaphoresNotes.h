// What is noted beside the marks of a port (SemaphoresMarks.h), in its slot of the holders' file, and lasts as they do.
#pragma once

#include <atomic>
#include <cstdint>

// A bit for each part of the adapter's flash that is half written (rmapi/firmware/HalfWritten.h). Only for whoever can
// read the marks.
std::atomic<uint8_t>& halfWrittenNoteOf(unsigned board);
