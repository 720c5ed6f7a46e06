// A process can be killed while it has taken a port out of service, for example for a test. Then another process must
// bring the port back into service.
#pragma once

#include <cstdint>

// Brings a port back into service after a process was killed (see setPortRecoveryFunction() in
// common/locks/SemaphoresMarks.h). `marks` says in which states this process has left the port.
void bringPortBackIntoService(int board, uint8_t marks);
