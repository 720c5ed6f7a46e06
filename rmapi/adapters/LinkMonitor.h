// Watches the link state of NIC ports through netlink while somebody is registered for it.
#pragma once

#include "RmTypes.h"

struct DevElem {
    char interfaceName[128];
    HBA_NAME port;  // the MAC address and two zero bytes
    bool linkUp;
};

int DiscoverDevices();
int subscribeForEvents();  // 0 when the monitor runs
int unSubscribeForEvent();
int Str2HBAName(HBA_NAME* name, const char* text);
void print_if_flags(uint32_t flags);

// Enters a device beside those that the converged-adapter service reports.
void addLinkDevice(const DevElem& device);
