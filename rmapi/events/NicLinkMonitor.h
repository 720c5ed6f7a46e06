// Watches the links of NIC ports through netlink, while callbacks are registered for link events (see PortEvents.h).
#pragma once

#include <string>
#include <vector>

#include "RmTypes.h"

// Starts the monitor, which watches the NIC functions that exist at this time. Returns 0 if the monitor is running, and
// 1 if it cannot start. Also installs a handler for SIGUSR1, with which the monitor ends its thread.
int subscribeForEvents();
// Stops the monitor, unless callbacks are still registered for link events. Returns 1 if the monitor was stopped, and
// otherwise 0. A callback must pass false for `wait`: it runs on the monitor's thread, and would wait for itself.
int unSubscribeForEvent(bool wait = true);

// Converts the text of a MAC address to a port name, for example "02-1a-2b-3c-4d-5e" or "02:1A:2B:3C:4D:5E/3". Ignores
// the function number after the slash. Returns 1 if the format is wrong.
int Str2HBAName(HBA_NAME* name, const char* text);
void print_if_flags(uint32_t flags);  // prints the names of all flags that are set, for example " IFF_UP IFF_RUNNING"

// A change of a link, read from a netlink message.
struct LinkChange {
    std::string interfaceName;
    bool isUp;
};
// Parses the netlink messages in a buffer. Stops at the first message that is damaged or has an unexpected type.
std::vector<LinkChange> parseLinkChanges(const void* buffer, size_t size);
