// Restarts adapters. All restarts go through these functions, also those that a user requests. The caller must hold the
// semaphore of the port.
//
// These functions refuse to restart an adapter with half-written firmware, because it would not start again (see
// rmapi/adapters/flash/HalfWritten.h). The system log then contains the reason and the remedy.
#pragma once

#include <functional>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"

// Returns true if the adapter may restart. Otherwise writes the reason to the system log. Call this function before you
// take a port out of service for a restart, before you write anything that needs a restart, and before you take the
// adapter away from the driver (SetBrdEnv): it restarts when it is returned.
bool canRestartOrLogReason(int board);

// The number of attempts to bring a port back into service. One attempt is not enough, because an adapter sometimes
// does not reply for a moment.
constexpr int ONLINE_ATTEMPTS = 3;

// These functions call canRestartOrLogReason() themselves. They return the result of the driver
// library, or KDL_NOT_SUPPORTED if the adapter must not restart.
int resetPort(int board, uint32_t kind = KDL_RESET_PORT);
int restartByCommand(int board, const RepeatedCommand& command, SliMailbox& mailbox);
int returnAdapterToDriver(int board, int attempts = ONLINE_ATTEMPTS);

// Repeats the call until it returns the expected value, with short pauses. Returns the last result.
int repeatUntilResultIs(int expected, const std::function<int()>& call, int attempts = ONLINE_ATTEMPTS);
