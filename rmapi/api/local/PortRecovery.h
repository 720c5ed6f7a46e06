// A process can be killed while it has taken a port out of service, for example for a test. Then another process must
// bring the port back into service.
#pragma once

#include <cstdint>

// Brings a port back into service after the process that had taken it out of service was killed. The next process that
// acquires the semaphore of the port calls this function. `marks` says in which states the killed process has left the
// port (see RecoveryMark and setPortRecoveryFunction() in common/locks/SemaphoresMarks.h).
void bringPortBackIntoService(int board, uint8_t marks);
