/**
 * @file
 * Includes hbaapi.h, the header of the SNIA HBA API. Include this header instead, because hbaapi.h needs <time.h> but
 * does not include it.
 */
#ifndef HBA_API_WITH_TIME_H
#define HBA_API_WITH_TIME_H

#include <time.h>

#include <hbaapi.h>

#endif
