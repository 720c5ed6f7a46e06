// Link tests of a port: loopback and D_Port tests. The link carries no data during a test. The tests continue when
// their process ends, but a restart of the adapter ends them. Drivers report a running D_Port test in two ways:
// normally, the link is down. With "shows-diagnostics = 1" in the scenario, the port has the state "Diagnostics".
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

struct LinkTests {
    uint8_t loopback;         // loopback mode of the whole port; 0 for none
    uint8_t linkLoopback[4];  // loopback mode of each link of a trunk
    uint8_t diagnostics;
    uint8_t isHeld;        // true if any of these tests is running
    LinkState linkBefore;  // the link state before the first of these tests started

    // A D_Port test finishes after a fixed number of requests for its results, and not after a fixed time.
    struct {
        uint8_t running;
        uint8_t finished;
        uint32_t resultRequests;
    } dport;

    // Returns the highest mode of the port and its links, or 0 if there is no loopback.
    uint8_t loopbackMode() const;
};

// Lock the port before you call this function, and as long as you use the record.
LinkTests& linkTestsOf(const Port& port);
// Sets the state of the link according to the record. Call this after each change of the record. An external loopback
// works only with "loopback-plug = 1" in the scenario.
void applyLinkTests(Port& port);
// Returns the state that the link would have without any test.
LinkState linkWithoutTests(const Port& port);

}  // namespace sim
