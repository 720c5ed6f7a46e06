// DH-CHAP: how a port and its fabric prove to each other who they are.
#pragma once

#include "RmTypes.h"

// Turns a status of the driver's authentication into one of ours, in place.
void mapDhchapStatus(uint32_t* status);
