// The gate through which the product restarts adapters, whoever asks for it. The caller holds the port.
//
// An older adapter whose update has broken off runs on, but would not come up again
// (rmapi/adapters/flash/HalfWritten.h). So nobody restarts it but a download that has written it whole, and the system
// log tells why and what helps.
#pragma once

#include <functional>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"

// Each "no" is a line in the system log. It is asked before a port is taken out of service for a restart, or anything
// is written that needs one. That includes exclusive access: back on line, the adapter starts anew.
bool approveRestart(int board);

// To bring a port back into service: an adapter that is silent for a moment must not stay off line.
constexpr int ONLINE_ATTEMPTS = 3;

// They ask themselves. The driver library's results; KDL_NOT_SUPPORTED when the adapter must not restart.
int resetPort(int board, uint32_t kind = KDL_RESET_PORT);
int restartByCommand(int board, const RepeatedCommand& command, SliMailbox& mailbox);
int endExclusiveAccess(int board, int attempts = ONLINE_ATTEMPTS);

// Makes the call that brings a port back until it gives what is expected. Its last result.
int retryUntilOnline(int expected, const std::function<int()>& call, int attempts = ONLINE_ATTEMPTS);
