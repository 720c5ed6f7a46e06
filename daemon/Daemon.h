// The main function of the discovery daemon. It starts discovery, accepts clients and handles signals.
#pragma once

// Runs the daemon until it receives SIGTERM, and then ends the process. SIGCONT starts a discovery cycle.
//
// The function returns only if the daemon does not start. The returned exit status is 0 if SIGTERM arrived early, or
// after the argument "rev", which only prints the version. Any other exit status means that the daemon could not start.
//
// With the argument "-debug", the daemon stays connected to its terminal, and writes no PID file.
int runDaemon(int argumentCount, char** arguments);
