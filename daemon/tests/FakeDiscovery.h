// A fake discovery library, which replaces the real one in tests of the daemon. The test sets what discovery finds,
// triggers its callbacks, and receives the calls that the daemon makes.
//
// The daemon runs in a forked process. So set the ports and the CIM hosts before you start the daemon.
#pragma once

#include <string>
#include <vector>

#include "common/Files.h"
#include "daemon/SocketProtocol.h"

namespace fakediscovery {

// The ports that discovery finds. The record of a port contains the counts of its targets and virtual ports. The lists
// of the port can be shorter than these counts, as if discovery had lost some entries. If a port with virtual functions
// has no addresses, HBADisc_GetVirtualFunctionAddrs() fails.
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

// Waits until the daemon calls a function that changes discovery, such as HBADisc_StartDiscoveryCycle(). Returns the
// name of this function without "HBADisc_", and its arguments: "StartupEx 45 90 0". Each call of the daemon is returned
// once, in the order of the calls.
std::string waitForDaemonCall();

// The calls of a daemon that starts with the default settings. It registers its callback for all cycles and for
// directed updates (9 = DISC_REASON_EVERY | DISC_REASON_DIRECTED). Then it starts discovery, which searches in band
// every 45 seconds and out of band every 90 seconds. The last 0 means that discovery is not limited to the local host.
constexpr char REGISTER_CALL[] = "RegisterCallBack 9", START_CALL[] = "StartupEx 45 90 0";

// Returns whether there are calls that waitForDaemonCall() has not returned yet.
bool hasMoreDaemonCalls();

}  // namespace fakediscovery
