// Changes the simulated adapters while programs use them. Tests and adapterctl call these functions.
#pragma once

#include <atomic>
#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// Changes the state of the link. Sysfs and the HBA API show the new state at once. If the port holds its link down, or
// if the adapter is overheated, the state Up only plugs in the cable: the link stays down.
void setLink(Port& port, LinkState state);
// Applies the setting persistLinkDown, as each start of the adapter does. Returns the new state of the link: up, except
// if the cable is unplugged, if the port now holds its link down, or if the adapter is overheated. The caller must
// store this state.
LinkState applyLinkSettingAtStart(PortState& state);
// An overheated adapter stops: it has no link, and cannot be reset, until this function sets `overheated` to false.
void setTemperature(Port& port, int celsius, bool overheated);
// Restarts all adapters, and loads the driver again. In a cold reboot, the adapters also lose their volatile names.
void reboot(bool cold);
uint32_t getRebootCount();  // how often reboot() has restarted this host
// Loads the driver again. The driver then reads its parameters from its configuration files.
void reloadDriver();

// A change of a port that is visible in sysfs, or that the driver reports as an event. Some changes have a value.
enum class Change : uint32_t {
    Created,       // the port was created, or was reset to the state in its scenario
    Link,          // the value is the new LinkState
    Names,         // the world-wide names of the port have changed
    Targets,       // the value is a page of the fabric's RSCN: address format << 24 | address
    Temperature,   // the value is a TemperatureEvent
    Reset,         // the adapter has restarted, and reads its configuration again
    PowerOn,       // like Reset, but after a loss of power: the adapter has also lost the contents of its memory
    Driver,        // the driver was loaded, and reads its parameters and files again
    Dump,          // the driver has created a dump
    ServiceState,  // the driver has taken the adapter out of service, or has put it back into service
    VirtualPorts,  // a virtual port was added or removed
};
enum class TemperatureEvent : uint32_t { Critical = 1, Warning = 2, Normal = 3 };

// To register a listener, create a static OnChange object. Listeners run only in the process that makes the change. So
// their code must be in this folder, whose library all these processes load.
using ChangeListener = void (*)(Port& port, Change change);
struct OnChange {
    explicit OnChange(ChangeListener listener);
};
// Calls the listeners, and adds an event for the event readers of all processes.
void notifyChange(Port& port, Change change, uint32_t value = 0);

struct Event {
    int32_t portIndex;  // index of the port in the store
    Change change;
    uint32_t value;
};
// Reads the events of all processes of the host, beginning with the first event after the reader was created. Only the
// last 1024 events are kept, so a slow reader misses events.
class EventReader {
public:
    EventReader();
    // Waits for the next event. Returns false after stop() was called.
    bool wait(Event& event);
    // Like wait(), but returns false at once if there is no event.
    bool next(Event& event);
    void stop();

private:
    std::atomic<bool> m_stopped{false};
    uint64_t m_next = 0;
};

}  // namespace sim
