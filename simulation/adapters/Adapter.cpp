#include "simulation/adapters/Adapter.h"

#include <mutex>

#include "simulation/adapters/Control.h"
#include "simulation/adapters/Restart.h"

namespace sim {
namespace {

bool areOnSameAdapter(const PortState& a, const PortState& b)
{
    return a.pciDomain == b.pciDomain && a.pciBus == b.pciBus && a.pciDevice == b.pciDevice;
}

// Starts the firmware in the flash. If the flash does not contain complete firmware, the port is dead.
void startFirmwareFromFlash(Port& port)
{
    NextStart& start = getFirmwareForNextStart(port);
    // If the flash has not changed since the last start, the port runs the same firmware as before.
    if (!start.isPending)
        return;
    if (!start.comesUp)
        return setAdapterState(port, AdapterState::Dead);
    memcpy(port->firmwareVersion, start.firmwareVersion, sizeof port->firmwareVersion);
    memcpy(port->optionRomVersion, start.optionRomVersion, sizeof port->optionRomVersion);
    start.isPending = false;
}

// Activates the firmware, the link speed and the trunk mode that were written before this restart.
void activateStoredConfiguration(Port& port, Change change)
{
    if (change != Change::Reset && change != Change::Driver)
        return;
    std::lock_guard lock(port);
    // SLI-3 ports start the programs in their flash. The firmware of SLI-4 adapters is a flash object, which is handled
    // below.
    startFirmwareFromFlash(port);
    getForcedSpeed(port).active = getForcedSpeed(port).configured;
    const Port& adapter = firstPortOfAdapter(port);
    std::lock_guard adapterLock(adapter);
    SharedState& state = getSharedAdapterState(adapter);
    state.activeTrunkMode = state.trunkMode;
    // Some firmware starts only when the host reboots (needsReboot). A reboot also loads the driver again, and the
    // simulation reports it as Change::Driver.
    if (state.flashFirmware[0] && (!state.needsReboot || change == Change::Driver))
        memcpy(port->firmwareVersion, state.flashFirmware, sizeof port->firmwareVersion);
}
const OnChange onChange(activateStoredConfiguration);

}  // namespace

Port& firstPortOfAdapter(const Port& port)
{
    return *portsOfAdapter(port).front();
}

std::vector<Port*> portsOfAdapter(const Port& port)
{
    Store& store = *Store::get();
    std::vector<Port*> ports;
    for (int i = 0; i < store.portCount(); ++i) {
        if (areOnSameAdapter(store.port(i).state(), port.state()))
            ports.push_back(&store.port(i));
    }
    return ports;
}

NextStart& getFirmwareForNextStart(const Port& port)
{
    return port.record<NextStart>("next start");
}

ForcedSpeed& getForcedSpeed(const Port& port)
{
    return port.record<ForcedSpeed>("forced speed");
}

SharedState& getSharedAdapterState(const Port& port)
{
    return firstPortOfAdapter(port).record<SharedState>("adapter");
}

}  // namespace sim
