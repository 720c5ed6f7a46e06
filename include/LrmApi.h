/**
 * @file
 * The management API for ports of this host only.
 *
 * The functions with the prefix LRM_ are variants of the RM_ functions, and always work on this host. Each of them is
 * declared directly below its RM_ function.
 *
 * Two libraries export these functions. Load only one of them into a process. Otherwise your program can call functions
 * of the library that it has not started: LRM_GetAllNodeAddr() then returns RM_STATUS_OK, but no ports.
 * - libadmlocal manages only this host. Start it with LRM_InitLib() (see RmLocalOnly.h).
 * - libdudivarid manages all hosts. Start it with RM_InitLib() (see RmLibrary.h). All other libraries of this project
 *   load libdudivarid, for example libportscan (see hbadisc.h).
 */
#ifndef LRM_API_H
#define LRM_API_H

#include "RmApi.h"
#include "RmLocalOnly.h"

#endif
