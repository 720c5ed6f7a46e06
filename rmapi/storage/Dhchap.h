// DH-CHAP, the protocol by which a port and its fabric authenticate each other.
#pragma once

#include "RmTypes.h"

// Replaces a DH-CHAP status of the driver by the corresponding RM_STATUS. An unknown status becomes RM_STATUS_ERROR.
void mapDhchapStatus(uint32_t* status);
