// The persistent udev name of a disk device, as the scripts of the install directory report it.
#pragma once

#include "RmTypes.h"

// Loads the table of all devices. 0, 1 when a line of it was malformed, 178 when the script did not run.
RM_API RM_STATUS establish_udev_hash_table(void);
// Looks a device up in the table, which the first call loads. Turns the device's name into lower case. 0 or 1.
RM_API RM_STATUS find_udev_name(char* device, char* name);
// Asks for one device as it is now; the name may end in a line end. 0, 1 for a device name that cannot be one, 177 when
// there is no answer, 178 when the script did not run. Both names have buffers of 256 bytes.
RM_API RM_STATUS get_udev_name(const char* device, char* name);
