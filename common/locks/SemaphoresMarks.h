// What a holder that is killed leaves undone on a port, the next one makes up for.
//
// Before it brings a port into a state that must not outlast its hold, the holder marks the hold. Releasing takes the
// marks away. So whoever gets the port with marks follows a holder that died, and has the restorer called with them
// before his own work begins. What their bits mean is the callers' matter.
#pragma once

#include <cstdint>

// Adds to the marks. It has no effect on a port that this process does not hold.
void markHeldPort(int board, uint8_t marks);

// It runs on the thread that acquires, with the port held.
void setPortRestorer(void (*restorer)(int board, uint8_t marks));
