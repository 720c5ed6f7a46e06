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

AdapterState& stateAfterRestart(const Port& port)
{
    return port.record<AdapterState>("state after restart");
}

// Sets the state and the link together, before any listener is notified. So if the process is killed during the
// notification, no port stays online without its link.
void changeState(Port& port, AdapterState& state, AdapterState next, LinkState link, Change change)
{
    const LinkState formerLink = port->link;
    state = next;
    port->link = link;
    notifyChange(port, change);
    if (link != formerLink && port->link == link)  // a listener may have found out that the cable is unplugged
        notifyChange(port, Change::Link, static_cast<uint32_t>(link));
}

}  // namespace

uint64_t steadyTimeNs()
{
    return static_cast<uint64_t>(std::chrono::steady_clock::now().time_since_epoch() / std::chrono::nanoseconds(1));
}

AdapterState adapterStateOf(const Port& port)
{
    if (port->adapter == AdapterState::Restarting && steadyTimeNs() >= port->restartDoneNs)
        port->adapter = stateAfterRestart(port);
    return port->adapter;
}

AdapterState getRequestedState(const Port& port)
{
    const AdapterState state = adapterStateOf(port);
    return state == AdapterState::Restarting ? stateAfterRestart(port) : state;
}

void setEnvironment(Port& port, AdapterState state)
{
    if (getRequestedState(port) == state)
        return;
    const LinkState link = state == AdapterState::Online        ? linkAfterStart(port.state())
                           : port->link == LinkState::Unplugged ? port->link
                                                                : LinkState::Down;
    changeState(port, port->adapter == AdapterState::Restarting ? stateAfterRestart(port) : port->adapter, state, link,
                Change::Environment);
}

void restartAdapter(Port& port, bool selfTest)
{
    stateAfterRestart(port) = getRequestedState(port);
    const uint64_t ms = port.settingNumber("restart-ms", RESTART_MS) +
                        (selfTest ? port.settingNumber("self-test-ms", SELF_TEST_MS) : 0);
    port->restartDoneNs = steadyTimeNs() + ms * NS_PER_MS;
    const bool comesOnline = stateAfterRestart(port) == AdapterState::Online;
    changeState(port, port->adapter, AdapterState::Restarting, comesOnline ? linkAfterStart(port.state()) : port->link,
                Change::Reset);
}

void waitForRestart(const Port& port, uint32_t ms)
{
    const uint64_t time = steadyTimeNs();
    if (port->restartDoneNs > time) {
        const uint64_t left = std::min(port->restartDoneNs - time, ms * NS_PER_MS);
        std::this_thread::sleep_for(std::chrono::nanoseconds(left));
    }
}

}  // namespace sim
