// The discovery daemon's process: start, signals, connections, end.
#pragma once

// Comes back only when there is nothing to run; else the process ends in it. The result is an exit status.
int runDaemon(int argumentCount, char** arguments);
