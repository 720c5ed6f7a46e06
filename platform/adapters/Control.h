// What happens to a simulated host while software runs on it: tests and the simhost tool call these.
#pragma once

#include <cstdint>
#include <string>

#include "platform/adapters/Store.h"

namespace sim {

void setLink(Port& port, LinkState state);  // sysfs and the HBA API show it at once, registered listeners are told
void setTemperature(Port& port, int celsius, bool overheated);
void reboot(bool cold);  // a cold one forgets volatile names; the driver is loaded anew
void reloadDriver();     // parameters from the driver's configuration files

// Called whenever something changed that others show (sysfs) or tell (driver events). Each subject that shows
// something registers a function at load time, in its own file.
enum class Change { Created, Link, Names, Targets, Temperature, Reset, Driver };
using ChangeListener = void (*)(Port& port, Change change);
struct OnChange {
    explicit OnChange(ChangeListener listener);
};
void announce(Port& port, Change change);

}  // namespace sim
