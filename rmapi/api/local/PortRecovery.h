// How a port comes back that somebody has left out of service.
#pragma once

#include <cstdint>

// The restorer of ports (common/locks/SemaphoresMarks.h).
void bringPortBack(int board, uint8_t marks);
