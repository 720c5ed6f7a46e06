// Restarts adapters. All restarts go through these functions, also those that a user requests. The caller holds the
// port.
//
// An older adapter is half-written if an update of its firmware was interrupted: it still runs, but would not start
// again (see rmapi/adapters/flash/HalfWritten.h). These functions refuse to restart such an adapter until a download
// has written the firmware completely. The system log then contains the reason and the remedy.
#pragma once

#include <functional>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"

// Returns false if the adapter must not restart, and writes a message to the system log. Call this function before you
// take a port out of service for a restart, and before you write anything that needs a restart. It is also needed
// before exclusive access, because the adapter restarts when the driver gets it back.
bool approveRestart(int board);

// The number of attempts to bring a port back into service. One attempt is not enough, because an adapter sometimes
// does not reply for a moment.
constexpr int ONLINE_ATTEMPTS = 3;

// These functions call approveRestart() themselves. They return the result of the driver library, or KDL_NOT_SUPPORTED
// if the adapter must not restart.
int resetPort(int board, uint32_t kind = KDL_RESET_PORT);
int restartByCommand(int board, const RepeatedCommand& command, SliMailbox& mailbox);
int endExclusiveAccess(int board, int attempts = ONLINE_ATTEMPTS);

// Repeats the call until it returns the expected value, with short pauses. Returns the last result.
int retryUntilOnline(int expected, const std::function<int()>& call, int attempts = ONLINE_ATTEMPTS);
