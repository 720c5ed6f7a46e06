/**
 * @file
 * The management API for ports of this host only.
 *
 * The functions with the prefix LRM_ are variants of the RM_ functions. They take no host address, and always work on
 * this host. Only LRM_GetAllNodeAddr() and LRM_GenerateDump() have a parameter `host`, which has no effect. Each LRM_
 * function is declared directly below its RM_ function.
 *
 * Two libraries export these functions: libdudivarid, which manages all hosts, and libadmlocal, which manages only this
 * host. Programs start libdudivarid with RM_InitLib() (see RmLibrary.h), and libadmlocal with LRM_InitLib() (see
 * RmLocalOnly.h).
 */
#ifndef LRM_API_H
#define LRM_API_H

#include "RmApi.h"
#include "RmLocalOnly.h"

#endif
