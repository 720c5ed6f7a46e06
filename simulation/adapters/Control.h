// Changes the simulated adapters while programs use them. Tests and adapterctl call these functions.
#pragma once

#include <atomic>
#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

void setLink(Port& port, LinkState state);  // also changes sysfs and the HBA API at once, and notifies listeners
// Returns the link state after the adapter has started. A link that a command has taken down comes up again, except if
// the port is configured to keep the link down. An unplugged cable stays unplugged.
LinkState linkAfterStart(const PortState& state);
void setTemperature(Port& port, int celsius, bool overheated);
void reboot(bool cold);  // also loads the driver again; a cold reboot removes volatile names
void reloadDriver();     // reads the parameters from the configuration files of the driver

// The changes that are visible in sysfs or as events of the driver. Other parts of the simulation and other processes
// must notice these changes.
enum class Change : uint32_t {
    Created,      // the port was created, or was reset to the state in its scenario
    Link,         // the value of the event is the new LinkState
    Names,        // the port uses other names
    Targets,      // the value is a page of the fabric's RSCN: address format << 24 | address
    Temperature,  // the value is a TemperatureEvent
    Reset,        // the adapter has restarted, and reads its configuration again
    PowerOn,      // like Reset, but after a loss of power: the adapter has also lost the contents of its memory
    Driver,       // the driver was loaded, and reads its parameters and files again
    Dump,         // the driver has created a dump
    Environment,  // the driver has taken the adapter out of service, or has put it back into service
};
enum class TemperatureEvent : uint32_t { Critical = 1, Warning = 2, Normal = 3 };

// A function that is called for each change. Create an OnChange object in a static variable, in the file of the subject
// that has to react. The function runs in the process that calls notifyChange(). So it must be in this folder, because
// each of these processes loads this library. Use an EventReader to learn of changes in other processes.
using ChangeListener = void (*)(Port& port, Change change);
struct OnChange {
    explicit OnChange(ChangeListener listener);
};
void notifyChange(Port& port, Change change, uint32_t value = 0);

// Reads the changes that any process of the host has reported since this reader was created:
//
//     while (reader.wait(event))        // until another thread calls stop()
//         report(store->port(event.portIndex), event.change, event.value);
//
// A reader that is more than 1000 events behind loses the oldest ones.
struct Event {
    int32_t portIndex;  // index of the port in the store
    Change change;
    uint32_t value;
};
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
