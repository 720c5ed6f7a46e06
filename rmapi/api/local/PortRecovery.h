// Brings a port back into service that another process has left out of service, for example because it was killed.
#pragma once

#include <cstdint>

// Ends the states of which the port has marks. The next process that acquires the port calls this function (see
// setPortRestorer() in common/locks/SemaphoresMarks.h).
void bringPortBack(int board, uint8_t marks);
