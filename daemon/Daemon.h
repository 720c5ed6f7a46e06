// The main function of the discovery daemon. It starts discovery, accepts clients and handles signals.
#pragma once

// Runs the daemon until SIGTERM, and then ends the process without returning. SIGCONT starts a discovery cycle.
//
// Returns only if discovery has not been started: with 0 after printing the version (argument "rev") or after an early
// SIGTERM, otherwise with the exit status of a failure. The argument "-debug" keeps the terminal, and the daemon then
// writes no PID file.
int runDaemon(int argumentCount, char** arguments);
