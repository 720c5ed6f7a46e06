// For the traces of records, which have a line for each member.
#pragma once

#include <cstdarg>

#include "common/Log.h"

// Without the stamp of trace().
__attribute__((format(printf, 1, 2))) inline void logLine(const char* format, ...)
{
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    LogMessage(LogFp, text);
}
