#include "common/SystemLog.h"

#include <syslog.h>

#include <cstdarg>

RM_STATUS CRM_SystemLog(int priority, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vsyslog(priority, format, arguments);
    va_end(arguments);
    return RM_STATUS_OK;
}
