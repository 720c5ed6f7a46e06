#include "simulation/adapters/Restart.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "simulation/adapters/Control.h"

namespace sim {
namespace {

constexpr uint64_t RESTART_MS = 150;
constexpr uint64_t SELF_TEST_MS = 1000;
constexpr uint64_t NS_PER_MS = 1'000'000;

// The state that the adapter will have when its current restart ends.
AdapterState& plannedStateAfterRestart(const Port& port)
{
    return port.record<AdapterState>("state after restart");
}

// Sets the new state of the adapter and of the link, and then notifies the listeners. Both states must change first,
// because a test can kill the process while a listener runs.
//
// `changedState` is port->adapter or plannedStateAfterRestart(port).
void changeState(Port& port, AdapterState& changedState, AdapterState newState, LinkState link, Change change)
{
    const LinkState formerLink = port->link;
    changedState = newState;
    port->link = link;
    notifyChange(port, change);
    const bool hasListenerChangedLink = port->link != link;  // for example because the cable is unplugged
    if (link != formerLink && !hasListenerChangedLink)
        notifyChange(port, Change::Link, static_cast<uint32_t>(link));
}

}  // namespace

uint64_t steadyTimeNs()
{
    return static_cast<uint64_t>(std::chrono::steady_clock::now().time_since_epoch() / std::chrono::nanoseconds(1));
}

AdapterState getCurrentAdapterState(const Port& port)
{
    // No thread waits for the end of a restart. So the first call after this time stores the new state.
    if (port->adapter == AdapterState::Restarting && steadyTimeNs() >= port->restartDoneNs)
        port->adapter = plannedStateAfterRestart(port);
    return port->adapter;
}

AdapterState getAdapterStateAfterRestart(const Port& port)
{
    const AdapterState state = getCurrentAdapterState(port);
    return state == AdapterState::Restarting ? plannedStateAfterRestart(port) : state;
}

void setAdapterState(Port& port, AdapterState state)
{
    if (getAdapterStateAfterRestart(port) == state)
        return;
    LinkState link = port->link;
    if (state == AdapterState::Online)
        link = applyLinkSettingAtStart(port.state());
    else if (link != LinkState::Unplugged)  // an unplugged cable stays unplugged
        link = LinkState::Down;
    // The link changes at once. But an adapter that is restarting keeps the state Restarting, and gets the new state
    // only at the end of the restart.
    AdapterState& changedState =
        port->adapter == AdapterState::Restarting ? plannedStateAfterRestart(port) : port->adapter;
    changeState(port, changedState, state, link, Change::ServiceState);
}

void restartAdapter(Port& port, bool selfTest)
{
    const AdapterState newState = getAdapterStateAfterRestart(port);
    plannedStateAfterRestart(port) = newState;  // stored until the restart ends
    uint64_t ms = port.getNumericSetting("restart-ms", RESTART_MS);
    if (selfTest)
        ms += port.getNumericSetting("self-test-ms", SELF_TEST_MS);
    port->restartDoneNs = steadyTimeNs() + ms * NS_PER_MS;
    const LinkState link = newState == AdapterState::Online ? applyLinkSettingAtStart(port.state()) : port->link;
    AdapterState& currentState = port->adapter;
    changeState(port, currentState, AdapterState::Restarting, link, Change::Reset);
}

void waitForRestart(const Port& port, uint32_t maxMs)
{
    const uint64_t time = steadyTimeNs();
    if (port->restartDoneNs > time) {
        const uint64_t waitNs = std::min(port->restartDoneNs - time, maxMs * NS_PER_MS);
        std::this_thread::sleep_for(std::chrono::nanoseconds(waitNs));
    }
}

}  // namespace sim
