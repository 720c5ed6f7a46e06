// Writes lines to the log. Functions that log a whole record use logLine() to write one line for each member.
#pragma once

#include <cstdarg>

#include "common/Log.h"

// Writes a line to the log. Unlike trace(), this function does not write the time before the text, and writes the line
// even if no traces are enabled.
__attribute__((format(printf, 1, 2))) inline void logLine(const char* format, ...)
{
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    LogMessage(LogFp, text);
}
