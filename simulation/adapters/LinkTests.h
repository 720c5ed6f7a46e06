// The link tests of a port: loopback tests and D_Port tests. The link carries no data during a test. A test continues
// after its process has ended, until the adapter restarts.
//
// In the diagnostic state, the driver reports that the link is down. With the setting "shows-diagnostics = 1", it
// reports the port state "Diagnostics" instead.
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

struct LinkTests {
    uint8_t loopback;         // loopback mode of the whole port; 0 for none
    uint8_t linkLoopback[4];  // loopback mode of each link of a trunk
    uint8_t diagnostics;      // 1 while the link is in the diagnostic state, which a D_Port test needs
    uint8_t isRunning;        // 1 while the link is in the diagnostic state or has a loopback mode
    LinkState linkBefore;     // the link state before the first of these tests started

    // The D_Port test. It finishes after a fixed number of requests for its results, so that our tests do not depend on
    // the speed of the machine.
    struct {
        uint8_t running;
        uint8_t finished;         // 1 if the test has finished, and its results can be read
        uint32_t resultRequests;  // number of requests for the results while the test was running
    } dport;

    // Returns the loopback mode, or 0 if there is no loopback. If the links of a trunk have different modes, returns
    // the highest mode.
    uint8_t loopbackMode() const;
};

// Returns the tests of a port. Keep the port locked as long as you use them. After a change, call
// updateLinkStateForLinkTests().
LinkTests& getLinkTests(const Port& port);
// Brings the link into the state that the current tests require. An external loopback works only if the port has a
// loopback plug, which the scenario says with "loopback-plug = 1".
void updateLinkStateForLinkTests(Port& port);
// Returns the state that the link would have without any test.
LinkState getLinkStateWithoutTests(const Port& port);

}  // namespace sim
