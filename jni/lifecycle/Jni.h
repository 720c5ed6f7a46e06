// Loads and unloads the management library for the Java front end, and handles the signals that end the process.
#pragma once

#include <atomic>

// Cancels all work that the natives have started, and stops the management library. If the library is not loaded, the
// function does nothing.
void UnloadRmApi();

// Installs signal handlers: SIGINT and SIGTERM unload the library and end the process with exit status 0, and SIGALRM
// has no effect. Returns false after a failure. The previous handlers then remain.
bool installSignalHandlers();

// If this is not 0, SIGINT and SIGTERM have no effect.
extern std::atomic<int> gIgnoreSignals;
