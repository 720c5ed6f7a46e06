// The system's log, for what an administrator has to learn of without looking into ours.
#pragma once

#include "RmTypes.h"

// priority: one of syslog's. Always 0.
RM_API RM_STATUS CRM_SystemLog(int priority, const char* format, ...) __attribute__((format(printf, 2, 3)));
