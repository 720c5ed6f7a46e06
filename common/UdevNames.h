// Finds the persistent name that udev gives to a disk. Scripts in the install directory report these names. The buffer
// `name` needs 256 bytes.
#pragma once

#include "RmTypes.h"

// Reads the names of all disks into a table. Returns RM_STATUS_OK, RM_STATUS_ERROR if the script printed a malformed
// line, or RM_STATUS_ERROR_FILE_NOT_FOUND if the script did not run.
RM_API RM_STATUS establish_udev_hash_table(void);
// Finds the name of a disk in the table, which the first call creates. Changes the text `device` to lower case. Returns
// RM_STATUS_ERROR for an unknown disk.
RM_API RM_STATUS find_udev_name(char* device, char* name);
// Reads the current name of one disk, without the table. The name may include a line end. Returns
//   RM_STATUS_OK,
//   RM_STATUS_ERROR if `device` is empty, too long, or contains a slash,
//   RM_STATUS_ERROR_READING_FILE if the script printed nothing,
//   RM_STATUS_ERROR_FILE_NOT_FOUND if the script did not run.
RM_API RM_STATUS get_udev_name(const char* device, char* name);
