// States in which a port's link is out of service for a test: loopback, and the diagnostic state of a D_Port test.
// They outlive the process that entered them; a restart of the adapter ends them. Drivers differ in how they tell of
// the second: as a link that is down, or, with "shows-diagnostics = 1" in the scenario, by its name.
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

struct LinkTests {
    uint8_t loopback;         // mode of the port as a whole; 0: none
    uint8_t linkLoopback[4];  // of each link of its trunk
    uint8_t diagnostics;
    uint8_t isHeld;        // one of them is in force
    LinkState linkBefore;  // ... and found the link so

    // A D_Port test is over after some questions for its results, however quickly they come.
    struct {
        uint8_t running;
        uint8_t finished;
        uint32_t resultRequests;
    } dport;

    // 0 when neither the port nor a link is in loopback.
    uint8_t loopbackMode() const;
};

// The port must be locked.
LinkTests& linkTestsOf(const Port& port);
// After a change of the record: the link shows it. An external loopback needs "loopback-plug = 1" in the scenario.
void applyLinkTests(Port& port);
// The link as it would be without them.
LinkState linkWithoutTests(const Port& port);

}  // namespace sim
