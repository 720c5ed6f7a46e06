// The persistent udev name of a disk device, as the scripts of the install directory report it.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS establish_udev_hash_table(void);
RM_API RM_STATUS find_udev_name(char* device, char* name);
RM_API RM_STATUS get_udev_name(const char* device, char* name);
