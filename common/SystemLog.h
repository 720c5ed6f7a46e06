// Writes to the system log. Use it for messages that an administrator should see without opening our own log.
#pragma once

#include "RmTypes.h"

// The priority is one of the constants of syslog(), such as LOG_ERR. Always returns RM_STATUS_OK.
RM_API RM_STATUS CRM_SystemLog(int priority, const char* format, ...) __attribute__((format(printf, 2, 3)));
