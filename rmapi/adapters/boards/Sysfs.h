// Reads files of sysfs, and parses the port and node names in them, such as "0x10000002d0f00001".
#pragma once

#include <string>

#include "RmTypes.h"

// Reads the first line of a file, without the line end. Returns 0, or 1 if the file cannot be read or is empty.
int readSysfsNode(const char* path, char* text, int size);
// Parses a name that consists of "0x" and 16 hexadecimal digits. Returns 0 if the text is valid. Otherwise returns 1,
// and stores a zero name.
int strWwn2HbaName(HBA_NAME* name, const char* text);
// Returns true if an entry of /sys/class/fc_host, such as "host12", is a virtual port. A physical port can have the
// same WWPN.
bool isVirtualPortInSysfs(const std::string& host);
// Returns the number of events that the kernel has reported since its start because a device was added, removed or
// changed. Returns 0 if the number cannot be read.
uint64_t countDeviceEvents();
