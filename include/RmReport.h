/* Reports of the whole storage network. */
#ifndef RM_REPORT_H
#define RM_REPORT_H

#include "RmTypes.h"

RM_API RM_STATUS RM_GetReportHostCount(uint8_t* count);

#endif
