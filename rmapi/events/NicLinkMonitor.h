// Watches the link state of NIC ports through netlink while somebody is registered for it (see PortEvents.h).
#pragma once

#include <string>
#include <vector>

#include "RmTypes.h"

// Starts the monitor for the NIC functions that there are now, if it does not run yet. 0 when it runs. From then on
// SIGUSR1 belongs to this library.
int subscribeForEvents();
// Ends the monitor and waits for its thread, which may be in a callback: not from within one. It runs on while somebody
// is registered for its events. 1 when it ended.
int unSubscribeForEvent(bool wait = true);

// A MAC address as text ("02-1a-2b-3c-4d-5e", "02:1A:2B:3C:4D:5E/3") as a port name. 0, or 1 for any other text.
int Str2HBAName(HBA_NAME* name, const char* text);
void print_if_flags(uint32_t flags);

// What a buffer from a netlink route socket tells of links.
struct LinkChange {
    std::string interfaceName;
    bool isUp;
};
std::vector<LinkChange> parseLinkChanges(const void* buffer, size_t size);
