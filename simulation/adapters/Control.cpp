#include "simulation/adapters/Control.h"

#include <mutex>

namespace sim {
namespace {

void changeAllPorts(void (*change)(Port& port))
{
    Store* store = Store::get();
    for (int i = 0; store && i < store->portCount(); ++i)
        change(store->port(i));
}

void restartPort(Port& port, Change change)
{
    {
        std::lock_guard guard(port);
        port->adapter = AdapterState::Online;
        port->restartDoneNs = 0;
        port->overheated = 0;
    }
    notifyChange(port, change);
    notifyChange(port, Change::Driver);
    std::lock_guard guard(port);
    setLink(port, linkAfterStart(port.state()));
}

}  // namespace

LinkState linkAfterStart(const PortState& state)
{
    if (state.link == LinkState::Unplugged)
        return state.link;
    return state.persistLinkDown ? LinkState::Down : LinkState::Up;
}

void setLink(Port& port, LinkState state)
{
    {
        std::lock_guard guard(port);
        if (port->link == state)
            return;
        port->link = state;
    }
    notifyChange(port, Change::Link, static_cast<uint32_t>(state));
}

void setTemperature(Port& port, int celsius, bool overheated)
{
    {
        std::lock_guard guard(port);
        port->temperature = celsius;
        port->overheated = overheated;
    }
    const int warning = static_cast<int>(port.settingNumber("temperature.warning"));
    const TemperatureEvent event = overheated                      ? TemperatureEvent::Critical
                                   : warning && celsius >= warning ? TemperatureEvent::Warning
                                                                   : TemperatureEvent::Normal;
    notifyChange(port, Change::Temperature, static_cast<uint32_t>(event));
}

void reboot(bool cold)
{
    if (cold)
        changeAllPorts([](Port& port) { restartPort(port, Change::PowerOn); });
    else
        changeAllPorts([](Port& port) { restartPort(port, Change::Reset); });
}

void reloadDriver()
{
    changeAllPorts([](Port& port) { notifyChange(port, Change::Driver); });
}

}  // namespace sim
