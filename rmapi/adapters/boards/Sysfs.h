// Files of sysfs, and port and node names as they stand in them: "0x10000002d0f00001".
#pragma once

#include "RmTypes.h"

int readSysfsNode(const char* path, char* text, int size);  // terminated, cut at its first line end; 0 or 1
int strWwn2HbaName(HBA_NAME* name, const char* text);       // "0x" and 16 digits; 0, or 1 with a zero name
// How many events the kernel has told so far of devices that came, went or changed; 0 when it cannot be read.
uint64_t countDeviceEvents();
