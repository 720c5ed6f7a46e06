// Replaces the discovery library in tests of the daemon. The test sets what discovery finds, triggers its callbacks,
// and receives the calls of the daemon.
//
// The daemon runs in a forked process, so set the ports and the CIM hosts before its start.
#pragma once

#include <string>
#include <vector>

#include "common/Files.h"
#include "daemon/SocketProtocol.h"

namespace fakediscovery {

// The ports that discovery finds. The lists of a port can be shorter than the counts in its record, as if discovery had
// lost some entries. The addresses of virtual functions can be missing.
extern std::vector<PushedPort> ports;
extern std::vector<CIMCredentials> cimHosts;

// If the record of a port has this target count, HBADisc_GetTargetMappings() throws std::bad_alloc, as if there were
// not enough memory for the targets.
constexpr uint32_t TOO_MANY_TARGETS = 1000;

// The results that the simulated functions return when the daemon adds or removes a host. They are different, so that
// the tests can see which result the daemon sends to its client.
constexpr int ADD_HOST_RESULT = 0, ADD_CIM_HOST_RESULT = -1, REMOVE_HOST_RESULT = 1;

// Removes all ports, CIM hosts and recorded calls. Call this before each start of a daemon.
void clearPortsHostsAndCalls();

// Calls the discovery callback of the daemon, and returns when the callback has returned.
void triggerCallback(uint32_t reason);

// Waits for the next call of a function that changes discovery. Returns the name of the function without "HBADisc_",
// and its arguments, such as "StartupEx 45 90 0".
std::string waitForDaemonCall();

// The calls of a daemon that starts with the default settings: 9 means DISC_REASON_EVERY | DISC_REASON_DIRECTED, 45 and
// 90 are the intervals of discovery in seconds, and 0 includes remote hosts.
constexpr char REGISTER_CALL[] = "RegisterCallBack 9", START_CALL[] = "StartupEx 45 90 0";

// Returns whether there are calls that waitForDaemonCall() has not returned yet.
bool hasMoreDaemonCalls();

}  // namespace fakediscovery
