// What happens to a simulated host while software runs on it: tests and the simhost tool call these.
#pragma once

#include <atomic>
#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

void setLink(Port& port, LinkState state);  // sysfs and the HBA API show it at once, registered listeners are told
// A link that was taken down by command comes up with the adapter, unless it is to stay down. A missing cable is still
// missing.
LinkState linkAfterStart(const PortState& state);
void setTemperature(Port& port, int celsius, bool overheated);
void reboot(bool cold);  // a cold one forgets volatile names; the driver is loaded anew
void reloadDriver();     // parameters from the driver's configuration files

// What others show (sysfs) or tell (driver events) when it changes.
enum class Change : uint32_t {
    Created,      // the port is there, or is again as its scenario says
    Link,         // value: the new LinkState
    Names,        //
    Targets,      // value: what the fabric tells of it, a page of its RSCN (address format << 24 | address)
    Temperature,  // value: a TemperatureEvent
    Reset,        // the adapter was restarted: what it read at its start it reads again
    PowerOn,      // the same without power in between: what it only held in memory is lost
    Driver,       // the driver was loaded: its parameters and files are read again
    Dump,         // the driver collected a dump
    Environment,  // the driver took the adapter out of service or back into it
};
enum class TemperatureEvent : uint32_t { Critical = 1, Warning = 2, Normal = 3 };

// Whoever changes such a thing announces it. The functions that subjects register at load time, each in its own file,
// are called in the process that announces, so what must follow every change stands in this folder, which each such
// process has loaded; EventReader brings the change to all others.
using ChangeListener = void (*)(Port& port, Change change);
struct OnChange {
    explicit OnChange(ChangeListener listener);
};
void notifyChange(Port& port, Change change, uint32_t value = 0);

// Everything announced in any process of the host, from the reader's making on. For a thread that hands events on:
//
//     while (reader.wait(event))        // stop() from another thread ends it
//         tell(store->port(event.port), event.change, event.value);
//
// A reader that falls more than 1000 events behind misses the oldest.
struct Event {
    int32_t portIndex;  // index in the store
    Change change;
    uint32_t value;
};
class EventReader {
public:
    EventReader();
    // The next event, waited for without using the processor. False after stop().
    bool wait(Event& event);
    // The same without waiting; false when there is none yet.
    bool next(Event& event);
    void stop();

private:
    std::atomic<bool> m_stopped{false};
    uint64_t m_next = 0;
};

}  // namespace sim
