#include "simulation/adapters/LinkTests.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "simulation/adapters/Control.h"

namespace sim {
namespace {

constexpr uint8_t EXTERNAL_LOOPBACK = 2;

// Ends all link tests when the adapter restarts. The restart itself brings the link up. So this function changes the
// link only if the cable was unplugged before the tests.
void stopLinkTestsAfterReset(Port& port, Change change)
{
    if (change != Change::Reset && change != Change::PowerOn)
        return;
    std::lock_guard lock(port);
    const LinkTests tests = std::exchange(getLinkTests(port), {});
    if (tests.isRunning && tests.linkBefore == LinkState::Unplugged)
        setLink(port, LinkState::Unplugged);
}
const OnChange onChange(stopLinkTestsAfterReset);

}  // namespace

uint8_t LinkTests::loopbackMode() const
{
    // EXTERNAL_LOOPBACK is the highest mode. So the result shows whether the port or one of its links needs a loopback
    // plug.
    return std::max(loopback, std::ranges::max(linkLoopback));
}

LinkTests& getLinkTests(const Port& port)
{
    return port.record<LinkTests>("link tests");
}

LinkState getLinkStateWithoutTests(const Port& port)
{
    const LinkTests& tests = getLinkTests(port);
    // While a test is running, port->link is the state that the test needs. The former state is in tests.linkBefore.
    return tests.isRunning && port->link != LinkState::Unplugged ? tests.linkBefore : port->link;
}

void updateLinkStateForLinkTests(Port& port)
{
    LinkTests& tests = getLinkTests(port);
    const uint8_t mode = tests.loopbackMode();
    tests.linkBefore = getLinkStateWithoutTests(port);
    tests.isRunning = mode || tests.diagnostics;
    // An external loopback needs a plug that connects the output of the transceiver with its input.
    const bool isLoopbackPossible = mode != EXTERNAL_LOOPBACK || port.getNumericSetting("loopback-plug");
    if (mode && isLoopbackPossible)
        setLink(port, LinkState::Loopback);
    else if (tests.isRunning && tests.linkBefore != LinkState::Unplugged)
        setLink(port, LinkState::Down);
    else
        setLink(port, tests.linkBefore);
}

}  // namespace sim
