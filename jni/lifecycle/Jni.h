// The load and the unload of the bridge, and the signals that end a process with it.
#pragma once

#include <atomic>

void UnloadRmApi();  // nothing when it is not loaded

// SIGINT and SIGTERM then unload the bridge and end the process with status 0; SIGALRM does nothing. False when there
// is no thread or no descriptor left for that: the handlers that were there stay.
bool installSignalHandlers();
extern std::atomic<int> gIgnoreSignals;
