/* The header of the SNIA HBA API library. It uses struct tm without including its header. */
#ifndef HBA_API_WITH_TIME_H
#define HBA_API_WITH_TIME_H

#include <time.h>

#include <hbaapi.h>

#endif
