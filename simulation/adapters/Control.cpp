#include "simulation/adapters/Control.h"

#include <mutex>

#include "simulation/adapters/Restart.h"

namespace sim {
namespace {

void changeAllPorts(void (*change)(Port& port))
{
    Store* store = Store::get();
    for (int i = 0; store && i < store->portCount(); ++i)
        change(store->port(i));
}

struct RebootRecord {
    uint32_t count;
};

// Restarts the adapter of the port, and loads the driver again. `reset` is Change::Reset, or Change::PowerOn if the
// adapter has also lost its power.
void restartAdapterAndDriver(Port& port, Change reset)
{
    {
        std::lock_guard guard(port);
        port->adapter = AdapterState::Online;
        port->restartDoneNs = 0;
        port->overheated = 0;
    }
    notifyChange(port, reset);
    notifyChange(port, Change::Driver);
    std::lock_guard guard(port);
    setLink(port, applyLinkSettingAtStart(port.state()));
}

}  // namespace

LinkState applyLinkSettingAtStart(PortState& state)
{
    state.isLinkHeldDown = state.persistLinkDown;
    if (state.link == LinkState::Unplugged)
        return state.link;
    return state.isLinkHeldDown || state.overheated ? LinkState::Down : LinkState::Up;
}

void setLink(Port& port, LinkState state)
{
    {
        std::lock_guard guard(port);
        if (state == LinkState::Up && (port->isLinkHeldDown || port->overheated))
            state = LinkState::Down;
        if (port->link == state)
            return;
        port->link = state;
    }
    notifyChange(port, Change::Link, static_cast<uint32_t>(state));
}

void setTemperature(Port& port, int celsius, bool overheated)
{
    bool startsOrStops = false;
    {
        std::lock_guard guard(port);
        port->temperature = celsius;
        startsOrStops = port->overheated != overheated;
        port->overheated = overheated;
    }
    const int warningLimit = static_cast<int>(port.getNumericSetting("temperature.warning"));  // 0 for no warnings
    TemperatureEvent event = TemperatureEvent::Normal;
    if (overheated)
        event = TemperatureEvent::Critical;
    else if (warningLimit && celsius >= warningLimit)
        event = TemperatureEvent::Warning;
    notifyChange(port, Change::Temperature, static_cast<uint32_t>(event));
    // An overheated adapter has stopped, so it has no link. When the adapter has cooled down, its link comes up again.
    if (startsOrStops && getAdapterStateAfterRestart(port) == AdapterState::Online)
        setLink(port, applyLinkSettingAtStart(port.state()));
}

void reboot(bool cold)
{
    if (cold)
        changeAllPorts([](Port& port) { restartAdapterAndDriver(port, Change::PowerOn); });
    else
        changeAllPorts([](Port& port) { restartAdapterAndDriver(port, Change::Reset); });
    if (const Store* store = Store::get()) {
        const std::lock_guard guard(*store);
        ++store->record<RebootRecord>("reboots").count;
    }
}

uint32_t getRebootCount()
{
    const Store* store = Store::get();
    if (!store)
        return 0;
    const std::lock_guard guard(*store);
    return store->record<RebootRecord>("reboots").count;
}

void reloadDriver()
{
    changeAllPorts([](Port& port) { notifyChange(port, Change::Driver); });
}

}  // namespace sim
