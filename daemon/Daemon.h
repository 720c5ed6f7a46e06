// The main function of the discovery daemon. It starts discovery, accepts clients and handles signals.
#pragma once

// Runs the daemon until it receives SIGTERM, and then ends the process. SIGCONT starts a discovery cycle.
//
// Returns an exit status only if the daemon does not start: 0 after an early SIGTERM, and after the argument "rev",
// which only prints the version.
//
// With the argument "-debug", the daemon stays connected to its terminal, and writes no PID file.
int runDaemon(int argumentCount, char** arguments);
