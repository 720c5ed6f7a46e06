// Checks a file with a VN-Tag configuration for a converged adapter.
#pragma once

#include "RmDiag.h"

// Checks the file `info->path`. Also writes a zero to the last element of this array, in case the caller has not.
// Returns
// - RM_STATUS_ERROR_INVALID_ARG if `info` is null or does not name a file;
// - RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be opened;
// - RM_STATUS_ERROR_INVALID_FILE if the file is too short or too long for a configuration.
RM_STATUS checkVNTagConfigPathAndSize(rmvntagconfigInfo* info);
