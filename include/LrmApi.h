/* The local side of the management API: the same calls for ports of this host, without a host address (only
 * LRM_GetAllNodeAddr and LRM_GenerateDump take one, and ignore it). Also exported by the library that manages only this
 * host. Each LRM_* call is declared beside its RM_* call. */
#ifndef LRM_API_H
#define LRM_API_H

#include "RmApi.h"
#include "RmLocalOnly.h"

#endif
